import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { call, type ReceivedRequest, type Turn } from '@quillstead/test-model-provider/turns'

/** A long job: as many leases, each with its rent in the middle. */
export async function writeLeases(folder: string, count: number): Promise<void> {
  const filler = 'Much else stands in a lease, about the house, its garden and the people in it.\n'.repeat(18)
  for (let lease = 1; lease <= count; lease += 1) {
    await writeFile(path.join(folder, `${lease}.txt`), `${filler}${rentOf(lease)}\n${filler}`)
  }
}

export function rentOf(lease: number): string {
  return `The rent of ${lease} is ${500 + ((lease * 7919) % 4000)}`
}

/** What a model has been told, besides instructions and tools. */
export function told({ body }: ReceivedRequest): string {
  const messages = body.messages.filter(({ role }) => role !== 'system')
  return messages.map(({ content }) => String(content)).join('\n')
}

export function isForNotes(request: ReceivedRequest): boolean {
  return told(request).includes('Now write the notes.')
}

/**
 * A model that knows nothing but what stands in the request. It reads on behind the last lease that it sees, notes each
 * rent, and answers with all that it knows.
 */
export function readLeases(count: number): (request: ReceivedRequest) => Turn {
  return (request) => {
    const text = told(request)
    const rents = [...new Set(text.match(/The rent of \d+ is \d+/g))]
    if (isForNotes(request)) {
      const news = rents.filter((rent) => !text.includes(`. ${rent}\n`))
      return [`## New facts\n${news.map((rent) => `- ${rent}`).join('\n')}\n\n## Outdated facts\n\n## Story\nI read.`]
    }
    const next = Math.max(0, ...rents.map((rent) => Number(/\d+/.exec(rent)))) + 1
    return [next > count ? rents.join('\n') : call('read_file', { path: `${next}.txt` })]
  }
}
