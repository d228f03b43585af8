import { invokeDesktopCommand, requireCommandResult } from '../../shell/bridge/desktop-bridge.ts'

/** What lets the agent use something of this computer, each by a component of its own. */
export type DeviceTool = 'computer_use' | 'browser_use'

/** What the pages read of a component's state. Flags that are absent say nothing. */
export interface DeviceToolProviderStatus {
  /** False: it can't run on this device. */
  supported?: boolean
  installed?: boolean
  provisioned?: boolean
  enabled?: boolean
  compatible?: boolean
  activation_pending?: boolean
  /** A decimal text; who changes the state says which one they have seen. */
  configuration_revision?: string
  current_version?: string | null
}

export async function getDeviceToolProviderStatus(request: {
  tool: DeviceTool
  checkLatest: boolean
  verifyAuthorization?: boolean
}): Promise<DeviceToolProviderStatus> {
  const status = await invokeDesktopCommand<DeviceToolProviderStatus>('device_tool_provider_status', request)
  return requireCommandResult(status)
}

export async function setDeviceToolProviderState(request: {
  tool: DeviceTool
  operation: 'enable' | 'disable'
  expectedRevision?: string
}): Promise<void> {
  requireCommandResult(await invokeDesktopCommand('device_tool_provider_set_state', request))
}
