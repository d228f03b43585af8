import { DEVICE_TOOL_PROVIDER_COMMANDS, HOSTED_DEVICE_RESOURCE_COMMANDS } from '../command-names.ts'
import type { CommandRegistrar } from '../command-registrar.ts'
import { unavailable } from '../errors.ts'

export interface DeviceProviderManagement {
  commands: readonly string[]
  invoke(command: string, payload: unknown): Promise<unknown>
}

/** Answers the commands by which pages inspect, configure and update the device tools. */
export function createDeviceProviderManagement(_deps: object): DeviceProviderManagement {
  return { commands: DEVICE_TOOL_PROVIDER_COMMANDS, invoke: unavailable('Computer and browser use') }
}

/** Picks files or folders of this machine for a shared project. */
export function registerHostedDeviceResourceCommands(registry: CommandRegistrar): void {
  for (const name of HOSTED_DEVICE_RESOURCE_COMMANDS) registry.register(name, unavailable('Sharing local files'))
}
