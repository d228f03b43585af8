import type { ToldRun } from './told-run.ts'
import { brief } from '../../content/shortened.ts'

/** A piece of a conversation in plain words, for whoever takes notes of it. */
export interface RecordPiece {
  text: string
  /** The run that it ends. */
  endOf: string | null
}

/** What a note needs of each. The originals can be read again. */
const MAX_MESSAGE = 4000
const MAX_ARGUMENTS = 400
const MAX_RESULT = 800

/** The last of the runs may go on. */
export function recordOf(runs: readonly ToldRun[], isWhole: boolean): RecordPiece[] {
  return runs.flatMap((run, index) => {
    const texts = [`The user (id ${run.seq}): ${messageOf(run)}`, ...run.rounds.map(roundText)].filter(
      (text) => text !== '',
    )
    const isEnded = isWhole || index < runs.length - 1
    return texts.map((text, place) => ({ text, endOf: isEnded && place === texts.length - 1 ? run.runId : null }))
  })
}

/** At least one piece, and as many as fit. */
export function takePart(record: RecordPiece[], maxBytes: number): RecordPiece[] {
  let bytes = 0
  const count = record.findIndex(({ text }) => (bytes += Buffer.byteLength(text)) > maxBytes)
  return record.splice(0, count === -1 ? record.length : Math.max(1, count))
}

function messageOf({ message }: ToldRun): string {
  const said = message.filter((part) => !('text' in part && part.isAside))
  return said.map((part) => ('text' in part ? brief(part.text, MAX_MESSAGE) : '[a picture]')).join('\n')
}

function roundText({ text, calls }: ToldRun['rounds'][number]): string {
  return [
    ...(text.trim() === '' ? [] : [`The agent: ${brief(text, MAX_MESSAGE)}`]),
    ...calls.flatMap(({ name, arguments: args, result, seq }) => [
      `The agent used ${name}: ${brief(JSON.stringify(args), MAX_ARGUMENTS)}`,
      `That gave (id ${seq}): ${brief(result, MAX_RESULT)}`,
    ]),
  ].join('\n')
}
