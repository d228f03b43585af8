import { unavailable } from '@quillstead/native-device-host/errors'

/** A program through which the device speaks with a messaging service. */
export interface DeviceChannelConnector {
  provider: string
  program: string
}

export const resolveDeviceChannelConnectors: (installation: {
  isDevelopment: boolean
  desktopRoot: string
  packagedRoot: string
  installRoot: string
}) => Promise<readonly DeviceChannelConnector[]> = unavailable('Messaging channels')
