/*
 * Shows a finished wait for a sub-agent as rows with its status, name and task, followed by the
 * clipped answer. The task comes from the call's arguments and the status and answer from the
 * result, so the task shows even when the result is empty.
 */
import { toolKey } from '../presentations.ts'
import type { Family } from '../types/blocks.ts'
import { clipWithMoreLong } from '../values/clipping.ts'
import { wordsIn } from '../values/members.ts'
import { recordOrEmpty } from '../values/readers.ts'
import { rowBlocks, textBlocks } from '../values/tones-and-rows.ts'
import { dispatchRow, namedRow } from '../values/words.ts'

/** What a sub-agent was to do, and what it has answered. */
export const delegationBlocks: Family = (call, value) => {
  const args = call.arguments ?? {}
  const objective = wordsIn(args, 'objective')
  // Without an objective there is no task to show, so the call is declined like that of another
  // tool.
  if (toolKey(call) !== 'delegate_wait' || !objective) return null
  const answer = recordOrEmpty(value)
  return [
    ...rowBlocks(
      dispatchRow(wordsIn(answer, 'status')),
      namedRow('teammate', wordsIn(args, 'name')),
      namedRow('handed_task', objective),
    ),
    ...textBlocks(clipWithMoreLong(wordsIn(answer, 'result'))),
  ]
}
