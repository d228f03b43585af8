/*
 * Builds the rows of the dream history from device records and manual requests, newest first.
 * mergeDreams pairs the two by generation, while mergeEntries and addRequest fold later news into
 * rows already held. A request's row takes its id from the request whether or not a dream has
 * answered it, so a later merge replaces the waiting row instead of adding a second one. No state
 * is kept here, and callers get new arrays back.
 */
import { type DreamScheduleInspection, MIN_DREAM_SPACING_MINUTES } from '@quillstead/growth/dream-schedule'
import type { ManualDreamRequest } from '@quillstead/growth/growth-profile'
import type { DreamRecord } from './evolution-records.ts'
import { timeOf } from './growth-times.ts'

/** A row in the history of dreams: one that took place, or a request that waits for its dream. */
export interface DreamEntry {
  id: string
  result: DreamResult
  /**
   * Placeholder rows use 'waiting' where no dream exists that could have a health of its own, such
   * as while evidence is lacking.
   */
  health: DreamRecord['health'] | 'waiting'
  retryCount: number
  /** How many finished runs were looked at. */
  sourceCount: number
  findingCount: number
  createdAt: string
  completedAt: string | null
  nextActionAt: string | null
}

export type DreamResult =
  | 'found'
  | 'no-finding'
  | 'reviewing'
  | 'retrying'
  | 'failed'
  | 'paused'
  | 'waiting-for-evidence'
  /** The last dream was less than half an hour ago. */
  | 'waiting-for-its-time'
  /** Until the agent has no other work. */
  | 'waiting-for-a-pause'
  | 'expired'
  | 'superseded'

/** What the device knows about when it may dream. */
export type DreamOutlook = Pick<DreamScheduleInspection, 'pendingSourceRunCount' | 'lastDreamJobCreatedAt'>

/** Dreams that answer a request stand in its place. Of a request that a later one has overtaken nothing is shown. */
export function mergeDreams(
  records: readonly DreamRecord[],
  requests: readonly ManualDreamRequest[],
  observedAt: string,
  outlook: DreamOutlook,
): DreamEntry[] {
  const generations = new Set(requests.map(({ generation }) => generation))
  const answers = new Map<number, DreamRecord>()
  const ordinary: DreamEntry[] = []
  for (const record of records) {
    const { manualRequestGeneration: generation } = record
    // Generation 0 stands for no request. A generation without a request in the list can't be
    // paired either, so both stay rows under their own job id.
    if (generation === 0 || !generations.has(generation)) {
      ordinary.push(entryOf(record))
      continue
    }
    const known = answers.get(generation)
    // Several records may share a generation. The one created last wins, and on equal times the
    // first one seen stays.
    if (!known || createdTime(record) > createdTime(known)) answers.set(generation, record)
  }

  const now = timeOf(observedAt, 'growth observedAt')
  // This has to be a copy, because the loop below deletes from answers and still needs to know
  // which generations had one.
  const answered = new Set(answers.keys())
  const highestAnswered = Math.max(0, ...answered)
  const requested = requests.flatMap((request) => {
    const { requestId, generation, requestedAt, expiresAt } = request
    const answer = answers.get(generation)
    if (answer) {
      // Taking the answer out keeps a second request of the same generation from showing the same
      // dream twice; it gets a placeholder instead.
      answers.delete(generation)
      return [{ ...entryOf(answer), id: entryIdOf(requestId), createdAt: requestedAt }]
    }
    // With generation 3 answered, an unanswered request of generation 2 is dropped, while one of
    // generation 4 goes on waiting.
    if (generation < highestAnswered && !answered.has(generation)) return []
    const hasExpired = timeOf(expiresAt, 'manual Dream expiresAt') <= now
    return [hasExpired ? placeholder(request, 'expired') : waitingEntry(request, outlook, now)]
  })
  return newestFirst([...requested, ...ordinary])
}

