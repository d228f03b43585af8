/**
 * Keeps one open or closed state for a block of thoughts and changes it as inputs come in, as the
 * user presses, or when a delay has passed. Each input is compared with the one before: a starting
 * stream arms the fold, and its end makes the fold due if it is still armed and there is content.
 * The state is set first and the timer started after it. Whatever the user does cancels a due
 * fold, and listeners hear only of real changes.
 */
export interface ReasoningInput {
  readonly streaming: boolean
  readonly hasContent: boolean
  readonly contentVersion?: string
  readonly autoExpand: boolean
  readonly autoCollapse: boolean
  readonly autoCollapseDelayMs: number
  readonly forceCollapsed: boolean
}

export interface DelayScheduler {
  schedule(delayMs: number, callback: () => void): { cancel(): void }
}

export const PLAIN_TIMERS: DelayScheduler = {
  schedule(delayMs, callback) {
    const timer = setTimeout(callback, delayMs)
    return { cancel: () => clearTimeout(timer) }
  },
}

/** Decides when a block of thoughts opens and folds by itself: it opens for new text, and folds when there is no more. */
export class ReasoningCollapseScheduler {
  readonly #delays: DelayScheduler
  readonly #onAutoCollapsed: () => void
  readonly #listeners = new Set<(expanded: boolean) => void>()
  #expanded = false
  /** Folds by itself when the current stream ends. */
  #armed = false
  /**
   * Undefined when no fold is due. It outlives pause(), so the next input starts the whole delay
   * again.
   */
  #pendingDelay: number | undefined
  #timer: { cancel(): void } | undefined
  /** A timer of an older generation does nothing. */
  #generation = 0
  #input: ReasoningInput | undefined

  constructor(delays: DelayScheduler, input?: ReasoningInput, onAutoCollapsed: () => void = () => {}) {
    this.#delays = delays
    this.#onAutoCollapsed = onAutoCollapsed
    if (input) this.observe(input)
  }

  getSnapshot(): boolean {
    return this.#expanded
  }

  subscribe(listener: (expanded: boolean) => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  observe(input: ReasoningInput): void {
    const before = this.#input
    this.#input = input
    this.#setExpanded(input.forceCollapsed ? this.#giveUp() : this.#follow(before, input))
    this.#resume()
  }

  /**
   * Leaves the fold armed: a block that is toggled while it streams still folds at the end of the
   * stream.
   */
  toggle(): void {
    this.#clearPending()
    this.#setExpanded(!this.#expanded)
  }

  /** Whoever reads another page has taken over. */
  selectPage(): void {
    this.takeOver()
  }

  /** The user reads here, so the block stays open when the stream ends. */
  takeOver(): void {
    this.#clearPending()
    this.#armed = false
  }

  /** A collapse that is due waits for the next input. */
  pause(): void {
    // Makes the old callback harmless even if it comes in spite of the cancel.
    this.#generation++
    this.#timer?.cancel()
    this.#timer = undefined
  }

  #giveUp(): boolean {
    this.takeOver()
    return false
  }

  #follow(before: ReasoningInput | undefined, input: ReasoningInput): boolean {
    let expanded = this.#expanded
    const { streaming, hasContent, autoExpand, autoCollapse, contentVersion } = input
    if (before?.streaming !== streaming) {
      if (streaming) {
        // A new stream starts afresh: a fold still due from the last one is dropped, and an
        // earlier takeover no longer counts.
        this.#clearPending()
        this.#armed = autoCollapse
        if (autoExpand) expanded = true
      } else if (!before) {
        // Seen for the first time when already finished, so there is no end of a stream to wait
        // for. Where blocks fold by themselves, it simply starts closed.
        this.takeOver()
        expanded = hasContent && autoExpand && !autoCollapse
      } else if (this.#armed && hasContent) {
        this.#clearPending()
        this.#pendingDelay = wholeDelay(input.autoCollapseDelayMs)
      }
    }
    if (!streaming || !autoExpand) return expanded
    // Without a version no text counts as new, and a block closed by hand stays closed.
    const hasNewText = contentVersion !== undefined && contentVersion !== before?.contentVersion
    return expanded || before?.forceCollapsed === true || hasNewText
  }

  #clearPending(): void {
    this.pause()
    this.#pendingDelay = undefined
  }

  #resume(): void {
    // A timer that already runs is left alone, so further inputs don't put off the fold.
    if (this.#pendingDelay === undefined || this.#timer) return
    const generation = this.#generation
    // A scheduler may call back before it returns. Its timer is spent by then and must not be kept
    // as a running one.
    let hasRun = false
    const timer = this.#delays.schedule(this.#pendingDelay, () => {
      hasRun = true
      if (generation !== this.#generation) return
      this.#timer = undefined
      this.#pendingDelay = undefined
      this.#armed = false
      this.#setExpanded(false)
      this.#onAutoCollapsed()
    })
    if (!hasRun) this.#timer = timer
  }

  #setExpanded(expanded: boolean): void {
    if (expanded === this.#expanded) return
    this.#expanded = expanded
    for (const listener of this.#listeners) listener(expanded)
  }
}

/**
 * 250.7 becomes 250, while negative, infinite and NaN delays become 0.
 */
function wholeDelay(delayMs: number): number {
  return Number.isFinite(delayMs) ? Math.max(0, Math.floor(delayMs)) : 0
}
