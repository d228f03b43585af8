/*
 * Turns a conversation view, its messages and its projected runs and activities into one snapshot
 * for display. Participants come first, then runs, then activities, and the timeline last, since
 * each step uses the results of those before it. Values equal to those in the previous snapshot
 * are reused as the same objects, which lets the timeline be patched instead of rebuilt. A weak
 * map remembers the ordered items of each snapshot for that comparison.
 */
import type { ProductConversation, ProductParticipant } from '@quillstead/types/conversations'
import { AGENT_CAPABILITIES } from '../domain/capabilities.ts'
import { type ActivityId, ConversationId, ParticipantId, type TimelineItemId } from '../domain/identifiers.ts'
import { PersistentOverlayMap } from '../domain/overlay-map.ts'
import {
  type ConversationActivity,
  type ConversationParticipant,
  type ConversationSnapshot,
  type ConversationTimelineItem,
  createEmptyConversationSnapshot,
  type SyncStatus,
} from '../domain/snapshot.ts'
import { StableResults } from '../domain/stable-results.ts'
import type { LedgerMessage } from './ledger-message.ts'
import { timeOf } from './message-artifacts.ts'
import { type ApprovalMap, type ArtifactMap, RuntimeMessageProjectionCache, WriteTrackingMap } from './message-cache.ts'
import { projectMessageTimelineItems } from './message-timeline.ts'
import type { ProjectedActivity, ProjectedRun, ProjectionConnectivity } from './projection-types.ts'
import { mapRunSourceMessages } from './run-source-messages.ts'
import {
  addOptimisticActivities,
  projectRuntimeActivities,
  projectRuntimeRuns,
  type RunProjectionInput,
  scopeKeyOf,
} from './runs-and-activities.ts'
import { keepSame, keepSameMap } from './same-value.ts'

export interface RuntimeSnapshotInput {
  view: ProductConversation
  conversationSequence: string
  /** Absent means "live". */
  connectivity?: ProjectionConnectivity
  messages: readonly LedgerMessage[]
  projectedRuns: ReadonlyMap<string, ProjectedRun>
  projectedActivities: ReadonlyMap<string, ProjectedActivity>
  activeRunIds: ReadonlySet<string>
  /**
   * Without a cache a new one is made for each call, so no message projection carries over to the
   * next snapshot.
   */
  messageCache?: RuntimeMessageProjectionCache
  /** What hasn't changed since is the same object again. */
  previous?: ConversationSnapshot
}

