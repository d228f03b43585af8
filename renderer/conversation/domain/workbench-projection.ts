import {
  type ConversationCheckpoint,
  decodeConversationCheckpoint,
  encodeConversationCheckpoint,
} from './checkpoint.ts'
import {
  admitConversationEvent,
  type ConversationEventOutcome,
  type ConversationEventRejection,
} from './event-admission.ts'
import type { ConversationDomainEvent } from './events.ts'
import type { TimelineItemId } from './identifiers.ts'
import { PersistentOverlayMap } from './overlay-map.ts'
import { assertValidConversationSnapshot } from './snapshot-check.ts'
import type { ConversationSnapshot, ConversationTimelineItem } from './snapshot.ts'
import { compareIds } from './timeline-merge.ts'

const MAX_REJECTIONS = 256

export interface WorkbenchProjectionOptions {
  /** Without one all that was loaded stays. */
  maxTimelineItems?: number
  maxRejections?: number
}

export interface WorkbenchProjectionView {
  readonly conversation: ConversationSnapshot
  readonly window: { readonly droppedTimelineItems: number; readonly firstRetainedItemId?: TimelineItemId }
  /** The oldest comes first. */
  readonly recentRejections: readonly ConversationEventRejection[]
}

/** An open conversation as the page holds it. */
export class WorkbenchConversationProjection {
  readonly #maxTimelineItems: number
  readonly #maxRejections: number
  #conversation: ConversationSnapshot
  #droppedTimelineItems: number
  #recentRejections: readonly ConversationEventRejection[] = []
  /** The last conversation that was too long, and what remained of it. */
  #lastCut: { whole: ConversationSnapshot; kept: ConversationSnapshot } | undefined

  constructor(
    conversation: ConversationSnapshot,
    { maxTimelineItems, maxRejections = MAX_REJECTIONS }: WorkbenchProjectionOptions = {},
    droppedTimelineItems = 0,
  ) {
    this.#maxTimelineItems =
      maxTimelineItems === undefined
        ? Number.POSITIVE_INFINITY
        : requirePositiveInteger(maxTimelineItems, 'maxTimelineItems')
    this.#maxRejections = requirePositiveInteger(maxRejections, 'maxRejections')
    assertValidConversationSnapshot(conversation)
    this.#droppedTimelineItems = droppedTimelineItems + this.#excessOf(conversation)
    this.#conversation = this.#cut(conversation)
  }

  /** Called by nothing in the application, as is `checkpoint`. */
  static fromCheckpoint(checkpoint: unknown, options?: WorkbenchProjectionOptions): WorkbenchConversationProjection {
    const { conversation, window } = decodeConversationCheckpoint(checkpoint)
    return new WorkbenchConversationProjection(conversation, options, window.droppedTimelineItems)
  }

  get snapshot(): WorkbenchProjectionView {
    const [firstRetainedItemId] = this.#conversation.timelineOrder
    return {
      conversation: this.#conversation,
      window: {
        droppedTimelineItems: this.#droppedTimelineItems,
        ...(firstRetainedItemId !== undefined && { firstRetainedItemId }),
      },
      recentRejections: this.#recentRejections,
    }
  }

  /** Takes a whole conversation as it is. Whether it is newer is for the caller to know. */
  replaceSnapshot(snapshot: ConversationSnapshot): void {
    this.#requireSameConversation(snapshot)
    assertValidConversationSnapshot(snapshot)
    this.#conversation = this.#cut(snapshot)
    this.#droppedTimelineItems = this.#excessOf(snapshot)
    this.#recentRejections = []
  }

