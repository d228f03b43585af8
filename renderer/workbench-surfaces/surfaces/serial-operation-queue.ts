/** Runs one operation after another, and knows which intent is the latest. */
export class SerialOperationQueue {
  #tail: Promise<unknown> = Promise.resolve()
  #activeOperations = 0
  #revision = 0

  get busy(): boolean {
    return this.#activeOperations > 0
  }

  /** Whatever was begun before is out of date from now on. */
  begin(): number {
    return ++this.#revision
  }

  isCurrent(revision: number): boolean {
    return revision === this.#revision
  }

  /** Fails as the operation does. Those behind it run all the same. */
  enqueue<Result>(operation: () => Promise<Result>): Promise<Result> {
    this.#activeOperations += 1
    const result = this.#tail.then(operation).finally(() => (this.#activeOperations -= 1))
    this.#tail = result.catch(() => {})
    return result
  }
}
