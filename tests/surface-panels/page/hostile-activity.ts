/*
 * Makes an activity that shows each hostile result under each of three tool names, followed by one
 * message. The rest comes from the English sample activity, whose timeline is replaced.
 */
import { RunId } from '../../../renderer/conversation/domain/identifiers.ts'
import type { JsonValue } from '../../../renderer/conversation/domain/snapshot.ts'
import type { ActivityDetail } from '../../../renderer/conversation/projections/activity-detail.ts'
import { previewEntry } from '../../../renderer/conversation/workbench/state/preview/timeline-entries.ts'
import { HOSTILE_RESULTS } from '../../../renderer/workbench-surfaces/tool-results/hostile-results.fixture.ts'
import { sampleActivity } from './sample-activity.ts'

const TOOLS = ['read_file', 'run_terminal_command', 'unknown']

/** A run whose tools have answered whatever may come. */
export function hostileActivity(): ActivityDetail {
  const run = { runId: RunId('run-Iris'), runStatus: 'completed' } as const
  const calls = HOSTILE_RESULTS.flatMap(([, result], row) =>
    TOOLS.map((name, column) => {
      // Row and column make the id unique and the position continuous: row 2, column 1 gives
      // call-2-1 at position 7.
      const id = `call-${row}-${column}`
      const tool = { toolCallId: id, name, arguments: {}, result: result as JsonValue }
      return previewEntry(id, 'tool', row * TOOLS.length + column, { ...run, tool })
    }),
  )
  // Position 1000 lies behind all calls as long as there are at most 333 results.
  const answer = previewEntry('answer', 'message', 1000, { ...run, text: 'They harmed nobody.' })
  return { ...sampleActivity(false), timelineEntries: [...calls, answer] }
}
