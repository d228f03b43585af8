/*
 * Reads and changes the state of one plug-in on another device. `read` and `act` share `run`,
 * which lets one request through at a time and stores the confirmed status. `act` sends the last
 * known status along, so it needs a successful `read` first. When the target changes, the work is
 * aborted, everything is reset and the status is read anew.
 */
import { onScopeDispose, ref, shallowRef, watch } from 'vue'
import type { IntegrationTarget, PluginDeviceManagementPort, PluginDeviceStatus } from '../owner/market-ports.ts'

export type PluginDeviceAction = 'install' | 'enable' | 'disable'

/** A plug-in on another device of the user. What isn't confirmed can be asked for again. */
export function usePluginDevice(source: () => IntegrationTarget & { readonly port: PluginDeviceManagementPort }) {
  const status = shallowRef<PluginDeviceStatus>()
  const loading = ref(false)
  const busy = ref(false)
  const unconfirmed = ref(false)
  const retryAction = ref<PluginDeviceAction>()
  let work = new AbortController()

  async function run(
    flag: typeof loading,
    ask: (signal: AbortSignal) => Promise<PluginDeviceStatus>,
    action?: PluginDeviceAction,
  ): Promise<void> {
    // A second request is dropped, not queued.
    if (loading.value || busy.value) return
    const { signal } = work
    flag.value = true
    try {
      const answer = await ask(signal)
      if (signal.aborted) return
      status.value = answer
      unconfirmed.value = false
      retryAction.value = undefined
    } catch {
      if (signal.aborted) return
      unconfirmed.value = true
      // A failed `read` keeps the action that failed earlier, so it can still be retried; any
      // success clears it.
      if (action) retryAction.value = action
    }
    flag.value = false
  }

  async function read(): Promise<void> {
    const { port, pluginId, connectionId } = source()
    await run(loading, (signal) => port.read(pluginId, connectionId, signal))
  }

  async function act(action: PluginDeviceAction): Promise<void> {
    const { port } = source()
    // The port gets the status as it was when the user acted.
    const known = status.value
    if (!known) return
    const ask = (signal: AbortSignal) =>
      action === 'install' ? port.install(known, signal) : port.setEnabled(known, action === 'enable', signal)
    await run(busy, ask, action)
  }

  watch(
    () => Object.values(source()),
    () => {
      work.abort()
      work = new AbortController()
      status.value = undefined
      // Both flags must be down before `read`, since `run` refuses while either is up, and the
      // aborted request no longer lowers its own.
      loading.value = false
      busy.value = false
      unconfirmed.value = false
      retryAction.value = undefined
      void read()
    },
    { immediate: true },
  )
  onScopeDispose(() => work.abort())

  return { status, loading, busy, unconfirmed, retryAction, read, act }
}
