/** Holds a value for each of the keys that were used last. */
export class RecentValues<Value> {
  readonly #values = new Map<string, Value>()
  readonly #limit: number
  readonly #create: () => Value

  constructor(limit: number, create: () => Value) {
    this.#limit = limit
    this.#create = create
  }

  /** The value held for the key, or a new one. */
  get(key: string): Value {
    const value = this.#values.get(key) ?? this.#create()
    this.#values.delete(key)
    this.#values.set(key, value)
    const [oldest] = this.#values.keys()
    if (this.#values.size > this.#limit && oldest !== undefined) this.#values.delete(oldest)
    return value
  }

  clear(): void {
    this.#values.clear()
  }
}
