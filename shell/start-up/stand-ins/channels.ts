import { unavailable } from '@quillstead/native-device-host/errors'
import type { DeviceInstallation } from './agent-runtime.ts'

/** A program through which the device speaks with a messaging service. */
export interface DeviceChannelConnector {
  provider: string
  program: string
}

export const resolveDeviceChannelConnectors: (
  installation: DeviceInstallation,
) => Promise<readonly DeviceChannelConnector[]> = unavailable('Messaging channels')
