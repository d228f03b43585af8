const MIN_PAUSE_MS = 1000
const MAX_PAUSE_MS = 10 * 60 * 1000

/** How long to wait for another try, after so many. */
export function pauseAfter(tries: number): number {
  return Math.min(MIN_PAUSE_MS * 2 ** tries, MAX_PAUSE_MS)
}

/** A pause that seems longer than any was begun before the clock was set back. */
export function isToWait(tryAt: number, now: number): boolean {
  return tryAt > now && tryAt <= now + MAX_PAUSE_MS
}
