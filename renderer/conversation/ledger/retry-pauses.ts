import { abortableDelay } from '../../shell/support/abortable-delay.ts'

export const MAX_RECONNECT_DELAY_MS = 15_000
const FIRST_DELAY_MS = 250

/** The pauses between attempts: each is twice as long as the one before. */
export class RetryPauses {
  readonly #maxDelayMs: number
  #wake = new AbortController()

  constructor(maxDelayMs = MAX_RECONNECT_DELAY_MS) {
    this.#maxDelayMs = maxDelayMs
  }

  delayAfter(failures: number): number {
    return Math.min(this.#maxDelayMs, FIRST_DELAY_MS * 2 ** Math.min(failures, 6))
  }

  async take(failures: number, signal: AbortSignal): Promise<void> {
    await abortableDelay(this.delayAfter(failures), AbortSignal.any([signal, this.#wake.signal]))
  }

  /** Somebody needs the connection now. */
  end(): void {
    this.#wake.abort()
    this.#wake = new AbortController()
  }
}
