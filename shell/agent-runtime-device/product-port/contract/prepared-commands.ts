import { type DescMessage, fromBinary, type Message, type MessageShape } from '@bufbuild/protobuf'
import type { GenMessage } from '@bufbuild/protobuf/codegenv2'
import {
  CancelReason,
  ConversationKind,
  ConversationTitleOrigin,
} from '@quillstead/agent-protocol/conversation_records'
import { RunControlKind, RunRecoveryAction } from '@quillstead/agent-protocol/run_records'
import * as protocol from '@quillstead/agent-protocol/runtime'
import { preparedProjectTaskTargetMatches } from '@quillstead/agent-runtime-product-client/project-tasks'
import type { Untested } from '@quillstead/types/json-object'
import type {
  ArchiveConversationRequest,
  CreateConversationRequest,
  EditAndResubmitMessageRequest,
  EnqueueRunControlRequest,
  ForkConversationContextRequest,
  RespondInteractionRequest,
  ResumeRunRequest,
  RetractMessageRequest,
  RetryRunRequest,
  SetConversationTitleRequest,
  SubmitMessageRequest,
} from '@quillstead/types/product-requests'
import type { ProjectTaskTarget } from '@quillstead/types/project-task-target'
import type { WireActor } from './authority.ts'
import {
  optionalWireContentRefMatches,
  preparedAttachmentRefsMatch,
  preparedInteractionResponseMatches,
  preparedPresentationTemplateMatches,
  preparedRunControlContentMatches,
  sameId,
  sameOptionalId,
  sameStringList,
} from './command-comparisons.ts'
import { isRecord, type LedgerGuard, type ProductRequest, refuse } from './primitives.ts'
import { wirePermissionMode } from './write-requests.ts'

/**
 * The control plane prepares commands and signs them. Before the device gets one, it's taken apart here and compared
 * with what was asked for: who acts, on which conversation, and every field that says what is done to what.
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
  metadata: protocol.CommandMetadata | undefined,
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

/** What a command must name beside its request. The identifiers are the arguments of the operation. */
export interface ExpectedIdentity {
  readonly ids: Readonly<Record<string, string>>
  readonly participantId?: string
  readonly deviceId: string
}

type CommandSchema = GenMessage<Message & { metadata?: protocol.CommandMetadata }>

export interface PreparedWrite<Schema extends DescMessage = CommandSchema> {
  readonly message: Schema
  /** The first difference decides; a malformed content reference behind it doesn't count any more. */
  echoes(command: MessageShape<Schema>, request: ProductRequest, expected: ExpectedIdentity): boolean
}

export function write<Schema extends DescMessage, Request extends ProductRequest>(
  message: Schema,
  echoes: (command: MessageShape<Schema>, request: Request, expected: ExpectedIdentity) => boolean,
): PreparedWrite<Schema> {
  return { message, echoes }
}

