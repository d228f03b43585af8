/*
 * Polls an authorization flow until it is no longer pending and publishes each state to the store.
 * `watch` ends the earlier observation and starts `observe`, which schedules itself again after
 * each look. When the flow has ended, the reason for a failure is published and the detail is
 * reloaded. Failed looks are retried a few times with growing pauses.
 */
import { translate } from '../../../shell/text/translate.ts'
import type { MarketScheduler } from '../base/market-scheduler.ts'
import type { ExtensionMarketClient } from '../service/extension-market-client.ts'
import type { ExtensionAuthorizationFlow } from '../service/extension-connection.ts'
import { connectionErrorText } from './connection-errors.ts'
import type { ExtensionMarketStore } from './extension-market-state.ts'

/** Follows the user's sign-in to an outside service, which happens in a browser or on a phone. */
export interface AuthorizationObserver {
  /** Looks after a pause, or else at once. An earlier observation ends. */
  watch(flow: ExtensionAuthorizationFlow, afterPause?: boolean): void
  stop(): void
  /** Another one for each observation, and after each end of one. */
  token(): unknown
}

const PAUSE_MS = 2000
const MAX_RETRIES = 3

/** `reload` brings what has come of it, and `signal` is that of the application which is shown. */
export function createAuthorizationObserver(
  market: ExtensionMarketClient,
  scheduler: MarketScheduler,
  store: ExtensionMarketStore,
  detail: { signal(): AbortSignal; reload(): Promise<void> },
): AuthorizationObserver {
  let observation = new AbortController()
  let cancelPause: (() => void) | undefined

  function stop(): void {
    // Cancelling the pause stops the next look, and aborting stops the one under way.
    cancelPause?.()
    observation.abort()
    observation = new AbortController()
  }

  async function observe(flowId: string, signal: AbortSignal, retries = 0): Promise<void> {
    // Checked again after each wait: the store may hold another flow by then, even if nothing was
    // aborted.
    const isCurrent = () => !signal.aborted && store.state().flow?.id === flowId
    if (!isCurrent()) return
    const again = (ms: number, next: number) => {
      cancelPause = scheduler.schedule(ms, () => void observe(flowId, signal, next))
    }
    try {
      const flow = await market.observeAuthorization(flowId, signal)
      if (!isCurrent()) return
      const { errorArea, errorSource } = store.state()
      // A good answer clears an error that a failed look has left. An error from another source
      // goes only once the flow is connected, and errors of other areas stay.
      const isSolved = errorArea === 'connection' && (errorSource === 'observation' || flow.status === 'connected')
      store.publish({ flow, ...(isSolved && { error: '' }) })
      // Read after publishing, so it reflects the new flow. The count of retries starts again at
      // 0.
      if (store.state().authorizing) return again(PAUSE_MS, 0)
      const error = describeEnd(flow)
      if (error) store.publish({ error, errorArea: 'connection', errorSource: 'observation' })
      await detail.reload()
    } catch (error) {
      if (!isCurrent()) return
      store.report(error, 'connection', 'observation')
      // The pauses are 2000, 4000 and 8000 ms for retries 0, 1 and 2. The fourth failure in a row
      // ends the polling and leaves its error shown.
      if (store.state().authorizing && retries < MAX_RETRIES) again(PAUSE_MS * 2 ** retries, retries + 1)
    }
  }

  return {
    watch({ id }, afterPause = false) {
      stop()
      // Ends with the next `stop` or when the shown application changes, whichever comes first. It
      // must follow `stop`, which replaces the controller.
      const signal = AbortSignal.any([observation.signal, detail.signal()])
      if (afterPause) cancelPause = scheduler.schedule(PAUSE_MS, () => void observe(id, signal))
      else void observe(id, signal)
    },
    stop,
    // The controller itself serves as the token; it is meant for comparison by identity.
    token: () => observation,
  }
}

/**
 * Other ends, such as 'connected', have no error text.
 */
function describeEnd({ status, error_code: code }: ExtensionAuthorizationFlow): string | undefined {
  if (status === 'failed') return connectionErrorText(code)
  if (status !== 'expired') return undefined
  return translate('desktop.skillMarket.extension.authorizationExpired', undefined, '授权已过期，请重新连接。')
}
