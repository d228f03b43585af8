export const TIMED_OUT = Symbol('timed out')

/**
 * Waits for the work, but no longer than the deadline; the work itself runs on. A deadline that is no positive
 * number means none.
 */
export async function withDeadline<T>(work: Promise<T>, timeoutMs: number): Promise<T | typeof TIMED_OUT> {
  if (!Number.isFinite(timeoutMs) || timeoutMs <= 0) return work
  const { promise: deadline, resolve: expire } = Promise.withResolvers<typeof TIMED_OUT>()
  const timer = setTimeout(expire, timeoutMs, TIMED_OUT)
  try {
    return await Promise.race([work, deadline])
  } finally {
    clearTimeout(timer)
  }
}
