import path from 'node:path'
import { createComponentHostClient } from '@quillstead/native-device-host/components/component-host-client'
import type { ComponentReleaseSource } from '@quillstead/native-device-host/components/component-releases'
import type { DeviceSlot } from '@quillstead/native-device-host/runtime/background-device-runtime'
import { fileExists } from '../environment/shared-helpers.ts'
import { createAgentRuntimeDeviceSlots, installDevelopmentExecutor } from './neighbours.ts'
import type { OwnerSlots } from './owner-slots.ts'
import type { ShellStart } from './shell-start.ts'

type AccountSlots = ReturnType<typeof createAgentRuntimeDeviceSlots>

export interface DeviceSlots {
  deviceSlotsForStartup(): AccountSlots
  /** The slot of the account in use; until one has signed in, that of the last run. */
  currentDeviceSlot(): Promise<DeviceSlot>
  /** Makes it the slot in use. */
  bindDeviceSlot(slot: DeviceSlot, releaseSource: ComponentReleaseSource): Promise<void>
}

export interface DeviceSlotDependencies {
  slots: OwnerSlots
  resolveDeviceBinaryForStartup(): Promise<string>
  /** The connections of the earlier account's vault must not be used any more. */
  forgetModelConnections(): void
}

/** Each account has a device of its own on this machine; signing in may switch to another one. */
export function createDeviceSlots(
  { isDev, host, runtimeEnv, process: { platform, arch } }: ShellStart,
  { slots, resolveDeviceBinaryForStartup, forgetModelConnections }: DeviceSlotDependencies,
): DeviceSlots {
  const rootsWithExecutor = new Set<string>()
  let accountSlots: AccountSlots | null = null

  function deviceSlotsForStartup(): AccountSlots {
    if (!slots.localState) throw new Error('desktop local state is not initialized')
    accountSlots ??= createAgentRuntimeDeviceSlots({
      localState: slots.localState,
      deviceRoot: path.join(runtimeEnv.runtimeRoot, 'agent-runtime-device'),
    })
    return accountSlots
  }

  async function provideExecutor(runtimeRoot: string): Promise<void> {
    if (!isDev || platform !== 'darwin' || arch !== 'arm64' || rootsWithExecutor.has(runtimeRoot)) return
    const sourceRoot = path.resolve(host.app.appRoot, '../../agent-runtime/dist/hosted-executor')
    // The device works without one.
    if (!(await fileExists(path.join(sourceRoot, 'current.json')))) return
    await installDevelopmentExecutor({ sourceRoot, runtimeRoot })
    rootsWithExecutor.add(runtimeRoot)
  }

  return {
    deviceSlotsForStartup,
    async currentDeviceSlot() {
      const lastUsed = slots.deviceSlot ?? (await deviceSlotsForStartup().active())
      // One may have been bound meanwhile.
      slots.deviceSlot ??= lastUsed
      return slots.deviceSlot
    },

    async bindDeviceSlot(slot, releaseSource) {
      await provideExecutor(slot.runtimeRoot)
      const binaryPath = await resolveDeviceBinaryForStartup()

      const isSameDevice = slots.deviceSlot?.deviceId === slot.deviceId
      if (slots.componentHostClient && isSameDevice) return
      slots.componentHostClient = createComponentHostClient({
        binaryPath,
        runtimeRoot: slot.runtimeRoot,
        releaseSource,
      })
      if (!isSameDevice) forgetModelConnections()
      slots.deviceSlot = slot
    },
  }
}
