/*
 * Turns protobuf replies about conversations, interactions and commands into the plain records
 * that product code reads. Each decode function parses bytes with decodeReply and passes the
 * message to its product counterpart, which can also be called with a message that is already
 * parsed. Fields go through the checks of scalars.ts, each with a label that names the field in a
 * refusal, so one bad nested participant or branch refuses the whole reply. Records with optional
 * members are built through withoutAbsent, which leaves out keys whose value is undefined. No
 * state is kept between calls.
 */
import { create } from '@bufbuild/protobuf'
import { decodeReply } from '@quillstead/agent-protocol/codec'
import { ParticipantKind } from '@quillstead/agent-protocol/conversation_records'
import { ContextBranchOrigin } from '@quillstead/agent-protocol/resource_records'
import type * as protocol from '@quillstead/agent-protocol/runtime'
import {
  CommandAckSchema,
  CommandDisposition,
  ConversationOperationalSummarySchema,
  GetConversationResponseSchema,
  GetInteractionResponseSchema,
  ListConversationsResponseSchema,
} from '@quillstead/agent-protocol/runtime'
import { InteractionKind, InteractionStatus } from '@quillstead/agent-protocol/tool_records'
import type {
  CommandResource,
  ConversationOperationalSummary,
  ProductCommandAck,
  ProductContextBranch,
  ProductConversation,
  ProductConversationPage,
  ProductConversationSummary,
  ProductInteraction,
  ProductOtherWay,
  ProductParticipant,
} from '@quillstead/types/conversations'
import { waitReason } from './activity-run-graph.ts'
import { conversationKind, conversationLifecycle } from './conversation-catalog.ts'
import { encodeAgentLedgerCursor, encodeCursor } from './ledger-cursor.ts'
import { enumWords, ifSet, withoutAbsent } from './product-record.ts'
import {
  contentRef,
  decimal,
  invalid,
  nonEmpty,
  optionalTimestamp,
  optionalUuid,
  positive,
  positiveDecimal,
  PRODUCT_SCHEMA,
  required,
  timestamp,
  uuid,
} from './scalars.ts'

/**
 * The schema given to decodeReply must be the one of this reply, since the bytes themselves do not
 * say which message they hold.
 */
export function decodeConversation(bytes: Uint8Array): ProductConversation {
  return productConversation(decodeReply(GetConversationResponseSchema, bytes))
}

/**
 * Identity and epoch are read first, because the cursor is checked against them before any of the
 * record is built.
 */
export function productConversation(reply: protocol.GetConversationResponse): ProductConversation {
  const conversation = required(reply.conversation, 'conversation')
  const conversation_id = uuid(conversation.conversationId, 'conversation_id')
  const home_epoch = positive(conversation.homeEpoch, 'conversation home_epoch')
  const latestCursor = required(reply.latestCursor, 'conversation latest_cursor')
  const cursorConversation = uuid(latestCursor.conversationId, 'latest cursor conversation_id')
  const cursorEpoch = positive(latestCursor.homeEpoch, 'latest cursor home_epoch')
  // A cursor only makes sense within one conversation and one home epoch. If the conversation is
  // at epoch 3 and its cursor at epoch 2, the reply is refused here; encoding the cursor
  // regardless would give readers a position in another ledger. Both sides have passed the same
  // uuid and positive checks, so like is compared with like.
  if (cursorConversation !== conversation_id || cursorEpoch !== home_epoch) {
    invalid('conversation latest_cursor authority')
  }
  // Empty lists are treated in two ways: participants, context_branches and the active ids stay as
  // empty arrays, while an empty otherWays becomes undefined and its key disappears. Readers
  // therefore have to allow for a missing other_ways, but not for a missing context_branches.
  return withoutAbsent<ProductConversation>({
    schema_version: PRODUCT_SCHEMA,
    tenant_id: uuid(conversation.tenantId, 'conversation tenant_id'),
    conversation_id,
    workspace_id: optionalUuid(conversation.workspaceId, 'conversation workspace_id'),
    kind: conversationKind(conversation.kind),
    title: conversation.title,
    lifecycle: conversationLifecycle(conversation.lifecycle),
    home_epoch,
    latest_cursor: encodeCursor(latestCursor),
    active_activity_ids: reply.activeActivityIds.map((activity) => uuid(activity, 'active activity_id')),
    active_run_ids: reply.activeRunIds.map((run) => uuid(run, 'active run_id')),
    execution_owner_participant_id: uuid(
      conversation.executionOwnerParticipantId,
      'conversation execution_owner_participant_id',
    ),
    participants: conversation.participants.map(productParticipant),
    active_context_branch_id: optionalUuid(reply.activeContextBranchId, 'active context_branch_id'),
    context_branches: reply.contextBranches.map(productContextBranch),
    other_ways: reply.otherWays.length > 0 ? reply.otherWays.map(productOtherWay) : undefined,
    created_at: timestamp(conversation.createdAt, 'conversation created_at'),
    updated_at: timestamp(conversation.updatedAt, 'conversation updated_at'),
    archived_at: optionalTimestamp(conversation.archivedAt),
  })
}

