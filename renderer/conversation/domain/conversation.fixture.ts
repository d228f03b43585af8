/*
 * Builds valid-looking conversation parts and events for tests, with defaults that a test
 * overrides where it cares. The single builders return plain records, and `aConversation` files
 * them by id into a snapshot. They agree on one conversation and one agent, so parts made
 * separately fit together.
 */
import type { ConversationDomainEvent, ConversationEventHead, ConversationEventPayloads } from './events.ts'
import {
  ActivityId,
  ApprovalId,
  ArtifactId,
  ConversationEventId,
  ConversationId,
  ParticipantId,
  RunId,
  TimelineItemId,
} from './identifiers.ts'
import {
  type ConversationActivity,
  type ConversationApproval,
  type ConversationArtifact,
  type ConversationParticipant,
  type ConversationRun,
  type ConversationSnapshot,
  type ConversationTimelineItem,
  createEmptyConversationSnapshot,
} from './snapshot.ts'

/** Small parts of conversations. What a test doesn't care about has a plain value. */

export const CONVERSATION = ConversationId('conversation')
/**
 * The default participant, and also who carries out `aRun` and requests `anApproval`.
 */
export const AGENT = ParticipantId('agent')

/**
 * In these builders `fields` is spread last, so it wins over each default, even with an explicit
 * undefined.
 */
export function aParticipant(fields: Partial<ConversationParticipant> = {}): ConversationParticipant {
  return {
    id: AGENT,
    kind: 'agent',
    displayName: 'Assistant',
    executionScopeKey: 'scope',
    capabilities: [],
    active: true,
    updatedAt: 1,
    ...fields,
  }
}

export function anActivity(id: string, fields: Partial<ConversationActivity> = {}): ConversationActivity {
  return { id: ActivityId(id), kind: 'chat', status: 'running', title: '', metadata: {}, updatedAt: 1, ...fields }
}

/**
 * The override is shallow: a `context` in `fields` replaces the whole default and must be
 * complete.
 */
export function aRun(id: string, fields: Partial<ConversationRun> = {}): ConversationRun {
  return {
    id: RunId(id),
    context: {
      conversationId: CONVERSATION,
      participantId: AGENT,
      activityKind: 'chat',
      executionScopeKey: 'scope',
    },
    status: 'running',
    attempt: 1,
    updatedAt: 1,
    ...fields,
  }
}

/**
 * Belongs to the run "run", so `aRun('run')` makes its counterpart. Pass `runId` to tie it to
 * another.
 */
export function anApproval(id: string, fields: Partial<ConversationApproval> = {}): ConversationApproval {
  return {
    id: ApprovalId(id),
    kind: 'approval',
    responseMode: 'decision',
    runId: RunId('run'),
    requestedBy: AGENT,
    status: 'pending',
    prompt: '',
    choices: ['once', 'deny'],
    updatedAt: 1,
    ...fields,
  }
}

export function anArtifact(id: string, fields: Partial<ConversationArtifact> = {}): ConversationArtifact {
  return {
    id: ArtifactId(id),
    name: id,
    mediaType: 'text/plain',
    availability: 'available',
    updatedAt: 1,
    ...fields,
  }
}

/** A message of the agent, unless told otherwise. */
export function anItem(id: string, fields: Partial<ConversationTimelineItem> = {}): ConversationTimelineItem {
  // Items share the same `order` and times unless given others, so their sequence in a
  // conversation comes from `timelineOrder`.
  return {
    id: TimelineItemId(id),
    kind: 'message',
    status: 'completed',
    artifactIds: [],
    text: '',
    order: 1,
    occurredAt: 1,
    updatedAt: 1,
    ...fields,
  }
}

export interface ConversationParts {
  participants?: readonly ConversationParticipant[]
  activities?: readonly ConversationActivity[]
  runs?: readonly ConversationRun[]
  approvals?: readonly ConversationApproval[]
  artifacts?: readonly ConversationArtifact[]
  /** In the order in which they are shown. */
  items?: readonly ConversationTimelineItem[]
}

/** The agent takes part, unless others are named. */
export function aConversation(
  parts: ConversationParts = {},
  fields: Partial<ConversationSnapshot> = {},
): ConversationSnapshot {
  // The default agent joins only if `participants` is left out. An empty list gives a conversation
  // without anyone.
  const { participants = [aParticipant()], activities, runs, approvals, artifacts, items = [] } = parts
  // `fields` comes last and can replace what was derived from the parts, for example to give a
  // `timelineOrder` that doesn't match the items.
  return {
    ...createEmptyConversationSnapshot(CONVERSATION),
    participants: byId(participants),
    activities: byId(activities),
    runs: byId(runs),
    approvals: byId(approvals),
    artifacts: byId(artifacts),
    timeline: byId(items),
    timelineOrder: items.map(({ id }) => id),
    ...fields,
  }
}

/** Each call makes another event. They are transient, unless `head` gives them a sequence. */
export function anEvent<Type extends keyof ConversationEventPayloads>(
  type: Type,
  payload: ConversationEventPayloads[Type],
  head: Partial<ConversationEventHead> = {},
): ConversationDomainEvent {
  // Read before the event is built because `delivery` depends on it: a sequence of 3 makes the
  // event durable, and the default 0 makes it transient. `head` may still set `delivery` itself.
  const { sequence = 0 } = head
  return {
    eventId: ConversationEventId(`event-${++lastEvent}`),
    conversationId: CONVERSATION,
    sequence,
    sourceSequence: 1,
    delivery: sequence > 0 ? 'durable' : 'transient',
    occurredAt: 100,
    ...head,
    type,
    payload,
  } as ConversationDomainEvent
}

/**
 * Raised before use, so the first event is "event-1". Tests in one file share the count, so an id
 * depends on the calls before it.
 */
let lastEvent = 0

/**
 * Takes a missing list as empty, which lets `aConversation` pass on parts that weren't given.
 */
function byId<Id, Value extends { id: Id }>(records: readonly Value[] = []): Map<Id, Value> {
  return new Map(records.map((record) => [record.id, record]))
}
