/*
 * Mirrors the state of an `IntegrationTargetScheduler` into Vue refs while a component is mounted.
 * States come in through `accept`, which hands new snapshots to the caller and tells it when the
 * status changes. `refresh`, `connect` and `disable` only start work on the scheduler and drop its
 * promise, so callers watch the refs instead of awaiting a result.
 */
import { computed, onBeforeUnmount, onMounted, ref, shallowRef } from 'vue'
import type { PluginIntegrationSnapshot } from '../../plugins/index.ts'
import { marketScheduler } from '../base/market-scheduler.ts'
import { onWindowFocus } from '../base/on-window-focus.ts'
import { IntegrationTargetScheduler, type IntegrationTargetState } from '../owner/integration-target-scheduler.ts'
import type { IntegrationConnectionsPort, IntegrationTarget } from '../owner/market-ports.ts'

export interface IntegrationConnectionOptions {
  readonly target: IntegrationTarget
  readonly port: IntegrationConnectionsPort
  openUrl(url: string): Promise<void>
  onSnapshot(snapshot: PluginIntegrationSnapshot): void
  /** The status is another one than before. */
  onChanged(): void
}

/** The connection of a plug-in to an account of the user, who signs in on a page of the browser. */
export function useIntegrationConnection({
  target,
  port,
  openUrl,
  onSnapshot,
  onChanged,
}: IntegrationConnectionOptions) {
  const scheduler = new IntegrationTargetScheduler(target, port, marketScheduler)
  const state = shallowRef<IntegrationTargetState>(scheduler.state)
  const openFailed = ref(false)
  const snapshot = computed(() => state.value.snapshot)

  function accept(next: IntegrationTargetState): void {
    const before = state.value.snapshot
    state.value = next
    // Snapshots are compared by identity, so a state that keeps the same snapshot object is shown
    // but not reported.
    if (!next.snapshot || next.snapshot === before) return
    onSnapshot(next.snapshot)
    // The first snapshot has nothing to differ from, so it reaches `onSnapshot` but not
    // `onChanged`.
    if (!before || before.status === next.snapshot.status) return
    openFailed.value = false
    onChanged()
  }

  function refresh(): void {
    openFailed.value = false
    void scheduler.refresh()
  }

  async function continueAuthorization(): Promise<void> {
    openFailed.value = false
    // An unreadable date parses to NaN, and the negated comparison below then also leads to a
    // refresh.
    const { authorizationUrl, expiresAt } = snapshot.value ?? {}
    // The page would only say that it is too late.
    if (!authorizationUrl || !expiresAt || !(Date.parse(expiresAt) > Date.now())) return refresh()
    try {
      await openUrl(authorizationUrl)
    } catch {
      // The snapshot may have moved on while the page was opening, and a failure with an old
      // address says nothing about the new one.
      if (snapshot.value?.authorizationUrl === authorizationUrl) openFailed.value = true
    }
  }

  const leave = scheduler.subscribe(accept)
  onMounted(refresh)
  onWindowFocus(refresh)
  onBeforeUnmount(() => {
    // Unsubscribes first, so that nothing published during disposal reaches `accept`.
    leave()
    scheduler.dispose()
  })

  return {
    state,
    snapshot,
    openFailed,
    refresh,
    continueAuthorization,
    connect: (existingAccountId?: string) => void scheduler.connect(existingAccountId),
    disable: () => void scheduler.disable(),
  }
}
