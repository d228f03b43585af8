import type { Family } from '../types/blocks.ts'
import { clipWithEllipsis } from '../values/clipping.ts'
import { wordsIn } from '../values/members.ts'
import { dataRecord } from '../values/readers.ts'
import { rowBlocks, textBlocks } from '../values/tones-and-rows.ts'
import { namedRow } from '../values/words.ts'

/** The note that the agent has written. */
export const noteBlocks: Family = (call, value) => {
  if (!/^artifact\.note\.(create|finalize|patch)@\d+$/.test(call.name)) return null
  const note = dataRecord(value) ?? {}
  const args = call.arguments ?? {}
  return [
    ...rowBlocks(namedRow('note', wordsIn(note, 'title') || wordsIn(args, 'title'))),
    ...textBlocks(clipWithEllipsis(wordsIn(args, 'content') || wordsIn(note, 'content'))),
  ]
}
