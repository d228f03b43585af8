import type { ComponentHostClient } from '@quillstead/native-device-host/components/component-host-client'
import type {
  FigmaCanvasWriter,
  FigmaCompanionInstaller,
} from '@quillstead/native-device-host/components/figma-canvas-writer'
import type { PluginSkillArchiveManager } from '@quillstead/native-device-host/components/plugin-skill-archives'
import type { DeviceToolProviderRuntime } from '@quillstead/native-device-host/device-tools/provider-runtime'
import type {
  BackgroundDeviceRuntime,
  DeviceSlot,
} from '@quillstead/native-device-host/runtime/background-device-runtime'
import type { DeviceCapabilityGenerationReconciler } from '@quillstead/native-device-host/runtime/generation-reconciler'
import type { BackendBridge } from '@quillstead/native-device-host/surfaces/backend-bridge'
import type { AppUpdater } from '../owners/app-updater.ts'
import type { DesktopHttpTransport } from '../owners/desktop-http-transport.ts'
import type { QuillsteadPowerSaveController } from '../owners/power-save.ts'
import type {
  AgentRuntimeDeviceCommandHandler,
  DesktopLocalState,
  DeviceChannelConnector,
  QuillsteadWorkspaceDomain,
} from './neighbours.ts'

/**
 * What the start has built so far: the one record that changes. Only this folder writes it, and whoever needs an
 * owner reads it at each use.
 */
export interface OwnerSlots {
  localState: DesktopLocalState | null
  /** All or none: what a failed start has built is taken down again. */
  domains: Domains | null
  figmaCanvasWriter: FigmaCanvasWriter | null
  /** Those of the account in use. */
  deviceSlot: DeviceSlot | null
  componentHostClient: ComponentHostClient | null
  /** From then on device processes are told of the device tools. */
  areDeviceToolsReady: boolean
  channelConnectors: readonly DeviceChannelConnector[]
}

export interface Domains {
  keepAwake: QuillsteadPowerSaveController
  pluginSkillArchives: PluginSkillArchiveManager
  workspaceDomain: QuillsteadWorkspaceDomain
  appUpdater: AppUpdater
  backendBridge: BackendBridge
  figmaCompanionInstaller: FigmaCompanionInstaller
  desktopHttpTransport: DesktopHttpTransport
  deviceToolProviders: DeviceToolProviderRuntime
  agentRuntimeDevice: BackgroundDeviceRuntime
  /** Reload the running device when something became ready after its start. */
  reconcilers: DeviceReconcilers
  agentRuntimeCommands: AgentRuntimeDeviceCommandHandler
}

export interface DeviceReconcilers {
  providers: DeviceCapabilityGenerationReconciler
  processCapabilities: DeviceCapabilityGenerationReconciler
}

export function createOwnerSlots(): OwnerSlots {
  return {
    localState: null,
    domains: null,
    figmaCanvasWriter: null,
    deviceSlot: null,
    componentHostClient: null,
    areDeviceToolsReady: false,
    channelConnectors: [],
  }
}
