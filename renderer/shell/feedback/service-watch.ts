import { buildApiUrl } from '../http/api-origin.ts'
import { networkStatusMonitor } from '../http/network-status.ts'
import { AUTH_RECOVERY_HEADER } from '../http/observed-fetch.ts'
import { webFetch } from '../http/web-fetch.ts'
import { createFailureRetry } from './failure-retry.ts'

const PATIENCE_MS = 10_000

/**
 * Asks the product's service now and then whether it is back, for as long as it can't be reached: nothing else may have
 * a reason to ask. The network status monitor hears the answer. Answers how to stop.
 */
export function watchForService(): () => void {
  const retry = createFailureRetry({ retry: askService, isRetryable: () => true })
  const unsubscribe = networkStatusMonitor.subscribe(({ status }) => {
    if (status === 'reconnecting') retry.failed(status)
    else retry.succeeded()
  })
  return () => {
    unsubscribe()
    retry.dispose()
  }
}

/** Without a sign-in, whose refusal is an answer too. */
async function askService(): Promise<void> {
  const headers = { [AUTH_RECOVERY_HEADER]: '1' }
  const signal = AbortSignal.timeout(PATIENCE_MS)
  const response = await webFetch(buildApiUrl('/api/v1/auth/me'), { headers, signal })
  await response.body?.cancel()
}
