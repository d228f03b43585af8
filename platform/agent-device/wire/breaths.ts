import { setImmediate } from 'node:timers/promises'

const LONGEST_WORK_MS = 8

/**
 * For loops over long streams, whose items may all be there at once: answers a promise to await whenever timers and
 * other calls have waited for long enough.
 */
export function takeBreaths(): () => Promise<void> | undefined {
  let since = performance.now()
  return () => {
    if (performance.now() - since < LONGEST_WORK_MS) return undefined
    return setImmediate().then(() => void (since = performance.now()))
  }
}
