import type { CanvasWriterInstallation, CanvasWriterStatus } from '@quillstead/types/desktop-commands/application'
import type { DeviceToolProviderStatus } from '@quillstead/types/device-tools'
import { inject, type InjectionKey, provide } from 'vue'
import type { ModelCatalog } from '../../../model-connections/model-catalog.ts'
import type { TelemetryEventName, TelemetryProperties } from '../../../shell/telemetry/telemetry.ts'
import type { DeviceToolUpdateProgress } from '../../device-tools/index.ts'
import type {
  CapabilityOperation,
  ConnectionTestResult,
  ImportedSkill,
  McpManagementSnapshot,
  McpServerConfig,
  McpServerRecord,
  McpToolAccessChange,
  McpWatcher,
  PluginState,
  SkillMarketDetail,
  SkillMarketFile,
  SkillMarketItem,
} from '../../plugins/index.ts'
import type { ExtensionMarketClient } from '../service/extension-market-client.ts'
import type { PublicSkillMarket } from '../service/public-skill-market.ts'
import type { SkillImportClient } from '../service/skill-import-client.ts'
import type {
  IntegrationConnectionsPort,
  McpAgentAccessPort,
  PluginDeviceManagementPort,
  SkillAgentAccessPort,
  SkillArchiveUploadPort,
  SkillLibraryPort,
} from './market-ports.ts'

/** All that the market's screens can do. It belongs to one sign-in, and refuses everything once that has ended. */
export interface SkillMarketRuntime {
  /** Without one, only what is on this computer can be managed. */
  readonly extensionMarket?: ExtensionMarketClient
  readonly publicMarket: PublicSkillMarket
  readonly localMarket: LocalSkillMarket
  readonly capabilityMarket: CapabilityMarket
  /** Lets the user choose an archive on this computer. */
  readonly archive: { pick(): Promise<{ readonly canceled: boolean; readonly filePath: string }> }
  readonly client: MarketClient
  readonly presentation?: MarketPresentation
  readonly skillLibrary?: SkillLibraryPort
  readonly archiveUpload?: SkillArchiveUploadPort
  readonly skillInstallation?: SkillImportClient
  readonly skillAgentAccess?: SkillAgentAccessPort
  readonly mcpAgentAccess?: McpAgentAccessPort
  readonly pluginDeviceManagement?: PluginDeviceManagementPort
}

export const SkillMarketRuntime: InjectionKey<SkillMarketRuntime> = Symbol('SkillMarketRuntime')

/** For all components below the one that calls it. */
export function provideSkillMarketRuntime(runtime: SkillMarketRuntime): void {
  provide(SkillMarketRuntime, runtime)
}

export function useSkillMarketRuntime(): SkillMarketRuntime {
  const runtime = inject(SkillMarketRuntime, undefined)
  if (!runtime) throw new Error('Skill Market requires an owner-bound runtime')
  return runtime
}

/** The skills of this device. */
export interface LocalSkillMarket {
  listInstalled(): Promise<{ readonly items: readonly SkillMarketItem[] }>
  inspect(skill: SkillMarketItem): Promise<SkillMarketDetail>
  reload(): Promise<unknown>
  install(skill: SkillMarketItem): Promise<SkillMarketItem>
  /** Keeps it on this device. */
  uninstall(skill: SkillMarketItem): Promise<SkillMarketItem>
  importArchive(archive: {
    readonly archivePath: string
    readonly category?: string
    readonly displayName?: string
  }): Promise<ImportedSkill>
  deleteLocal(skill: SkillMarketItem): Promise<unknown>
  /** For files whose content the detail leaves out. */
  readFile?(
    skill: SkillMarketItem,
    detail: SkillMarketDetail,
    path: string,
    signal: AbortSignal,
  ): Promise<SkillMarketFile>
}

/** The plug-ins and tool servers of this device. The scope says for whom they are, where a market tells that apart. */
export interface CapabilityMarket {
  listPlugins(scope?: object): Promise<readonly PluginState[]>
  setPluginEnabled(
    plugin: PluginState,
    enabled: boolean,
    connectionId?: string,
    scope?: object,
    onOperation?: (operation: CapabilityOperation) => void,
  ): Promise<void>
  installPluginRuntime(plugin: PluginState, scope?: object): Promise<DeviceToolProviderStatus>
  updatePluginRuntime(
    plugin: PluginState,
    scope?: object,
    onProgress?: (progress: DeviceToolUpdateProgress) => void,
  ): Promise<DeviceToolProviderStatus>
  testPluginConnection(plugin: PluginState, connectionId: string, scope?: object): Promise<ConnectionTestResult>

