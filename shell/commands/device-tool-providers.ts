/*
 * Builds the provider management from its dependencies and registers every command that it lists.
 */
import {
  createDeviceProviderManagement,
  type DeviceProviderManagementDependencies,
} from '@quillstead/native-device-host/device-tools/provider-management'
import type { CommandRegistration } from '../registry/command-registry.ts'

export { registerDeviceToolProviderCommands as register }

/** Pages inspect, configure and update the device tools. */
export function registerDeviceToolProviderCommands(
  registry: Pick<CommandRegistration, 'register'>,
  deps: DeviceProviderManagementDependencies,
): void {
  const management = createDeviceProviderManagement(deps)
  // Each handler keeps its own `name`, so one `invoke` serves them all, and a command added to the
  // management's list needs no change here.
  for (const name of management.commands) registry.register(name, (payload) => management.invoke(name, payload))
}