/** A request that still waits never hides what has come of it. */
export function mergeEntries(old: readonly DreamEntry[], news: readonly DreamEntry[]): DreamEntry[] {
  const entries = new Map(old.map((entry) => [entry.id, entry]))
  for (const entry of news) {
    const known = entries.get(entry.id)
    // A real result replaces whatever is known, and a placeholder replaces another placeholder, so
    // a wait can change its reason or expire.
    if (!known || !isPlaceholder(entry) || isPlaceholder(known)) entries.set(entry.id, entry)
  }
  return newestFirst([...entries.values()])
}

export function addRequest(
  entries: readonly DreamEntry[],
  request: ManualDreamRequest,
  outlook: DreamOutlook,
): DreamEntry[] {
  // The request's own time serves as now, so no local clock takes part.
  const entry = waitingEntry(request, outlook, timeOf(request.requestedAt, 'manual Dream requestedAt'))
  return newestFirst([entry, ...entries.filter(({ id }) => id !== entry.id)])
}

function entryOf(record: DreamRecord): DreamEntry {
  const { dreamJobId: id, health, retryCount, createdAt, completedAt, nextActionAt } = record
  const [sourceCount, findingCount] = [record.sourceRunIds.length, record.proposalIds.length]
  const result = resultOf(record)
  return { id, result, health, retryCount, sourceCount, findingCount, createdAt, completedAt, nextActionAt }
}

function resultOf({ state, health, proposalIds }: DreamRecord): DreamResult {
  switch (state) {
    case 'completed':
      return proposalIds.length > 0 ? 'found' : 'no-finding'
    case 'failed':
      return 'failed'
    case 'cancelled':
      return 'paused'
    default:
      return health === 'recovering' ? 'retrying' : 'reviewing'
  }
}

/** A request never begins before the last dream is half an hour old, nor without anything to dream of. */
function waitingEntry(request: ManualDreamRequest, outlook: DreamOutlook, now: number): DreamEntry {
  const { pendingSourceRunCount, lastDreamJobCreatedAt: last } = outlook
  if (pendingSourceRunCount === 0n) return placeholder(request, 'waiting-for-evidence')
  // If the spacing is 30 minutes, a last dream at 12:00 gives 12:30. Without a last dream the
  // earliest time is now, which leaves only the wait for a pause.
  const earliest = last === null ? now : timeOf(last, 'last Dream Job createdAt') + MIN_DREAM_SPACING_MINUTES * 60_000
  if (earliest <= now) return placeholder(request, 'waiting-for-a-pause')
  return { ...placeholder(request, 'waiting-for-its-time'), nextActionAt: new Date(earliest).toISOString() }
}

const WAITING: ReadonlySet<DreamResult> = new Set([
  'waiting-for-evidence',
  'waiting-for-its-time',
  'waiting-for-a-pause',
])

export function isWaiting({ result }: DreamEntry): boolean {
  return WAITING.has(result)
}

function placeholder({ requestId, requestedAt }: ManualDreamRequest, result: DreamResult): DreamEntry {
  const isHealthy = result === 'waiting-for-its-time' || result === 'waiting-for-a-pause'
  return {
    id: entryIdOf(requestId),
    result,
    health: isHealthy ? 'healthy' : result === 'expired' ? 'needs-attention' : 'waiting',
    retryCount: 0,
    sourceCount: 0,
    findingCount: 0,
    createdAt: requestedAt,
    completedAt: null,
    nextActionAt: null,
  }
}

function isPlaceholder(entry: DreamEntry): boolean {
  return isWaiting(entry) || entry.result === 'expired' || entry.result === 'superseded'
}

/**
 * The prefix tells rows of requests apart from rows that carry a bare job id.
 */
function entryIdOf(requestId: string): string {
  return `manual-dream:${requestId}`
}

/**
 * The sort is stable and leaves its input alone, so rows of equal time keep the order they were
 * given in.
 */
function newestFirst(entries: readonly DreamEntry[]): DreamEntry[] {
  return entries.toSorted((one, other) => createdTime(other) - createdTime(one))
}

function createdTime({ createdAt }: { createdAt: string }): number {
  return timeOf(createdAt, 'Dream createdAt')
}
