import type { ManualDreamRequest } from '@quillstead/growth/growth-profile'
import type { DreamRecord } from './evolution-records.ts'
import { timeOf } from './growth-times.ts'

/** A row in the history of dreams: one that took place, or a request that waits for its dream. */
export interface DreamEntry {
  id: string
  result: DreamResult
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
  | 'expired'
  | 'superseded'

/** Dreams that answer a request stand in its place. Of a request that a later one has overtaken nothing is shown. */
export function mergeDreams(
  records: readonly DreamRecord[],
  requests: readonly ManualDreamRequest[],
  observedAt: string,
): DreamEntry[] {
  const generations = new Set(requests.map(({ generation }) => generation))
  const answers = new Map<number, DreamRecord>()
  const ordinary: DreamEntry[] = []
  for (const record of records) {
    const { manualRequestGeneration: generation } = record
    if (generation === 0 || !generations.has(generation)) {
      ordinary.push(entryOf(record))
      continue
    }
    const known = answers.get(generation)
    if (!known || createdTime(record) > createdTime(known)) answers.set(generation, record)
  }

  const now = timeOf(observedAt, 'growth observedAt')
  const answered = new Set(answers.keys())
  const highestAnswered = Math.max(0, ...answered)
  const requested = requests.flatMap((request) => {
    const { requestId, generation, requestedAt, expiresAt } = request
    const answer = answers.get(generation)
    if (answer) {
      answers.delete(generation)
      return [{ ...entryOf(answer), id: entryIdOf(requestId), createdAt: requestedAt }]
    }
    if (generation < highestAnswered && !answered.has(generation)) return []
    const hasExpired = timeOf(expiresAt, 'manual Dream expiresAt') <= now
    return [placeholder(request, hasExpired)]
  })
  return newestFirst([...requested, ...ordinary])
}

/** A request that still waits never hides what has come of it. */
export function mergeEntries(old: readonly DreamEntry[], news: readonly DreamEntry[]): DreamEntry[] {
  const entries = new Map(old.map((entry) => [entry.id, entry]))
  for (const entry of news) {
    const known = entries.get(entry.id)
    if (!known || !isPlaceholder(entry) || isPlaceholder(known)) entries.set(entry.id, entry)
  }
  return newestFirst([...entries.values()])
}

export function addRequest(entries: readonly DreamEntry[], request: ManualDreamRequest): DreamEntry[] {
  const entry = placeholder(request, false)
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

function placeholder({ requestId, requestedAt }: ManualDreamRequest, hasExpired: boolean): DreamEntry {
  return {
    id: entryIdOf(requestId),
    result: hasExpired ? 'expired' : 'waiting-for-evidence',
    health: hasExpired ? 'needs-attention' : 'waiting',
    retryCount: 0,
    sourceCount: 0,
    findingCount: 0,
    createdAt: requestedAt,
    completedAt: null,
    nextActionAt: null,
  }
}

function isPlaceholder({ result }: DreamEntry): boolean {
  return result === 'waiting-for-evidence' || result === 'expired' || result === 'superseded'
}

function entryIdOf(requestId: string): string {
  return `manual-dream:${requestId}`
}

function newestFirst(entries: readonly DreamEntry[]): DreamEntry[] {
  return entries.toSorted((one, other) => createdTime(other) - createdTime(one))
}

function createdTime({ createdAt }: { createdAt: string }): number {
  return timeOf(createdAt, 'Dream createdAt')
}
