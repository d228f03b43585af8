/** For whom something works, until its end. */
export interface MarketOwnerSignal {
  readonly cancelled: boolean
  /** Answers how to leave. */
  subscribe(listener: () => void): () => void
}

/** Lets nothing through any more once the owner has left. */
export interface OwnerGuard extends MarketOwnerSignal {
  /** Aborts when the owner leaves. */
  readonly signal: AbortSignal
  /** Fails once the owner has left. */
  assertCurrent(): void
  close(): void

  /** Also refuses an answer that arrives too late. */
  ask<Answer>(question: () => Answer | Promise<Answer>): Promise<Answer>
  /** The methods of a port, as far as it has them, each behind `ask`. Functions among their arguments are callbacks. */
  methods<Port extends object, Name extends keyof Port>(port: Port, ...names: Name[]): Pick<Port, Name>
  /** For what answers at once. */
  asserted<Values extends unknown[], Answer>(call: (...values: Values) => Answer): (...values: Values) => Answer
  /** Falls silent in the end, and never fails for it. */
  callback<Values extends unknown[]>(call: (...values: Values) => unknown): (...values: Values) => void
}

export function createOwnerGuard(owner: MarketOwnerSignal): OwnerGuard {
  const retirement = new AbortController()
  const { signal } = retirement
  const close = () => retirement.abort(retired())

  function isRetired(): boolean {
    if (owner.cancelled && !signal.aborted) close()
    return signal.aborted
  }

  const guard: OwnerGuard = {
    signal,
    get cancelled() {
      return signal.aborted
    },
    subscribe(listener) {
      if (signal.aborted) listener()
      else signal.addEventListener('abort', listener, { once: true })
      return () => signal.removeEventListener('abort', listener)
    },
    assertCurrent() {
      if (isRetired()) throw retired()
    },
    close,

    async ask(question) {
      guard.assertCurrent()
      const answer = await question()
      guard.assertCurrent()
      return answer
    },
    methods<Port extends object, Name extends keyof Port>(port: Port, ...names: Name[]) {
      const silence = (value: unknown) => (typeof value === 'function' ? guard.callback(value as () => void) : value)
      const guarded = names.flatMap((name) => {
        const method = port[name]
        if (typeof method !== 'function') return []
        return [[name, (...values: unknown[]) => guard.ask(() => method.apply(port, values.map(silence)))]]
      })
      return Object.fromEntries(guarded) as Pick<Port, Name>
    },
    asserted:
      (call) =>
      (...values) => {
        guard.assertCurrent()
        return call(...values)
      },
    callback:
      (call) =>
      (...values) => {
        if (!isRetired()) call(...values)
      },
  }

  guard.subscribe(owner.subscribe(close))
  isRetired()
  return guard
}

function retired(): Error {
  return Object.assign(new Error('Skill Market owner has retired'), { code: 'MARKET_OWNER_RETIRED' })
}
