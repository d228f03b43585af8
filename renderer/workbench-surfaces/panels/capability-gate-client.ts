/*
 * Joins the two switches behind one capability: the account's preference, which the service keeps,
 * and the tool provider on this device. A state is read as a pair and checked, and the caller
 * hands it back in order to enable or disable. Enabling keeps an order: first the component, then
 * the preference, then the device switch. The guard runs again after the waits, so that an answer
 * meant for a former account isn't used.
 */
import type { DeviceToolProviderStatus } from '@quillstead/types/device-tools'
import {
  getDeviceToolProviderStatus,
  setDeviceToolProviderState,
  updateDeviceToolProvider,
} from '../../features/device-tools/index.ts'
import { createSystemCapabilityRequests } from '../../shell/account/system-capability-requests.ts'
import { memberOf } from '../../shell/diagnostics/thrown-values.ts'

export type GatedCapability = 'computer' | 'browser'

/** What the account wants, and what this device has for it. */
export interface SystemCapabilityState {
  preference: { capability_id: string; product: string; revision: number; enabled: boolean }
  provider: DeviceToolProviderStatus & { configuration_revision: string }
}

/** Asks for the account that is signed in now. `guard` throws once that has changed. */
export function createCapabilityGateClient(capability: GatedCapability, guard: () => void) {
  const { id, tool } = CAPABILITIES[capability]
  const path = `/v1/product-system-capabilities/${id}/preference`
  const send = createSystemCapabilityRequests(guard)

  async function read(): Promise<SystemCapabilityState> {
    const [reply, provider] = await Promise.all([
      send({ method: 'GET', path: `${path}?product=${PRODUCT}` }),
      getDeviceToolProviderStatus({ tool, checkLatest: false }),
    ])
    guard()
    const preference = memberOf(reply, 'data')
    const revision = memberOf(preference, 'revision')
    // Both revisions are sent back later as the expected ones, so they are checked before the cast
    // below. The preference's must be a whole number from 1. The device's is a text of digits
    // without leading zeros: '0' and '42' pass, while '007' and a missing one, which counts as '',
    // don't.
    const isValid =
      memberOf(preference, 'capability_id') === id &&
      memberOf(preference, 'product') === PRODUCT &&
      Number.isSafeInteger(revision) &&
      Number(revision) >= 1 &&
      /^(0|[1-9]\d*)$/.test(provider.configuration_revision ?? '')
    if (!isValid) throw new Error('SYSTEM_CAPABILITY_PREFERENCE_INVALID')
    return { preference, provider } as SystemCapabilityState
  }

  /** The device keeps its own switch: the account's preference holds for all devices. */
  async function switchProvider(operation: 'enable' | 'disable', { provider }: SystemCapabilityState) {
    await setDeviceToolProviderState({ tool, operation, expectedRevision: provider.configuration_revision })
    guard()
    return read()
  }

  return {
    read,

    /** Answers a state that isn't ready when the component can't be had yet. */
    async enable(known: SystemCapabilityState): Promise<SystemCapabilityState> {
      guard()
      let state = known
      if (!isPrepared(state)) {
        await updateDeviceToolProvider({ tool })
        guard()
        state = await read()
        // Returns before the preference is touched: an account isn't switched on for a component
        // that can't run yet.
        if (!isPrepared(state) || state.provider.activation_pending) return state
      }
      // A preference that is on already is left alone, so its revision matters only when there is
      // something to write.
      const { enabled, revision } = state.preference
      if (!enabled) {
        const body = { product: PRODUCT, enabled: true, expected_revision: revision }
        await send({ method: 'PUT', path, body })
        guard()
      }
      return switchProvider('enable', state)
    },

    async disable(state: SystemCapabilityState): Promise<SystemCapabilityState> {
      guard()
      return switchProvider('disable', state)
    },
  }
}

/**
 * A missing `compatible` or `activation_pending` doesn't stand in the way; the other flags must be
 * exactly true.
 */
export function isCapabilityReady({ preference, provider }: SystemCapabilityState): boolean {
  const { installed, provisioned, enabled, compatible, activation_pending: isPending } = provider
  const isThere = installed === true && provisioned === true && compatible !== false && isPending !== true
  return isThere && preference.enabled === true && enabled === true
}

const PRODUCT = 'quillstead'
const CAPABILITIES = {
  computer: { id: 'computer-use', tool: 'computer_use' },
  browser: { id: 'browser-automation', tool: 'browser_use' },
} as const

const isPrepared = ({ provider }: SystemCapabilityState) =>
  provider.provisioned === true && provider.compatible !== false
