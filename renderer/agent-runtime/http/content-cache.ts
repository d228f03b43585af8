const MAX_CONTENTS = 512
const MAX_BYTES = 32 * 1024 * 1024

/** The contents that were used last. Those that somebody holds stay in any case. */
export class ContentCache {
  /** The least recently used first. */
  readonly #contents = new Map<string, Uint8Array>()
  #bytes = 0
  /** How many need a content to stay. */
  readonly #holders = new Map<string, number>()

  get(key: string): Uint8Array | undefined {
    const bytes = this.#contents.get(key)
    if (!bytes) return undefined
    this.#contents.delete(key)
    this.#contents.set(key, bytes)
    return bytes
  }

  set(key: string, bytes: Uint8Array): void {
    if (bytes.length > MAX_BYTES) return
    this.#delete(key)
    this.#contents.set(key, bytes)
    this.#bytes += bytes.length
    this.#trim()
  }

  /** They needn't be there yet. Answers how to let them go. */
  hold(keys: Iterable<string>): () => void {
    const held = new Set(keys)
    for (const key of held) this.#holders.set(key, (this.#holders.get(key) ?? 0) + 1)
    return () => {
      for (const key of held) {
        const holders = this.#holders.get(key) ?? 0
        if (holders > 1) this.#holders.set(key, holders - 1)
        else this.#holders.delete(key)
      }
      held.clear()
      this.#trim()
    }
  }

  /** Lets go of all whose key begins so, whoever holds them. */
  clear(prefix: string): void {
    for (const key of this.#holders.keys()) if (key.startsWith(prefix)) this.#holders.delete(key)
    for (const key of this.#contents.keys()) if (key.startsWith(prefix)) this.#delete(key)
  }

  #trim(): void {
    for (const key of this.#contents.keys()) {
      if (this.#contents.size <= MAX_CONTENTS && this.#bytes <= MAX_BYTES) return
      if (!this.#holders.has(key)) this.#delete(key)
    }
  }

  #delete(key: string): void {
    this.#bytes -= this.#contents.get(key)?.length ?? 0
    this.#contents.delete(key)
  }
}