/** Makes of what is known of a conversation what screens show. */
export function projectRuntimeConversationSnapshot(input: RuntimeSnapshotInput): ConversationSnapshot {
  const { view, conversationSequence, connectivity = 'live', messages, previous } = input
  const { conversation_id: conversationId, title } = view
  const cursor = Number(conversationSequence)
  const updatedAt = timeOf(view.updated_at, timeOf(view.created_at, 0))
  const { participants, ...roles } = projectParticipants(input)

  const sources = mapRunSourceMessages(conversationId, messages, input.projectedRuns)
  const work: RunProjectionInput = { ...input, ...roles, participants, sources, updatedAt }
  const runs = projectRuntimeRuns(work)
  const activities = projectRuntimeActivities(work, runs)
  // Its result is not used: it works on the runs and activities passed in. It has to run before
  // the chat activity is chosen, which may be one that was added here.
  addOptimisticActivities(work, runs, activities, messages)

  const approvals: ApprovalMap = new WriteTrackingMap(previous?.approvals)
  const artifacts: ArtifactMap = new WriteTrackingMap(previous?.artifacts)
  const items: ConversationTimelineItem[] = []
  const chatActivity = chatActivityOf(activities)
  if (chatActivity) {
    const cache = input.messageCache ?? new RuntimeMessageProjectionCache()
    cache.useContext(participants, chatActivity.id)
    // Artifact ids are gathered from all messages up front, so that an early message is projected
    // with knowledge of artifacts that only a later one carries.
    const names = messages.flatMap((message) => message.artifacts?.map(({ artifact_id }) => artifact_id) ?? [])
    const held = { participants, runs, activities, artifactIds: new Set(names) }
    const context = {
      ...roles,
      ...held,
      chatActivity,
      dispatches: dispatchesOf(activities),
      approvals,
      artifacts,
      items,
    }
    for (const [index, message] of messages.entries()) {
      cache.project(index, message, approvals, artifacts, items, () => {
        // The items array is shared by all messages, so only the part this message has appended is
        // compared with the previous snapshot. If it held 3 items before and 5 after, places 3 and
        // 4 are looked at.
        const start = items.length
        projectMessageTimelineItems({ ...context, message, index })
        for (let at = start; at < items.length; at++) {
          items[at] = keepSame(previous?.timeline.get(items[at]!.id), items[at]!)
        }
      })
    }
  }

  // The empty snapshot supplies defaults, so its spread has to stay first. The time of the last
  // sync is given only while the connection is live.
  const snapshot: ConversationSnapshot = {
    ...createEmptyConversationSnapshot(ConversationId(conversationId), title),
    revision: cursor,
    capabilities: AGENT_CAPABILITIES,
    participants,
    activities: keepSameMap(previous?.activities, activities),
    runs: keepSameMap(previous?.runs, runs),
    approvals: keepSameMap(previous?.approvals, approvals),
    artifacts: keepSameMap(previous?.artifacts, artifacts),
    ...timelineOf(items, previous),
    sync: {
      status: SYNC_STATUS[connectivity],
      cursor,
      ...(connectivity === 'live' && { lastSyncedAt: updatedAt }),
    },
    replay: { cursor, recentEventIds: [] },
  }
  // Has to be recorded for each snapshot handed out. When this one comes back as the previous
  // snapshot without an entry, the timeline is built from scratch.
  itemsOf.set(snapshot, items)
  return snapshot
}

/**
 * Typed as a full record, so a new connectivity value does not compile until it has a status here.
 */
const SYNC_STATUS: Record<ProjectionConnectivity, SyncStatus> = {
  closed: 'idle',
  opening: 'syncing',
  live: 'live',
  offline: 'offline',
  recovering: 'recovering',
  failed: 'failed',
}

/** The items of each snapshot in their order, to find out quickly what has changed in the next one. */
const itemsOf = new WeakMap<ConversationSnapshot, readonly ConversationTimelineItem[]>()

/** Items come in their order: each message has places of its own. While an answer grows, only its own are set anew. */
function timelineOf(
  items: readonly ConversationTimelineItem[],
  previous: ConversationSnapshot | undefined,
): Pick<ConversationSnapshot, 'timeline' | 'timelineOrder'> {
  const earlier = previous && itemsOf.get(previous)
  // Patching is possible only when the same ids stand in the same places. An item added, removed
  // or moved leads to the full rebuild below, as does a previous snapshot with no remembered
  // items.
  if (earlier?.length === items.length && items.every(({ id }, index) => id === earlier[index]!.id)) {
    const changed = items.filter((item, index) => item !== earlier[index])
    // Exactly 64 changed items are still set one by one; 65 lead to a rebuild. With none changed,
    // the reduce returns the previous timeline itself.
    if (changed.length <= MAX_SINGLE_CHANGES) {
      // The function is taken off its class and called without it, so it must not rely on "this".
      const { set } = PersistentOverlayMap<TimelineItemId, ConversationTimelineItem>
      const timeline = changed.reduce((map, item) => set(map, item.id, item), previous!.timeline)
      return { timeline, timelineOrder: previous!.timelineOrder }
    }
  }
  return { timeline: new Map(items.map((item) => [item.id, item])), timelineOrder: items.map(({ id }) => id) }
}

/** With more of them, a new map costs less. */
const MAX_SINGLE_CHANGES = 64

interface Participants {
  participants: ReadonlyMap<ParticipantId, ConversationParticipant>
  user: ConversationParticipant
  agent: ConversationParticipant
  /** Only needed for what other conversations have sent. */
  system?: ConversationParticipant
}

