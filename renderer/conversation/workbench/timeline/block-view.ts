/*
 * Works out how a step of the timeline is shown: which body it opens to, whether it starts open,
 * and how many lines it has changed. An entry is first turned into a tool call, then searched for
 * a readable diff, and both decide the body and the counts. Entries that are no tool calls get the
 * plain `result` body with no changes. Questions of the agent are also brought here into the form
 * that the question cards read.
 */
import { isJsonObject } from '@quillstead/types/json-object'
import { isToolEntry, toToolCallView } from '../../../workbench-surfaces/tool-results/call-view.ts'
import { orvandelResultKind } from '../../../workbench-surfaces/tool-results/families/orvandel.ts'
import { parseSkillPackagePreview } from '../../../workbench-surfaces/tool-results/families/skill-packages.ts'
import { isTaskHubResultTool } from '../../../workbench-surfaces/tool-results/families/task-hub.ts'
import { normalizeToolName, toolClassifier } from '../../../workbench-surfaces/tool-results/tool-classifier.ts'
import type { ToolCallView } from '../../../workbench-surfaces/tool-results/types/calls.ts'
import { looksLikeDiff, parseConversationDiff } from '../../../workbench-surfaces/tool-results/unified-diff.ts'
import type { ConversationEntry, SubagentCluster } from '../../domain/entry.ts'
import { oncePer } from '../../domain/stable-results.ts'
import { isTerminalRunStatus } from '../../domain/status-tests.ts'
import { writtenFileOf } from './written-file.ts'

/** A part of a row with what decides how it is shown. The same part has the same view. */
export interface TimelineBlockView {
  readonly entry: ConversationEntry
  readonly toolItem?: ToolCallView
  /** What the step shows when it is opened. */
  readonly body: 'question' | 'subagents' | 'tasks' | 'diff' | 'long-diff' | 'written-file' | 'result'
  readonly skillPackageTool: boolean
  /** Coins that were looked up: their cards show without being asked for, each search by itself. */
  readonly standsAlone: boolean
  readonly startsExpanded: boolean
  /**
   * Empty when neither the call nor the entry's text holds a diff that can be parsed.
   */
  readonly diffSource: string
  readonly changes: { readonly additions: number; readonly deletions: number }
}

export const timelineBlockView = oncePer((entry: ConversationEntry): TimelineBlockView => {
  const toolItem = timelineToolCallView(entry)
  // This comes before the body, since both `bodyOf` and `countChanges` depend on whether a diff
  // was found.
  const diffSource = toolItem ? changeIn(toolItem, entry.text) : ''
  const standsAlone = toolItem !== undefined && orvandelResultKind(toolItem) !== undefined
  const body = toolItem ? bodyOf(entry, toolItem, diffSource) : 'result'
  return {
    entry,
    ...(toolItem && { toolItem }),
    body,
    skillPackageTool: toolItem !== undefined && parseSkillPackagePreview(toolItem) !== undefined,
    standsAlone,
    startsExpanded: standsAlone || (toolItem?.name.startsWith('task_hub_') ?? false),
    diffSource,
    changes: toolItem && body !== 'result' ? countChanges(toolItem, diffSource) : { additions: 0, deletions: 0 },
  }
})

export function timelineToolCallView(entry: ConversationEntry): ToolCallView | undefined {
  if (!isToolEntry(entry)) return undefined
  const call = toToolCallView(entry)
  return entry.subagentCluster ? standsForAll(call, entry.subagentCluster) : call
}

/** The first call tells of all that were handed over with it. */
function standsForAll(call: ToolCallView, { tasks }: SubagentCluster): ToolCallView {
  const isAtWork = tasks.some(({ status }) => !isTerminalRunStatus(status))
  // The call that hands over tasks can be complete before they are. With three tasks of which one
  // still runs, the step is shown as running; a call that ended otherwise keeps its own status.
  const ended = call.executionStatus === 'complete' && isAtWork
  // The names of the tasks replace the detail only when the call has no error, so that a failure
  // keeps its explanation.
  return {
    ...call,
    ...(!call.error && { detail: tasks.map(({ name }) => name).join(', ') }),
    ...(ended && { phase: 'running', executionStatus: 'running' }),
  }
}

/** A question of the agent with what the user has answered. */
export function interactionToolResultOf(
  { id, status }: ConversationEntry,
  call: ToolCallView,
): Record<string, unknown> {
  const name = normalizeToolName(call.name)
  // Undefined while the entry has not ended; this then reads as `pending` in the result and
  // `executing` in the call.
  const state = ENDS.get(status)
  // Without a result object, one is made up from the entry's status: `completed` becomes
  // `submitted`, while `failed` and `cancelled` stay as they are.
  const result = isJsonObject(call.result)
    ? call.result
    : { result: { status: state === 'completed' ? 'submitted' : (state ?? 'pending'), response: {} } }
  return toolClassifier.getInteractionToolData(
    {
      tool_call_id: call.toolCallId ?? id,
      function_name: name,
      actual_tool_name: name,
      ...(call.arguments && { arguments: call.arguments }),
      status: state ?? 'executing',
    } as Parameters<typeof toolClassifier.getInteractionToolData>[0],
    result,
  )
}

const ENDS = new Map<string, 'failed' | 'cancelled' | 'completed'>([
  ['failed', 'failed'],
  ['cancelled', 'cancelled'],
  ['completed', 'completed'],
])

function bodyOf(entry: ConversationEntry, call: ToolCallView, diffSource: string): TimelineBlockView['body'] {
  // The first match wins. A question stays a question whatever its result holds, and a diff that
  // can be shown in place goes before a long one.
  if (toolClassifier.isInteractionTool(call.name)) return 'question'
  if (entry.subagentCluster) return 'subagents'
  if (isTaskHubResultTool(call)) return 'tasks'
  if (diffSource) return 'diff'
  if (call.longDiff) return 'long-diff'
  // What was refused says why.
  return entry.status !== 'failed' && writtenFileOf(call) ? 'written-file' : 'result'
}

function changeIn({ inlineDiff = '' }: ToolCallView, text: string): string {
  // A blank inline diff counts as none, and the entry's own text is tried instead.
  const source = inlineDiff.trim() ? inlineDiff : text
  return looksLikeDiff(source) && parseConversationDiff(source).status === 'ready' ? source : ''
}

function countChanges(call: ToolCallView, diffSource: string): TimelineBlockView['changes'] {
  // The counts of a long diff win even if a parsed diff is there too; a missing count is taken as
  // 0.
  if (call.longDiff) return { additions: call.longDiff.added ?? 0, deletions: call.longDiff.removed ?? 0 }
  // A written file counts as all new: 12 lines give 12 additions and no deletions.
  if (!diffSource) return { additions: writtenFileOf(call)?.lines.length ?? 0, deletions: 0 }
  const { files } = parseConversationDiff(diffSource)
  // Sums over all files of the diff: two files with 3 and 4 added lines give 7 additions.
  return {
    additions: files.reduce((sum, { added }) => sum + added, 0),
    deletions: files.reduce((sum, { removed }) => sum + removed, 0),
  }
}
