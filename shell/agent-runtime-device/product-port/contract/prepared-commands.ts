import { type DescMessage, fromBinary, type Message, type MessageShape } from '@bufbuild/protobuf'
import { sameEncoding } from '@quillstead/agent-protocol/codec'
import type { CommandMetadata, DeviceDirectModelRoute } from '@quillstead/agent-protocol/runtime'
import { buildCommand, planFor } from '@quillstead/native-device-host/control-plane/command-plans'
import type { WireActor } from './authority.ts'
import { isRecord, type LedgerGuard, refuse, type WireId } from './primitives.ts'

/**
 * The control plane prepares commands and signs them. Before the device gets one, it's taken apart here and compared
 * with what was asked for: who acts, on which conversation, and everything that it says.
 */

const MAX_PREPARED_COMMAND_BYTES = 4 * 1024 * 1024
const MAX_PREPARED_COMMAND_TEXT = Math.ceil(MAX_PREPARED_COMMAND_BYTES / 3) * 4

/** The command shares its byte fields with the decoded text, so these bytes must stay as they are. */
export function decodePreparedCommand<Schema extends DescMessage>(
  prepared: unknown,
  method: string,
  message: Schema,
): MessageShape<Schema> {
  const { method: preparedMethod, commandBase64 } = isRecord(prepared) ? prepared : {}
  if (preparedMethod !== method || typeof commandBase64 !== 'string') return refuse('INVALID_PREPARED_DEVICE_COMMAND')
  if (commandBase64.length > MAX_PREPARED_COMMAND_TEXT) return refuse('INVALID_PREPARED_DEVICE_COMMAND')
  const bytes = Buffer.from(commandBase64, 'base64')
  try {
    const isCanonical = bytes.length > 0 && bytes.toString('base64') === commandBase64
    if (isCanonical && bytes.length <= MAX_PREPARED_COMMAND_BYTES) return fromBinary(message, bytes)
  } catch {
    // No such message: refused like the rest.
  }
  bytes.fill(0)
  return refuse('INVALID_PREPARED_DEVICE_COMMAND')
}

/** The second one stems from earlier versions. */
const COMMAND_SCHEMAS = ['quillstead.runtime.command.v2', 'tavel.runtime.command.v1']

/** A creation has no sequence to expect. */
export type ExpectedGuard = Pick<LedgerGuard, 'homeEpoch'> & Partial<LedgerGuard>

export function assertPreparedMetadata(
  metadata: CommandMetadata | undefined,
  actor: WireActor,
  idempotencyKey: string,
  conversationId: string,
  { homeEpoch, afterConversationSeq }: ExpectedGuard,
): void {
  const guard = metadata?.conversationGuard
  const isExpected =
    metadata !== undefined &&
    COMMAND_SCHEMAS.includes(metadata.schemaVersion) &&
    metadata.idempotencyKey === idempotencyKey &&
    sameId(metadata.actor?.tenantId, actor.tenantId.value) &&
    sameId(metadata.actor?.principalId, actor.principalId.value) &&
    metadata.actor?.principalKind === actor.principalKind &&
    sameId(guard?.conversationId, conversationId) &&
    guard?.expectedHomeEpoch === homeEpoch &&
    guard.expectedConversationSeq === afterConversationSeq
  if (!isExpected) refuse('PREPARED_DEVICE_COMMAND_IDENTITY_MISMATCH')
}

/**
 * Whether a command says what was asked for, and nothing else. How much the model takes is added by the control plane,
 * which knows it better than pages.
 */
export function assertPreparedContents(command: ProductCommand, operation: string, preparation: Preparation): void {
  const { schema } = planFor(operation)
  const { deviceId, request } = preparation
  const expected: ProductCommand = buildCommand({ operation, deviceId, request, names: preparation }, command.metadata)
  if (expected.modelSelection && command.modelSelection) {
    expected.modelSelection.contextWindow = command.modelSelection.contextWindow
  }
  if (!sameEncoding(schema, command, expected)) refuse('PREPARED_DEVICE_COMMAND_IDENTITY_MISMATCH')
}

/** What the control plane has got: the request, and the identifiers beside it. */
interface Preparation {
  deviceId: string
  request: object
  [name: string]: unknown
}

export type ProductCommand = Message & {
  metadata?: CommandMetadata
  modelSelection?: DeviceDirectModelRoute
}

/** What isn't there is no identifier. */
function sameId(id: WireId | undefined, expected: string): boolean {
  return id !== undefined && id.value === expected
}
