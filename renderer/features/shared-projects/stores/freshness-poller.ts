import { onScopeDispose } from 'vue'
import { networkStatusMonitor } from '../../../shell/http/network-status.ts'

export interface FreshnessPollerOptions {
  enabled(): boolean
  /** A refresh runs already. */
  busy(): boolean
  /** Its failures are its own to tell. */
  refresh(): unknown
  staleAfterMs?: number
}

export interface FreshnessPoller {
  /** What is shown is as it is now. */
  markFresh(): void
  /** Something else is shown from now on. */
  reset(): void
}

const STALE_AFTER_MS = 15_000
const MIN_PAUSE_MS = 1000

/**
 * Refreshes what has grown stale when the user comes back to the window, and anything at all when the network does, for
 * as long as the calling scope lives.
 */
export function createFreshnessPoller(options: FreshnessPollerOptions): FreshnessPoller {
  const { enabled, busy, refresh, staleAfterMs = STALE_AFTER_MS } = options
  let freshAt = -Infinity
  let triggeredAt = -Infinity

  const isWanted = () => !listening.signal.aborted && enabled() && !busy()

  function trigger(isForced: boolean) {
    const now = performance.now()
    if (!isWanted() || document.hidden || now - triggeredAt < MIN_PAUSE_MS) return
    if (!isForced && now - freshAt < staleAfterMs) return
    triggeredAt = now
    queueMicrotask(() => void run())
  }

  async function run(): Promise<void> {
    if (!isWanted()) return
    try {
      await refresh()
    } catch {
      // The next time may go better.
    }
  }

  const listening = new AbortController()
  const { signal } = listening
  window.addEventListener('focus', () => trigger(false), { signal })
  document.addEventListener('visibilitychange', () => trigger(false), { signal })
  window.addEventListener('online', () => trigger(true), { signal })
  const leaveNetwork = networkStatusMonitor.onRecovery(() => trigger(true))
  onScopeDispose(() => {
    listening.abort()
    leaveNetwork()
  })

  return {
    markFresh: () => void (freshAt = performance.now()),
    reset: () => void (freshAt = triggeredAt = -Infinity),
  }
}
