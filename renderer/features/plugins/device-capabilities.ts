/*
 * Keeps, for each capability that a built-in plug-in offers a conversation, whether it can be used
 * at the moment. The list comes from the plug-in definitions; each refresh asks for the status of
 * every provider and then replaces the whole map at once, so readers never see a half-finished
 * round. Calls that overlap share a round or wait together for the next one. The exported
 * functions all use one instance for the page, while tests can create their own with another way
 * of reading.
 */
import type { DeviceTool, DeviceToolProviderStatus } from '@quillstead/types/device-tools'
import { computed, shallowRef } from 'vue'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { messageOf } from '../../shell/diagnostics/thrown-values.ts'
import { builtinPluginDefinitions, getDeviceToolProviderStatus } from '../device-tools/index.ts'

/** What a plug-in lets a conversation use of this computer, and whether it can at the moment. */
export interface DeviceCapabilityContribution {
  readonly capabilityId: string
  readonly pluginId: string
  readonly pluginDisplayName: string
  readonly providerId: string
  readonly tool: DeviceTool
  /** "plugin:" and the plug-in's id. */
  readonly source: string
  /** It has been asked for, whatever came of it. */
  readonly loaded: boolean
  readonly installed: boolean
  /**
   * Stricter than the flag in status: it is false also for a provider that isn't installed or is
   * incompatible.
   */
  readonly enabled: boolean
  /**
   * Null before the first answer and again after a read that failed.
   */
  readonly status: DeviceToolProviderStatus | null
  /** Why nothing is known of it, else empty. */
  readonly error: string
}

/** Never fails. The answer is never older than the question. */
export const refreshDeviceCapabilityContributions = (): Promise<void> => pageCapabilities.refresh()

/**
 * False until the first round has finished, so whoever needs a sure answer awaits
 * refreshDeviceCapabilityContributions first.
 */
export const isDeviceCapabilityEnabled = (capabilityId: string): boolean => pageCapabilities.isEnabled(capabilityId)

/** For screens that speak of them: asks anew. */
export function useDeviceCapabilityContributions() {
  // The round isn't awaited. The computed values show what is known now and change when it ends.
  const { contributions, isEnabled, refresh } = pageCapabilities
  void refresh()
  return {
    browser: computed(() => contributions.value.get('browser')),
    computer: computed(() => contributions.value.get('computer')),
    browserEnabled: computed(() => isEnabled('browser')),
    computerEnabled: computed(() => isEnabled('computer')),
    refresh,
  }
}

export function createDeviceCapabilities(readStatus: typeof getDeviceToolProviderStatus) {
  // A shallowRef reacts to a new Map but not to a change within it, so updates have to replace the
  // value.
  const contributions = shallowRef(byCapability(contributionsOfPlugins()))
  let running: Promise<void> | undefined
  let next: Promise<void> | undefined
  let hasJustBegun = false

  // Relies on readContribution never rejecting. If one did, running would stay set and later
  // refreshes would wait on a failed round.
  async function readAll() {
    hasJustBegun = true
    // Drops the flag as soon as the current synchronous run is over. Until then another caller
    // asks the same question and can share the answer.
    queueMicrotask(() => (hasJustBegun = false))
    const known = [...contributions.value.values()]
    contributions.value = byCapability(await Promise.all(known.map((one) => readContribution(one, readStatus))))
    running = undefined
  }

  // Clears next first, so that a call during the new round can queue one more.
  function readNext(): Promise<void> {
    next = undefined
    return (running = readAll())
  }

  return {
    contributions,
    /** What runs already may have read what has been changed since. So who asks later waits for another turn. */
    refresh(): Promise<void> {
      if (!running) return readNext()
      // Say A starts a round and B calls in the same run: both get that round. C and D call while
      // it is still reading: ??= gives both the same following round.
      return hasJustBegun ? running : (next ??= running.then(readNext))
    },
    isEnabled(capabilityId: string): boolean {
      // An unknown id gives false, like one that hasn't been read yet.
      const contribution = contributions.value.get(capabilityId)
      return Boolean(contribution?.loaded && contribution.enabled)
    },
  }
}

const UNAVAILABLE = { installed: false, enabled: false, status: null }

/** All screens of the page see the same. */
const pageCapabilities = createDeviceCapabilities(getDeviceToolProviderStatus)

function contributionsOfPlugins(): DeviceCapabilityContribution[] {
  return builtinPluginDefinitions.flatMap(({ id, displayName, connections, activationContributions }) => {
    // Takes the first device provider among the connections. A plug-in without one contributes
    // nothing.
    const provider = connections.find((connection) => connection.kind === 'device_provider')?.provider
    return activationContributions.flatMap((activation) => {
      if (activation.kind !== 'product_capability' || !provider) return []
      if (!activation.placements.includes('conversation_quick_access')) return []
      return {
        capabilityId: activation.capabilityId,
        pluginId: id,
        pluginDisplayName: displayName,
        providerId: provider.providerId,
        tool: provider.tool,
        source: `plugin:${id}`,
        loaded: false,
        ...UNAVAILABLE,
        error: '',
      }
    })
  })
}

/**
 * Turns a failed read into a contribution with an error, so one broken provider doesn't spoil the
 * round for the others.
 */
async function readContribution(
  contribution: DeviceCapabilityContribution,
  readStatus: typeof getDeviceToolProviderStatus,
): Promise<DeviceCapabilityContribution> {
  const { pluginId, providerId, tool } = contribution
  try {
    const status = await readStatus({ tool, checkLatest: false })
    const installed = status.installed === true
    // Compatibility is doubted only on an explicit false: { installed: true, enabled: true } is
    // enabled, and adding compatible: false makes it disabled.
    const enabled = installed && status.enabled === true && status.compatible !== false
    return { ...contribution, loaded: true, installed, enabled, status, error: '' }
  } catch (failure) {
    const error = messageOf(failure) || String(failure)
    const details = { pluginId, providerId, error }
    getLogger('DeviceCapabilityContributions').warn('Device Plugin contribution status is unavailable', details)
    // What an earlier round found is dropped, so a capability that was enabled goes off when its
    // status can't be read.
    return { ...contribution, loaded: true, ...UNAVAILABLE, error }
  }
}

function byCapability(contributions: readonly DeviceCapabilityContribution[]) {
  // If two plug-ins offer the same capability id, the later one wins.
  return new Map(contributions.map((contribution) => [contribution.capabilityId, contribution]))
}
