/*
 * Shows work handed to an agent or a team, both when it is dispatched and when its activity is
 * looked up later. A call is taken only if its tool is one of the three known here and its value
 * yields a record; otherwise the answer is null. The rows draw on the tool's answer first and fill
 * some gaps from the call's arguments, then task, result and error follow.
 */
import { listOrEmpty } from '@quillstead/types/untested-values'
import { translate } from '../../../shell/text/translate.ts'
import { toolKey } from '../presentations.ts'
import type { Family } from '../types/blocks.ts'
import { parseRecordText } from '../values/json.ts'
import { presentIn, rawTextIn, wordsIn } from '../values/members.ts'
import { dataRecord, firstRawText } from '../values/readers.ts'
import { commonRow, rowBlocks, textBlocks } from '../values/tones-and-rows.ts'
import { dispatchRow, documentBlocks, namedRow, titleOf, wordLabel } from '../values/words.ts'

const DISPATCH_TOOLS = ['dispatch_agent_async', 'dispatch_team_async']

/** Work that was handed to others, who report later. */
export const asyncDispatchBlocks: Family = (call, value) => {
  const tool = toolKey(call)
  const answer = dataRecord(value)
  if (!answer || ![...DISPATCH_TOOLS, 'get_activity'].includes(tool)) return null

  const args = call.arguments ?? {}
  // A dispatch that names no state counts as 'dispatched'. A lookup without one stays empty,
  // because nothing is known about how far the work has come.
  const status = wordsIn(answer, 'status', 'state') || (DISPATCH_TOOLS.includes(tool) ? 'dispatched' : '')
  // The answer's own summary comes first, then what the caller wrote when handing the work over.
  const summary = rawTextIn(answer, 'prompt_summary') || firstRawText(args.summary, args.prompt, args.mission_objective)
  // Only an explicit `found: false` replaces the status row with the error; a missing member does
  // not. Where the answer has no kind, the name of the tool is used to look up the label.
  return [
    ...rowBlocks(
      answer.found === false
        ? commonRow('status', 'status', translate('desktop.toolResults.items.notFound'), 'error')
        : dispatchRow(status),
      namedRow('kind', wordLabel('dispatchKinds', wordsIn(answer, 'kind') || tool)),
      namedRow('activity_id', wordsIn(answer, 'activity_id') || wordsIn(args, 'activity_id')),
      namedRow('target_profile_id', wordsIn(answer, 'target_profile_id') || wordsIn(args, 'target_profile_id')),
      namedRow('target_team_id', wordsIn(answer, 'target_team_id') || wordsIn(args, 'team_id', 'target_team_id')),
      namedRow('mission_id', wordsIn(answer, 'target_mission_id', 'mission_id')),
      namedRow('conversation_id', wordsIn(answer, 'conversation_id')),
      namedRow('created_at', wordsIn(answer, 'created_at')),
      namedRow('completed_at', wordsIn(answer, 'completed_at')),
    ),
    ...documentBlocks(titleOf('task'), summary),
    ...documentBlocks(
      titleOf('taskResult'),
      rawTextIn(answer, 'result_summary') || asyncResultSummary(presentIn(answer, 'result_json')),
    ),
    ...textBlocks(rawTextIn(answer, 'error', 'error_message'), 'error'),
  ]
}

/** What a report says in short, or the first of its parts. */
export function asyncResultSummary(report: unknown): string {
  // A report that cannot be read as a record becomes an empty one, so the members below are
  // undefined instead of throwing.
  const { summary, message, result_summary, results } = parseRecordText(report) ?? {}
  // The first part that is a record is chosen, whether or not it has a text. For `[{ id: 1 }, {
  // summary: 'Done' }]` the second part is therefore not consulted.
  const first = listOrEmpty(results).map(parseRecordText).find(Boolean) ?? {}
  return firstRawText(summary, message, result_summary, first.summary, first.message, first.result)
}
