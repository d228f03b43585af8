import type { ComponentRelease } from '../components/component-releases.ts'
import type { DeviceToolDescriptor } from '../device-tools/provider-runtime.ts'
import type { DesktopBridgeBinding } from '../surfaces/backend-bridge.ts'
import type { DeviceWorkspaceRoot } from './workspace-roots.ts'

export const PROCESS_BOOTSTRAP_SCHEMA = 'quillstead.agent-device.process-bootstrap.v1'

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

/** Who and what a device process works for. */
export interface ProcessBootstrap extends ProcessBootstrapBindings {
  schema: string
  deviceId: string
  actor: DeviceActor
  /** The control plane's public keys, which verify the commands that it grants. */
  keyring: ExecutionKeyring
  /** The search path of the user's login shell: the process outlives the window that started it. */
  commandPath: string
}

export interface DeviceActor {
  tenantId: string
  principalId: string
  principalKind: 'USER' | 'SERVICE' | 'SYSTEM'
}

export interface ExecutionKeyring {
  keyringId: string
  /** In base64, by key id. */
  keys: Readonly<Record<string, string>>
}

export type ProcessBootstrapProvider = (request: ProcessBootstrapRequest) => Promise<ProcessBootstrap>
