import type { RunJournal, RunSheet, ToolCallSheet } from '../ledger/run-journal.ts'
import type { ToolWords } from '../tool-contract/tool.ts'
import type { Exchange, Picture, Round } from './providers/model-format.ts'
import { parseObject } from './tool-results.ts'

/**
 * Adds the pictures that tools have given in the run that is being worked on. They cost much and are soon out of date,
 * so only the latest are shown; where others were, the model reads that.
 */
export type ShowPictures = (sheet: RunSheet, exchanges: readonly Exchange[]) => Promise<Exchange[]>

const MAX_PICTURES = 3
const NOT_SHOWN = '[A picture that came with this is not shown any more.]'

export function createToolPictures(journal: RunJournal, tools: ReadonlyMap<string, ToolWords>): ShowPictures {
  async function picturesOf({ toolKey, result }: ToolCallSheet): Promise<Picture[]> {
    const pictures = result && tools.get(toolKey)?.pictures?.(parseObject(journal.load(result)))
    // What they were made of may be gone by now.
    const found = (await pictures?.catch(() => [])) ?? []
    return found.map(({ bytes: image, mediaType }) => ({ image, mediaType }))
  }

  return async ({ runId, route, toolCalls }, exchanges) => {
    const current = exchanges.at(-1)
    if (!route?.vision || !current) return [...exchanges]
    const callsById = new Map(toolCalls.map((call) => [call.toolCallId, call]))
    const noted = journal.kept(runId)
    let room = MAX_PICTURES

    async function shown(call: Round['calls'][number]): Promise<Round['calls'][number]> {
      const sheet = callsById.get(call.callId)
      if (sheet?.status !== 'completed' || !tools.get(sheet.toolKey)?.pictures) return call
      const name = `pictures:${sheet.invocationId}`
      const known = noted.get(name)
      const pictures = known === '0' || (known && room === 0) ? [] : await picturesOf(sheet)
      const count = Number(known ?? pictures.length)
      if (known === undefined) journal.keep(runId, name, String(count))
      const latest = pictures.slice(0, room)
      room -= latest.length
      return { ...call, pictures: latest, result: latest.length < count ? `${call.result}\n${NOT_SHOWN}` : call.result }
    }

    const rounds: Round[] = []
    for (const round of current.rounds.toReversed()) {
      const calls: Round['calls'][number][] = []
      for (const call of round.calls.toReversed()) calls.unshift(await shown(call))
      rounds.unshift({ ...round, calls })
    }
    return [...exchanges.slice(0, -1), { ...current, rounds }]
  }
}
