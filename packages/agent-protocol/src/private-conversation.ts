import { create, type MessageInitShape } from '@bufbuild/protobuf'
import { v4 } from 'uuid'
import type { ActorSchema } from '../gen/quillstead/agent/v1/common_pb.js'
import { ConversationKind } from '../gen/quillstead/agent/v1/conversation_records_pb.js'
import {
  type CreateConversationCommand,
  CreateConversationCommandSchema,
} from '../gen/quillstead/agent/v1/runtime_pb.js'
import { commandId } from './command-id.ts'
import { timestampFromMs } from './timestamp.ts'

export interface PrivateConversation {
  actor: MessageInitShape<typeof ActorSchema> & { tenantId: { value: string } }
  deviceId: string
  conversationId: string
  title: string
  workspaceId?: string
  now?: number
}

const TIME_TO_EXECUTE_MS = 30_000

/**
 * The command that creates a private conversation. The device takes it without the control plane's signature, so that
 * a conversation can begin at once; the cloud is told later. However often it is built, its id is the same.
 */
export function privateConversationCommand({
  actor,
  deviceId,
  conversationId: id,
  title,
  workspaceId,
  now = Date.now(),
}: PrivateConversation): CreateConversationCommand {
  const idempotencyKey = privateConversationKey(id)
  const conversationId = { value: id }
  return create(CreateConversationCommandSchema, {
    metadata: {
      schemaVersion: 'quillstead.runtime.command.v2',
      commandId: { value: commandId(actor.tenantId.value, 'create_conversation', idempotencyKey) },
      actor,
      idempotencyKey,
      issuedAt: timestampFromMs(now),
      deadline: timestampFromMs(now + TIME_TO_EXECUTE_MS),
      correlationId: { value: v4() },
      conversationGuard: { conversationId, expectedHomeEpoch: 1n },
      traceContext: { traceparent: `00-${randomHex(32)}-${randomHex(16)}-01` },
    },
    conversationId,
    kind: ConversationKind.DIRECT,
    title,
    controlHome: { home: { case: 'device', value: { deviceId: { value: deviceId } } } },
    workspaceId: workspaceId ? { value: workspaceId } : undefined,
  })
}

/** Odd, but fixed: ledgers hold it, and whoever registers the conversation later has to come to the same one. */
export function privateConversationKey(conversationId: string): string {
  return `desktop-rust-create:${conversationId}`
}

function randomHex(digits: number): string {
  return v4().replaceAll('-', '').slice(0, digits)
}
