/*
 * Turns the ledger's tool events into calls that hang on the assistant message of their run. A
 * request creates one call object and puts it into the projector's index, the message's list and
 * its stream; later events find it by invocation id and change it in place, so all three show the
 * same state. Content is read before anything is written, so a failed read leaves the projection
 * as it was. Stored calls are installed through the same helpers and should end up looking like
 * watched ones.
 */
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { ContentRef } from '@quillstead/types/product-record'
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import type { ProjectedToolInvocation } from '@quillstead/types/projection'
import { FOR_MODEL } from '@quillstead/types/run-reasons'
import { legacyToolFunctionName } from './chat-message-helpers.ts'
import { failureCodeOf, failureTextOf, keyOf } from './event-data.ts'
import type { ChatArtifactEntry, LedgerMessage, NoteArtifactPresentation, ProjectedToolCall } from './ledger-message.ts'
import { ledgerText } from './ledger-texts.ts'
import {
  failedNotePresentation,
  notePresentationFromArguments,
  revertedNotePresentation,
} from './note-presentations.ts'
import type { EventData, LedgerProjectionChange, LedgerProjectionHost } from './projection-types.ts'
import { isWaitingForTool, reconcileRunToolCalls, unknownResult, verifyingResult } from './run-lifecycle.ts'
import { addStreamItem, changeAt, messageAt } from './stream-items.ts'
import { contentRefOf, enumWordOf, identifierOf, someTextOf } from './wire-readers.ts'

/** What the agent's tool calls look like, from the request to the result. */

export async function requestTool(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
  signal: AbortSignal,
): Promise<LedgerProjectionChange> {
  const invocation_id = identifierOf(data.invocation_id)
  if (!invocation_id) return {}
  const tool = keyOf(data.tool_ref, 'key') ?? 'quillstead.capability.unknown@1'
  const reference = contentRefOf(data.request_ref)
  // Awaited before the call is indexed: if reading fails, no half-made call remains. Without a
  // readable reference the arguments stay undefined.
  const request = reference && (await readRequest(projector, reference, signal, 'Tool request'))

  const { run_id, occurred_at } = record
  // One object for the index, the message and the stream part. Copying it for one of them would
  // cut that one off from later updates.
  const call: ProjectedToolCall = {
    invocation_id,
    output_artifact_ids: [],
    tool_call_id: someTextOf(data.tool_call_id) ?? invocation_id,
    function_name: legacyToolFunctionName(tool),
    actual_tool_name: tool,
    arguments: request,
    status: 'pending',
    start_time: occurred_at,
  }
  indexCall(projector, call, run_id)
  const messageIndex = projector.ensureAssistantMessage(undefined, run_id, occurred_at)
  addCall(messageAt(projector.messages, messageIndex), call, occurred_at, record.conversation_seq)
  return changeAt(messageIndex, notePresentationFromArguments(tool, invocation_id, request, occurred_at))
}

export function waitTool(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
): LedgerProjectionChange {
  return updateTool(projector, record, data, { status: 'executing', runtime_status: 'awaiting' })
}

export function continueTool(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
): LedgerProjectionChange {
  const call = knownCall(projector, data)
  // Must be read before `updateTool` overwrites `runtime_status`. A start that arrives while the
  // result is being verified mustn't make the call look like ordinary work again.
  const isVerified = call?.runtime_status === 'reconciling'
  // The time moves from the request to the start, so the duration leaves out the wait before it.
  // With a request at 2 s, a start at 3 s and an end at 4 s, it is 1 s, not 2.
  if (call) call.start_time = record.occurred_at
  return updateTool(projector, record, data, isVerified ? verifyingResult() : { status: 'executing' })
}

export function completeTool(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
  signal: AbortSignal,
): Promise<LedgerProjectionChange> {
  return endTool(projector, record, data, { status: 'completed' }, data.result_ref, signal)
}

