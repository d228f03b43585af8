/*
 * Turns product requests about conversations, messages and runs into the fields of protocol
 * commands. An entry pairs a message schema with a function that reads the request, the
 * identifiers beside it and the device's id, and returns an initializer for that schema. Entries
 * are found by the operation's name, and the caller adds the metadata after the function has
 * returned. Request values count as unchecked, so converters such as `id` and `textOrEmpty` take
 * them in.
 */
import type { DescMessage, MessageInitShape } from '@bufbuild/protobuf'
import {
  CancelReason,
  ConversationKind,
  ConversationTitleOrigin,
} from '@quillstead/agent-protocol/conversation_records'
import { RunControlKind, RunRecoveryAction } from '@quillstead/agent-protocol/run_records'
import * as protocol from '@quillstead/agent-protocol/runtime'
import { ApprovalDecision } from '@quillstead/agent-protocol/tool_records'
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
import { textOrEmpty } from '@quillstead/types/untested-values'
import {
  attachmentRefs,
  contentRef,
  type Fields,
  fieldsOf,
  id,
  messageContent,
  modelRoute,
  presentationTemplate,
  projectTaskTarget,
  requestedFeatures,
} from './command-fields.ts'

/** How a request becomes a command, but for the metadata that all commands share. */
export interface CommandPlan<Schema extends DescMessage = DescMessage> {
  /** The protocol's method, when it has another name than the operation. */
  method?: string
  schema: Schema
  /** `names` are the identifiers that stand beside the request. */
  build(request: Fields, names: Fields, deviceId: string): MessageInitShape<Schema>
}

/**
 * Ties what `build` returns to the schema it is given, so that a field of the wrong type shows up
 * when the table is compiled. `Request` is a promise to the compiler only: at run time the
 * function gets whatever `fieldsOf` made of the request, and nothing here checks its shape.
 */
export function plan<Schema extends DescMessage, Request extends Fields>(
  schema: Schema,
  build: (request: Request, names: Fields, deviceId: string) => MessageInitShape<Schema>,
  method?: string,
): CommandPlan<Schema> {
  // Left out, `method` is undefined, and the default in `prepareCommand` then puts the operation's
  // name in its place. In this table only `activateContextBranch` gives another one.
  return { schema, build, method }
}

/**
 * The keys are what `planFor` looks up. They share one map with the resource commands, which are
 * spread in second and would replace a plan of the same name. Without a type annotation the object
 * keeps the schema type of each plan for those who pick one by its key. Words that a choice
 * doesn't know take the other branch: an `active_run_policy` other than `cancel_then_archive`
 * becomes REJECT, a run control's `kind` other than `steering` becomes FOLLOW_UP.
 */
