const AWAY_AFTER_MS = 5 * 60 * 1000
const CLEAN_UP_EVERY_MS = 10 * 60 * 1000
const MIN_PAUSE_MS = 60 * 1000

/**
 * Says when a page has time to clean up: now and then, and once the user has gone away, which is when the page has
 * been out of sight for a while.
 */
export class PageLifecycle {
  #state: 'present' | 'away' = 'present'
  #lastCleanup = -Infinity
  #cleanUp: (() => void) | undefined
  #awayTimer: ReturnType<typeof setTimeout> | undefined
  #routine: ReturnType<typeof setInterval> | undefined

  get state(): 'present' | 'away' {
    return this.#state
  }

  start(cleanUp: () => void): void {
    this.stop()
    this.#cleanUp = cleanUp
    this.#routine = setInterval(cleanUp, CLEAN_UP_EVERY_MS)
    document.addEventListener('visibilitychange', this.#followVisibility)
    this.#followVisibility()
  }

  stop(): void {
    clearInterval(this.#routine)
    clearTimeout(this.#awayTimer)
    document.removeEventListener('visibilitychange', this.#followVisibility)
  }

  /** Whether a clean-up may run now; then the next has to wait a little. */
  claimCleanup(): boolean {
    const now = Date.now()
    if (now - this.#lastCleanup < MIN_PAUSE_MS) return false
    this.#lastCleanup = now
    return true
  }

  readonly #followVisibility = () => {
    clearTimeout(this.#awayTimer)
    this.#state = 'present'
    if (document.visibilityState !== 'hidden') return
    this.#awayTimer = setTimeout(() => {
      this.#state = 'away'
      this.#cleanUp?.()
    }, AWAY_AFTER_MS)
  }
}
