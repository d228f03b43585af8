/** Fails once whoever something is done for has left. */
export type AssertOwner = () => void

/** The same functions. Once the owner has left they fail, also with an answer that arrives only then. */
export function whileOwned<Calls extends object>(calls: Calls, assertOwner: AssertOwner): Calls {
  const guarded = Object.entries(calls).map(([name, call]: [string, unknown]) => {
    if (typeof call !== 'function') return [name, call]
    return [
      name,
      async (...values: unknown[]) => {
        assertOwner()
        const answer: unknown = await (call as (...values: unknown[]) => unknown)(...values)
        assertOwner()
        return answer
      },
    ]
  })
  return Object.fromEntries(guarded) as Calls
}

/** Nobody hears it any more once the owner has left. */
export function silentOnceLeft<Values extends unknown[]>(
  callback: (...values: Values) => void,
  assertOwner: AssertOwner,
) {
  return (...values: Values): void => {
    try {
      assertOwner()
    } catch {
      return
    }
    callback(...values)
  }
}
