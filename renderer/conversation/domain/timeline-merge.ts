/*
 * Changes the timeline of a conversation without touching the old one: items and their order go
 * in, and new versions of both come out. The map holds the items, the list of ids holds their
 * sequence, and the two must name the same items. A new version is first merged with the stored
 * one, which keeps its place, and then placed; only an unknown id is inserted into the list. Where
 * nothing changes the same objects come back, so that callers can compare by identity.
 */
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import type { OutputStream } from './events.ts'
import type { ApprovalId, RunId, TimelineItemId } from './identifiers.ts'
import { PersistentOverlayMap } from './overlay-map.ts'
import type { ConversationApproval, ConversationSnapshot, ConversationTimelineItem } from './snapshot.ts'

type Timeline = ConversationSnapshot['timeline']
type TimelineParts = Pick<ConversationSnapshot, 'timeline' | 'timelineOrder'>

/**
 * A new version of an item keeps what it doesn't tell anew, and its place: what once stands in the timeline never moves.
 * `keepsFinalStatus` is for news that may come late.
 */
export function mergeTimelineItem(
  stored: ConversationTimelineItem | undefined,
  item: ConversationTimelineItem,
  keepsFinalStatus: boolean,
): ConversationTimelineItem {
  // A first item, or one of another kind, is taken whole, with its own order and time.
  if (stored?.kind !== item.kind) return item
  // The result starts from the new item, so a stored field that isn't named here is lost when the
  // new one leaves it out. The tool is joined only at its top level: new arguments replace the old
  // ones as a whole.
  return withoutAbsent<ConversationTimelineItem>({
    ...item,
    status: keepsFinalStatus && FINAL_STATUSES.has(stored.status) ? stored.status : item.status,
    tool: stored.tool && item.tool ? { ...stored.tool, ...item.tool } : (item.tool ?? stored.tool),
    attachments: notEmpty(item.attachments) ?? notEmpty(stored.attachments),
    projectTaskTarget: item.projectTaskTarget ?? stored.projectTaskTarget,
    presentationTemplate: item.presentationTemplate ?? stored.presentationTemplate,
    requestedSkillRefs: notEmpty(item.requestedSkillRefs) ?? notEmpty(stored.requestedSkillRefs),
    operationToolSelection: item.operationToolSelection ?? stored.operationToolSelection,
    order: stored.order,
    occurredAt: stored.occurredAt,
  })
}

const FINAL_STATUSES: ReadonlySet<ConversationTimelineItem['status']> = new Set(['completed', 'failed', 'cancelled'])

/** Adds a piece of a stream to the text so far. A piece that came before, or whose turn isn't yet, changes nothing. */
export function mergeStreamText(stored: string, incoming: string, { mode, offset }: OutputStream): string {
  if (mode === 'snapshot' || mode === 'replace' || mode === 'cumulative') return incoming
  // Without an offset a piece that comes twice can't be recognised and is added twice.
  if (offset === undefined) return stored + incoming
  // To "Hello", the piece "lo you" at offset 3 gives "Hello you". At offset 7 it would leave a gap
  // behind the 5 characters, so nothing changes, and "ell" at 1 is there already. Offsets count
  // UTF-16 units, as string lengths do.
  const isInside = Number.isInteger(offset) && offset >= 0 && offset <= stored.length
  if (!isInside || stored.startsWith(incoming, offset)) return stored
  return stored.slice(0, offset) + incoming + stored.slice(offset + incoming.length)
}

/** Stores an item, in its place when it is new. */
export function placeItem({ timeline, timelineOrder }: TimelineParts, item: ConversationTimelineItem): TimelineParts {
  const next = PersistentOverlayMap.set(timeline, item.id, item)
  return {
    timeline: next,
    timelineOrder: timeline.has(item.id) ? timelineOrder : insertTimelineOrder(timelineOrder, next, item.id),
  }
}