  /** Puts older history in front. */
  mergeOlderSnapshot(older: ConversationSnapshot): void {
    this.#requireSameConversation(older)
    const merged = mergeOlder(this.#conversation, older)
    assertValidConversationSnapshot(merged)
    this.#conversation = this.#cut(merged)
    this.#droppedTimelineItems += this.#excessOf(merged)
  }

  apply(event: ConversationDomainEvent): ConversationEventOutcome {
    const outcome = admitConversationEvent(this.#conversation, event)
    const { conversation, disposition, rejections } = outcome
    // A whole conversation tells anew how much of it is too much.
    const isReplaced = disposition === 'applied' && event.type === 'conversation.snapshot.replaced'
    this.#droppedTimelineItems = this.#excessOf(conversation) + (isReplaced ? 0 : this.#droppedTimelineItems)
    this.#conversation = this.#cut(conversation)
    if (rejections.length > 0) {
      this.#recentRejections = [...this.#recentRejections, ...rejections].slice(-this.#maxRejections)
    }
    return { ...outcome, conversation: this.#conversation }
  }

  applyAll(events: readonly ConversationDomainEvent[]): ConversationEventOutcome[] {
    return events.map((event) => this.apply(event))
  }

  checkpoint(): ConversationCheckpoint {
    return encodeConversationCheckpoint(this.snapshot)
  }

  #requireSameConversation({ id }: ConversationSnapshot): void {
    const { id: current } = this.#conversation
    if (id !== current) throw new Error(`Projection identity mismatch: ${id} != ${current}`)
  }

  #excessOf({ timelineOrder }: ConversationSnapshot): number {
    return Math.max(0, timelineOrder.length - this.#maxTimelineItems)
  }

  /** Drops the oldest items of a conversation that is too long. Runs, approvals and artifacts stay. */
  #cut(whole: ConversationSnapshot): ConversationSnapshot {
    const excess = this.#excessOf(whole)
    if (excess === 0) return whole
    const kept = { ...whole, ...(this.#cutLikeLast(whole) ?? withoutOldest(whole, excess)) }
    this.#lastCut = { whole, kept }
    return kept
  }

  /** While an answer grows, only its own items change: the rest of the window stays the same objects. */
  #cutLikeLast({ timeline, timelineOrder }: ConversationSnapshot): TimelineParts | undefined {
    if (this.#lastCut?.whole.timelineOrder !== timelineOrder) return undefined
    const { whole, kept } = this.#lastCut
    let keptTimeline = kept.timeline
    for (const id of PersistentOverlayMap.changedKeys(timeline, whole.timeline)) {
      if (keptTimeline.has(id)) keptTimeline = PersistentOverlayMap.set(keptTimeline, id, timeline.get(id)!)
    }
    return { timeline: keptTimeline, timelineOrder: kept.timelineOrder }
  }
}

type TimelineParts = Pick<ConversationSnapshot, 'timeline' | 'timelineOrder'>

function withoutOldest({ timeline, timelineOrder }: ConversationSnapshot, excess: number): TimelineParts {
  const kept = new Map(timeline)
  for (const id of timelineOrder.slice(0, excess)) kept.delete(id)
  return { timeline: kept, timelineOrder: timelineOrder.slice(excess) }
}

/** What both hold is taken from the current conversation, which may know more by now. */
function mergeOlder(current: ConversationSnapshot, older: ConversationSnapshot): ConversationSnapshot {
  const timeline = joined(older.timeline, placedAsIn(older, current))
  return {
    ...current,
    revision: Math.max(current.revision, older.revision),
    title: current.title || older.title,
    capabilities: [...new Set([...older.capabilities, ...current.capabilities])],
    participants: joined(older.participants, current.participants),
    activities: joined(older.activities, current.activities),
    runs: joined(older.runs, current.runs),
    approvals: joined(older.approvals, current.approvals),
    artifacts: joined(older.artifacts, current.artifacts),
    timeline,
    timelineOrder: [...timeline.values()]
      .sort((left, right) => left.order - right.order || compareIds(left.id, right.id))
      .map(({ id }) => id),
  }
}

/**
 * Older messages in front move all others on, so their places are numbered anew. The older history comes with the new
 * numbers, unless the conversation has gone on since and has them, too.
 */
function placedAsIn(older: ConversationSnapshot, current: ConversationSnapshot): ConversationSnapshot['timeline'] {
  if (older.replay.cursor < current.replay.cursor) return current.timeline
  const placed = new Map<TimelineItemId, ConversationTimelineItem>()
  for (const item of current.timeline.values()) {
    const order = older.timeline.get(item.id)?.order ?? item.order
    placed.set(item.id, order === item.order ? item : { ...item, order })
  }
  return placed
}

function joined<Id, Value>(older: ReadonlyMap<Id, Value>, current: ReadonlyMap<Id, Value>): Map<Id, Value> {
  return new Map([...older, ...current])
}

function requirePositiveInteger(value: number, name: string): number {
  if (Number.isSafeInteger(value) && value >= 1) return value
  throw new Error(`${name} must be a positive integer`)
}
