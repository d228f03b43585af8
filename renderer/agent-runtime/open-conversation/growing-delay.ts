/** Calls back after so many milliseconds. Answers how to cancel. */
export interface DelayScheduler {
  schedule(delayMs: number, callback: () => void): () => void
}

/** One timer at a time, whose delay doubles until it is reset. */
export class GrowingDelay {
  readonly #scheduler: DelayScheduler
  readonly #firstMs: number
  readonly #longestMs: number
  #delayMs: number
  #cancelTimer: (() => void) | undefined

  constructor(scheduler: DelayScheduler, { firstMs, longestMs }: { firstMs: number; longestMs: number }) {
    this.#scheduler = scheduler
    this.#firstMs = firstMs
    this.#longestMs = longestMs
    this.#delayMs = firstMs
  }

  /** Does nothing while a timer runs. */
  schedule(callback: () => void): void {
    this.#cancelTimer ??= this.#scheduler.schedule(this.#delayMs, () => {
      this.#cancelTimer = undefined
      callback()
    })
  }

  grow(): void {
    this.#delayMs = Math.min(2 * this.#delayMs, this.#longestMs)
  }

  cancel(): void {
    this.#cancelTimer?.()
    this.#cancelTimer = undefined
  }

  reset(): void {
    this.cancel()
    this.#delayMs = this.#firstMs
  }
}
