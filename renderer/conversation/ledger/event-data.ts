import { failureWord } from '@quillstead/agent-runtime-product-client/runtime-failure'
import { decodeChannelIngressText } from '@quillstead/types/channel-messages'
import { type JsonObject, membersOrNone } from '@quillstead/types/json-object'
import type { ContentRef } from '@quillstead/types/product-record'
import type { AttachmentRef } from '@quillstead/types/projection'
import { listOrEmpty, textOrEmpty } from '@quillstead/types/untested-values'
import { ChatMessageStatus } from '../../agent-runtime/messages/chat-message.ts'
import type { LedgerMessage } from './ledger-message.ts'
import type { EventData } from './projection-types.ts'
import { contentRefOf, membersOrUndefined, someTextOf } from './wire-readers.ts'

/** Parts of events that several of them have. What is absent or broken gives nothing. */

export function contentRefsOf(value: unknown): ContentRef[] {
  return listOrEmpty(value)
    .map(contentRefOf)
    .filter((reference) => reference !== undefined)
}

export function attachmentRefsOf(value: unknown): AttachmentRef[] {
  return listOrEmpty(value).flatMap((element) => {
    const attachment = membersOrUndefined(element)
    const content_ref = contentRefOf(attachment?.content_ref)
    return content_ref ? [{ content_ref, display_name: textOrEmpty(attachment?.display_name) }] : []
  })
}

/** Attachments as chat messages list them. */
export function filesOfAttachments(attachments: readonly AttachmentRef[]): Record<string, unknown>[] {
  return attachments.map(({ content_ref, display_name }) => ({
    id: content_ref.content_id,
    name: display_name,
    type: content_ref.media_type,
    size: Number(content_ref.byte_length),
    content_ref,
  }))
}

export function textsOf(value: unknown): string[] {
  return listOrEmpty(value).filter((element) => typeof element === 'string' && element !== '') as string[]
}

/** What the content of a user's message says. Of attachments without a word it is a blank, which nobody has written. */
export function userWordsOf(
  { media_type }: ContentRef,
  content: string,
): { text: string; channelProvider?: string; channelSender?: string } {
  return decodeChannelIngressText(media_type, content) ?? { text: content.trim() && content }
}

/** The key behind references to models and tools. */
export function keyOf(value: unknown, field: 'route_key' | 'schema_key' | 'key'): string | undefined {
  return someTextOf(membersOrUndefined(value)?.[field]) ?? someTextOf(value)
}

/** What the user may read of a failure. */
export function failureTextOf(data: EventData): string | undefined {
  return someTextOf(membersOrUndefined(data.error)?.safe_message) ?? someTextOf(data.reason)
}

/** The failure's word of the closed list, such as "policy_denied". */
export function failureCodeOf(data: EventData): string | undefined {
  return failureWord(membersOrUndefined(data.error)?.code) || undefined
}

/** Of a message from before the ledger: what its old form showed beside its text. */
export function applyImportedProjection(message: LedgerMessage, projection: unknown): void {
  message.status = ChatMessageStatus.COMPLETED
  message.streaming = false
  const imported: JsonObject = membersOrNone(projection)
  if (imported.schema !== 'tavel.migration.message-projection.v1') return
  const { interaction_flow, tool_calls, artifacts, reasoning, extra_data } = imported
  if (Array.isArray(interaction_flow)) message.interaction_flow = interaction_flow
  if (Array.isArray(tool_calls)) message.tool_calls = tool_calls
  if (Array.isArray(artifacts)) message.artifacts = artifacts
  if (typeof reasoning === 'string') message.reasoning = reasoning
  const { message_id, conversation_id, run_id, participant_id } = message.extra_data ?? {}
  // Its names are those of the ledger, or nobody finds it.
  const names = { message_id, conversation_id, run_id, participant_id }
  message.extra_data = { ...message.extra_data, ...membersOrUndefined(extra_data), ...names }
}
