import { normalizeUiError } from '../diagnostics/ui-error.ts'
import { networkStatusMonitor, type NetworkStatusMonitor } from '../http/network-status.ts'

export interface FailureRetry {
  /** Tries again later, unless trying again is pointless. */
  failed(error: unknown): void
  succeeded(): void
  reset(): void
  dispose(): void
}

export interface FailureRetryOptions {
  /** Tells how it went by `succeeded` and `failed`, or by throwing. */
  retry(): unknown
  isRetryable?(error: unknown): boolean
  monitor?: Pick<NetworkStatusMonitor, 'onRecovery'>
}

const FIRST_DELAY_MS = 2000
const MAX_DELAY_MS = 30_000

/** Repeats what failed, ever more rarely, and at once when the network is back. */
export function createFailureRetry({
  retry,
  isRetryable = (error) => normalizeUiError(error).retryable,
  monitor = networkStatusMonitor,
}: FailureRetryOptions): FailureRetry {
  let hasFailed = false
  let isRunning = false
  let isDisposed = false
  let delay = FIRST_DELAY_MS
  let timer: ReturnType<typeof setTimeout> | undefined
  // A new one begins with every success or reset: what an older try has to say doesn't count any more.
  let generation = 0
  const leaveMonitor = monitor.onRecovery(() => void run())

  function arm() {
    if (!hasFailed || isRunning || isDisposed || timer !== undefined) return
    timer = setTimeout(() => void run(), delay)
    delay = Math.min(delay * 2, MAX_DELAY_MS)
  }

  function disarm() {
    clearTimeout(timer)
    timer = undefined
  }

  function reset() {
    hasFailed = false
    delay = FIRST_DELAY_MS
    generation++
    disarm()
  }

  function failed(error: unknown) {
    if (!isRetryable(error)) return reset()
    hasFailed = true
    arm()
  }

  async function run() {
    if (!hasFailed || isRunning || isDisposed) return
    disarm()
    isRunning = true
    const started = generation
    try {
      await retry()
    } catch (error) {
      if (generation === started) failed(error)
    } finally {
      isRunning = false
    }
    arm()
  }

  return {
    failed,
    succeeded: reset,
    reset,
    dispose() {
      reset()
      isDisposed = true
      leaveMonitor()
    },
  }
}
