import { randomBytes, randomUUID } from 'node:crypto'
import { create } from '@bufbuild/protobuf'
import { commandId } from '@quillstead/agent-protocol/command-id'
import { ConversationKind } from '@quillstead/agent-protocol/conversation_records'
import { type CreateConversationCommand, CreateConversationCommandSchema } from '@quillstead/agent-protocol/runtime'
import type { CreateConversationRequest } from '@quillstead/types/product-requests'
import type { WireActor } from './authority.ts'
import { refuse, timestampFromMs } from './primitives.ts'

const TIME_TO_EXECUTE_MS = 30_000

/**
 * The command that creates a private conversation. The device takes it without the control plane's signature, so that
 * a conversation can begin at once; the cloud is told later. However often it is built, its id is the same.
 */
export function privateConversationCommand({
  actor,
  deviceId,
  request,
  idempotencyKey,
  now = Date.now(),
}: {
  actor: WireActor
  deviceId: string
  request: CreateConversationRequest
  idempotencyKey: string
  now?: number
}): CreateConversationCommand {
  const { kind, title, conversation_id, workspace_id } = request
  if (kind !== 'direct' || idempotencyKey !== privateConversationKey(conversation_id)) {
    return refuse('INVALID_PRIVATE_CONVERSATION_IDENTITY')
  }
  const conversationId = { value: conversation_id }
  return create(CreateConversationCommandSchema, {
    metadata: {
      schemaVersion: 'quillstead.runtime.command.v2',
      commandId: { value: commandId(actor.tenantId.value, 'create_conversation', idempotencyKey) },
      actor,
      idempotencyKey,
      issuedAt: timestampFromMs(now),
      deadline: timestampFromMs(now + TIME_TO_EXECUTE_MS),
      correlationId: { value: randomUUID() },
      conversationGuard: { conversationId, expectedHomeEpoch: 1n },
      traceContext: { traceparent: `00-${randomBytes(16).toString('hex')}-${randomBytes(8).toString('hex')}-01` },
    },
    conversationId,
    kind: ConversationKind.DIRECT,
    title,
    controlHome: { home: { case: 'device', value: { deviceId: { value: deviceId } } } },
    workspaceId: workspace_id ? { value: workspace_id } : undefined,
  })
}

/** Odd, but fixed: ledgers hold it, and whoever registers the conversation later has to come to the same one. */
export function privateConversationKey(conversationId: string): string {
  return `desktop-rust-create:${conversationId}`
}
