import type { CommandRegistrar } from '@quillstead/types/desktop-commands'
import type { DeviceTool } from '@quillstead/types/device-tools'
import { DeviceHostError, unavailable } from '../errors.ts'
import type { DeviceToolProviderRuntime } from './provider-runtime.ts'

export interface DeviceProviderManagementDependencies {
  deviceToolProviderRuntime: Pick<DeviceToolProviderRuntime, 'status' | 'setEnabled'>
}

/** Answers the commands by which pages inspect and switch the device tools. Their components come with the system. */
export function registerDeviceToolProviderCommands(
  registry: CommandRegistrar,
  { deviceToolProviderRuntime: runtime }: DeviceProviderManagementDependencies,
): void {
  const status = async (payload: ToolPayload) => runtime.status(toolOf(payload))

  registry.register('device_tool_provider_status', status)
  registry.register('device_tool_provider_update', status)
  // Neither tool signs in anywhere, so there is nobody to sign out.
  registry.register('device_tool_provider_auth_logout', status)
  registry.register('device_tool_provider_configuration', async (payload) => ({
    tool: toolOf(payload),
    hostedModel: null,
    sessionPreferences: null,
  }))
  registry.register('device_tool_provider_configure', unavailable('Configuring computer and browser use'))
  registry.register('device_tool_provider_set_state', async (payload) => {
    const { operation, expectedRevision } = payload
    if (operation !== 'enable' && operation !== 'disable') throw invalid('operation')
    if (expectedRevision !== undefined && typeof expectedRevision !== 'string') throw invalid('expectedRevision')
    const tool = toolOf(payload)
    await runtime.setEnabled(tool, operation === 'enable', expectedRevision)
    return runtime.status(tool)
  })
}

export interface ResourceDialogs<Window> {
  dialog: { open(owner: Window, options: { folders?: boolean }): Promise<string[]> }
  getMainWindow(): Window
}

/** Lets the user choose the file or folder of this machine that they lend to a shared project. */
export function registerHostedDeviceResourceCommands<Window>(
  registry: CommandRegistrar,
  { dialog, getMainWindow }: ResourceDialogs<Window>,
): void {
  registry.register('hosted_device_resource_pick', async ({ kind }) => {
    if (kind !== FILE && kind !== FOLDER) throw invalid('kind')
    const [path = null] = await dialog.open(getMainWindow(), { folders: kind === FOLDER })
    return { path }
  })
}

/** Of the protocol's `DeviceResourceKind`, whose schemas are loaded later. */
const FILE = 1
const FOLDER = 2

interface ToolPayload {
  readonly tool?: unknown
}

function toolOf({ tool }: ToolPayload): DeviceTool {
  if (tool !== 'browser_use' && tool !== 'computer_use') throw invalid('tool')
  return tool
}

function invalid(field: string): DeviceHostError {
  return new DeviceHostError('INVALID_PAYLOAD', `The field "${field}" is missing or unknown`)
}
