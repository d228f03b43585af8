import type { ProductCommandAck } from '@quillstead/types/conversations'
import type { ContentRef } from '@quillstead/types/product-record'
import type { RespondInteractionRequest, RespondWebInteractionRequest } from '@quillstead/types/product-requests'
import { ConversationApplicationError } from '../../conversation/domain/errors.ts'
import type { Cancellation } from '../../shell/support/cancellation-token.ts'
import type { ConversationCommandOf, InteractionResponse } from '../commands/conversation-command.ts'
import { PRODUCT_AGENT_SCHEMA_VERSION } from '../port/product-constants.ts'
import { refusal } from './refusals.ts'
import { cancelRequest, guardedRequest } from './run-commands.ts'
import type { SessionContext } from './session-context.ts'

/** What the user says to the agent's questions. */

export async function resolveApproval(
  session: SessionContext,
  command: ConversationCommandOf<'approval.resolve'>,
  cancellation: Cancellation,
): Promise<ProductCommandAck> {
  session.guard(command, cancellation)
  const decision = DECISIONS.get(command.decision)
  if (!decision) throw new ConversationApplicationError('invalid_input', `Unknown decision: ${command.decision}`)
  const response = { kind: 'approval', decision } as const
  return respondHere(session, command.approvalId, response, command.idempotencyKey)
}

export async function respondInteraction(
  session: SessionContext,
  command: ConversationCommandOf<'interaction.respond'>,
  cancellation: Cancellation,
): Promise<ProductCommandAck> {
  session.guard(command, cancellation)
  const { requestId, response, idempotencyKey } = command
  const isConfirmation = response.kind === 'confirm'
  if (session.options.interactionResponseAuthority === 'web_user_input') {
    const answer = isConfirmation
      ? ({ kind: 'confirmation', confirmed: response.confirmed } as const)
      : await storeAnswer(session, requestId, response)
    return respondOverWeb(session, requestId, answer, idempotencyKey)
  }
  const answer = isConfirmation
    ? ({ kind: 'approval', decision: response.confirmed ? 'approve' : 'deny' } as const)
    : await storeAnswer(session, requestId, response)
  return respondHere(session, requestId, answer, idempotencyKey)
}

export async function cancelInteraction(
  session: SessionContext,
  command: ConversationCommandOf<'interaction.cancel'>,
  cancellation: Cancellation,
): Promise<ProductCommandAck> {
  session.guard(command, cancellation)
  const { requestId, reason, idempotencyKey } = command
  return session.port.cancelInteraction(requestId, cancelRequest(session, reason), idempotencyKey)
}

type ApprovalResponse = Extract<RespondInteractionRequest['response'], { kind: 'approval' }>

/** Only a word that allows something allows it. */
const DECISIONS: ReadonlyMap<string, ApprovalResponse['decision']> = new Map([
  ['once', 'approve'],
  ['approve', 'approve'],
  ['session', 'approve_session'],
  ['deny', 'deny'],
])

async function respondHere(
  session: SessionContext,
  interactionId: string,
  response: RespondInteractionRequest['response'],
  idempotencyKey: string,
): Promise<ProductCommandAck> {
  if (session.options.interactionResponseAuthority !== 'device_user_presence') {
    throw refusal('owner_rejected', 'presenceRequired')
  }
  return session.port.respondInteraction(interactionId, { ...guardedRequest(session), response }, idempotencyKey)
}

async function respondOverWeb(
  session: SessionContext,
  interactionId: string,
  response: RespondWebInteractionRequest['response'],
  idempotencyKey: string,
): Promise<ProductCommandAck> {
  const { port } = session
  if (!port.respondWebInteraction) throw refusal('owner_rejected', 'webReplyUnavailable')
  return port.respondWebInteraction(interactionId, { ...guardedRequest(session), response }, idempotencyKey)
}

/** Answers in the user's own words or choices are content of the conversation. */
async function storeAnswer(
  { port, options }: SessionContext,
  requestId: string,
  response: Exclude<InteractionResponse, { kind: 'confirm' }>,
): Promise<{ kind: 'content'; content_ref: ContentRef }> {
  const utf8 = JSON.stringify(structuredAnswer(response))
  const digest = await options.crypto.sha256(JSON.stringify([requestId, response.kind, utf8]))
  const request = { schema_version: PRODUCT_AGENT_SCHEMA_VERSION, media_type: 'application/json', utf8 } as const
  const { content_ref } = await port.putContent(request, `${options.idempotencyPrefix}-interaction-content:${digest}`)
  return { kind: 'content', content_ref }
}

function structuredAnswer(response: Exclude<InteractionResponse, { kind: 'confirm' }>): object {
  switch (response.kind) {
    case 'single_select':
      return { value: response.value }
    case 'multi_select':
      return { values: response.values }
    case 'text_input':
      return { text: response.text }
    default: {
      const message = `Unsupported structured Interaction response: ${JSON.stringify(response)}`
      throw new ConversationApplicationError('invalid_input', message)
    }
  }
}
