/*
 * Turns one ledger message into the items that a conversation's timeline shows. It first settles
 * which message, run, activity and participant the items belong to, then walks the parts of an
 * answer in their order and adds an item for each that shows. A last item stands for the message
 * as a whole, unless the parts have told it already. The context carries the state shared between
 * messages: items and approvals are filled here, while runs, participants and activities are only
 * looked up, so these have to be complete beforehand.
 */
import { everyMember, withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { ActivityId, ParticipantId, RunId, TimelineItemId } from '../domain/identifiers.ts'
import type { ShownExtras } from '../domain/message-extras.ts'
import type {
  ContextCompaction,
  ConversationActivity,
  ConversationParticipant,
  ConversationRun,
  ConversationTimelineItem,
  TimelineAttachment,
} from '../domain/snapshot.ts'
import { type AskingRun, projectApproval, projectStructuredInteraction } from './interaction-items.ts'
import type { ChatInteraction, ChatStreamItem, ContextCompactionData, LedgerMessage } from './ledger-message.ts'
import { projectMessageArtifacts, projectToolFileArtifacts, timeOf } from './message-artifacts.ts'
import type { ApprovalMap, ArtifactMap } from './message-cache.ts'
import { type ItemFields, projectToolTimelineItem, type ToolItemContext } from './tool-items.ts'
import { contentRefOf } from './wire-readers.ts'

/** One message, and what there is already of the snapshot that it becomes a part of. */
export interface MessageTimelineContext extends ToolItemContext {
  message: LedgerMessage
  /**
   * Decides the order of the message's items and names a message that has no id, so no two
   * messages of a snapshot may share it.
   */
  index: number
  /** For whatever belongs to no other. */
  chatActivity: ConversationActivity
  user: ConversationParticipant
  agent: ConversationParticipant
  /**
   * Where there is none, the agent speaks in its place.
   */
  system?: ConversationParticipant
  participants: ReadonlyMap<ParticipantId, ConversationParticipant>
  runs: ReadonlyMap<RunId, ConversationRun>
  activities: ReadonlyMap<ActivityId, ConversationActivity>
  approvals: ApprovalMap
  artifacts: ArtifactMap
  /**
   * Holds the items of earlier messages too; new ones are only appended.
   */
  items: ConversationTimelineItem[]
}

/** So many items a message can have before they reach into the next one's places. */
const ORDERS_PER_MESSAGE = 1_000_000

/** Adds the message's items, each part of an answer as one of its own. They name only what the snapshot holds. */
export function projectMessageTimelineItems(context: MessageTimelineContext): void {
  const { message, index, items, artifacts } = context
  const { extra_data: data = {}, type, timestamp, updatedAt } = message
  const place = placeOf(context)
  const { messageId, runId, activityId, participantId } = place
  const attachments = attachmentsOf(message, messageId)
  const streamItems = type === 'ai' ? (message.streamItems ?? []) : []
  const origin = { ...place, time: updatedAt ?? timestamp }
  // Gathered before any item is added, because the ids go either to the last text or to the item
  // for the whole message.
  const artifactIds = [
    ...projectMessageArtifacts(message, origin, artifacts),
    ...projectToolFileArtifacts(message, streamItems, origin, artifacts),
  ]

  // Items of other messages may be there already, so a message counts its own from here.
  const start = items.length
  // Fields of the item win over the defaults, except for the order, which comes last so that no
  // part can set it. It is worked out before the push: the third item of the message at index 3
  // gets 3 * 1,000,000 + 2 = 3,000,002.
  const add = (id: string, item: ItemFields): void => {
    items.push(
      withoutAbsent<ConversationTimelineItem>({
        id: TimelineItemId(id),
        messageId,
        status: MESSAGE_STATUS[message.status],
        participantId,
        activityId,
        runId,
        artifactIds: [],
        text: '',
        occurredAt: timestamp,
        updatedAt: updatedAt ?? item.occurredAt ?? timestamp,
        ...item,
        order: index * ORDERS_PER_MESSAGE + items.length - start,
      }),
    )
  }

  // The filter keeps the same objects, which lets the loop tell the first and the last text by
  // identity. Of three texts the first gets the attachments and the last the artifacts; a single
  // one gets both.
  const texts = streamItems.filter(isText)
  // Reasoning kept on the message itself counts only if no part tells any, or it would show twice.
  // It goes in front of all parts.
  if (type === 'ai' && message.reasoning?.trim() && !streamItems.some(isReasoning)) {
    add(`rust:reasoning:${messageId}:legacy`, { kind: 'reasoning', text: message.reasoning })
  }
  for (const item of streamItems) {
    if (isText(item)) {
      add(`rust:message:${messageId}:stream:${item.segmentId}`, {
        kind: 'message',
        text: item.content,
        artifactIds: item === texts.at(-1) ? artifactIds : [],
        attachments: item === texts[0] ? attachments : undefined,
        occurredAt: timeOf(item.timestamp, timestamp),
      })
    } else {
      // Blank texts come here as well, since isText refuses them, and add nothing by their text.
      addPart(add, context, place, item)
    }
  }

  const text = textOfMessage(message)
  // Once a text part has shown, the message's own content is not repeated. Without one, an answer
  // that has only a tool call and blank content is told by that call, but content or attachments
  // still need an item. An answer that has added nothing gets an item even with empty text, so it
  // keeps its place.
  const isTold = texts.length > 0 || (items.length > start && !text.trim() && !attachments)
  if (type === 'ai' && isTold) return
  // Coordination goes before the message's type: a system message with an ingress is of kind
  // coordination.
  const ingress = data.coordination_ingress
  add(`rust:message:${messageId}`, {
    kind: ingress ? 'coordination' : type === 'system' ? 'system' : 'message',
    text,
    artifactIds,
    attachments,
    ...(type === 'user' && {
      turnId: messageId,
      clientMessageId: messageId,
      ...everyMember<ShownExtras>()({
        projectTaskTarget: data.project_task_target,
        presentationTemplate: data.presentation_template,
        requestedSkillRefs: data.requested_skill_refs?.length ? data.requested_skill_refs : undefined,
      }),
      sourceChannel: data.channel_provider
        ? { provider: data.channel_provider, ...(data.channel_sender && { sender: data.channel_sender }) }
        : undefined,
    }),
    interSessionOrigin: ingress && {
      mailboxMessageId: ingress.mailbox_message_id,
      sourceConversationId: ingress.source_conversation_id,
    },
  })
}

/** What all items of a message have in common. */
interface MessagePlace {
  messageId: string
  /**
   * Set only for a run that the snapshot holds.
   */
  runId?: RunId
  activityId: ActivityId
  participantId: ParticipantId
}

/**
 * The run is settled first, because the activity may follow from it.
 */
function placeOf(context: MessageTimelineContext): MessagePlace {
  const runId = knownRun(context)
  return {
    messageId: messageIdOf(context.message, context.index),
    ...(runId && { runId }),
    activityId: activityOf(context, runId),
    participantId: authorOf(context),
  }
}

/** Everything of an answer but its texts. Some parts don't show. */
function addPart(
  add: (id: string, item: ItemFields) => void,
  context: MessageTimelineContext,
  { messageId, runId, activityId, participantId: requestedBy }: MessagePlace,
  item: ChatStreamItem,
): void {
  // An interaction needs a known run, as the asker is described by it; without one it is passed
  // over.
  const { message, approvals } = context
  const { type, segmentId, tool_call, compressionData, interaction } = item
  const occurredAt = timeOf(item.timestamp, message.timestamp)
  if (isReasoning(item)) {
    // A part that was never marked as finished still counts as completed once its message has
    // stopped streaming.
    const status = item.finished || !message.streaming ? 'completed' : 'streaming'
    add(`rust:reasoning:${messageId}:${segmentId}`, { kind: 'reasoning', status, text: item.reasoning, occurredAt })
  } else if (type === 'tool_call' && tool_call) {
    add(`rust:tool:${messageId}:${tool_call.tool_call_id}`, projectToolTimelineItem(context, tool_call, occurredAt))
  } else if (type === 'compression' && compressionData) {
    // This id, like that of an interaction, doesn't contain the message's, so it has to be unique
    // by itself.
    add(`rust:context-compaction:${compressionData.compression_id}`, compactionItem(compressionData, occurredAt))
  } else if (interaction && runId) {
    const asker = { runId, activityId, requestedBy, askedAt: occurredAt }
    add(`rust:interaction:${interaction.interaction_id}`, questionItem(interaction, asker, approvals))
  }
}

function messageIdOf({ id, extra_data }: LedgerMessage, index: number): string {
  // Empty strings are passed over too, not just absent ones: a blank message_id and an empty id at
  // index 4 give message-4.
  return extra_data?.message_id?.trim() || id || `message-${index}`
}

/** Its run may not have been admitted yet. */
function knownRun({ message, runs }: MessageTimelineContext): RunId | undefined {
  const id = message.extra_data?.run_id?.trim()
  return id && runs.has(RunId(id)) ? RunId(id) : undefined
}

function activityOf(context: MessageTimelineContext, runId: RunId | undefined): ActivityId {
  const { message, runs, activities, chatActivity } = context
  const target = message.extra_data?.coordination_ingress?.target_activity_id
  // A named target goes before the run's activity. If the snapshot doesn't hold that target, the
  // chat's activity is taken and the run's isn't tried.
  const id = target ? ActivityId(target) : runId && runs.get(runId)?.context.activityId
  return id && activities.has(id) ? id : chatActivity.id
}

function authorOf({ message, participants, user, agent, system = agent }: MessageTimelineContext): ParticipantId {
  const { participant_id, coordination_ingress } = message.extra_data ?? {}
  if (participant_id && participants.has(ParticipantId(participant_id))) return ParticipantId(participant_id)
  // Comes before the look at the type, so a coordination message of type user isn't ascribed to
  // the user.
  if (coordination_ingress) return system.id
  return message.type === 'user' ? user.id : agent.id
}

function attachmentsOf({ extra_data }: LedgerMessage, messageId: string): TimelineAttachment[] | undefined {
  const attachments = (extra_data?.attachment_refs ?? []).flatMap(({ content_ref, display_name }) => {
    const contentRef = contentRefOf(content_ref)
    // A reference that can't be read drops its attachment and leaves the others.
    if (!contentRef) return []
    const { media_type: mediaType, byte_length } = contentRef
    const kind: TimelineAttachment['kind'] = /^image\//i.test(mediaType) ? 'image' : 'file'
    return [{ messageId, name: display_name, contentRef, mediaType, size: Number(byte_length), kind }]
  })
  // Absent rather than empty: an empty list is truthy and would make an answer told by its parts
  // get one more item.
  return attachments.length > 0 ? attachments : undefined
}

function isText(item: ChatStreamItem): item is ChatStreamItem & { content: string } {
  return item.type === 'text' && Boolean(item.content?.trim())
}

function isReasoning(item: ChatStreamItem): item is ChatStreamItem & { reasoning: string } {
  return item.type === 'reasoning' && Boolean(item.reasoning?.trim())
}

function textOfMessage({ content }: LedgerMessage): string {
  // Parts without text count as empty: texts a, none and b give ab.
  return typeof content === 'string' ? content : content.map(({ text = '' }) => text).join('')
}

/**
 * What an item gets unless its part brings a status of its own.
 */
const MESSAGE_STATUS = {
  sending: 'pending',
  sent: 'completed',
  failed: 'failed',
  streaming: 'streaming',
  completed: 'completed',
} as const

/**
 * A skipped compaction is over without a failure, so its item is completed; the outcome inside
 * contextCompaction is kept apart from this.
 */
const COMPACTION_STATUS = {
  streaming: 'streaming',
  completed: 'completed',
  skipped: 'completed',
  interrupted: 'cancelled',
  error: 'failed',
} as const

function compactionItem(compaction: ContextCompactionData, occurredAt: number): ItemFields {
  return {
    kind: 'status',
    status: COMPACTION_STATUS[compaction.status],
    contextCompaction: withoutAbsent<ContextCompaction>({
      invocationId: compaction.compression_id,
      status: compaction.outcome,
      loopIteration: compaction.loop_iteration,
      modelRouteRef: compaction.model_route_ref,
      inputTokensBefore: compaction.input_tokens_before,
      inputTokensAfter: compaction.input_tokens_after,
      summarizedRecordCount: compaction.summarized_record_count,
      retainedRecordCount: compaction.retained_record_count,
      errorCode: compaction.error_code,
    }),
    occurredAt,
    updatedAt: timeOf(compaction.end_time, occurredAt),
  }
}

function questionItem(interaction: ChatInteraction, asker: AskingRun, approvals: ApprovalMap): ItemFields {
  // Whatever is no longer pending counts as completed, however it was answered.
  const status = interaction.status === 'pending' ? 'pending' : 'completed'
  const { askedAt: occurredAt } = asker
  if (interaction.interaction_type !== 'approval') {
    const { title: text } = interaction
    return { kind: 'interaction', status, text, interaction: projectStructuredInteraction(interaction), occurredAt }
  }
  const approval = projectApproval(interaction, asker)
  // The item bears only the approval's id, so the approval itself must be in the shared map for
  // that id to lead anywhere.
  approvals.set(approval.id, approval)
  const { id: approvalId, prompt: text, updatedAt } = approval
  return { kind: 'approval', status, text, approvalId, occurredAt, updatedAt }
}
