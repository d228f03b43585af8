/*
 * Applies the ledger's records about messages to the messages of a projector, and reports the
 * index of the one that changed. Each handler takes the id and the content reference from the
 * event, reads the content and only then creates or changes the message, so a read that fails
 * leaves the messages as they were. An event without an id or a reference changes nothing and
 * gives an empty change. Accepted and committed messages of the user share one path, and a partial
 * answer is a committed one with a few marks added.
 */
import { projectTaskTargetFromEvent } from '@quillstead/agent-runtime-product-client/event-readers'
import { everyMember } from '@quillstead/agent-runtime-product-client/product-record'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import { parsePresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import type { ContentRef } from '@quillstead/types/product-record'
import { textOrEmpty } from '@quillstead/types/untested-values'
import { ChatMessageStatus } from '../../agent-runtime/messages/chat-message.ts'
import { applyImportedProjection, attachmentRefsOf, filesOfAttachments, textsOf, userWordsOf } from './event-data.ts'
import type { ChangedExtras, EventData, LedgerProjectionChange, LedgerProjectionHost } from './projection-types.ts'
import { messageAt } from './stream-items.ts'
import { contentRefOf, decimalOf, enumWordOf, identifierOf } from './wire-readers.ts'

/** Messages as the ledger tells of them. Those of the user come whole, those of the agent have mostly been streamed. */

export function acceptMessage(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
  signal: AbortSignal,
): Promise<LedgerProjectionChange> {
  return showUserMessage(projector, record, data, signal, true)
}

export async function commitMessage(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
  signal: AbortSignal,
): Promise<LedgerProjectionChange> {
  // Roles are told apart by how they end. What is neither the user's nor a system notice is
  // treated as an answer of the agent.
  const role = enumWordOf(data.role)
  if (role.endsWith('_USER')) return showUserMessage(projector, record, data, signal, false)
  const messageId = identifierOf(data.message_id)
  const reference = contentRefOf(data.content_ref)
  if (!messageId || !reference) return {}
  if (role.endsWith('_SYSTEM_NOTICE')) {
    const notice = await projector.contentReader.readTextContent(reference, signal)
    const noticeIndex = projector.ensureSystemMessage(messageId, record.occurred_at)
    messageAt(projector.messages, noticeIndex).content = notice
    return { messageIndex: noticeIndex }
  }

  // What has been streamed for this run so far. Its end goes to the reader along with the
  // reference, cut to the length of the content. A run without a message gives an empty text here.
  const shown = textOrEmpty(projector.messages[projector.runMessageIndex(record.run_id) ?? -1]?.content)
  const text = await projector.contentReader.readTextContent(reference, signal, endOf(shown, reference))
  // Has to come before the aliases are read: a further message of the same run gets its id entered
  // there by this call.
  const messageIndex = projector.ensureAssistantMessage(messageId, record.run_id, record.occurred_at)
  const message = messageAt(projector.messages, messageIndex)
  // An answer may consist of several messages, which are shown as one.
  const isFurther = (message.extra_data?.message_aliases ?? []).includes(messageId)
  const before = textOrEmpty(message.content)
  // With "Let me look. Found it." on show, a commit of "Found it." changes nothing, as the end is
  // already there. If only "Let me look. " had been streamed, the further message is added behind
  // it. The first message of an answer replaces what is shown if that ends differently.
  if (!before.endsWith(text)) message.content = isFurther ? before + text : text
  // The earlier members are kept, among them the aliases that later commits depend on.
  message.extra_data = {
    ...message.extra_data,
    ledger_record_id: record.record_id,
    ledger_conversation_seq: record.conversation_seq,
    attachment_refs: attachmentRefsOf(data.attachment_refs),
  }
  return { messageIndex }
}

/** The agent has stopped in the middle of it. */
export async function commitPartOfMessage(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
  signal: AbortSignal,
): Promise<LedgerProjectionChange> {
  // The text is settled by the ordinary commit; only the state is added here. Without a message
  // there is nothing to mark.
  const change = await commitMessage(projector, record, data, signal)
  if (change.messageIndex === undefined) return change
  const message = messageAt(projector.messages, change.messageIndex)
  message.status = ChatMessageStatus.COMPLETED
  message.streaming = false
  // PARTIAL_MESSAGE_REASON_CANCELLED, for example, becomes "cancelled".
  const partial_reason = enumWordOf(data.reason).replace('PARTIAL_MESSAGE_REASON_', '').toLowerCase()
  message.extra_data = { ...message.extra_data, partial_reason }
  return change
}

/** A message of the time before the ledger. */
export async function importMessage(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
  signal: AbortSignal,
): Promise<LedgerProjectionChange> {
  const messageId = identifierOf(data.message_id)
  const reference = contentRefOf(data.content_ref)
  if (!messageId || !reference) return {}
  // The projection is optional. If there is one, it is read before any message is touched, just
  // like the text.
  const projectionRef = contentRefOf(data.projection_ref)
  const text = await projector.contentReader.readTextContent(reference, signal)
  const projection = projectionRef && (await projector.contentReader.readJsonContent(projectionRef, signal))

  const attachmentRefs = attachmentRefsOf(data.attachment_refs)
  // Whatever isn't from the user is imported as an answer.
  const messageIndex = enumWordOf(data.role).endsWith('_USER')
    ? projector.upsertUserMessage({ messageId, text, attachmentRefs, record, extras: {} })
    : projector.ensureAssistantMessage(messageId, record.run_id, record.occurred_at)
  const message = messageAt(projector.messages, messageIndex)
  message.content = text
  message.files = filesOfAttachments(attachmentRefs)
  applyImportedProjection(message, projection)
  // Comes after the imported projection has been applied, so the provenance holds whatever that
  // has put into extra_data.
  message.extra_data = {
    ...message.extra_data,
    migration_provenance: {
      producer: 'importer',
      legacy_message_id: textOrEmpty(data.legacy_message_id),
      source_sequence: decimalOf(data.source_sequence),
    },
  }
  return { messageIndex }
}

/** A new message says everything of itself: what it leaves out, it doesn't have. */
async function showUserMessage(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
  signal: AbortSignal,
  isNew: boolean,
): Promise<LedgerProjectionChange> {
  const messageId = identifierOf(data.message_id)
  const reference = contentRefOf(data.content_ref)
  if (!messageId || !reference) return {}
  const raw = await projector.contentReader.readTextContent(reference, signal)
  const { text, channelProvider, channelSender } = userWordsOf(reference, raw)
  // For a new message a missing extra is null, which upsertUserMessage writes as undefined over an
  // earlier value. A later commit gives undefined instead: it says nothing about that extra.
  const absent = isNew ? null : undefined
  const messageIndex = projector.upsertUserMessage({
    messageId,
    text,
    attachmentRefs: attachmentRefsOf(data.attachment_refs),
    record,
    channelProvider,
    channelSender,
    extras: everyMember<ChangedExtras>()({
      requested_skill_refs: isNew || data.requested_skill_refs ? textsOf(data.requested_skill_refs) : undefined,
      presentation_template: parsePresentationTemplateRef(data.presentation_template) ?? absent,
      project_task_target: projectTaskTargetFromEvent(data.project_task_target) ?? absent,
    }),
  })
  return { messageIndex }
}

/** As much of the text as the content is long. */
function endOf(text: string, { byte_length }: ContentRef): string {
  // The length counts bytes, so the text is cut as UTF-8: "abcdef" with a length of 4 gives
  // "cdef", and a shorter text comes back whole. With ignoreBOM a byte order mark stays in the
  // text instead of being swallowed. A cut through the middle of a character leaves a replacement
  // character at the start.
  const bytes = new TextEncoder().encode(text)
  return new TextDecoder('utf-8', { ignoreBOM: true }).decode(
    bytes.subarray(Math.max(0, bytes.length - Number(byte_length))),
  )
}