/**
 * Built once, when the module loads. The second argument is the label for the field, as with the
 * scalar checks.
 */
const participantKind = enumWords(ParticipantKind, 'participant kind')

/**
 * Principal, agent and service are each optional here, and no rule ties them to the kind. An unset
 * protobuf string arrives as '', so an empty serviceRef is turned into undefined and left out;
 * display_name is passed on even when it is empty.
 */
export function productParticipant(participant: protocol.Participant): ProductParticipant {
  return withoutAbsent<ProductParticipant>({
    participant_id: uuid(participant.participantId, 'participant_id'),
    kind: participantKind(participant.kind),
    principal_id: optionalUuid(participant.principalRef, 'participant principal_id'),
    agent_id: optionalUuid(participant.agentRef, 'participant agent_id'),
    service_ref: participant.serviceRef || undefined,
    display_name: participant.displayName,
    avatar_ref: ifSet(participant.avatarRef, contentRef),
    joined_at: timestamp(participant.joinedAt, 'participant joined_at'),
    left_at: optionalTimestamp(participant.leftAt),
  })
}

const contextBranchOrigin = enumWords(ContextBranchOrigin, 'context branch origin')

export function productContextBranch(branch: protocol.ContextBranch): ProductContextBranch {
  // Origin and the two edit identifiers are converted ahead of the record because the check below
  // needs them together.
  const origin = contextBranchOrigin(branch.origin)
  const edit_group_id = optionalUuid(branch.editGroupId, 'context edit_group_id')
  const edit_target_message_id = optionalUuid(branch.editTargetMessageId, 'context edit_target_message_id')
  const namesEdit = edit_group_id !== undefined && edit_target_message_id !== undefined
  // Two combinations are refused: a fork that names both an edit group and a target message, and a
  // branch of another origin that lacks either of them. For a fork with both, the comparison is
  // true === true; for another origin with only a group, it is false === false. A branch of
  // another origin with both gives true === false and passes.
  if (namesEdit === (origin === 'fork')) invalid('context branch edit identity')
  // The fork point is mandatory even where the parent branch is not: a record id and a positive
  // sequence must be there for each branch, so a sequence of 0 is refused.
  return withoutAbsent<ProductContextBranch>({
    branch_id: uuid(branch.branchId, 'context branch_id'),
    parent_branch_id: optionalUuid(branch.parentBranchId, 'context parent_branch_id'),
    fork_from_record_id: uuid(branch.forkFromRecordId, 'context fork record_id'),
    fork_from_sequence: positive(branch.forkFromSequence, 'context fork sequence'),
    branch_summary_ref: ifSet(branch.branchSummaryRef, contentRef),
    origin,
    edit_group_id,
    edit_target_message_id,
    created_by: uuid(branch.createdBy, 'context branch created_by'),
    created_sequence: positive(branch.createdSequence, 'context branch created_sequence'),
    created_at: timestamp(branch.createdAt, 'context branch created_at'),
  })
}

/**
 * No member is optional, so the record is built directly, without withoutAbsent. Text and count
 * are taken over unchecked; the two identifiers are not.
 */