export function failTool(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
  signal: AbortSignal,
): Promise<LedgerProjectionChange> {
  const state: CallState = { status: 'failed', error: failureTextOf(data) }
  return endTool(projector, record, data, state, data.diagnostic_result_ref, signal)
}

export function cancelTool(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
): LedgerProjectionChange {
  // A call whose outcome is uncertain keeps that state when cancelled, since the tool may have
  // done its work all the same.
  const status = knownCall(projector, data)?.runtime_status
  const isUncertain = status === 'reconciling' || status === 'result_unknown'
  return updateTool(projector, record, data, isUncertain ? unknownResult() : { status: 'cancelled' })
}

/** Nobody knows whether the tool has done its work. */
export function reconcileTool(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
): LedgerProjectionChange {
  const invocationId = identifierOf(data.invocation_id)
  if (!invocationId) return {}
  const reference = someTextOf(data.reconciliation_ref)
  if (!reference) throw new Error('Agent Runtime indeterminate Tool result requires reconciliation identity')
  const references = projector.invocationReconciliationRefs
  // The first identity agrees with itself through the fallback; after that only the same one
  // passes. `ref` followed by `ref` is fine, `ref` followed by `other` throws, and the stored one
  // stays.
  if ((references.get(invocationId) ?? reference) !== reference) {
    throw new Error('Agent Runtime Tool reconciliation identity changed during replay')
  }
  references.set(invocationId, reference)
  const run = projector.runs.get(record.run_id ?? '')
  // While the run waits for this invocation an answer may still come; otherwise the unknown result
  // is final.
  const state = isWaitingForTool(run, invocationId) ? verifyingResult() : unknownResult()
  return updateTool(projector, record, data, state)
}

/** The run has ended: what isn't known by now stays unknown. */
export function finalizeReconcilingTools(projector: LedgerProjectionHost, runId: string, time: string): void {
  const run = projector.runs.get(runId)
  if (!run) return
  // A copy, so that the projector's own run keeps its status while its calls are judged as if it
  // had ended.
  const ended = { ...run, status: 'completed', finished_at: time } as const
  reconcileRunToolCalls(projector.invocationToolCalls, projector.invocationRunIds, ended)
}

/** Of a stored projection. */
export async function installProjectedTool(
  projector: LedgerProjectionHost,
  item: ProjectedToolInvocation,
  signal: AbortSignal,
): Promise<void> {
  const { invocation_id, run_id, tool_call_id, tool_ref, requested_at, started_at, finished_at, result_ref } = item
  // Request and result are both read before the first write, so a failure of either installs
  // nothing.
  const request = await readRequest(projector, item.request_ref, signal, 'Snapshot Tool request')
  const result = result_ref && (await readResult(projector, result_ref, signal))

  const state = installedState(projector, item)
  // Only the result still says what went wrong.
  if (state.status === 'failed') state.error = someTextOf(result?.result?.error)
  // The artifact ids are copied because `linkToolOutputArtifact` later pushes into this list,
  // which mustn't alter the stored item. A call still being verified gets no end time, even if the
  // item has one.
  const call: ProjectedToolCall = {
    invocation_id,
    output_artifact_ids: [...item.output_artifact_ids],
    tool_call_id,
    function_name: legacyToolFunctionName(tool_ref),
    actual_tool_name: tool_ref,
    arguments: request,
    start_time: started_at ?? requested_at,
    end_time: state.runtime_status === 'reconciling' ? undefined : finished_at,
    ...state,
  }
  indexCall(projector, call, run_id)
  const messageIndex = projector.ensureAssistantMessage(undefined, run_id, requested_at)
  const message = messageAt(projector.messages, messageIndex)
  // The time and sequence are those of the request, not of the end, so the part stands where
  // watching would have put it.
  addCall(message, call, requested_at, item.requested_conversation_seq)
  if (result) setResult(message, call, result)
}

