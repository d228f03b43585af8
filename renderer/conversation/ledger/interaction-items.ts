/*
 * Translates an interaction of the ledger into the two shapes that a conversation snapshot uses.
 * Approvals go through projectApproval, which also needs to know the asking run; other types go
 * through projectStructuredInteraction, which refuses approvals. So the caller has to choose by
 * interaction_type. Neither function changes the interaction.
 */
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import {
  type ActivityId,
  ApprovalId,
  InteractionRequestId,
  type ParticipantId,
  type RunId,
} from '../domain/identifiers.ts'
import type {
  ApprovalOperation,
  ApprovalStatus,
  ConversationApproval,
  ConversationInteraction,
  InteractionTextInput,
} from '../domain/snapshot.ts'
import type { ChatInteraction } from './ledger-message.ts'

/** How the agent's questions look in a conversation: it may ask for leave, or for an answer. */

export interface AskingRun {
  runId: RunId
  activityId: ActivityId
  requestedBy: ParticipantId
  /**
   * In milliseconds, as the timeout in seconds is multiplied by 1000 before it is added.
   */
  askedAt: number
}

/**
 * askedAt is taken out of the asker so that the spread below adds only the run, the activity and
 * the participant.
 */
export function projectApproval(interaction: ChatInteraction, { askedAt, ...asker }: AskingRun): ConversationApproval {
  const { interaction_id, title, description, timeout, approval_operation, approval_session_reusable } = interaction
  // Worked out once, because resolvedAt depends on the same status.
  const status = approvalStatusOf(interaction)
  return withoutAbsent<ConversationApproval>({
    id: ApprovalId(interaction_id),
    kind: 'approval',
    responseMode: 'decision',
    ...asker,
    status,
    title: title || undefined,
    prompt: description ?? title,
    operation:
      approval_operation &&
      withoutAbsent<ApprovalOperation>({
        tool: approval_operation.tool,
        detail: approval_operation.detail,
        detailMode: approval_operation.detail_mode,
        purpose: approval_operation.purpose,
      }),
    leave: interaction.approval_leave,
    choices: approval_session_reusable ? ['once', 'session', 'deny'] : ['once', 'deny'],
    inputLabel: interaction.text_input_config?.placeholder,
    expiresAt: timeout > 0 ? askedAt + timeout * 1000 : undefined,
    resolvedAt: status === 'pending' ? undefined : askedAt,
    updatedAt: askedAt,
  })
}

/**
 * The options are handed on as the same array, unlike the selected ones.
 */
export function projectStructuredInteraction(interaction: ChatInteraction): ConversationInteraction {
  const { interaction_type: type } = interaction
  if (type === 'approval') throw new Error('Tool Approval cannot be projected as a structured user Interaction')
  return withoutAbsent<ConversationInteraction>({
    id: InteractionRequestId(interaction.interaction_id),
    type,
    status: interaction.status,
    title: interaction.title,
    description: interaction.description,
    options: interaction.options,
    // It changes with the answer.
    selectedOptions: [...interaction.selectedOptions],
    timeoutSeconds: interaction.timeout,
    remainingSeconds: interaction.remaining_time,
    allowCancel: interaction.allow_cancel,
    allowSkip: interaction.allow_skip,
    allowOther: interaction.allow_other,
    minSelections: interaction.min_selections,
    maxSelections: interaction.max_selections,
    textInput: interaction.text_input_config && textInputOf(interaction.text_input_config),
  })
}

function textInputOf({
  placeholder,
  max_length,
  min_length,
  multiline,
  rows,
  required,
}: NonNullable<ChatInteraction['text_input_config']>): InteractionTextInput {
  return withoutAbsent<InteractionTextInput>({
    placeholder,
    maxLength: max_length,
    minLength: min_length,
    multiline,
    rows,
    required,
  })
}

/**
 * With strict null checks a new status without a case here fails to compile, since the switch has
 * no default.
 */
function approvalStatusOf({ status, selectedOptions }: ChatInteraction): ApprovalStatus {
  switch (status) {
    case 'pending':
      return 'pending'
    case 'timeout':
      return 'expired'
    case 'cancelled':
      return 'cancelled'
    case 'submitted':
      // A submitted approval carries its decision in the selected options. `deny` and `reject`
      // count anywhere in an option and in any case, but `no` only as the whole option, so that a
      // word like "now" isn't taken for a refusal.
      return selectedOptions.some((option) => /deny|reject|^no$/i.test(option)) ? 'rejected' : 'approved'
  }
}