function productOtherWay({ branchId, afterMessageId, text, messageCount }: protocol.OtherWay): ProductOtherWay {
  return {
    branch_id: uuid(branchId, 'other way branch_id'),
    after_message_id: uuid(afterMessageId, 'other way message_id'),
    text,
    message_count: messageCount,
  }
}

export function decodeConversationPage(bytes: Uint8Array): ProductConversationPage {
  return productConversationPage(decodeReply(ListConversationsResponseSchema, bytes))
}

/**
 * The next cursor is a pair, the update time and the conversation id, and both must be valid once
 * the cursor is set. Without a cursor in the reply the page has no next_cursor key, which is how a
 * caller sees that there is nothing further to ask for.
 */
export function productConversationPage(reply: protocol.ListConversationsResponse): ProductConversationPage {
  return withoutAbsent<ProductConversationPage>({
    schema_version: PRODUCT_SCHEMA,
    conversations: reply.conversations.map(conversationSummary),
    next_cursor: ifSet(reply.nextCursor, (cursor) => ({
      updated_at: timestamp(cursor.updatedAt, 'conversation page updated_at'),
      conversation_id: uuid(cursor.conversationId, 'conversation page conversation_id'),
    })),
  })
}

/**
 * A list entry carries has_active_run and counts where the full record carries the ids of
 * activities and runs. A missing operational message is fine and yields zeros, but a missing
 * latest_cursor refuses the entry, and with it the page.
 */
function conversationSummary(summary: protocol.ConversationSummary): ProductConversationSummary {
  return withoutAbsent<ProductConversationSummary>({
    schema_version: PRODUCT_SCHEMA,
    tenant_id: uuid(summary.tenantId, 'conversation summary tenant_id'),
    conversation_id: uuid(summary.conversationId, 'conversation summary conversation_id'),
    workspace_id: optionalUuid(summary.workspaceId, 'conversation summary workspace_id'),
    kind: conversationKind(summary.kind),
    title: summary.title,
    lifecycle: conversationLifecycle(summary.lifecycle),
    latest_cursor: encodeCursor(required(summary.latestCursor, 'conversation summary latest_cursor')),
    has_active_run: summary.hasActiveRun,
    operational: conversationOperationalSummary(summary.operational),
    created_at: timestamp(summary.createdAt, 'conversation summary created_at'),
    updated_at: timestamp(summary.updatedAt, 'conversation summary updated_at'),
  })
}

export const interactionKind = enumWords(InteractionKind, 'interaction kind')

/** Nothing goes on in a conversation that comes without this summary. */
export function conversationOperationalSummary(
  summary = create(ConversationOperationalSummarySchema),
): ConversationOperationalSummary {
  // The default applies when the argument is undefined, and an empty message has zero counts and
  // empty lists. Some wait reasons have no word and are filtered out, while two others share one,
  // so wait_reasons can be shorter than the list received and can repeat itself: reasons 5, 6 and
  // 9 become 'delegation', 'delegation'. Do not derive waiting_run_count from its length.
  return {
    active_run_count: summary.activeRunCount,
    queued_run_count: summary.queuedRunCount,
    running_run_count: summary.runningRunCount,
    waiting_run_count: summary.waitingRunCount,
    cancelling_run_count: summary.cancellingRunCount,
    wait_reasons: summary.waitReasons.map(waitReason).filter((reason) => reason !== undefined),
    pending_interaction_count: summary.pendingInteractionCount,
    pending_interaction_kinds: summary.pendingInteractionKinds.map(interactionKind),
  }
}

export function decodeInteraction(bytes: Uint8Array): ProductInteraction {
  return productInteraction(decodeReply(GetInteractionResponseSchema, bytes))
}

const interactionStatus = enumWords(InteractionStatus, 'interaction status')

/**
 * The prompt and the expiry must be present; responded_at is left out when the reply has none.
 * Optional chaining lets one nonEmpty check, with one label, cover both a missing responseSchema
 * and an empty schemaKey.
 */
