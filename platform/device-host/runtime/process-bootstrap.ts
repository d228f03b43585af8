import type { ComponentRelease } from '../components/component-releases.ts'
import type { DeviceToolDescriptor } from '../device-tools/provider-runtime.ts'
import type { DesktopBridgeBinding } from '../surfaces/backend-bridge.ts'
import type { DeviceWorkspaceRoot } from './workspace-roots.ts'

/** What a device process asks for when it starts. */
export interface ProcessBootstrapRequest {
  deviceId: string
  acceptedProcessBootstrapSchema: string
  [member: string]: unknown
}

/** What this machine contributes to the bootstrap of one device process generation. */
export interface ProcessBootstrapBindings {
  localResourceScope: 'trusted_host'
  terminalHost: null
  desktopBridge: DesktopBridgeBinding
  workspaceRoots: readonly DeviceWorkspaceRoot[]
  deviceProviders: readonly DeviceToolDescriptor[]
  channelConnectors: readonly { provider: string; program: string }[]
  componentReleases: readonly ComponentRelease[]
}

export interface ProcessBootstrap {
  schema: string
  [member: string]: unknown
}

export type ProcessBootstrapProvider = (request: ProcessBootstrapRequest) => Promise<ProcessBootstrap>
