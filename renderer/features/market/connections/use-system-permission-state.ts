/*
 * Tracks the system permissions that a selected plug-in needs and turns them into states, labels
 * and a way to the settings. Checking and opening settings both go through `run`, which allows one
 * request at a time and reports failures as a notification. The permissions are read when another
 * plug-in is selected and again whenever the window gains focus, which covers the return from the
 * system's settings.
 */
import { computed, onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue'
import { messageOf } from '../../../shell/diagnostics/thrown-values.ts'
import { type MessageKey, translate } from '../../../shell/text/translate.ts'
import type { PluginState } from '../../plugins/index.ts'
import { onWindowFocus } from '../base/on-window-focus.ts'
import type { MarketClient, SystemPermissionKind, SystemPermissions } from '../owner/market-runtime.ts'

export interface SystemPermissionOptions {
  readonly selected: Readonly<Ref<PluginState | undefined>>
  readonly client: Pick<MarketClient, 'notify' | 'systemPermissions'>
  /** The plug-in's component may work now, or not any more. */
  refreshProviderStatus?(): Promise<void>
}

/** What the system lets a plug-in see and do. People change it in the system's settings, and come back. */
export function useSystemPermissionState({ selected, client, refreshProviderStatus }: SystemPermissionOptions) {
  const { systemPermissions: port } = client
  const snapshot = shallowRef<SystemPermissions>()
  const permissionLoading = ref(false)
  /** What came of an earlier one says nothing any more. */
  let latest = 0

  // True only if the client has a port and at least one permission has a `settingsTarget`. `run`
  // stops without it, which is why its callbacks may use `port!`.
  const hasSystemPermissions = computed(
    () => port !== undefined && (selected.value?.permissions.some(({ settingsTarget }) => settingsTarget) ?? false),
  )

  function permissionOf(kind: SystemPermissionKind | undefined) {
    // Any kind other than `screen_recording` counts as accessibility, and no kind gives undefined,
    // which `permissionState` turns into 'unknown'.
    return kind === 'screen_recording' ? snapshot.value?.screenRecording : kind && snapshot.value?.accessibility
  }

  function permissionState(kind: SystemPermissionKind | undefined) {
    return permissionOf(kind)?.state ?? 'unknown'
  }

  function permissionStateLabel(kind: SystemPermissionKind | undefined): string {
    if (permissionLoading.value) return translate('desktop.skillMarket.plugin.permissionChecking')
    return translate(STATE_LABELS[permissionState(kind)])
  }

  /** One at a time. */
  async function run(work: () => Promise<SystemPermissions | undefined>, failureKey: MessageKey, forgets: boolean) {
    if (!hasSystemPermissions.value || permissionLoading.value) return
    // Selecting another plug-in or leaving the scope raises `latest`. If this request got 4 and
    // `latest` is 5 when it ends, its answer, its error and its flag are all ignored.
    const request = ++latest
    permissionLoading.value = true
    try {
      const found = await work()
      if (request !== latest) return
      // Opening the settings of a granted permission brings no new state, so the old snapshot
      // stays.
      if (found) snapshot.value = found
    } catch (error) {
      if (request !== latest) return
      // A failed check makes the old snapshot doubtful; failing to open the settings doesn't.
      if (forgets) snapshot.value = undefined
      client.notify('error', messageOf(error) || translate(failureKey), 'PluginMarketPanel')
    } finally {
      if (request === latest) permissionLoading.value = false
    }
  }

  async function refreshSystemPermissions(): Promise<void> {
    const read = async () => {
      const found = await port!.read()
      // Runs within the same request, so the loading flag covers it, and its failure counts as a
      // failed check.
      await refreshProviderStatus?.()
      return found
    }
    await run(read, 'desktop.skillMarket.plugin.permissionCheckFailed', true)
  }

  async function openPermissionSettings(kind: SystemPermissionKind | 'all'): Promise<void> {
    const open = async () => {
      if (kind !== 'all' && permissionState(kind) !== 'granted') {
        // Asks for the permission and opens the settings in one step; the answer replaces the
        // snapshot.
        return port!.request({ kinds: [kind], openSettings: true })
      }
      await port!.open(kind)
      return undefined
    }
    await run(open, 'desktop.skillMarket.plugin.openSystemSettingsFailed', false)
  }

  watch(
    () => selected.value?.id,
    () => {
      latest++
      snapshot.value = undefined
      // The outdated request won't lower the flag any more, and `run` would refuse the new check
      // while it is up.
      permissionLoading.value = false
      void refreshSystemPermissions()
    },
    { immediate: true },
  )
  onWindowFocus(() => void refreshSystemPermissions())
  onScopeDispose(() => latest++)

  return {
    hasSystemPermissions,
    permissionLoading,
    hasPermissionSettings: (kind: SystemPermissionKind) => permissionOf(kind)?.canPrompt === true,
    permissionState,
    permissionStateLabel,
    refreshSystemPermissions,
    openPermissionSettings,
  }
}

export const PERMISSION_MARKS = { granted: 'reached', denied: 'attention', unknown: 'open' } as const

/**
 * Read only when a label is asked for, so it may stand below the function that uses it.
 */
const STATE_LABELS = {
  granted: 'desktop.skillMarket.plugin.permissionGranted',
  denied: 'desktop.skillMarket.plugin.permissionNeeded',
  unknown: 'desktop.skillMarket.plugin.permissionUnknown',
} as const