/** Tells the call what has come of it. */
export function linkToolOutputArtifact(
  projector: LedgerProjectionHost,
  invocationId: string | undefined,
  artifactId: string,
): void {
  // An unknown invocation is passed over, and linking the same artifact twice leaves a single id.
  const ids = projector.invocationToolCalls.get(invocationId ?? '')?.output_artifact_ids
  if (ids && !ids.includes(artifactId)) ids.push(artifactId)
}

/**
 * `updateTool` assigns all of these fields, so one that is left out here is cleared on the call.
 */
type CallState = Pick<ProjectedToolCall, 'status' | 'runtime_status' | 'error'>

/**
 * A JSON object goes into `result`, anything else into `value`; one document never fills both.
 */
interface ToolResult {
  result?: JsonObject
  value?: unknown
  runtime_content_ref: ContentRef
}

async function endTool(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
  state: CallState,
  resultRef: unknown,
  signal: AbortSignal,
): Promise<LedgerProjectionChange> {
  const call = knownCall(projector, data)
  // For an unknown call the content isn't even read, but `updateTool` still runs and reports the
  // change.
  const reference = call && contentRefOf(resultRef)
  const result = reference && (await readResult(projector, reference, signal))
  const change = updateTool(projector, record, data, state)
  // The result belongs to the message, not to the call, so without a message of the run there is
  // nowhere to put it.
  if (call && result && change.messageIndex !== undefined) {
    setResult(messageAt(projector.messages, change.messageIndex), call, result)
  }
  return change
}

function updateTool(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
  { status, runtime_status, error }: CallState,
): LedgerProjectionChange {
  const invocationId = identifierOf(data.invocation_id)
  if (!invocationId) return {}
  const { notePreviews, artifactMessages } = projector
  const hasFailed = status === 'failed'
  // Looked up before `clearInvocation` below, because the way to the note leads through the
  // previews.
  const note = artifactMessages.get(notePreviews.artifactIdForInvocation(invocationId) ?? '')?.entry
  // `retainInvocation` is asked only after a failure that announces another attempt. If it agrees,
  // the preview stays for that attempt and no failed note is reported.
  const isRetried = hasFailed && willBeRetried(data) && notePreviews.retainInvocation(invocationId)
  if ((hasFailed || status === 'cancelled') && !isRetried) notePreviews.clearInvocation(invocationId)

  const call = projector.invocationToolCalls.get(invocationId)
  if (call) {
    // Undefined values are assigned too, which is intended: when a failed call starts again, its
    // old error and error code disappear.
    Object.assign(call, { status, runtime_status, error, error_code: hasFailed ? failureCodeOf(data) : undefined })
    // An unknown result has the status `cancelled` as well, so it also gets an end time.
    if (hasFailed || status === 'completed' || status === 'cancelled') call.end_time = record.occurred_at
  }

  // With an unknown result the note may have been written after all, so nothing is said about it.
  // A failure that will be retried is not the end either.
  const isGivenUp = (hasFailed && !isRetried) || (status === 'cancelled' && runtime_status !== 'result_unknown')
  const presentation = isGivenUp
    ? unwrittenNote({ call, note, hasFailed, error }, invocationId, record.occurred_at)
    : undefined
  return changeAt(projector.runMessageIndex(record.run_id), presentation)
}

/** What has become of the note that the call was writing, if it was. */
function unwrittenNote(
  { call, note, hasFailed, error }: EndedWriting,
  invocationId: string,
  occurredAt: string,
): NoteArtifactPresentation | undefined {
  const created = ledgerText(hasFailed ? 'results.note.creationFailed' : 'results.note.creationCancelled')
  const changed = ledgerText(hasFailed ? 'results.note.changeFailed' : 'results.note.changeCancelled')
  // The call's own presentation comes first; only if there is none is a note that already stands
  // shown as reverted. The given error takes precedence over the general text in both cases.
  return (
    (call && failedNotePresentation(call, invocationId, occurredAt, error ?? created)) ??
    (note && revertedNotePresentation(note, occurredAt, error ?? changed))
  )
}

interface EndedWriting {
  call: ProjectedToolCall | undefined
  note: ChatArtifactEntry | undefined
  hasFailed: boolean
  error: string | undefined
}