/**
 * Describes the participants and picks who stands for the user, the agent and, if needed, the
 * system. The map returned also contains whoever was picked, placeholders included.
 */
function projectParticipants({ view, messages, previous }: RuntimeSnapshotInput): Participants {
  const { conversation_id: conversationId, execution_owner_participant_id: ownerId } = view
  const participants = new Map<ParticipantId, ConversationParticipant>()
  for (const participant of view.participants) {
    // The conversation id is passed beside the participant because the description depends on it
    // too, through the scope key.
    const known = stableParticipants.of(participant, [conversationId], () =>
      describeParticipant(participant, conversationId),
    )
    participants.set(known.id, known)
  }
  const all = [...participants.values()]
  const find = (kind: ConversationParticipant['kind']): ConversationParticipant => {
    const ofKind = all.filter((participant) => participant.kind === kind)
    // The execution owner wins if it is of the wanted kind, and otherwise the first active agent.
    // Failing both, the first of that kind is taken even if it has left, and only then a
    // placeholder. With an agent that left, an active one and an owner that matches neither, the
    // active one is chosen.
    const first = ofKind.find(({ id }) => id === ownerId) ?? ofKind.find(({ active }) => active && kind === 'agent')
    return first ?? ofKind[0] ?? missingRole(kind, conversationId, previous)
  }
  const needsSystem = messages.some(({ extra_data }) => extra_data?.coordination_ingress)
  const roles = { user: find('user'), agent: find('agent'), ...(needsSystem && { system: find('system') }) }
  // Placeholders become part of the map here, so an author id can be looked up in it. For
  // participants already listed this sets the same object again.
  for (const role of Object.values(roles)) participants.set(role.id, role)
  return { participants: keepSameMap(previous?.participants, participants), ...roles }
}

const stableParticipants = new StableResults<ProductParticipant, ConversationParticipant>()

function describeParticipant(participant: ProductParticipant, conversationId: string): ConversationParticipant {
  const { participant_id, kind, display_name, joined_at, left_at } = participant
  return {
    id: ParticipantId(participant_id),
    kind: kind === 'service' ? 'system' : kind,
    displayName: display_name,
    executionScopeKey: scopeKeyOf(conversationId),
    capabilities: kind === 'agent' ? AGENT_CAPABILITIES : [],
    active: !left_at,
    updatedAt: timeOf(left_at ?? joined_at, 0),
  }
}

/** Somebody has to be the author. */
function missingRole(
  kind: ConversationParticipant['kind'],
  conversationId: string,
  previous: ConversationSnapshot | undefined,
): ConversationParticipant {
  // The id is made from the conversation and the kind alone, so each projection arrives at the
  // same one and can find the earlier placeholder to reuse.
  const id = ParticipantId(`rust:participant:${conversationId}:${kind}`)
  return keepSame(previous?.participants.get(id), {
    id,
    kind,
    displayName: '',
    executionScopeKey: scopeKeyOf(conversationId),
    capabilities: kind === 'agent' ? AGENT_CAPABILITIES : [],
    active: true,
    updatedAt: 0,
  })
}

/** None only as long as nobody has said anything. */
function chatActivityOf(activities: ReadonlyMap<ActivityId, ConversationActivity>): ConversationActivity | undefined {
  const [first] = activities.values()
  // Asks for a new iterator, because the one above has already given up its first value. Without a
  // chat activity, the first of whatever kind has to do.
  return activities.values().find(({ kind }) => kind === 'chat') ?? first
}

/**
 * Maps the invocation that caused a delegation to the activity it led to. If two delegations name
 * the same invocation, the later one wins.
 */
function dispatchesOf(activities: ReadonlyMap<ActivityId, ConversationActivity>): Map<unknown, ActivityId> {
  const dispatches = new Map<unknown, ActivityId>()
  for (const { id, kind, metadata } of activities.values()) {
    if (kind === 'delegation' && metadata.parent_invocation_id) dispatches.set(metadata.parent_invocation_id, id)
  }
  return dispatches
}
