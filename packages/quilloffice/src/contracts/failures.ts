/** Takes every step, whatever becomes of the others, and answers what failed. */
export function failuresOf(...steps: (() => unknown)[]): unknown[] {
  return steps.flatMap((step) => {
    try {
      step()
      return []
    } catch (error) {
      return [error]
    }
  })
}

/** One failure as it is, several under one message. */
export function joinFailures(message: string, failures: readonly unknown[]): unknown {
  return failures.length === 1 ? failures[0] : new AggregateError(failures, message)
}
