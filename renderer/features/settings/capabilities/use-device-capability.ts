/*
 * Keeps the state of one device capability for a component: the tool's status, the permissions it
 * needs, and flags for loading and failure. `begin` starts afresh when the port or the capability
 * changes, aborting the `showing` controller of the previous one. Each asynchronous step holds on
 * to the signal it started with and writes nothing once that is aborted. Reading and switching
 * share `isLoading`, so they never overlap, while authorizing has a flag of its own.
 */
import type { DeviceToolProviderStatus } from '@quillstead/types/device-tools'
import { onScopeDispose, ref, shallowRef, watch } from 'vue'
import type {
  DeviceCapabilityId,
  DeviceCapabilityPort,
  DevicePermission,
  DevicePermissions,
} from './system-capability-port.ts'

export const PERMISSION_NAMES = { screen_recording: 'screenRecording', accessibility: 'accessibility' } as const

/** How this computer stands to an ability of the agent, read again whenever the window gets the focus. */
export function useDeviceCapability(port: () => DeviceCapabilityPort, capability: () => DeviceCapabilityId) {
  const status = shallowRef<DeviceToolProviderStatus>()
  // Undefined until read or after a failure, null when there is nothing to ask for.
  const permissions = shallowRef<DevicePermissions | null>()
  const isLoading = ref(false)
  const hasStatusFailed = ref(false)
  const havePermissionsFailed = ref(false)
  const isAuthorizing = ref(false)
  /** Ends with what is shown, so that no late answer changes the next. */
  let showing = new AbortController()

  const wantsPermissions = () => capability() === 'computer-use'

  async function refresh() {
    if (isLoading.value || showing.signal.aborted) return
    const { signal } = showing
    const { inspect, permissions: device } = port()
    isLoading.value = true
    // Settled separately, so a failure to read the permissions still leaves the status usable, and
    // the other way round.
    const [newStatus, newPermissions] = await Promise.allSettled([
      inspect(capability(), signal),
      wantsPermissions() ? device.read() : null,
    ])
    // `begin` has already reset the flags by then, and they may belong to a newer load, so even
    // `isLoading` is left alone.
    if (signal.aborted) return
    hasStatusFailed.value = newStatus.status === 'rejected'
    havePermissionsFailed.value = newPermissions.status === 'rejected'
    status.value = newStatus.status === 'fulfilled' ? newStatus.value : undefined
    permissions.value = newPermissions.status === 'fulfilled' ? newPermissions.value : undefined
    isLoading.value = false
  }

  async function setEnabled(enabled: boolean) {
    const revision = status.value?.configuration_revision
    const { signal } = showing
    // Without a revision from a successful read there is nothing to base the change on, and the
    // call does nothing.
    if (!revision || isLoading.value || hasStatusFailed.value || signal.aborted) return
    isLoading.value = true
    try {
      await port().setEnabled(capability(), revision, enabled, signal)
    } catch {
      if (signal.aborted) return
      hasStatusFailed.value = true
      isLoading.value = false
      return
    }
    if (signal.aborted) return
    // Has to be cleared first, or `refresh` would return at once and the old revision would stay.
    isLoading.value = false
    await refresh()
  }

  /** Asks the system for it, or shows where it can be taken back. */
  async function authorize(permission: DevicePermission) {
    const { signal } = showing
    if (isAuthorizing.value || !wantsPermissions() || signal.aborted) return
    const device = port().permissions
    isAuthorizing.value = true
    havePermissionsFailed.value = false
    try {
      // A granted permission leads to the system's page. Nothing is read again here, as returning
      // to the window does that.
      if (permissions.value?.[PERMISSION_NAMES[permission]].state === 'granted') {
        await device.open(permission)
      } else {
        const { status: answered } = await device.request({ kinds: [permission], openSettings: true })
        if (!signal.aborted) permissions.value = answered
      }
    } catch {
      if (!signal.aborted) havePermissionsFailed.value = true
    }
    if (!signal.aborted) isAuthorizing.value = false
  }

  function begin() {
    // Comes before the new controller, so that work still under way sees its own signal aborted.
    showing.abort()
    showing = new AbortController()
    status.value = undefined
    permissions.value = undefined
    for (const flag of [isLoading, hasStatusFailed, havePermissionsFailed, isAuthorizing]) flag.value = false
    void refresh()
  }

  watch([port, capability], begin, { immediate: true })
  const refreshOnFocus = () => void refresh()
  window.addEventListener('focus', refreshOnFocus)
  onScopeDispose(() => {
    window.removeEventListener('focus', refreshOnFocus)
    // Also turns later calls of the returned methods into no-ops, since the aborted controller
    // isn't replaced.
    showing.abort()
  })

  return {
    status,
    permissions,
    isLoading,
    hasStatusFailed,
    havePermissionsFailed,
    isAuthorizing,
    refresh,
    setEnabled,
    authorize,
  }
}
