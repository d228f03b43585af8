/** Something that several hold on to. It is disposed of once its owner has closed it and nobody holds it any more. */
export class SharedHoldLifetime {
  readonly #dispose: () => void | Promise<void>
  readonly #completion = Promise.withResolvers<void>()
  #disposal: Promise<void> | undefined
  #uses = 0
  #isClosed = false

  constructor(dispose: () => void | Promise<void>) {
    this.#dispose = dispose
    // Who closes it needn't wait for the end.
    this.#completion.promise.catch(() => {})
  }

  /** Gives the function that lets go again. It waits for the disposal if that was the last hold. */
  hold(): () => Promise<void> {
    if (this.#isClosed) throw new Error('Shared snapshot is closed')
    this.#uses++
    let isHeld = true
    return async () => {
      if (!isHeld) return
      isHeld = false
      this.#uses--
      this.#collect()
      await this.#disposal
    }
  }

  /** Resolves when everything has been disposed of. */
  close(): Promise<void> {
    this.#isClosed = true
    this.#collect()
    return this.#completion.promise
  }

  #collect(): void {
    if (!this.#isClosed || this.#uses > 0 || this.#disposal) return
    this.#disposal = Promise.resolve().then(this.#dispose)
    this.#disposal.then(this.#completion.resolve, this.#completion.reject)
  }
}
