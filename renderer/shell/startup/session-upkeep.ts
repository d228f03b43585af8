import { watch } from 'vue'
import { getLogger } from '../diagnostics/logger.ts'
import { codeOf } from '../diagnostics/thrown-values.ts'
import { createFailureRetry } from '../feedback/failure-retry.ts'
import { type AgentRuntimeOwner, isTransientFailure } from '../frame/neighbours.ts'
import { getApiOrigin } from '../http/api-origin.ts'
import { networkStatusMonitor } from '../http/network-status.ts'

export interface SessionUpkeepDependencies {
  /** The sign-in. Its members are read anew each time, and followed. */
  auth: {
    readonly token: string
    readonly user: { id?: string } | null
    readonly isSessionVerified: boolean
    readonly lastAuthNetworkError: unknown
    refreshAccessToken(): Promise<boolean>
  }
  runtime: Pick<AgentRuntimeOwner, 'ensureReadyForColdBoot' | 'ensureReadyForRouteAccess' | 'markSignedOut'>
  startup: { readonly coldBootInProgress: boolean }
  /** Ends the sign-in, and tells the user. */
  expire(reason: string): Promise<void>
}

/** During a cold boot the user waits for the agent's process, afterwards it starts behind their back. */
export type AutoStartMode = 'cold_boot' | 'silent'

/** Keeps the sign-in fresh, and the agent's process in step with it. */
export interface SessionUpkeep {
  /** Begins to follow the sign-in for as long as the page lives. Only the first call counts. */
  installAuthWatcher(): void
  /** Never rejects: what can pass is tried again later. */
  autoStartAgentRuntime(trigger: string, mode: AutoStartMode): Promise<void>
  refreshAuthSession(trigger: string): Promise<void>
}

/** An access token lives for an hour. */
const REFRESH_EVERY_MS = 45 * 60 * 1000
const REFRESH_RETRY_MS = 30 * 1000
const FIRST_START_RETRY_MS = 2000
const MAX_START_RETRY_MS = 60 * 1000

export function createSessionUpkeep({ auth, runtime, startup, expire }: SessionUpkeepDependencies): SessionUpkeep {
  let isWatching = false
  /** A new one begins with every change of the sign-in: what an older start has to say doesn't count any more. */
  let generation = 0
  let failedStarts = 0
  let startTimer: ReturnType<typeof setTimeout> | undefined
  let refreshing: Promise<void> | undefined
  let refreshTimer: ReturnType<typeof setTimeout> | undefined

  /** While the service is away, the shell knows whether it has confirmed the sign-in before. */
  const isUsable = () => auth.isSessionVerified || Boolean(auth.lastAuthNetworkError)

  function forgetStarts() {
    clearTimeout(startTimer)
    failedStarts = 0
  }

  function installAuthWatcher() {
    if (isWatching) return
    isWatching = true
    watch(
      [() => auth.token, () => auth.user?.id, isUsable],
      ([token, userId, isUsable], [previousToken, previousUserId]) => {
        generation++
        forgetStarts()
        // In another window. Until the agent works for the new one, it must not count as ready.
        if (token && previousUserId && userId !== previousUserId) runtime.markSignedOut('auth_user_changed')
        if (!token) {
          clearTimeout(refreshTimer)
          if (previousToken) runtime.markSignedOut('auth_token_cleared')
          else void autoStartAgentRuntime('startup_missing_auth', 'cold_boot')
        } else if (isUsable && userId) {
          scheduleRefresh(REFRESH_EVERY_MS, 'interval')
          const mode = startup.coldBootInProgress || !previousToken ? 'cold_boot' : 'silent'
          void autoStartAgentRuntime(previousToken ? 'auth_token_changed' : 'startup', mode)
        }
      },
      { immediate: true },
    )
  }

  async function autoStartAgentRuntime(trigger: string, mode: AutoStartMode): Promise<void> {
    const started = generation
    if (!auth.token) runtime.markSignedOut('missing_auth_token')
    if (!auth.token || !isUsable() || !auth.user) return forgetStarts()
    try {
      if (mode === 'cold_boot') await runtime.ensureReadyForColdBoot(`startup:${trigger}`)
      else await runtime.ensureReadyForRouteAccess(`auth:${trigger}`)
      if (generation !== started) return
      forgetStarts()
      logger().info("The agent's process is ready", { trigger })
    } catch (error) {
      if (generation === started) startLater(error, trigger, mode)
    }
  }

  function startLater(error: unknown, trigger: string, mode: AutoStartMode) {
    const code = codeOf(error) ?? 'AGENT_RUNTIME_DEVICE_START_FAILED'
    if (!isTransientFailure(error)) {
      logger().warn("The agent's process doesn't start", { trigger, code })
      return
    }
    const retry = ++failedStarts
    const delay = Math.min(MAX_START_RETRY_MS, FIRST_START_RETRY_MS * 2 ** Math.min(retry - 1, 10))
    clearTimeout(startTimer)
    startTimer = setTimeout(() => void autoStartAgentRuntime(`retry_${retry}`, mode), delay)
    logger().warn("The agent's process can't start at the moment", { trigger, code, retry, delay })
  }

  function scheduleRefresh(delay: number, trigger: string) {
    clearTimeout(refreshTimer)
    refreshTimer = setTimeout(() => void refreshAuthSession(trigger), delay)
  }

  function refreshAuthSession(trigger: string): Promise<void> {
    return (refreshing ??= refresh(trigger)
      .catch((error: unknown) => logger().error('Renewing the sign-in failed', error, { trigger }))
      .finally(() => (refreshing = undefined)))
  }

  async function refresh(trigger: string): Promise<void> {
    const { token } = auth
    if (!token || !auth.user) return clearTimeout(refreshTimer)
    const isRefreshed = await auth.refreshAccessToken()
    const isOtherSignIn = auth.token !== '' && auth.token !== token
    if (isRefreshed && auth.token) scheduleRefresh(REFRESH_EVERY_MS, 'refresh_success')
    else if (auth.lastAuthNetworkError) scheduleRefresh(REFRESH_RETRY_MS, 'retry_after_network_error')
    else if (!isOtherSignIn) await expire(`auth_session_refresh_failed:${trigger}`)
  }

  return { installAuthWatcher, autoStartAgentRuntime, refreshAuthSession }
}

/** Asks for an unverified sign-in until the service can say something about it. */
export function keepVerifyingSignIn(
  auth: Pick<SessionUpkeepDependencies['auth'], 'isSessionVerified' | 'lastAuthNetworkError'> & {
    initAuth(): Promise<boolean>
  },
): void {
  // Whatever kept the service from answering, only its answer can verify the sign-in.
  const retry = createFailureRetry({ retry: () => auth.initAuth(), isRetryable: () => true })
  watch(
    () => (auth.isSessionVerified ? null : auth.lastAuthNetworkError),
    (outage) => {
      if (!outage) return retry.succeeded()
      // A service that takes too long has told the monitor nothing.
      networkStatusMonitor.failed(getApiOrigin(), outage)
      retry.failed(outage)
    },
  )
}

const logger = () => getLogger('SessionUpkeep')