function willBeRetried(data: EventData): boolean {
  // Bound to the end of the word: `_RETRY_NEW_ATTEMPT` counts as the last part, but not with
  // something behind it.
  return /_RETRY_(NEW_ATTEMPT|FALLBACK_ROUTE)$/.test(enumWordOf(data.retry_disposition))
}

function knownCall(projector: LedgerProjectionHost, data: EventData): ProjectedToolCall | undefined {
  return projector.invocationToolCalls.get(identifierOf(data.invocation_id) ?? '')
}

function indexCall(projector: LedgerProjectionHost, call: ProjectedToolCall, runId: string | undefined): void {
  projector.invocationToolCalls.set(call.invocation_id, call)
  // The run of each call is kept beside it, as `reconcileRunToolCalls` is handed both maps. A
  // record without a run leaves no entry here.
  if (runId) projector.invocationRunIds.set(call.invocation_id, runId)
}

/** Another attempt takes the place of the first: the model has called only once. */
function addCall(message: LedgerMessage, call: ProjectedToolCall, timestamp: string, sequence: string): void {
  const { tool_call_id, invocation_id: segmentId } = call
  // Compared by tool call id, because a new attempt has an invocation id of its own. If `call` and
  // `again` both belong to `one`, only `again` remains.
  const others = message.tool_calls?.filter((other) => other.tool_call_id !== tool_call_id) ?? []
  message.tool_calls = [...others, call]
  // Text and reasoning have no `tool_call`, so their undefined id never matches and they stay.
  message.streamItems = message.streamItems?.filter((part) => part.tool_call?.tool_call_id !== tool_call_id)
  // The new attempt stands at its own place in the ledger, not at that of the one it replaces.
  addStreamItem(message, { type: 'tool_call', timestamp, order: Number(sequence), segmentId, tool_call: call })
}

async function readRequest(
  { contentReader }: LedgerProjectionHost,
  reference: ContentRef,
  signal: AbortSignal,
  name: string,
): Promise<JsonObject> {
  const request = await contentReader.readJsonContent(reference, signal)
  if (!isJsonObject(request)) throw new Error(`Agent Runtime ${name} must be a JSON object`)
  return request
}

async function readResult(
  { contentReader }: LedgerProjectionHost,
  reference: ContentRef,
  signal: AbortSignal,
): Promise<ToolResult> {
  const document = await contentReader.readJsonContent(reference, signal)
  // A plain string such as `tea`, or an array, is a valid result and is kept as it is; only
  // requests have to be objects.
  if (!isJsonObject(document)) return { value: document, runtime_content_ref: reference }
  // Takes out what is meant for the model and copies the rest, so the document that the reader
  // returned isn't changed.
  const { [FOR_MODEL]: _, ...result } = document
  return { result, runtime_content_ref: reference }
}

function setResult(message: LedgerMessage, { tool_call_id }: ProjectedToolCall, result: ToolResult): void {
  // Keyed by tool call id, so the result of a later attempt replaces that of an earlier one.
  message.tool_results = { ...message.tool_results, [tool_call_id]: { ...result } }
}

function installedState(
  projector: LedgerProjectionHost,
  { invocation_id, run_id, status }: ProjectedToolInvocation,
): CallState {
  switch (status) {
    case 'requested':
      return { status: 'pending' }
    case 'running':
      return { status: 'executing' }
    case 'waiting':
      return { status: 'executing', runtime_status: 'awaiting' }
    case 'result_unknown':
      // The same question as in `reconcileTool`, so a stored call and a watched one agree. The run
      // must therefore be known to the projector before its calls are installed.
      return isWaitingForTool(projector.runs.get(run_id), invocation_id) ? verifyingResult() : unknownResult()
    case 'completed':
    case 'cancelled':
    case 'failed':
      // The error isn't known here; for a failed call `installProjectedTool` adds it from the
      // result.
      return { status }
  }
}