export const CONVERSATION_COMMANDS = {
  createConversation: plan(
    protocol.CreateConversationCommandSchema,
    (request: Untested<CreateConversationRequest>, _names, deviceId) => ({
      conversationId: id(request.conversation_id),
      kind: request.kind === 'automation' ? ConversationKind.AUTOMATION : ConversationKind.DIRECT,
      title: textOrEmpty(request.title),
      controlHome: { home: { case: 'device' as const, value: { deviceId: { value: deviceId } } } },
      workspaceId: id(request.workspace_id),
    }),
  ),

  submitMessage: plan(protocol.SubmitMessageCommandSchema, submission),

  editAndResubmitMessage: plan(
    protocol.EditAndResubmitMessageCommandSchema,
    (request: Untested<EditAndResubmitMessageRequest>, names, deviceId) => ({
      ...submission(request, names, deviceId),
      targetMessageId: id(names.targetMessageId),
      preservedBranchId: id(request.preserved_branch_id),
      replacementBranchId: id(request.replacement_branch_id),
    }),
  ),

  retryRun: plan(
    protocol.RetryRunCommandSchema,
    (request: Untested<RetryRunRequest>, { sourceRunId, participantId }, deviceId) => ({
      sourceRunId: id(sourceRunId),
      sourceMessageId: id(request.source_message_id),
      expectedAttemptNumber: Number(request.expected_attempt_number),
      participantId: id(participantId),
      requestedModelClass: textOrEmpty(request.requested_model_class),
      requestedFeatures: requestedFeatures(request),
      admissionSelection: { surface: protocol.AdmissionSurface.DESKTOP },
      executionScope: onDevice(deviceId),
      modelSelection: modelRoute(request.model_selection),
    }),
  ),

  forkConversationContext: plan(
    protocol.ForkConversationContextCommandSchema,
    (request: Untested<ForkConversationContextRequest>) => ({
      branchId: id(request.branch_id),
      parentBranchId: id(request.parent_branch_id),
      forkFromRecordId: id(request.fork_from_record_id),
      branchSummaryRef: contentRef(request.branch_summary_ref),
    }),
  ),

  activateContextBranch: plan(
    protocol.ActivateConversationContextBranchCommandSchema,
    (_request, { branchId }) => ({ branchId: id(branchId) }),
    'activateConversationContextBranch',
  ),

  retractMessage: plan(
    protocol.RetractMessageCommandSchema,
    (request: Untested<RetractMessageRequest>, { messageId }) => ({
      messageId: id(messageId),
      reason: textOrEmpty(request.reason),
    }),
  ),

  respondInteraction: plan(
    protocol.RespondInteractionCommandSchema,
    (request: Untested<RespondInteractionRequest>, { interactionId }) => ({
      interactionId: id(interactionId),
      responseAuthority: protocol.InteractionResponseAuthority.DEVICE_USER_PRESENCE,
      response: { response: interactionResponse(fieldsOf(request.response)) },
    }),
  ),

  cancelInteraction: plan(protocol.CancelInteractionCommandSchema, (_request, { interactionId }) => ({
    interactionId: id(interactionId),
    reason: CancelReason.USER_REQUESTED,
  })),

  enqueueRunControl: plan(
    protocol.EnqueueRunControlCommandSchema,
    (request: Untested<EnqueueRunControlRequest>, { runId, participantId }) => ({
      runId: id(runId),
      messageId: id(request.message_id),
      participantId: id(participantId),
      kind: request.kind === 'steering' ? RunControlKind.STEERING : RunControlKind.FOLLOW_UP,
      content: messageContent(request.content),
      attachmentRefs: attachmentRefs(request.attachment_refs),
    }),
  ),

  resumeRun: plan(protocol.ResumeRunCommandSchema, (request: Untested<ResumeRunRequest>, { runId, participantId }) => ({
    runId: id(runId),
    participantId: id(participantId),
    expectedAttemptNumber: Number(request.expected_attempt_number),
    action: RunRecoveryAction.RETRY_DEPENDENCY,
  })),

  cancelRun: plan(protocol.CancelRunCommandSchema, (_request, { runId }) => ({
    runId: id(runId),
    reason: CancelReason.USER_REQUESTED,
  })),

  archiveConversation: plan(
    protocol.ArchiveConversationCommandSchema,
    (request: Untested<ArchiveConversationRequest>) => ({
      activeRunPolicy:
        request.active_run_policy === 'cancel_then_archive'
          ? protocol.ActiveRunArchivePolicy.CANCEL_THEN_ARCHIVE
          : protocol.ActiveRunArchivePolicy.REJECT,
    }),
  ),

  setConversationTitle: plan(
    protocol.SetConversationTitleCommandSchema,
    (request: Untested<SetConversationTitleRequest>) => ({
      title: textOrEmpty(request.title),
      origin: ConversationTitleOrigin.USER,
    }),
  ),
}

/** What the two commands share that send a message. */
function submission(request: Untested<SubmitMessageRequest>, { participantId }: Fields, deviceId: string) {
  // The skill references are passed on by a mere cast, so what the request holds reaches the
  // protobuf library unconverted. `editAndResubmitMessage` spreads this result and adds three ids,
  // so a field added here lands in both commands and has to exist in both schemas.
  return {
    messageId: id(request.message_id),
    participantId: id(participantId),
    requestedModelClass: textOrEmpty(request.requested_model_class),
    requestedFeatures: requestedFeatures(request),
    admissionSelection: {
      surface: protocol.AdmissionSurface.DESKTOP,
      requestedSkillRefs: request.requested_skill_refs as string[],
    },
    presentationTemplate: presentationTemplate(request.presentation_template),
    executionScope: onDevice(deviceId),
    projectTaskTarget: projectTaskTarget(request.project_task_target),
    content: messageContent(request.content),
    attachmentRefs: attachmentRefs(request.attachment_refs),
    modelSelection: modelRoute(request.model_selection),
  }
}

function onDevice(deviceId: string) {
  // `as const` keeps `case` the literal `devicePrivate`; as a plain string it wouldn't fit the
  // typed oneof.
  return { scope: { case: 'devicePrivate', value: { deviceId: { value: deviceId } } } } as const
}

/**
 * Picks the branch of the response oneof. Only `content` is asked for by name, so a missing or
 * unknown `kind` is answered as an approval.
 */
function interactionResponse({ kind, decision, content_ref }: Fields) {
  // When `contentRef` gives nothing, an empty message takes its place, so that the answer still
  // goes out as content.
  if (kind === 'content') return { case: 'content', value: contentRef(content_ref) ?? {} } as const
  // A refusal needs no entry in `DECISIONS`: `deny` finds nothing there and falls back to DENY,
  // while `approve_session` finds APPROVE_SESSION.
  return { case: 'approval', value: DECISIONS[textOrEmpty(decision)] ?? ApprovalDecision.DENY } as const
}

/**
 * Read only when a response is built, after the module has loaded, so it may stand below its use.
 * A new way to approve needs an entry here; until then it is sent as a denial.
 */
const DECISIONS: Readonly<Record<string, ApprovalDecision>> = {
  approve: ApprovalDecision.APPROVE,
  approve_session: ApprovalDecision.APPROVE_SESSION,
}
