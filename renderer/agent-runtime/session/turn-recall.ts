import type { ProductCommandAck, ProductConversation } from '@quillstead/types/conversations'
import type { ContentRef, LedgerPosition } from '@quillstead/types/product-record'
import { parseProjectTaskTarget } from '@quillstead/types/project-task-target'
import { decodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import { everyMember, withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import type { ShownExtras } from '../../conversation/domain/message-extras.ts'
import type { ConversationSnapshot } from '../../conversation/domain/snapshot.ts'
import type { LedgerMessage } from '../../conversation/ledger/ledger-message.ts'
import { mapRunSourceMessages } from '../../conversation/ledger/run-source-messages.ts'
import { normalizePresentationTemplateRef } from '../../shell/support/presentation-template-ref.ts'
import { failureCodeOf } from '../port/errors.ts'
import { PRODUCT_AGENT_SCHEMA_VERSION } from '../port/product-constants.ts'
import { findMessageRecordId } from './message-record.ts'
import { refusal } from './refusals.ts'
import { isCursorConflict, MAX_CURSOR_REFRESHES, refreshAfterWrite } from './run-commands.ts'
import type { SessionContext } from './session-context.ts'

/** Names a turn by whatever its row knows. */
export interface TurnTarget {
  readonly messageId?: string
  readonly turnId?: string
  readonly clientMessageId?: string
  readonly runId?: string
}

/** A message that the user has taken back, to be changed and sent again. */
export interface RecalledDraft extends ShownExtras {
  text: string
  attachments: RecalledAttachment[]
}

export interface RecalledAttachment {
  id: string
  name: string
  mediaType: string
  size: number
  status: 'ready'
  /** Absent as long as the agent hasn't got the content. */
  contentRef?: ContentRef
  previewUrl?: string
}

/** Puts a message where the user can change it. */
export type KeepDraft = (draft: RecalledDraft) => void

/** Where the conversation has also gone on. */
export interface OtherWay {
  readonly branchId: string
  /** The last message of the user's that both ways have. */
  readonly afterMessageId: string
  /** How the next one begins there. */
  readonly text: string
  /** With those of the agent. */
  readonly messageCount: number
}

/**
 * Takes a message of the user's back, with everything after it, once its words are safe. Whatever the agent still does
 * is called off before. Answers the conversation without it.
 */
export async function recallTurn(
  session: SessionContext,
  target: TurnTarget,
  keep: KeepDraft,
): Promise<ConversationSnapshot> {
  const { conversationId, port, options, durable } = session
  await durable.open()
  const message = findUserMessage(session, target) ?? refuseMissing()
  const messageId = idOf(message)
  keep(draftOf(message))

  const { active_run_ids } = await port.getConversation(conversationId)
  for (const runId of active_run_ids) {
    const key = `${options.idempotencyPrefix}-recall-cancel:${messageId}:${runId}`
    await writeAtLedgerEnd(session, async ({ active_run_ids: active }, head) => {
      // Runs end by themselves, too, or with the one that began them.
      if (!active.includes(runId)) return undefined
      return port.cancelRun(runId, { ...head, conversation_id: conversationId, reason: 'user_requested' }, key)
    })
  }
  await writeAtLedgerEnd(session, (_conversation, head) => {
    const request = { ...head, reason: 'user_requested_edit' }
    return port.retractMessage(conversationId, messageId, request, `${options.idempotencyPrefix}-recall:${messageId}`)
  })
  await refreshAfterWrite(session)
  return session.lastProjection()
}

/** Lets the conversation go on from that turn. What came after it stays in the branch that is left. */
export async function branchAtTurn(session: SessionContext, target: TurnTarget): Promise<void> {
  const { conversationId, port, options, durable } = session
  await durable.open()
  requireRest(session)
  const question = findUserMessage(session, target) ?? findQuestion(session, target) ?? refuseMissing()
  const recordId = await findMessageRecordId(session, question)
  if (!recordId) {
    const message = 'The selected message has no durable Ledger branch point'
    throw refusal('owner_rejected', 'branchUnavailable', { message })
  }
  const branchId = options.crypto.randomUuid()
  await writeAtLedgerEnd(session, ({ active_context_branch_id: parent_branch_id }, head) => {
    const request = withoutAbsent({ ...head, branch_id: branchId, parent_branch_id, fork_from_record_id: recordId })
    const key = `${options.idempotencyPrefix}-branch:${recordId}:${branchId}`
    return port.forkConversationContext(conversationId, request, key)
  })
  await activateBranch(session, branchId, branchId)
}

export async function listOtherWays({ conversationId, port }: SessionContext): Promise<OtherWay[]> {
  const { other_ways = [] } = await port.getConversation(conversationId)
  return other_ways.map(({ branch_id, after_message_id, text, message_count }) => {
    return { branchId: branch_id, afterMessageId: after_message_id, text, messageCount: message_count }
  })
}

/** Shows that way in place of the present one. */
export async function takeOtherWay(session: SessionContext, { branchId }: OtherWay): Promise<void> {
  await session.durable.open()
  requireRest(session)
  // It can be taken more than once.
  await activateBranch(session, branchId, session.options.crypto.randomUuid())
}

function requireRest({ projector }: SessionContext): void {
  if (projector.activeRunIds.size === 0) return
  const message = 'The context branch cannot change while a run is active'
  throw refusal('owner_rejected', 'branchWhileRunning', { message })
}

async function activateBranch(session: SessionContext, branchId: string, attemptId: string): Promise<void> {
  const { conversationId, port, options } = session
  await writeAtLedgerEnd(session, (_conversation, head) => {
    const key = `${options.idempotencyPrefix}-branch-activate:${attemptId}`
    return port.activateContextBranch(conversationId, branchId, head, key)
  })
  await refreshAfterWrite(session)
}

/** Writes from the end of the ledger as it is now, and again when that has moved on or the run has just ended. */
async function writeAtLedgerEnd(
  { conversationId, port }: SessionContext,
  write: (conversation: ProductConversation, head: LedgerHead) => Promise<ProductCommandAck | undefined>,
): Promise<void> {
  for (let retries = 0; ; retries++) {
    const conversation = await port.getConversation(conversationId)
    const expected_cursor = decodeAgentLedgerCursor(conversation.latest_cursor)
    try {
      await write(conversation, { schema_version: PRODUCT_AGENT_SCHEMA_VERSION, expected_cursor })
      return
    } catch (error) {
      const hasMovedOn = isCursorConflict(error) || failureCodeOf(error) === 'RUN_TERMINAL'
      if (!hasMovedOn || retries === MAX_CURSOR_REFRESHES) throw error
    }
  }
}

interface LedgerHead {
  schema_version: typeof PRODUCT_AGENT_SCHEMA_VERSION
  expected_cursor: LedgerPosition
}

function findUserMessage({ projector }: SessionContext, target: TurnTarget): LedgerMessage | undefined {
  const ids = idsOf(target)
  return projector.messages.find((message) => message.type === 'user' && ids.has(idOf(message)))
}

/** The message that an answer is about. */
function findQuestion(session: SessionContext, target: TurnTarget): LedgerMessage | undefined {
  const { conversationId, projector } = session
  const ids = idsOf(target)
  const answer = projector.messages.find(
    ({ id, type, extra_data }) =>
      type === 'ai' &&
      [id, extra_data?.message_id, ...(extra_data?.message_aliases ?? [])].some((name) => ids.has(name)),
  )
  const runId = target.runId ?? answer?.extra_data?.run_id ?? ''
  const messageId = mapRunSourceMessages(conversationId, projector.messages, projector.runs).get(runId)
  return messageId === undefined ? undefined : findUserMessage(session, { messageId })
}

function idsOf({ messageId, turnId, clientMessageId }: TurnTarget): ReadonlySet<string | undefined> {
  return new Set([messageId, turnId, clientMessageId].map((id) => id?.trim()).filter(Boolean))
}

function idOf({ id, extra_data }: LedgerMessage): string {
  return extra_data?.message_id ?? id
}

function draftOf({ content, extra_data = {} }: LedgerMessage): RecalledDraft {
  const { attachment_refs = [], project_task_target, presentation_template, requested_skill_refs } = extra_data
  return everyMember<RecalledDraft>()({
    text: typeof content === 'string' ? content : '',
    attachments: attachment_refs.map(({ content_ref, display_name }) => ({
      id: content_ref.content_id,
      name: display_name,
      mediaType: content_ref.media_type,
      size: Number(content_ref.byte_length),
      status: 'ready',
      contentRef: content_ref,
    })),
    projectTaskTarget: parseProjectTaskTarget(project_task_target),
    presentationTemplate: normalizePresentationTemplateRef(presentation_template),
    requestedSkillRefs: requested_skill_refs && [...requested_skill_refs],
  })
}

function refuseMissing(): never {
  throw refusal('not_found', 'messageGone', { message: 'The Runtime message was not found' })
}