  listMcp(scope?: object): Promise<readonly McpServerRecord[]>
  installMcp(
    server: McpServerRecord,
    environment: Readonly<Record<string, string>>,
    scope?: object,
    onOperation?: (operation: CapabilityOperation) => void,
  ): Promise<{ readonly missingEnvironment: readonly string[]; readonly operation?: CapabilityOperation }>
  addMcp(name: string, config: McpServerConfig, scope?: object): Promise<void>
  setMcpEnabled(server: McpServerRecord, enabled: boolean, scope?: object): Promise<void>
  setMcpTools(server: McpServerRecord, toolNames: readonly string[], scope?: object): Promise<void>
  removeMcp(server: McpServerRecord, scope?: object): Promise<void>
  testMcp(server: McpServerRecord, scope?: object): Promise<ConnectionTestResult>
  authorizeMcp(
    server: McpServerRecord,
    scope?: object,
    onOperation?: (operation: CapabilityOperation) => void,
  ): Promise<CapabilityOperation>
  inspectMcp(server: McpServerRecord, scope?: object): Promise<McpManagementSnapshot>
  watchMcp(server: McpServerRecord, watcher: McpWatcher, scope?: object): Promise<void>
  updateMcpToolAccess(
    server: McpServerRecord,
    change: McpToolAccessChange,
    scope?: object,
  ): Promise<McpManagementSnapshot>

  /** Tool servers that come as published components. */
  readonly nativeComponents?: {
    /** With a request id, has the device bring the component to what is published. */
    receipt(componentId: string, requestId?: string): Promise<unknown>
    materialize(componentId: string, bundleSha256: Uint8Array, expected?: McpManagementSnapshot): Promise<void>
  }
  readonly integrationConnections?: IntegrationConnectionsPort
}

/** What the market asks of the page around it. */
export interface MarketClient {
  copyText(text: string): Promise<void>
  openExternalUrl(url: string): Promise<void>
  notify(kind: 'success' | 'info' | 'warning' | 'error', message: string, source: string): void
  confirmDelete(question: MarketQuestion): void
  confirmAction(question: MarketQuestion & { readonly okText?: string; readonly warning?: boolean }): void
  trackEvent(name: TelemetryEventName, properties?: TelemetryProperties): void
  trackFailure(name: TelemetryEventName, error: unknown, properties?: TelemetryProperties): void
  /** Null where there is no such service. */
  getFigmaCanvasWriterStatus(): Promise<CanvasWriterStatus | null>
  installFigmaCanvasWriter(): Promise<CanvasWriterInstallation>
  readonly hostedModels?: Pick<ModelCatalog, 'snapshot' | 'load' | 'subscribe'>
  readonly systemPermissions?: SystemPermissionsPort
}

export interface MarketQuestion {
  readonly title: string
  readonly description: string
  /** The question stays open when it fails. */
  onConfirm(): unknown
}

/** What the system lets the application see and do of other applications. */
export interface SystemPermissionsPort {
  read(): Promise<SystemPermissions>
  request(request: {
    readonly kinds: readonly SystemPermissionKind[]
    readonly openSettings: boolean
  }): Promise<SystemPermissions>
  open(kind: SystemPermissionKind | 'all'): Promise<unknown>
}

export type SystemPermissionKind = 'screen_recording' | 'accessibility'

export interface SystemPermissions {
  readonly screenRecording: SystemPermission
  readonly accessibility: SystemPermission
}

export interface SystemPermission {
  readonly state: 'granted' | 'denied' | 'unknown'
  /** Whether the system has settings for it. */
  readonly canPrompt: boolean
}

/** How a market that is part of something else differs from the page of its own. */
export interface MarketPresentation {
  readonly embedded?: boolean
  readonly initialCapability?: 'plugin' | 'skill' | 'mcp'
  readonly initialPluginId?: string
  /** False: connections of the user's own can't be added. */
  readonly customMcp?: boolean
  /** False: archives can't be imported. */
  readonly importArchive?: boolean
  /** False: only published skills are listed. */
  readonly installedSkills?: boolean
  readonly skillInstallNotice?: string
  errorMessage?(error: unknown): string | undefined
}
