/**
 * What has been delivered and waits to be taken, one item by one. It ends when it is closed, has failed or the signal
 * aborts; whatever came before that is handed out first.
 */
export class StreamDeliveryQueue<Item> {
  #items: Item[] = []
  /** Taking from the front of a long list would move all of it each time. */
  #taken = 0
  readonly #waiting: PromiseWithResolvers<IteratorResult<Item, undefined>>[] = []
  #end: { error?: Error } | undefined
  readonly #signal: AbortSignal
  readonly #onAbort = () => this.close()

  constructor(signal: AbortSignal) {
    this.#signal = signal
    if (signal.aborted) this.close()
    else signal.addEventListener('abort', this.#onAbort, { once: true })
  }

  push(item: Item): void {
    if (this.#end) return
    const next = this.#waiting.shift()
    if (next) next.resolve({ done: false, value: item })
    else this.#items.push(item)
  }

  async next(): Promise<IteratorResult<Item, undefined>> {
    if (this.#taken < this.#items.length) {
      const value = this.#items[this.#taken++] as Item
      if (this.#taken === this.#items.length) this.#forgetTaken()
      return { done: false, value }
    }
    if (this.#end?.error) throw this.#end.error
    if (this.#end) return { done: true, value: undefined }
    const next = Promise.withResolvers<IteratorResult<Item, undefined>>()
    this.#waiting.push(next)
    return next.promise
  }

  close(): void {
    if (this.#finish({})) for (const next of this.#waiting.splice(0)) next.resolve({ done: true, value: undefined })
  }

  fail(error: Error): void {
    if (this.#finish({ error })) for (const next of this.#waiting.splice(0)) next.reject(error)
  }

  /** Answers whether this was the first end, which is the one that counts. */
  #finish(end: { error?: Error }): boolean {
    if (this.#end) return false
    this.#end = end
    this.#signal.removeEventListener('abort', this.#onAbort)
    return true
  }

  #forgetTaken(): void {
    this.#items = []
    this.#taken = 0
  }
}
