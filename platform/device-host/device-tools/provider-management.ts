/*
 * Turns command payloads from pages into calls on the tool runtime, and serves the command that
 * opens the file or folder dialog. A payload's fields are checked before the runtime or the dialog
 * is touched, so a bad one fails with `INVALID_PAYLOAD` and changes nothing. Switching a tool ends
 * with a fresh status read, which hands the page the revision it needs for its next change.
 */
import { DEVICE_TOOL_PROVIDER_COMMANDS, HOSTED_DEVICE_RESOURCE_COMMANDS } from '../command-names.ts'
import type { CommandRegistrar } from '../command-registrar.ts'
import { DeviceHostError, unavailable } from '../errors.ts'
import type { DeviceTool, DeviceToolProviderRuntime } from './provider-runtime.ts'

export interface DeviceProviderManagement {
  commands: readonly string[]
  invoke(command: string, payload: unknown): Promise<unknown>
}

export interface DeviceProviderManagementDependencies {
  deviceToolProviderRuntime: Pick<DeviceToolProviderRuntime, 'status' | 'setEnabled'>
}

/** Answers the commands by which pages inspect and switch the device tools. Their components come with the system. */
export function createDeviceProviderManagement({
  deviceToolProviderRuntime: runtime,
}: DeviceProviderManagementDependencies): DeviceProviderManagement {
  // This is a function, not an error: each call makes a new rejection with the code
  // `CAPABILITY_UNAVAILABLE`.
  const refuse = unavailable('Configuring computer and browser use')
  return {
    commands: DEVICE_TOOL_PROVIDER_COMMANDS,
    async invoke(command, payload) {
      switch (command) {
        case 'device_tool_provider_status':
        // Shares the status answer: nothing is fetched or installed here, and the page gets the
        // tool's present state back.
        case 'device_tool_provider_update':
        // Neither tool signs in anywhere, so there is nobody to sign out.
        case 'device_tool_provider_auth_logout':
          return runtime.status(toolOf(payload))
        case 'device_tool_provider_configuration':
          // The answer is fixed, yet the tool is still checked, so an unknown one fails here as it
          // does in the other commands.
          return { tool: toolOf(payload), hostedModel: null, sessionPreferences: null }
        case 'device_tool_provider_set_state': {
          const { operation, expectedRevision } = payload as Record<string, unknown>
          if (operation !== 'enable' && operation !== 'disable') throw invalid('operation')
          // The revision may be left out, but a number is refused: revisions are strings, so 0
          // fails where '0' passes.
          if (expectedRevision !== undefined && typeof expectedRevision !== 'string') throw invalid('expectedRevision')
          const tool = toolOf(payload)
          // Must finish before the status is read, or the answer could carry the old revision.
          // Disabling at '0' answers `enabled: false` with revision '1'; a stale revision rejects
          // here and no status is returned.
          await runtime.setEnabled(tool, operation === 'enable', expectedRevision)
          return runtime.status(tool)
        }
        default:
          return refuse()
      }
    },
  }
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
  const [pick] = HOSTED_DEVICE_RESOURCE_COMMANDS
  registry.register(pick, async (payload) => {
    const kind = (payload as { kind?: unknown } | null)?.kind
    if (kind !== FILE && kind !== FOLDER) throw invalid('kind')
    // A dialog that yields no path gives an empty array, which the default turns into `path:
    // null`. Of several paths the first is taken.
    const [path = null] = await dialog.open(getMainWindow(), { folders: kind === FOLDER })
    return { path }
  })
}

/** Of the protocol's `DeviceResourceKind`, whose schemas are loaded later. */
const FILE = 1
const FOLDER = 2

/**
 * Compares with the two literals, which also narrows the type for the callers. A null payload or
 * one without `tool` gives undefined and fails the same way.
 */
function toolOf(payload: unknown): DeviceTool {
  const tool = (payload as { tool?: unknown } | null)?.tool
  if (tool !== 'browser_use' && tool !== 'computer_use') throw invalid('tool')
  return tool
}

/**
 * Returns the error and leaves the `throw` to the caller, so that TypeScript sees the branch end
 * there and narrows the checked value.
 */
function invalid(field: string): DeviceHostError {
  return new DeviceHostError('INVALID_PAYLOAD', `The field "${field}" is missing or unknown`)
}
