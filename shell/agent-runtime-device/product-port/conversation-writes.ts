/*
 * Carries conversation writes to the device's runtime and turns its replies into receipts. An
 * ordinary write is tested, prepared by the control plane, compared with what was asked and only
 * then executed. A direct conversation is created from a command built here, without the control
 * plane; an automation's creation is prepared there and acknowledged to it afterwards.
 * Reconciliation later has the runtime confirm a direct creation and passes that receipt on. One
 * idempotency key accompanies a write through all its steps.
 */
import type { Message } from '@bufbuild/protobuf'
import { privateConversationCommand, privateConversationKey } from '@quillstead/agent-protocol/private-conversation'
import { type CommandAck, CommandAckSchema, CreateConversationCommandSchema } from '@quillstead/agent-protocol/runtime'
import { PRODUCT_SCHEMA } from '@quillstead/agent-runtime-product-client/scalars'
import { planFor } from '@quillstead/native-device-host/control-plane/command-plans'
import type { CONVERSATION_COMMANDS } from '@quillstead/native-device-host/control-plane/conversation-commands'
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import type { ProductCommandAck } from '@quillstead/types/conversations'
import type { CreateConversationRequest } from '@quillstead/types/product-requests'
import { parseProjectTaskTarget } from '@quillstead/types/project-task-target'
import type { PlainMessage } from '@quillstead/types/plain-message'
import {
  assertPreparedContents,
  assertPreparedMetadata,
  decodePreparedCommand,
  type ProductCommand,
} from './contract/prepared-commands.ts'
import {
  canonicalUuid,
  normalizedIdempotencyKey,
  productExpectedCursor,
  type ProductRequest,
  refuse,
} from './contract/primitives.ts'
import * as requests from './contract/write-requests.ts'
import { activeUserParticipant, transportAdmissionContext } from './conversation-context.ts'
import { type PortParts, replyBytes } from './port-parts.ts'
import { getConversation } from './reads.ts'

/**
 * Creation is left out because it has functions of its own below.
 */
export type ConversationWriteMethod = Exclude<keyof typeof CONVERSATION_COMMANDS, 'createConversation'>

interface ConversationWrite {
  /** Tests a request. Those that name their conversation themselves don't look at the second argument. */
  accept: (value: unknown, conversationId: string) => ProductRequest
  /** What a command must also name of the conversation. */
  context?: (parts: PortParts, conversationId: string, homeEpoch: bigint) => Promise<{ participantId: string }>
}

/**
 * The type demands an entry for each method, so a new command doesn't compile until its test is
 * named. The three methods with `transportAdmissionContext` also get a transport namespace, while
 * enqueueing and resuming need the participant alone. Methods without a context save a read of the
 * conversation.
 */
const WRITES: Record<ConversationWriteMethod, ConversationWrite> = {
  submitMessage: { accept: requests.productSubmitMessageRequest, context: transportAdmissionContext },
  editAndResubmitMessage: { accept: requests.productEditAndResubmitMessageRequest, context: transportAdmissionContext },
  retryRun: { accept: requests.productRetryRunRequest, context: transportAdmissionContext },
  forkConversationContext: { accept: requests.productForkConversationContextRequest },
  activateContextBranch: { accept: requests.productActivateContextBranchRequest },
  retractMessage: { accept: requests.productRetractMessageRequest },
  respondInteraction: { accept: requests.productRespondInteractionRequest },
  cancelInteraction: { accept: requests.productCancelInteractionRequest },
  enqueueRunControl: { accept: requests.productEnqueueRunControlRequest, context: activeUserParticipant },
  resumeRun: { accept: requests.productResumeRunRequest, context: activeUserParticipant },
  cancelRun: { accept: requests.productCancelRunRequest },
  archiveConversation: { accept: requests.productArchiveConversationRequest },
  setConversationTitle: { accept: requests.productSetConversationTitleRequest },
}

/**
 * Keyed by the names in `WriteIds`, so an identifier can't be added without a code for its
 * refusal. Target and own message share one code, as do source run and run.
 */
const ID_CODES = {
  conversationId: 'INVALID_CONVERSATION_ID',
  targetMessageId: 'INVALID_MESSAGE_ID',
  messageId: 'INVALID_MESSAGE_ID',
  sourceRunId: 'INVALID_RUN_ID',
  runId: 'INVALID_RUN_ID',
  branchId: 'INVALID_CONTEXT_BRANCH_ID',
  interactionId: 'INVALID_INTERACTION_ID',
} as const

/** The identifiers by which an operation is addressed, under the names that the control plane knows. */
export type WriteIds = { readonly [Name in keyof typeof ID_CODES]?: unknown }

