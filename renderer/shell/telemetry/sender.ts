/*
 * Sends what waits in the queue to the service, one batch at a time, from a single timer.
 * `flushSoon` and `flushLater` both go through `#schedule`, which replaces a pending timer, and
 * the timer calls `flush`. A batch leaves the queue only after the service has taken it, so a
 * failed one is sent again after a growing pause.
 */
import type { BatchReceipt, TelemetryBatch } from './client-analytics-api.ts'
import type { TelemetryQueue } from './queue.ts'
import type { TelemetryContext } from './telemetry-context.ts'

const URGENT_DELAY_MS = 50
const MIN_DELAY_MS = 8000
const MAX_DELAY_MS = 60_000
const MAX_FAILURES = 8

export interface TelemetrySenderDependencies {
  queue: TelemetryQueue
  reportBatch(batch: TelemetryBatch): Promise<BatchReceipt>
  readContext(): Promise<TelemetryContext>
}

/** Sends the queue batch by batch while a user is signed in, and more rarely while that fails. */
export class TelemetrySender {
  readonly #dependencies: TelemetrySenderDependencies
  #isAuthenticated = hasStoredToken
  #timer: ReturnType<typeof setTimeout> | undefined
  #isFlushing = false
  #failures = 0

  constructor(dependencies: TelemetrySenderDependencies) {
    this.#dependencies = dependencies
  }

  /** The question is asked anew before every flush. */
  configureAuthentication(isAuthenticated: () => boolean): void {
    this.#isAuthenticated = isAuthenticated
    if (isAuthenticated()) this.flushSoon()
    else this.#cancel()
  }

  /**
   * Leaves the pause that failures have earned out of account.
   */
  flushSoon(): void {
    this.#schedule(URGENT_DELAY_MS)
  }

  flushLater(delayMs = 0): void {
    // After one failure the pause is 16 s, after two 32 s; after three 64 s would follow, which
    // the cap makes 60 s.
    const pause = Math.max(delayMs, MIN_DELAY_MS * 2 ** this.#failures)
    this.#schedule(Math.min(pause, MAX_DELAY_MS))
  }

  /** Never rejects. */
  async flush(): Promise<void> {
    const { queue, reportBatch } = this.#dependencies
    // Asked again here, for the user may have signed out while the timer ran.
    if (this.#isFlushing || queue.isEmpty || !this.#isAuthenticated()) return
    this.#isFlushing = true
    try {
      const batch = queue.nextBatch()
      const { retryAfterMs } = await reportBatch({
        batch_id: `batch_${crypto.randomUUID()}`,
        sdk: { name: 'quillstead-desktop-telemetry', version: '1.0.0' },
        context: await this.#dependencies.readContext(),
        sent_at: new Date().toISOString(),
        payload_bytes: batch.bytes,
        events: batch.events,
      })
      // Must stay behind the await, or a failed report would lose the events.
      queue.remove(batch)
      this.#failures = 0
      // The next batch has to come by timer: a direct call to `flush` would return at once while
      // `#isFlushing` is still set.
      if (retryAfterMs !== undefined) this.flushLater(retryAfterMs)
      else if (!queue.isEmpty) this.flushSoon()
    } catch {
      this.#failures = Math.min(this.#failures + 1, MAX_FAILURES)
      this.flushLater()
    } finally {
      this.#isFlushing = false
    }
  }

  reset(): void {
    this.#failures = 0
    this.#cancel()
  }

  #schedule(delayMs: number): void {
    this.#cancel()
    // While nobody is signed in no timer is set, so signing in has to call `flushSoon`.
    if (this.#isAuthenticated()) this.#timer = setTimeout(() => void this.flush(), delayMs)
  }

  #cancel(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }
}

function hasStoredToken(): boolean {
  try {
    return Boolean(localStorage.getItem('auth_token'))
  } catch {
    return false
  }
}
