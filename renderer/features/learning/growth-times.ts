const DAY_MS = 24 * 60 * 60 * 1000

/** So far back dreams are shown. */
export const DREAM_HISTORY_DAYS = 30
export const DREAM_HISTORY_PAGE_SIZE = 20

export function daysAgo(days: number): string {
  return new Date(Date.now() - days * DAY_MS).toISOString()
}

/** The last seven days, on each screen alike. */
export function currentWeekStart(): string {
  return daysAgo(7)
}

export function timeOf(text: string, name: string): number {
  const time = Date.parse(text)
  if (Number.isNaN(time)) throw new Error(`${name} is invalid`)
  return time
}
