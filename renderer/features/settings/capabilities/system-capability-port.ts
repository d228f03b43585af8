/*
 * Joins the two sides of the capability settings: preferences kept by the service, and tools and
 * permissions of this computer. Everything is tied to one `guard`, which is consulted before and
 * after the work, so a result never reaches an account that signed in meanwhile. Device calls go
 * through `guarded`, while preference requests are guarded by the client and handed to `send`.
 * Where the computer lacks an ability altogether, `unlessMissing` turns that error into a plain
 * answer.
 */
import type { ComputerUsePermission } from '@quillstead/types/computer-use'
import type { DeviceTool, DeviceToolProviderStatus } from '@quillstead/types/device-tools'
import { createSystemCapabilityRequests } from '../../../shell/account/system-capability-requests.ts'
import { codeOf } from '../../../shell/diagnostics/thrown-values.ts'
import {
  getComputerUsePermissionsStatus,
  openComputerUsePermissionSettings,
  requestComputerUsePermissions,
} from '../../computer-use/index.ts'
import { getDeviceToolProviderStatus, setDeviceToolProviderState } from '../../device-tools/index.ts'
import { refreshDeviceCapabilityContributions } from '../../plugins/index.ts'
import { createSystemCapabilityClient, type SystemCapabilityClient } from './system-capability-client.ts'
import { buildSystemCapabilityCall } from './system-capability-records.ts'

/** The abilities that need something of this computer, and the component that provides each. */
export const DEVICE_CAPABILITIES = {
  'computer-use': 'computer_use',
  'browser-automation': 'browser_use',
} as const satisfies Record<string, DeviceTool>

export type DeviceCapabilityId = keyof typeof DEVICE_CAPABILITIES
export type DevicePermission = ComputerUsePermission

export interface DevicePermissions {
  /** Of the operating system, as Node names it. */
  platform?: string
  screenRecording: { state: string }
  accessibility: { state: string }
}

export interface DeviceCapabilityPort {
  inspect(id: DeviceCapabilityId, signal: AbortSignal): Promise<DeviceToolProviderStatus>
  /**
   * The revision is the string from the provider's status, not the numeric one of an account
   * preference.
   */
  setEnabled(id: DeviceCapabilityId, expectedRevision: string, enabled: boolean, signal: AbortSignal): Promise<void>
  permissions: {
    /** Null where nothing asks for them. */
    read(): Promise<DevicePermissions | null>
    request(request: { kinds: DevicePermission[]; openSettings: boolean }): Promise<{ status: DevicePermissions }>
    /** The system's own page for it. */
    open(target: DevicePermission): Promise<void>
  }
}

export interface SystemCapabilityPort {
  port: SystemCapabilityClient
  devices: DeviceCapabilityPort
}

/** All for the account that is signed in now. `guard` throws once that has changed. */
export function createSystemCapabilityPort(guard: () => void): SystemCapabilityPort {
  // With this product the client has no `forAgent`, and `buildSystemCapabilityCall` refuses agent
  // requests.
  const product = 'quillstead'
  const send = createSystemCapabilityRequests(guard)

  // The signal isn't passed to `work`, so aborting doesn't stop work that has begun. It only makes
  // the promise reject afterwards, and a change already made on the device stays.
  async function guarded<Answer>(work: () => Promise<Answer>, signal?: AbortSignal): Promise<Answer> {
    const check = () => {
      guard()
      signal?.throwIfAborted()
    }
    check()
    const answer = await work()
    check()
    return answer
  }

  return {
    port: createSystemCapabilityClient(
      (request, signal) => send({ ...buildSystemCapabilityCall(request, { product }), signal }),
      product,
      guard,
    ),
    devices: {
      inspect: (id, signal) =>
        guarded(async () => {
          const request = { tool: DEVICE_CAPABILITIES[id], checkLatest: false }
          // A missing ability looks like an unsupported tool, so callers need no separate case for
          // it.
          return (await unlessMissing(getDeviceToolProviderStatus(request))) ?? { supported: false }
        }, signal),
      setEnabled: (id, expectedRevision, enabled, signal) =>
        guarded(async () => {
          const operation = enabled ? 'enable' : 'disable'
          // Has to succeed before the refresh, which would otherwise pick up the old state. If it
          // fails, the refresh is skipped and the error goes to the caller.
          await setDeviceToolProviderState({ tool: DEVICE_CAPABILITIES[id], operation, expectedRevision })
          // The conversation behind the settings offers only what is switched on.
          await refreshDeviceCapabilityContributions()
        }, signal),
      permissions: {
        read: () => guarded(() => unlessMissing(getComputerUsePermissionsStatus())),
        // Not wrapped in `unlessMissing`: asking for a permission where that can't be done
        // rejects, whereas reading gives null.
        request: (request) => guarded(() => requestComputerUsePermissions(request)),
        open: (target) => guarded(() => openComputerUsePermissionSettings(target)),
      },
    },
  }
}

/** Null in a version that can't do this at all. */
async function unlessMissing<Answer>(asked: Promise<Answer>): Promise<Answer | null> {
  try {
    // The `await` matters, since a promise returned directly would reject outside this `try`.
    return await asked
  } catch (error) {
    if (codeOf(error) === 'CAPABILITY_UNAVAILABLE') return null
    throw error
  }
}
