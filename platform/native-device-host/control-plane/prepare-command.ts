/*
 * Builds a command from a request, has its digest signed, and packs it together with the grant as
 * base64 protobuf. The operation's plan supplies the schema and the protocol's method name, and
 * the metadata is put together once, with the id, the deadline and the place in the conversation.
 * The command is then built twice from that metadata: first without a grant, for the digest, then
 * with it.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto'
import { type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { commandId } from '@quillstead/agent-protocol/command-id'
import { PrincipalKind } from '@quillstead/agent-protocol/common'
import type { CommandMetadataSchema } from '@quillstead/agent-protocol/runtime'
import { timestampFromMs } from '@quillstead/agent-protocol/timestamp'
import { textOrEmpty } from '@quillstead/types/untested-values'
import type { DeviceActor } from '../runtime/process-bootstrap.ts'
import { type Fields, fieldsOf, u64 } from './command-fields.ts'
import { buildCommand, type CommandContents, planFor } from './command-plans.ts'

/** A signed protocol command in canonical base64. */
export interface PreparedCommand {
  method: string
  commandBase64: string
}

export interface CommandOrder extends CommandContents {
  actor: DeviceActor
  idempotencyKey: string
  /** Vouches for the command by its digest. */
  sign(command: { method: string; commandId: string; commandSha256: string }): Uint8Array
}

const TIME_TO_EXECUTE_MS = 30_000

export function prepareCommand(order: CommandOrder): PreparedCommand {
  const { operation, actor, request, idempotencyKey, names, sign } = order
  const { schema, method = operation } = planFor(operation)

  // Only the tenant, the operation and the idempotency key go in, no time or chance, so a repeat
  // with the same key hands over the same input. `submitMessage` goes in as `submit_message`.
  const id = commandId(actor.tenantId, snakeCase(operation), idempotencyKey)
  const metadata: MessageInitShape<typeof CommandMetadataSchema> = {
    schemaVersion: 'quillstead.runtime.command.v2',
    commandId: { value: id },
    actor: {
      tenantId: { value: actor.tenantId },
      principalId: { value: actor.principalId },
      principalKind: PrincipalKind[actor.principalKind],
    },
    idempotencyKey,
    issuedAt: timestampFromMs(Date.now()),
    deadline: timestampFromMs(Date.now() + TIME_TO_EXECUTE_MS),
    correlationId: { value: randomUUID() },
    conversationGuard: conversationGuard(fieldsOf(request), names),
    traceContext: { traceparent: `00-${randomBytes(16).toString('hex')}-${randomBytes(8).toString('hex')}-01` },
  }
  // Both encodings share one `metadata`, so times and random ids agree and the grant is the only
  // difference. Whoever checks the digest has to leave the grant out first.
  const encode = (executionGrant?: Uint8Array) => toBinary(schema, buildCommand(order, { ...metadata, executionGrant }))

  const commandSha256 = createHash('sha256').update(encode()).digest('hex')
  const grant = sign({ method, commandId: id, commandSha256 })
  // Callers get the operation's name back, while `sign` was given the protocol's; for
  // `activateContextBranch` the two differ.
  return { method: operation, commandBase64: Buffer.from(encode(grant)).toString('base64') }
}

/** Where the sender saw the conversation's end. A creation can't have seen any. */
function conversationGuard(request: Fields, names: Fields) {
  // A cursor in the request goes before the one that stands beside it.
  const cursor = request.expected_cursor ?? names.expectedCursor
  const conversationId = { value: textOrEmpty(names.conversationId ?? request.conversation_id) }
  if (cursor === undefined) return { conversationId, expectedHomeEpoch: 1n }
  const { home_epoch, after_conversation_seq } = fieldsOf(cursor)
  return {
    conversationId,
    expectedHomeEpoch: u64(home_epoch),
    expectedConversationSeq: u64(after_conversation_seq),
  }
}

function snakeCase(name: string): string {
  return name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
}
