/** What somebody sees who can be told to stop. */
export interface Cancellation {
  readonly cancelled: boolean
  /** Calls a late listener at once. Answers how to stop listening. */
  subscribe(listener: () => void): () => void
}

/** Cancels once, for good. */
export class CancellationToken implements Cancellation {
  #cancelled = false
  #listeners = new Set<() => void>()

  get cancelled(): boolean {
    return this.#cancelled
  }

  cancel(): void {
    this.#cancelled = true
    const listeners = this.#listeners
    this.#listeners = new Set()
    for (const listener of listeners) callSafely(listener)
  }

  subscribe(listener: () => void): () => void {
    if (this.#cancelled) {
      listener()
      return () => {}
    }
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }
}

export const NEVER_CANCELLED: Cancellation = Object.freeze({ cancelled: false, subscribe: () => () => {} })

/** A listener that fails must not stop the others: its error goes to the page's error handler. */
function callSafely(listener: () => void): void {
  try {
    listener()
  } catch (error) {
    queueMicrotask(() => {
      throw error
    })
  }
}