export function removeItem({ timeline, timelineOrder }: TimelineParts, id: TimelineItemId): TimelineParts {
  if (!timeline.has(id)) return { timeline, timelineOrder }
  // Copied first, since older snapshots may still hold this map.
  const next = new Map(timeline)
  next.delete(id)
  return { timeline: next, timelineOrder: timelineOrder.filter((other) => other !== id) }
}

/** Names a new item where it belongs, behind its equals. */
export function insertTimelineOrder(
  timelineOrder: readonly TimelineItemId[],
  timeline: Timeline,
  id: TimelineItemId,
): readonly TimelineItemId[] {
  const item = timeline.get(id)
  if (!item || timelineOrder.includes(id)) return timelineOrder
  let start = 0
  let end = timelineOrder.length
  // The list must be sorted by compareTimelineItems. What lies before `start` isn't greater than
  // the item, and what lies from `end` on is greater. With the orders 1, 2, 2, 3, a new 2 that
  // equals the others in time and has the last id goes to index 3.
  while (start < end) {
    const middle = (start + end) >>> 1
    const other = timeline.get(timelineOrder[middle]!)
    if (other && compareTimelineItems(other, item) > 0) end = middle
    else start = middle + 1
  }
  return timelineOrder.toSpliced(start, 0, id)
}

export function compareTimelineItems(left: ConversationTimelineItem, right: ConversationTimelineItem): number {
  // Each comparison counts only when the one before it gives 0.
  return left.order - right.order || left.occurredAt - right.occurredAt || compareIds(left.id, right.id)
}

/**
 * `compare` is bound to its collator, so it may be passed on alone. The sequence follows the
 * default locale of the platform.
 */
export const compareIds: (left: string, right: string) => number = new Intl.Collator().compare

export function findLastRunMessage(
  { timeline, timelineOrder }: TimelineParts,
  runId: RunId | undefined,
  test: (item: ConversationTimelineItem) => boolean,
): ConversationTimelineItem | undefined {
  // Without this, messages that have no run would match an undefined `runId`.
  if (runId === undefined) return undefined
  for (let index = timelineOrder.length - 1; index >= 0; index--) {
    const item = timeline.get(timelineOrder[index]!)
    if (item?.kind === 'message' && item.runId === runId && test(item)) return item
  }
  return undefined
}

/** Ends the rows of approvals that were just settled. */
export function settleApprovalItems(
  timeline: Timeline,
  settled: ReadonlyMap<ApprovalId, ConversationApproval>,
): Timeline {
  // The rows change their status but not their place, so the order needs no update. If none
  // matches, the given timeline comes back.
  let next = timeline
  for (const item of timeline.values()) {
    const approval = item.approvalId && settled.get(item.approvalId)
    if (approval) next = PersistentOverlayMap.set(next, item.id, settledItem(item, approval))
  }
  return next
}

/** The same row ends as the same object, however often the conversation comes anew: screens go by that. */
const settledItems = new WeakMap<ConversationTimelineItem, ConversationTimelineItem>()

function settledItem(
  item: ConversationTimelineItem,
  { status: answer, updatedAt }: ConversationApproval,
): ConversationTimelineItem {
  // A rejected approval counts as completed, too, because it was answered.
  const status = answer === 'expired' || answer === 'cancelled' ? 'cancelled' : 'completed'
  const known = settledItems.get(item)
  // Only the latest result is kept for each row; another answer or time makes a new one.
  if (known?.status === status && known.updatedAt === updatedAt) return known
  const settled: ConversationTimelineItem = { ...item, status, updatedAt }
  settledItems.set(item, settled)
  return settled
}

/**
 * An empty list counts as not told, so a new version of an item can't clear attachments or skill
 * references by sending one.
 */
function notEmpty<Value>(list: readonly Value[] | undefined): readonly Value[] | undefined {
  return list && list.length > 0 ? list : undefined
}
