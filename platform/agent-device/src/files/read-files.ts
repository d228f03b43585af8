import { mkdir, readdir, readFile, rm, stat, utimes } from 'node:fs/promises'
import path from 'node:path'
import { replaceFile } from '@quillstead/desktop-host-storage/durable-files'

/** What was read of files, and can be read again: it goes once nobody has used it for a month. */
export interface ReadFiles<Facts extends object> {
  find(name: string): Promise<ReadFile<Facts> | null>
  keep(name: string, facts: Facts, content: Buffer): Promise<void>
}

export interface ReadFile<Facts extends object> {
  facts: Facts
  content: Buffer
}

const MAX_AGE_MS = 30 * 24 * 60 * 60 * 1000

export function createReadFiles<Facts extends object>(folder: string): ReadFiles<Facts> {
  /** Only before the first use of a process, since some who have found something read it later once more. */
  let tidying: Promise<void> | undefined

  return {
    async find(name) {
      await (tidying ??= removeUnused(folder))
      const file = path.join(folder, name)
      const kept = await readFile(file).catch(() => null)
      if (!kept) return null
      const now = new Date()
      await utimes(file, now, now).catch(() => {})
      const end = kept.indexOf('\n')
      return { facts: JSON.parse(kept.toString('utf8', 0, end)) as Facts, content: kept.subarray(end + 1) }
    },

    async keep(name, facts, content) {
      await mkdir(folder, { recursive: true, mode: 0o700 })
      const whole = Buffer.concat([Buffer.from(`${JSON.stringify(facts)}\n`), content])
      await replaceFile(path.join(folder, name), whole, { mode: 0o600 })
    },
  }
}

async function removeUnused(folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    const file = path.join(folder, name)
    const usedAt = (await stat(file).catch(() => null))?.mtimeMs ?? Infinity
    if (Date.now() - usedAt > MAX_AGE_MS) await rm(file, { force: true })
  }
}
