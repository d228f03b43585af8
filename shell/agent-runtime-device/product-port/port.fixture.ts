/*
 * Supplies the identities, device replies and control plane with which the tests build a product
 * port. `createTestPort` joins an in-memory device client to `testControlPlane`, whose commands
 * come from the real `prepareCommand` and can be altered before the port sees them. The replies
 * use the same tenant, principal and conversation as the port's context, so they're accepted by
 * default, and a test changes single fields to make them disagree.
 */
import { create, fromBinary, type Message, toBinary } from '@bufbuild/protobuf'
import type { DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import { inMemoryClient } from '@quillstead/agent-device/src/in-memory-client.fixture'
import { PrincipalKind } from '@quillstead/agent-protocol/common'
import { ParticipantKind } from '@quillstead/agent-protocol/conversation_records'
import { CommandDisposition } from '@quillstead/agent-protocol/runtime'
import { DIGEST, id, TIME, uuid } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { encodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import { planFor } from '@quillstead/native-device-host/control-plane/command-plans'
import { prepareCommand } from '@quillstead/native-device-host/control-plane/prepare-command'
import type { CommandControlPlane } from './port-parts.ts'
import {
  createRuntimeProductPort,
  type RuntimeProductPort,
  type RuntimeProductPortOptions,
} from './runtime-product-port.ts'

/** Who asks, from where, and about what. */
export const TENANT = uuid(1)
export const PRINCIPAL = uuid(2)
export const DEVICE = uuid(3)
/**
 * Each party has its own number, so a mix-up of two ids shows as a mismatch in a test.
 */
export const CONVERSATION = uuid(4)
export const PARTICIPANT = uuid(5)

/**
 * The port takes its actor from here; the control plane below has its own copy, and both must name
 * the same tenant and principal.
 */
export const PRODUCT_CONTEXT = {
  deviceId: DEVICE,
  actor: { tenantId: TENANT, principalId: PRINCIPAL, principalKind: PrincipalKind.USER },
  executionGrantTrustRoot: { verified: true, keyringId: 'keys' },
  osVaultModelCredentialBinding: { verified: true, fingerprint: 'vault', expiresAtUnixMs: 1 },
}

/**
 * Points to epoch 1 and sequence 9, the same place as `latestCursor` in `conversationReply`.
 */
export const CURSOR = { conversation_id: CONVERSATION, home_epoch: '1', after_conversation_seq: '9' }
export const CURSOR_TEXT = encodeAgentLedgerCursor({ ...CURSOR })

/** What the device tells of a run that has begun. */
export function ledgerRecord(sequence: bigint) {
  // `as const` keeps the `case` names as literal types, which the protocol's unions need to tell
  // their members apart.
  return {
    schemaVersion: 'quillstead.ledger-record.v1',
    recordId: id(1),
    tenantId: { value: TENANT },
    conversationId: { value: CONVERSATION },
    conversationSeq: sequence,
    homeEpoch: 1n,
    occurredAt: TIME,
    committedAt: TIME,
    correlationId: id(5),
    payloadHash: DIGEST,
    payload: { case: 'domainEvent', value: { event: { case: 'runStarted', value: {} } } },
  } as const
}

/**
 * The principal is the one who asks, so the conversation counts the caller among its participants.
 */
const USER = {
  participantId: { value: PARTICIPANT },
  kind: ParticipantKind.USER,
  principalRef: { value: PRINCIPAL },
  joinedAt: TIME,
}

/** The device's answer to whoever reads the conversation, with some of its fields changed. */
export function conversationReply(part: object = {}, replyPart: object = {}) {
  // `part` replaces whole fields and isn't merged into them. Changing `homeEpoch` here leaves the
  // cursor below at epoch 1, so a consistent reply from a later epoch has to change `latestCursor`
  // through `replyPart` too.
  const conversation = {
    tenantId: { value: TENANT },
    conversationId: { value: CONVERSATION },
    kind: 1,
    lifecycle: 1,
    homeEpoch: 1n,
    executionOwnerParticipantId: id(6),
    participants: [USER, { ...USER, participantId: id(6), kind: ParticipantKind.AGENT }],
    createdAt: TIME,
    updatedAt: TIME,
    ...part,
  }
  const latestCursor = { conversationId: { value: CONVERSATION }, homeEpoch: 1n, afterConversationSeq: 9n }
  return { conversation, latestCursor, ...replyPart }
}

/**
 * The command id is fixed at `id(7)` whatever command was sent, which lets a test recognise this
 * acknowledgement in a receipt.
 */
export const ACK = {
  commandId: id(7),
  disposition: CommandDisposition.COMMITTED,
  committedAt: TIME,
  lastConversationSeq: 12n,
}

/** Changes a command between the control plane and the port. */
export type AlterCommand = (command: Message) => void

/**
 * A port over the real client and the real builder of commands. What the device is asked for is answered by `handlers`;
 * whatever else reaches it fails the test.
 */
export function createTestPort(
  handlers: DeviceHandlers,
  { alter, ...options }: Partial<RuntimeProductPortOptions> & { alter?: AlterCommand } = {},
): RuntimeProductPort {
  // The options come last and win. A test that passes its own `controlPlane` therefore loses the
  // effect of `alter`, which is bound only into the default one. In the same way, a
  // `getConversation` handler replaces the default answer.
  return createRuntimeProductPort({
    runtimeClient: inMemoryClient({ getConversation: () => conversationReply(), ...handlers }),
    productContext: PRODUCT_CONTEXT,
    controlPlane: testControlPlane(alter),
    ...options,
  })
}

type CommandActor = Parameters<typeof prepareCommand>[0]['actor']
/**
 * The kind is the text `USER` here, whereas the product context uses the enum value.
 */
const ACTOR: CommandActor = { tenantId: TENANT, principalId: PRINCIPAL, principalKind: 'USER' }

/**
 * Another actor can be given to prepare commands in a name other than that of the port's context.
 */
export function testControlPlane(alter?: AlterCommand, actor: CommandActor = ACTOR): CommandControlPlane {
  // Binds an operation name and returns its preparer. The type of one preparer is used for all,
  // since they share this body.
  const prepare =
    (name: string): CommandControlPlane['prepareSubmitMessage'] =>
    async ({ deviceId, request, idempotencyKey, method, ...names }) => {
      // A method named in the call goes before the bound name, so one preparer can serve several
      // resource commands.
      const operation = typeof method === 'string' ? method : name
      const sign = () => new Uint8Array(64)
      // `names` holds whatever else the caller passed beyond the four fields taken out above.
      const order = { operation, deviceId, actor, request, idempotencyKey, names, sign }
      const prepared = prepareCommand(order)
      if (!alter) return prepared
      const { schema } = planFor(operation)
      // `alter` changes the decoded message in place, so the command has to be unpacked first and
      // encoded again afterwards.
      const command = fromBinary(schema, Buffer.from(prepared.commandBase64, 'base64'))
      alter(command)
      const { $typeName: _, ...fields } = command
      // Rebuilding from plain fields makes `create` initialise what `alter` put in as bare
      // objects. Only the encoded command is replaced: everything else in `prepared` still
      // describes the command as it was before the change.
      return { ...prepared, commandBase64: Buffer.from(toBinary(schema, create(schema, fields))).toString('base64') }
    }
  const acknowledge = async () => {}
  // Recovery prepares the same operation as creation, so both yield a creation command.
  return {
    prepareCreateConversation: prepare('createConversation'),
    prepareRecoverConversationCreation: prepare('createConversation'),
    prepareSubmitMessage: prepare('submitMessage'),
    prepareEditAndResubmitMessage: prepare('editAndResubmitMessage'),
    prepareRetryRun: prepare('retryRun'),
    prepareForkConversationContext: prepare('forkConversationContext'),
    prepareActivateContextBranch: prepare('activateContextBranch'),
    prepareRetractMessage: prepare('retractMessage'),
    prepareCancelRun: prepare('cancelRun'),
    prepareResumeRun: prepare('resumeRun'),
    prepareEnqueueRunControl: prepare('enqueueRunControl'),
    prepareRespondInteraction: prepare('respondInteraction'),
    prepareCancelInteraction: prepare('cancelInteraction'),
    prepareArchiveConversation: prepare('archiveConversation'),
    prepareSetConversationTitle: prepare('setConversationTitle'),
    prepareResourceCommand: prepare(''),
    acknowledgeCreateConversation: acknowledge,
    acknowledgeRecoveredConversationCreation: acknowledge,
  }
}
