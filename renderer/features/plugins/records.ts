import type { DeviceToolProviderStatus, NativeMaterial } from '@quillstead/types/device-tools'
import type { PluginConnection, PluginDefinition } from '../device-tools/index.ts'
import type { McpServerRecord } from './mcp/mcp-records.ts'

/** What the market shows of plug-ins and skills, and what tells how a long operation is doing. */

/** One way of connecting a plug-in. Texts that say nothing are empty. */
export interface PluginConnectionMode {
  readonly id: string
  readonly displayName: string
  readonly description: string
  /** 'unavailable': not in this version of the application. */
  readonly availability: PluginConnection['availability'] | 'unavailable'
  readonly capability: PluginConnection['capability']
  readonly runtimeKind: PluginConnection['kind']
  readonly runtimeProviderId: string
  readonly runtimeProviderDisplayName: string
  readonly requirements: readonly string[]
  readonly providedTools: readonly string[]
  readonly mcpDisplayName: string
  readonly configured: boolean
  readonly enabled: boolean
  readonly connected: boolean
  readonly runtimeStatus: PluginRuntimeStatus
  readonly runtimeState: string
  readonly discoveredToolCount: number
  readonly lastErrorCode: string
  readonly lastError: string
  readonly lastErrorDetail: string
}

export type PluginRuntimeStatus = 'enabled' | 'disabled' | 'inactive' | 'attention'

/** A built-in plug-in as it is on this device. */
export interface PluginState {
  /** "plugin:" and the name. */
  readonly id: string
  readonly name: string
  readonly localizationKey: string
  readonly displayName: string
  readonly description: string
  readonly iconUrl: string | undefined
  readonly version: string
  readonly developer: string
  readonly officialSourceName: string
  readonly sourceUrl: string
  readonly integrator: string
  readonly providerAccess: 'available' | 'provider_approval_required'
  readonly catalogOrigin: 'quillstead_builtin'
  readonly defaultConnectionId: string
  readonly activeConnectionId: string
  readonly connectionModes: readonly PluginConnectionMode[]
  readonly canEnable: boolean
  readonly canRemove: boolean
  readonly canInstallRuntime: boolean
  readonly canUpdate: boolean

  readonly installed: boolean
  readonly enabled: boolean
  readonly connected: boolean
  readonly runtimeStatus: PluginRuntimeStatus
  readonly runtimeState: string
  readonly discoveredToolCount: number
  readonly lastErrorCode: string
  readonly lastError: string
  readonly lastErrorDetail: string

  readonly hooks: readonly string[]
  readonly providedTools: readonly string[]
  readonly skills: readonly string[]
  readonly features: PluginDefinition['features']
  readonly permissions: NonNullable<PluginDefinition['permissions']>
  readonly activationContributions: PluginDefinition['activationContributions']
  readonly mcpCatalog: readonly string[]
  readonly requiredEnvironment: readonly string[]
  readonly missingEnvironment: readonly string[]
  readonly usageSummary: string
  readonly usageSteps: readonly string[]

  /** Of the component on this computer that the plug-in works by. */
  readonly runtimeVersion: string
  readonly latestRuntimeVersion: string
  /** Null: nobody has looked. */
  readonly updateAvailable: boolean | null
  readonly updateRequired: boolean
  readonly updateChecked: boolean
  readonly updateCheckError: string
  readonly nativeComponentId: string
  /** Platform and architecture, joined by a hyphen. */
  readonly nativeTarget: string | undefined
  readonly nativeMaterial: NativeMaterial | undefined

  readonly raw: {
    readonly definition: PluginDefinition
    readonly connections: ReadonlyArray<{
      readonly definition: PluginConnection
      readonly server: McpServerRecord | undefined
      readonly providerStatus: DeviceToolProviderStatus | undefined
    }>
    readonly server: McpServerRecord | undefined
  }
}

/** How a plug-in's connection by an account is doing. */
export interface PluginIntegrationSnapshot {
  readonly pluginId: string
  readonly connectionId: string
  readonly status: PluginIntegrationStatus
  readonly accountLabel?: string
  /** The page on which the user goes on. */
  readonly authorizationUrl?: string
  readonly expiresAt?: string
  /** Accounts that may be used without signing in again. */
  readonly existingAccounts: ReadonlyArray<{ readonly id: string; readonly label: string }>
  readonly updateAvailable?: {
    readonly existingAccountId: string
    readonly currentVersion: string
    readonly nextVersion: string
  } | null
  /** When to look again while the user signs in. */
  readonly retryAfterMs?: number
}

export type PluginIntegrationStatus =
  | 'not_connected'
  | 'authorization_required'
  | 'finalizing'
  | 'enabled'
  | 'blocked'
  | 'failed'
  | 'cancelled'
  | 'disabled'
  | 'unavailable'

/** How far something is that takes its time. It is over once it is `terminal`. */
export interface CapabilityOperation {
  readonly operationId: string
  readonly kind: string
  readonly target: string
  readonly status: 'running' | 'succeeded' | 'failed' | 'degraded'
  /** Has a label below "desktop.skillMarket.operation.phase." */
  readonly phase: string
  /** In percent. */
  readonly progress: number
  readonly message: string
  readonly error: string
  readonly result: Readonly<Record<string, unknown>>
  readonly details: Readonly<Record<string, unknown>>
  readonly terminal: boolean
}

/** A skill in a list, whether it is on this computer or only published. */
export interface SkillMarketItem {
  /** "runtime:" or "public:", and its identifier. */
  readonly id: string
  readonly name: string
  readonly displayName: string
  readonly description: string
  readonly source: string
  readonly sourceType: 'builtin' | 'external' | 'hub' | 'local' | 'optional' | 'unknown'
  readonly category: string
  readonly tags: readonly string[]
  readonly trust: string
  readonly identifier: string
  readonly installPath?: string
  readonly installed: boolean
  readonly enabled: boolean
  readonly boundToProfile: boolean
  readonly boundProfileIds: readonly string[]
  readonly status: 'installed' | 'not_installed'
  readonly packageLocation: 'remote' | 'profile' | 'catalog'
  readonly capabilities: SkillCapabilities
  /** The record it was made from. */
  readonly raw: unknown
}

export interface SkillCapabilities {
  readonly canInstall: boolean
  readonly canInspect: boolean
  readonly canBind: boolean
  readonly canUnbind: boolean
  readonly canDelete: boolean
  readonly canToggle: boolean
  readonly canUninstall: boolean
  readonly canUpdate: boolean
  readonly canCheckRequirements: boolean
}

/** A skill with its files. */
export interface SkillMarketDetail extends Pick<
  SkillMarketItem,
  'name' | 'displayName' | 'description' | 'source' | 'sourceType' | 'category' | 'tags' | 'identifier' | 'raw'
> {
  readonly files: readonly SkillMarketFile[]
}

export interface SkillMarketFile {
  readonly path: string
  readonly content: string
  readonly truncated: boolean
  readonly isBinary: boolean
  readonly size: number
  /** Its content is read only when somebody looks. */
  readonly deferred?: boolean
}
