import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { isJsonObject } from '@quillstead/types/json-object'
import type { ConversationEntry } from '../../conversation/domain/entry.ts'
import { isEntryInProgress, type TimelineItemStatus } from '../../conversation/domain/status-tests.ts'
import type { TimelineToolCall } from '../../conversation/domain/snapshot.ts'
import { resolveToolPresentation, toolWireName } from './presentations.ts'
import type { ToolCallView, ToolExecutionStatus } from './types/calls.ts'
import { parseToolResultPayload } from './values/json.ts'
import { firstNumber } from './values/numbers.ts'
import { dataRecord, firstRawText, firstTrimmedText } from './values/readers.ts'

/** A row of the timeline that tells of a tool. */
export type ToolEntry = Pick<ConversationEntry, 'id' | 'occurredAt' | 'status'> &
  Partial<Pick<ConversationEntry, 'runId' | 'runRecovery' | 'toolOutputArtifacts'>> & {
    readonly tool: TimelineToolCall
  }

export function isToolEntry(entry: ConversationEntry): entry is ConversationEntry & ToolEntry {
  return entry.kind === 'tool' && entry.tool !== undefined
}

const views = new WeakMap<ToolEntry, ToolCallView>()

/** How this room sees the call. The same entry has the same view. */
export function toToolCallView(entry: ToolEntry): ToolCallView {
  const known = views.get(entry)
  if (known) return known
  const view = viewOf(entry)
  views.set(entry, view)
  return view
}

/** Whether the call has ended, also badly: what came of it can be unfolded, copied and opened. */
export function isCompletedToolCall({ phase, executionStatus }: ToolCallView): boolean {
  return phase === 'complete' && ENDED.has(executionStatus)
}

/** Whether the call has done what it should. */
export function isCleanlyCompleted({ phase, error, executionStatus }: ToolCallView): boolean {
  return phase === 'complete' && !error && !HINDERED.has(executionStatus)
}

export function toolCallStatus({ error, executionStatus }: ToolCallView): ToolExecutionStatus {
  return error ? 'failed' : executionStatus
}

/** What the call's tool says of it counts more than its row. */
function toolEntryExecutionStatus(
  status: TimelineItemStatus,
  runtimeStatus?: TimelineToolCall['runtimeStatus'],
): ToolExecutionStatus {
  if (runtimeStatus === 'reconciling') return 'running'
  if (runtimeStatus === 'result_unknown') return 'unknown'
  if (runtimeStatus === 'awaiting') return 'awaiting'
  if (isEntryInProgress(status)) return 'running'
  if (status === 'failed') return 'failed'
  return status === 'cancelled' ? 'canceled' : 'complete'
}

const HINDERED = new Set<ToolExecutionStatus>(['failed', 'canceled', 'awaiting'])
const ENDED = new Set<ToolExecutionStatus>(['complete', 'failed', 'canceled'])

function viewOf({ id, occurredAt, status, runId, runRecovery, tool, toolOutputArtifacts }: ToolEntry): ToolCallView {
  const { error, runtimeStatus, targetConversationId: _, ...call } = tool
  const executionStatus = toolEntryExecutionStatus(status, runtimeStatus)
  return withoutAbsent<ToolCallView>({
    ...call,
    id,
    kind: 'tool',
    occurredAt,
    phase: isEntryInProgress(status) ? 'running' : 'complete',
    executionStatus: runRecovery && executionStatus === 'running' ? 'paused' : executionStatus,
    inlineDiff: changeOf(tool),
    longDiff: longChangeOf(tool),
    runId,
    outputArtifacts: toolOutputArtifacts?.length ? toolOutputArtifacts : undefined,
    error: !runtimeStatus && (error === true || status === 'failed' || hasCommandFailed(tool, executionStatus)),
  })
}

/** The tool has done its work when a command ends, however that went. Only the exit code tells. */
function hasCommandFailed(tool: TimelineToolCall, executionStatus: ToolExecutionStatus): boolean {
  if (executionStatus !== 'complete' || toolWireName(tool) !== 'run_terminal_command') return false
  const { exit_code } = dataRecord(parseToolResultPayload(tool.result ?? tool.resultText)) ?? {}
  return Boolean(firstNumber(exit_code))
}

/** Tools of the device tell with their result what they have changed. */
function changeOf(tool: TimelineToolCall): string | undefined {
  if (firstTrimmedText(tool.inlineDiff)) return tool.inlineDiff
  return firstRawText(changeRecordOf(tool)?.diff) || undefined
}

function longChangeOf(tool: TimelineToolCall): ToolCallView['longDiff'] {
  const change = changeRecordOf(tool)?.long_diff
  if (!isJsonObject(change)) return undefined
  return withoutAbsent({ added: firstNumber(change.added), removed: firstNumber(change.removed) })
}

function changeRecordOf({ name, presentationAlias, result, resultText }: TimelineToolCall) {
  if (resolveToolPresentation(name, presentationAlias)?.previewKind !== 'change-or-file') return undefined
  return dataRecord(parseToolResultPayload(result ?? resultText))
}