export const PREPARED_WRITES = {
  submitMessage: write(protocol.SubmitMessageCommandSchema, echoesMessage),

  editAndResubmitMessage: write(
    protocol.EditAndResubmitMessageCommandSchema,
    (command, request: Untested<EditAndResubmitMessageRequest>, expected) =>
      sameId(command.targetMessageId, expected.ids.targetMessageId) &&
      sameId(command.preservedBranchId, request.preserved_branch_id) &&
      sameId(command.replacementBranchId, request.replacement_branch_id) &&
      echoesMessage(command, request, expected),
  ),

  retryRun: write(
    protocol.RetryRunCommandSchema,
    (command, request: Untested<RetryRunRequest>, { ids, participantId, deviceId }) =>
      sameId(command.sourceRunId, ids.sourceRunId) &&
      sameId(command.sourceMessageId, request.source_message_id) &&
      command.expectedAttemptNumber === request.expected_attempt_number &&
      sameId(command.participantId, participantId) &&
      command.requestedModelClass === request.requested_model_class &&
      selectsSkills(command.admissionSelection, []) &&
      staysOnDevice(command.executionScope, deviceId),
  ),

  forkConversationContext: write(
    protocol.ForkConversationContextCommandSchema,
    (command, request: Untested<ForkConversationContextRequest>) =>
      sameId(command.branchId, request.branch_id) &&
      sameOptionalId(command.parentBranchId, request.parent_branch_id) &&
      sameId(command.forkFromRecordId, request.fork_from_record_id) &&
      optionalWireContentRefMatches(command.branchSummaryRef, request.branch_summary_ref),
  ),

  activateContextBranch: write(protocol.ActivateConversationContextBranchCommandSchema, (command, _, { ids }) =>
    sameId(command.branchId, ids.branchId),
  ),

  retractMessage: write(
    protocol.RetractMessageCommandSchema,
    (command, request: Untested<RetractMessageRequest>, { ids }) =>
      sameId(command.messageId, ids.messageId) && command.reason === request.reason,
  ),

  respondInteraction: write(
    protocol.RespondInteractionCommandSchema,
    (command, request: Untested<RespondInteractionRequest>, { ids }) =>
      sameId(command.interactionId, ids.interactionId) &&
      command.responseAuthority === protocol.InteractionResponseAuthority.DEVICE_USER_PRESENCE &&
      preparedInteractionResponseMatches(command.response, request.response),
  ),

  cancelInteraction: write(
    protocol.CancelInteractionCommandSchema,
    (command, _, { ids }) =>
      sameId(command.interactionId, ids.interactionId) && command.reason === CancelReason.USER_REQUESTED,
  ),

  enqueueRunControl: write(
    protocol.EnqueueRunControlCommandSchema,
    (command, request: Untested<EnqueueRunControlRequest>, { ids, participantId }) =>
      sameId(command.runId, ids.runId) &&
      sameId(command.messageId, request.message_id) &&
      sameId(command.participantId, participantId) &&
      command.kind === (request.kind === 'steering' ? RunControlKind.STEERING : RunControlKind.FOLLOW_UP) &&
      preparedRunControlContentMatches(command.content, request.content) &&
      preparedAttachmentRefsMatch(command.attachmentRefs, request.attachment_refs),
  ),

  resumeRun: write(
    protocol.ResumeRunCommandSchema,
    (command, request: Untested<ResumeRunRequest>, { ids, participantId }) =>
      sameId(command.runId, ids.runId) &&
      sameId(command.participantId, participantId) &&
      command.expectedAttemptNumber === request.expected_attempt_number &&
      command.action === RunRecoveryAction.RETRY_DEPENDENCY,
  ),

  cancelRun: write(
    protocol.CancelRunCommandSchema,
    (command, _, { ids }) => sameId(command.runId, ids.runId) && command.reason === CancelReason.USER_REQUESTED,
  ),

  archiveConversation: write(
    protocol.ArchiveConversationCommandSchema,
    (command, request: Untested<ArchiveConversationRequest>) =>
      command.activeRunPolicy ===
      (request.active_run_policy === 'cancel_then_archive'
        ? protocol.ActiveRunArchivePolicy.CANCEL_THEN_ARCHIVE
        : protocol.ActiveRunArchivePolicy.REJECT),
  ),

  setConversationTitle: write(
    protocol.SetConversationTitleCommandSchema,
    (command, request: Untested<SetConversationTitleRequest>) =>
      command.title === request.title &&
      command.origin === ConversationTitleOrigin.USER &&
      command.proposalRecordId === undefined,
  ),
}

export function assertPreparedCreateIdentity(
  { conversationId, kind, title, controlHome, workspaceId }: protocol.CreateConversationCommand,
  request: CreateConversationRequest,
  deviceId: string,
): void {
  const isExpected =
    sameId(conversationId, request.conversation_id) &&
    kind === (request.kind === 'automation' ? ConversationKind.AUTOMATION : ConversationKind.DIRECT) &&
    title === request.title &&
    controlHome?.home.case === 'device' &&
    sameId(controlHome.home.value.deviceId, deviceId) &&
    sameOptionalId(workspaceId, request.workspace_id)
  if (!isExpected) refuse('PREPARED_DEVICE_COMMAND_IDENTITY_MISMATCH')
}

/** The message itself and its attachments pass as the control plane prepared them. */
function echoesMessage(
  command: Omit<protocol.SubmitMessageCommand, '$typeName'>,
  request: Untested<SubmitMessageRequest>,
  { participantId, deviceId }: ExpectedIdentity,
): boolean {
  const { requestedFeatures: features } = command
  return (
    sameId(command.messageId, request.message_id) &&
    sameId(command.participantId, participantId) &&
    command.requestedModelClass === request.requested_model_class &&
    features !== undefined &&
    features.reasoningSummary === request.reasoning_summary &&
    features.reasoningEffort === (request.reasoning_effort ?? '') &&
    features.permissionMode === wirePermissionMode(request.permission_mode) &&
    selectsSkills(command.admissionSelection, request.requested_skill_refs) &&
    preparedPresentationTemplateMatches(command.presentationTemplate, request.presentation_template) &&
    staysOnDevice(command.executionScope, deviceId) &&
    preparedProjectTaskTargetMatches(
      command.projectTaskTarget,
      request.project_task_target as ProjectTaskTarget | undefined,
    )
  )
}

function selectsSkills(selection: protocol.AdmissionSelection | undefined, skillRefs: unknown): boolean {
  return (
    selection?.surface === protocol.AdmissionSurface.DESKTOP && sameStringList(selection.requestedSkillRefs, skillRefs)
  )
}

function staysOnDevice(executionScope: protocol.ExecutionScope | undefined, deviceId: string): boolean {
  const scope = executionScope?.scope
  return scope?.case === 'devicePrivate' && sameId(scope.value.deviceId, deviceId)
}