/**
 * The road of every write but a creation: the request is tested, the control plane prepares and signs the command, and
 * the device gets it only when it's the very command that was asked for.
 */
export async function writeConversation(
  parts: PortParts,
  method: ConversationWriteMethod,
  addressedBy: WriteIds,
  value: unknown,
  idempotencyKey: unknown,
): Promise<ProductCommandAck> {
  const { actor, deviceId, controlPlane, runtime, mapping } = parts
  const { accept, context } = WRITES[method]
  // The plan may name another runtime method to execute; without one, the method's own name is
  // used.
  const { schema, method: execute = method } = planFor(method)

  const ids = canonicalIds(addressedBy)
  // Only requests that name their conversation themselves may come without an addressed one, since
  // their test doesn't look at the second argument.
  const request = withTaskTarget(accept(value, ids.conversationId ?? ''), method)
  // The addressed conversation takes precedence over the one in the request.
  const conversationId = ids.conversationId ?? canonicalUuid(request.conversation_id, 'INVALID_CONVERSATION_ID')
  // The cursor was tested already, but its parsed parts weren't kept. Parsing it against the
  // addressed conversation also means that, if the request names one too, the cursor has to fit
  // both.
  const guard = productExpectedCursor(request.expected_cursor, conversationId)
  const key = normalizedIdempotencyKey(idempotencyKey)
  // The first remote call. All tests of the input lie before it, so a malformed request is refused
  // without any traffic. Methods without a context give undefined, which adds nothing to the
  // spread below.
  const participation = await context?.(parts, conversationId, guard.homeEpoch)

  // The same object is sent for preparation and later held against the command, so both sides
  // speak of the same ids, participant and request.
  const preparation = { deviceId, ...ids, ...participation, request, idempotencyKey: key }
  const prepared = await controlPlane[preparationOf(method)](preparation)
  const command: ProductCommand = decodePreparedCommand(prepared, method, schema)
  // Both assertions must stay between decoding and execution: they tie the command to this actor,
  // key, conversation and epoch, and then to the contents that were asked for.
  assertPreparedMetadata(command.metadata, actor, key, conversationId, guard)
  assertPreparedContents(command, method, preparation)
  // The command was decoded as the message of this very call.
  const ack = await (runtime[execute as keyof RuntimeServiceClient] as ExecuteCommand)(command, { idempotencyKey: key })
  const { decodeCommandAck } = await mapping()
  // The reply is decoded against the conversation and the epoch of the cursor, the latter as text
  // because the guard holds a bigint.
  return decodeCommandAck(replyBytes(CommandAckSchema, ack), conversationId, String(guard.homeEpoch))
}

type ExecuteCommand = (command: Message, options: { idempotencyKey: string }) => Promise<PlainMessage<CommandAck>>

export async function createConversation(
  parts: PortParts,
  value: unknown,
  idempotencyKey: unknown,
): Promise<ProductCommandAck> {
  const { actor, deviceId, runtime, mapping } = parts
  const request = requests.productCreateRequest(value)
  const key = normalizedIdempotencyKey(idempotencyKey)
  // Has to come before the key is compared, since an automation's key needn't be derived from its
  // conversation id.
  if (request.kind === 'automation') return createAutomationConversation(parts, request, key)
  const { conversation_id: conversationId, title, workspace_id: workspaceId } = request
  // A direct conversation has exactly one valid key, derived from its id. Reconciliation can
  // therefore work out the same key later without having stored it.
  if (key !== privateConversationKey(conversationId)) return refuse('INVALID_PRIVATE_CONVERSATION_IDENTITY')
  const command = privateConversationCommand({ actor, deviceId, conversationId, title, workspaceId })
  const ack = await runtime.createConversation(command, { idempotencyKey: key })
  const { decodeCommandAck } = await mapping()
  // There is no cursor yet, so the epoch is fixed: a new conversation starts at '1'.
  const receipt = decodeCommandAck(replyBytes(CommandAckSchema, ack), conversationId, '1')
  // Reached only once the reply has been decoded. If the runtime or the decoding fails, nothing is
  // reported as committed.
  parts.committed(conversationId)
  return receipt
}

