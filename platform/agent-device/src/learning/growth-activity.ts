import type { Store } from '../storage/store.ts'

export const DAY_MS = 24 * 60 * 60 * 1000
const DAYS = 14

/** How many runs have succeeded with the help of experiences, on each of the last 14 days and since a time. */
export function helpedRuns(store: Store, until: number, since: number) {
  const start = until - DAYS * DAY_MS
  const found = store.all<{ day: number; runs: number }>(
    `SELECT CAST((ended_at - ?1 - 1) / ${DAY_MS} AS INTEGER) AS day, count(*) AS runs FROM helped_run
      WHERE ended_at > ?1 AND ended_at <= ?2 GROUP BY day`,
    start,
    until,
  )
  const runs = new Map(found.map((day) => [day.day, day.runs]))
  const count = 'SELECT count(*) AS count FROM helped_run WHERE ended_at > ?'
  return {
    successes: store.first<{ count: number }>(count, since)!.count,
    days: Array.from({ length: DAYS }, (_, day) => ({
      start: start + day * DAY_MS,
      end: start + (day + 1) * DAY_MS,
      successes: runs.get(day) ?? 0,
    })),
  }
}