export function productInteraction(reply: protocol.GetInteractionResponse): ProductInteraction {
  const interaction = required(reply.interaction, 'interaction')
  return withoutAbsent<ProductInteraction>({
    schema_version: PRODUCT_SCHEMA,
    interaction_id: uuid(interaction.interactionId, 'interaction_id'),
    run_id: uuid(interaction.runId, 'interaction run_id'),
    kind: interactionKind(interaction.kind),
    status: interactionStatus(interaction.status),
    prompt_ref: contentRef(required(interaction.promptRef, 'interaction prompt_ref')),
    response_schema_ref: nonEmpty(interaction.responseSchema?.schemaKey, 'interaction response_schema_ref'),
    requested_at: timestamp(interaction.requestedAt, 'interaction requested_at'),
    expires_at: timestamp(interaction.expiresAt, 'interaction expires_at'),
    responded_at: optionalTimestamp(interaction.respondedAt),
  })
}

/** The reply carries bare sequences: the conversation and the epoch that its cursors need are those of the command. */
export function decodeCommandAck(bytes: Uint8Array, conversationId: string, homeEpoch: string): ProductCommandAck {
  return productCommandAck(decodeReply(CommandAckSchema, bytes), conversationId, homeEpoch)
}

const commandDisposition = enumWords(CommandDisposition, 'command disposition')

export function productCommandAck(
  ack: protocol.CommandAck,
  conversationId: string,
  homeEpoch: string,
): ProductCommandAck {
  // The uuid check expects an identifier message, so the plain text of the caller is wrapped in
  // one. Both arguments are checked even when the acknowledgement has no sequences and no cursor
  // will be made from them.
  const conversation_id = uuid({ value: conversationId }, 'command conversation_id')
  const home_epoch = positiveDecimal(homeEpoch, 'command home_epoch')
  // The sequence itself becomes after_conversation_seq, with nothing subtracted: for a first
  // sequence of 7, first_cursor stands after record 7, not before it.
  const cursorAfter = (sequence: bigint) =>
    encodeAgentLedgerCursor({ conversation_id, home_epoch, after_conversation_seq: decimal(sequence) })
  // Each cursor is made only if its sequence is set, so an acknowledgement without sequences
  // yields a record without first_cursor and last_cursor.
  return withoutAbsent<ProductCommandAck>({
    schema_version: PRODUCT_SCHEMA,
    command_id: uuid(ack.commandId, 'command_id'),
    disposition: commandDisposition(ack.disposition),
    committed_at: timestamp(ack.committedAt, 'command committed_at'),
    first_cursor: ifSet(ack.firstConversationSeq, cursorAfter),
    last_cursor: ifSet(ack.lastConversationSeq, cursorAfter),
    resources: ack.resourceRefs.map(commandResource),
  })
}

function commandResource({ resource }: protocol.CommandResourceRef): CommandResource {
  // The resource is a protobuf oneof, and testing its case narrows the type of the value. The kind
  // is written out in each branch because the words of product records differ from the case names,
  // such as 'context_snapshot' for contextSnapshotId.
  switch (resource.case) {
    case 'conversationId':
      return { kind: 'conversation', id: uuid(resource.value, 'resource conversation') }
    case 'messageId':
      return { kind: 'message', id: uuid(resource.value, 'resource message') }
    case 'activityId':
      return { kind: 'activity', id: uuid(resource.value, 'resource activity') }
    case 'runId':
      return { kind: 'run', id: uuid(resource.value, 'resource run') }
    case 'interactionId':
      return { kind: 'interaction', id: uuid(resource.value, 'resource interaction') }
    case 'artifactId':
      return { kind: 'artifact', id: uuid(resource.value, 'resource artifact') }
    // Unlike the other cases, the value here is a whole message rather than an identifier. Just
    // its contentId is kept.
    case 'content':
      return { kind: 'content', id: uuid(resource.value.contentId, 'resource content') }
    case 'contextSnapshotId':
      return { kind: 'context_snapshot', id: uuid(resource.value, 'resource context snapshot') }
    // Reached when no case is set. A field that the generated schema does not know also leaves the
    // case unset, so a new kind of resource needs both the schema and a branch here before
    // acknowledgements that carry it can be read.
    default:
      return invalid('command resource ref')
  }
}
