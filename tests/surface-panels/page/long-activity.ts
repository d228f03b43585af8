/*
 * Makes the activity of a sub-agent whose answer grows from step to step while its finished calls
 * stay the same. The calls are built once for each count and size and then kept, so a repeated
 * request gets the same objects.
 */
import type { ConversationEntry } from '../../../renderer/conversation/domain/entry.ts'
import { RunId } from '../../../renderer/conversation/domain/identifiers.ts'
import type { ActivityDetail } from '../../../renderer/conversation/projections/activity-detail.ts'
import { previewEntry } from '../../../renderer/conversation/workbench/state/preview/timeline-entries.ts'
import { sampleActivity } from './sample-activity.ts'

const RUN = { runId: RunId('run-Iris'), runStatus: 'running' } as const
const WORDS = 'The ridge keeps its height and both skylights keep their place. '

/** A run with many finished calls, and an answer that grows with each step. What hasn't changed is the same object. */
export function longActivity(step: number, calls: number, resultSize: number): ActivityDetail {
  // Step 0 gives the sentence once and step 2 three times, so each text begins with the one
  // before.
  const answer = previewEntry('growing', 'message', 1, { ...RUN, status: 'streaming', text: WORDS.repeat(step + 1) })
  return { ...sampleActivity(false), timelineEntries: [...finishedCalls(calls, resultSize), answer] }
}

const made = new Map<string, readonly ConversationEntry[]>()

function finishedCalls(count: number, resultSize: number): readonly ConversationEntry[] {
  const key = `${count} of ${resultSize}`
  const known = made.get(key)
  if (known) return known
  // Lines of 49 characters and a line break make 50 each: a size of 1000 gives 20 lines, 999
  // characters in all. Sizes that 50 doesn't divide are rounded down, 120 to two lines.
  const content = Array.from({ length: resultSize / 50 }, (_, line) => `${line}`.padEnd(49, ' .')).join('\n')
  const calls = Array.from({ length: count }, (_, index) => {
    const path = `notes-${index}.md`
    const result = resultSize > 0 ? { result: { path, content } } : {}
    const tool = { toolCallId: `call-${index}`, name: 'read_file', arguments: { path }, ...result }
    // Three calls get the positions -3, -2 and -1, ahead of the answer at 1.
    return previewEntry(`call-${index}`, 'tool', index - count, { ...RUN, tool })
  })
  made.set(key, calls)
  return calls
}