async function createAutomationConversation(
  { actor, deviceId, controlPlane, runtime, mapping }: PortParts,
  request: CreateConversationRequest,
  idempotencyKey: string,
): Promise<ProductCommandAck> {
  const prepared = await controlPlane.prepareCreateConversation({ deviceId, request, idempotencyKey })
  const command = decodePreparedCommand(prepared, 'createConversation', CreateConversationCommandSchema)
  // Without a cursor only the epoch can be compared, and it's the first one.
  assertPreparedMetadata(command.metadata, actor, idempotencyKey, request.conversation_id, { homeEpoch: 1n })
  assertPreparedContents(command, 'createConversation', { deviceId, request })
  const ack = await runtime.createConversation(command, { idempotencyKey })
  const { decodeCommandAck } = await mapping()
  const receipt = decodeCommandAck(replyBytes(CommandAckSchema, ack), request.conversation_id, '1')
  // The receipt is returned after the control plane has taken it, so a failure of this call
  // reaches the caller although the runtime has answered by then.
  await controlPlane.acknowledgeCreateConversation({ deviceId, request, receipt, idempotencyKey })
  return receipt
}

/**
 * A conversation that this device didn't create is an ordinary outcome here, not an error; callers
 * tell the two apart by the status.
 */
export type ProvisioningResult =
  | { readonly status: 'acknowledged'; readonly conversationId: string; readonly receipt: ProductCommandAck }
  | { readonly status: 'not_desktop_owned'; readonly conversationId: string }

/** Tells the cloud of a private conversation. The device confirms once more that it created it. */
export async function reconcileDesktopConversationProvisioning(
  parts: PortParts,
  id: unknown,
): Promise<ProvisioningResult> {
  const { actor, deviceId, controlPlane, runtime, mapping } = parts
  const conversation = await getConversation(parts, id)
  const { conversation_id: conversationId, workspace_id, kind, home_epoch } = conversation
  // Decided from the conversation alone, before the runtime is asked: only direct conversations
  // still in their first epoch go further.
  if (kind !== 'direct' || home_epoch !== '1') return notDesktopOwned(conversationId)
  // Runs through the same builder as a creation, so the ids are tested again and the workspace is
  // left out if there is none.
  const request = requests.productCreateRequest({
    schema_version: PRODUCT_SCHEMA,
    conversation_id: conversationId,
    title: '',
    kind,
    ...(workspace_id !== undefined && { workspace_id }),
  })
  // The same derivation that `createConversation` insists on, so the runtime is asked about the
  // creation under its first key.
  const idempotencyKey = privateConversationKey(conversationId)
  const command = privateConversationCommand({ actor, deviceId, conversationId, title: '', workspaceId: workspace_id })
  let ack
  try {
    ack = await runtime.recoverConversationCreation(command, { idempotencyKey })
  } catch (error) {
    // Anything can be thrown in JavaScript, even null, and reading a member of null would replace
    // the original error with a TypeError.
    const { code } = (error ?? {}) as { code?: unknown }
    // These two codes are read as an answer: the creation isn't this device's. Other errors, such
    // as a broken connection, say nothing about ownership and are thrown on.
    if (code === 'IDEMPOTENCY_CONFLICT' || code === 'POLICY_DENIED') return notDesktopOwned(conversationId)
    throw error
  }
  const { decodeCommandAck } = await mapping()
  const receipt = decodeCommandAck(replyBytes(CommandAckSchema, ack), conversationId, '1')
  // Follows the decoding, so the control plane is told only of a receipt that could be read.
  await controlPlane.acknowledgeRecoveredConversationCreation({ deviceId, request, receipt, idempotencyKey })
  return Object.freeze({ status: 'acknowledged', conversationId, receipt })
}

function notDesktopOwned(conversationId: string): ProvisioningResult {
  return Object.freeze({ status: 'not_desktop_owned', conversationId })
}

/**
 * An identifier that is present but undefined is refused, one whose key is missing isn't tested.
 * So { runId: undefined } fails with 'INVALID_RUN_ID', while an empty object gives an empty
 * result.
 */
function canonicalIds(addressedBy: WriteIds): Readonly<Record<string, string>> {
  const names = Object.keys(addressedBy) as (keyof WriteIds)[]
  return Object.fromEntries(names.map((name) => [name, canonicalUuid(addressedBy[name], ID_CODES[name])]))
}

/** As the control plane calls it. */
function preparationOf(method: ConversationWriteMethod): `prepare${Capitalize<ConversationWriteMethod>}` {
  // Raises the first letter only: submitMessage becomes prepareSubmitMessage. The cast is needed
  // because string methods lose the literal type.
  return `prepare${method.charAt(0).toUpperCase()}${method.slice(1)}` as ReturnType<typeof preparationOf>
}

/** A resumed run has its task already. */
function withTaskTarget(request: ProductRequest, method: ConversationWriteMethod): ProductRequest {
  // The builders have no rule for this member and let it pass, so it's parsed here, after their
  // tests. The result is a copy, and the tested request stays unchanged.
  const { project_task_target } = request
  if (project_task_target === undefined || method === 'resumeRun') return request
  return { ...request, project_task_target: parseProjectTaskTarget(project_task_target) }
}
