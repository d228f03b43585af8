/*
 * Condenses the agent runtime's readiness and the course of the vault authorization into at most
 * one status, with an action where the user can do something. The cases are tried in a fixed order
 * and the first that applies wins: a running authorization, a missing permission, a slow start,
 * then a degraded or failed runtime. The seconds of a start come from a clock that ticks only
 * while there is one. The timer ends with the scope of the caller.
 */
import type { VaultAuthorizationProgress } from '@quillstead/types/agent-runtime-device'
import { computed, onScopeDispose, ref, watch, type ComputedRef } from 'vue'
import { translate, translateValue } from '../text/translate.ts'
import { agentRuntime } from './neighbours.ts'

/** How the agent's process is doing, and what the user can do for it. */
export interface RuntimeStatus {
  message: string
  detail?: string
  action?: RuntimeAction
}

export interface RuntimeAction {
  text: string
  isBusy?: boolean
  run(): Promise<unknown>
}

/**
 * A shorter start falls through to null: at 4 s nothing is said, at 5 s the message appears.
 */
const NOTEWORTHY_SECONDS = 5

/** Null when there is nothing to say. */
export function useRuntimeStatus(): ComputedRef<RuntimeStatus | null> {
  const startingSeconds = useStartingSeconds()
  const isRetrying = ref(false)

  async function retry() {
    isRetrying.value = true
    // Resets the flag after a failure too, so that the button doesn't stay busy; the rejection
    // still reaches whoever called `run`.
    await agentRuntime.retryReadiness().finally(() => (isRetrying.value = false))
  }

  return computed(() => {
    const { state, reason, startupStage } = agentRuntime.readiness.value
    const vaultProgress = agentRuntime.vaultAuthorizationProgress.value
    // Has to come before the check for a missing permission, which can still hold while the
    // request runs and would hide the progress and the way to cancel.
    if (vaultProgress) return vaultAuthorizationStatus(vaultProgress)
    if (agentRuntime.needsVaultAuthorization.value) {
      return {
        message: reason?.endsWith('NOT_RETAINED')
          ? translate('desktop.startup.vaultAuthorizationNotRetained')
          : translate('desktop.startup.vaultAuthorizationRequired'),
        action: { text: translate('desktop.startup.authorizeVault'), run: () => agentRuntime.authorizeVaultAccess() },
      }
    }
    const seconds = startingSeconds.value
    if (seconds !== null && seconds >= NOTEWORTHY_SECONDS) {
      return {
        message: translate('desktop.startup.agentRuntimeStarting', { seconds }),
        detail: startupStage && translateValue('desktop.startup.stages', startupStage),
      }
    }
    const action = {
      text: isRetrying.value ? translate('desktop.startup.retrying') : translate('desktop.startup.retry'),
      isBusy: isRetrying.value,
      run: retry,
    }
    if (state === 'degraded') return { message: translate('desktop.startup.agentRuntimeDegraded'), action }
    if (state === 'fatal') return { message: translate('desktop.startup.agentRuntimeFailed'), action }
    return null
  })
}

/** Null when it isn't starting. */
function useStartingSeconds(): ComputedRef<number | null> {
  const now = ref(Date.now())
  const seconds = computed(() => {
    const { state, startedAt } = agentRuntime.readiness.value
    // Whole seconds, rounded down: 7400 ms give 7. `now` stands still between starts, so a new
    // start can briefly count below zero; that is under the threshold and the next tick corrects
    // it.
    return state === 'runtime_starting' && startedAt ? Math.floor((now.value - startedAt) / 1000) : null
  })
  let ticking: ReturnType<typeof setInterval> | undefined
  // Watches whether there is a count, not the count itself, which changes with the ticks and would
  // set up the interval again each time.
  watch(
    () => seconds.value !== null,
    (isStarting) => {
      clearInterval(ticking)
      if (isStarting) ticking = setInterval(() => (now.value = Date.now()), 1000)
    },
    { immediate: true },
  )
  onScopeDispose(() => clearInterval(ticking))
  return seconds
}

/** The system is asking for one key after the other. */
function vaultAuthorizationStatus({ phase, completed, total, entry }: VaultAuthorizationProgress): RuntimeStatus {
  // Offers no action, as the request is already being withdrawn.
  if (phase === 'cancelling') return { message: translate('desktop.startup.vaultCancelling') }
  const action = { text: translate('desktop.shared.common.cancel'), run: () => agentRuntime.cancelVaultAccess() }
  if (phase === 'checking') return { message: translate('desktop.startup.vaultChecking'), action }
  if (!entry) return { message: translate('desktop.startup.vaultWaiting'), action }
  // `completed` counts the finished entries, so the one in hand is the next: 1 of 5 gives 2. The
  // limit keeps 5 of 5 from becoming 6.
  const params = {
    current: Math.min(completed + 1, total),
    total,
    entry: translateValue('desktop.startup.vaultEntries', entry),
  }
  const message =
    phase === 'verifying'
      ? translate('desktop.startup.vaultVerifying', params)
      : translate('desktop.startup.vaultProgress', params)
  return { message, action }
}
