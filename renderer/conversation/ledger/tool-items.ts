/*
 * Turns a projected call into the fields of a timeline item. Status, name and times come from the
 * call, while its result is found in the message under the tool call id. The surrounding context
 * adds the activity that the call has begun and limits its artifacts to those that messages hold.
 * Nothing passed in is changed.
 */
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { isJsonObject } from '@quillstead/types/json-object'
import { textOrEmpty } from '@quillstead/types/untested-values'
import { type ActivityId, ArtifactId } from '../domain/identifiers.ts'
import type { ConversationTimelineItem, JsonValue, TimelineItemStatus, TimelineToolCall } from '../domain/snapshot.ts'
import type { LedgerMessage, ProjectedToolCall } from './ledger-message.ts'
import { timeOf } from './message-artifacts.ts'

/** What an item has of its own. The rest comes from its message. */
export type ItemFields = Partial<ConversationTimelineItem> & Pick<ConversationTimelineItem, 'kind'>

export interface ToolItemContext {
  message: Pick<LedgerMessage, 'tool_results'>
  /** The activities that tool calls have begun, by invocation. */
  dispatches: ReadonlyMap<unknown, ActivityId>
  /** What all messages together hold. */
  artifactIds: ReadonlySet<unknown>
}

export function projectToolTimelineItem(
  { message, dispatches, artifactIds }: ToolItemContext,
  call: ProjectedToolCall,
  occurredAt: number,
): ItemFields {
  const { function_name = '', actual_tool_name, runtime_status, invocation_id, error } = call
  // `||` and not `??`, so that a name of nothing but spaces also gives way to the function name.
  const name = actual_tool_name?.trim() || function_name
  // Whatever isn't in the table, such as `pending` or `executing`, is still under way.
  const status = STATUS[call.status] ?? 'streaming'
  // With a runtime status, the error text is only a notice, for example that a result is being
  // verified, and must not count as a failure.
  const hasFailed = !runtime_status && (status === 'failed' || Boolean(error))
  const answer = message.tool_results?.[call.tool_call_id]
  // An object result comes first, then any other value. An empty string, 0 or false is kept as a
  // result.
  const result = (answer?.result ?? answer?.value) as JsonValue | undefined
  return {
    kind: 'tool',
    status,
    text: function_name,
    artifactIds: call.output_artifact_ids.filter((id) => artifactIds.has(id)).map(ArtifactId),
    tool: withoutAbsent<TimelineToolCall>({
      name,
      toolCallId: call.tool_call_id,
      presentationAlias: function_name && function_name !== name ? function_name : undefined,
      runtimeStatus: runtime_status,
      invocationId: invocation_id,
      dispatchActivityId: dispatches.get(invocation_id),
      arguments: call.arguments as TimelineToolCall['arguments'],
      errorCode: call.error_code,
      detail: hasFailed ? error : undefined,
      error: hasFailed || undefined,
      result,
      resultText: typeof result === 'string' ? result : undefined,
      duration: secondsOf(call),
      targetConversationId: targetConversationOf(result),
    }),
    occurredAt,
    updatedAt: timeOf(call.end_time, occurredAt),
  }
}

const STATUS: Readonly<Record<string, TimelineItemStatus | undefined>> = {
  completed: 'completed',
  failed: 'failed',
  error: 'failed',
  cancelled: 'cancelled',
}

/** How long the tool has worked. */
function secondsOf({ start_time, end_time }: ProjectedToolCall): number | undefined {
  const start = timeOf(start_time, NaN)
  const seconds = (timeOf(end_time, NaN) - start) / 1000
  // A missing time is NaN, which fails this comparison just as an end before the start does. From
  // 10,000 to 12,500 ms gives 2.5; equal times give 0, not undefined.
  return seconds >= 0 ? seconds : undefined
}

/** A conversation that the tool has opened or written to. */
function targetConversationOf(result: JsonValue | undefined): string | undefined {
  if (!isJsonObject(result)) return undefined
  // An empty target id falls through to `conversation_id`, and two empty ones to undefined.
  return textOrEmpty(result.target_conversation_id) || textOrEmpty(result.conversation_id) || undefined
}
