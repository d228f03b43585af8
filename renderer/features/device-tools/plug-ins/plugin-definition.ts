import type { DeviceTool } from '@quillstead/types/device-tools'

/** A plug-in that comes with the application. Its texts are those shown where the catalogs have none. */
export interface PluginDefinition {
  readonly id: string
  /** Names its texts below "desktop.skillMarket.plugin.catalog." */
  readonly localizationKey: string
  readonly displayName: string
  readonly description: string
  readonly iconUrl: string | undefined
  readonly version: string
  /** Who publishes what the plug-in works with, and where to read about it. */
  readonly officialSource: { readonly developer: string; readonly name: string; readonly url: string }
  readonly integration: { readonly provider: string }
  readonly providerAccess: 'available'
  /** Used while the user has chosen no other. */
  readonly defaultConnectionId: string
  readonly connections: readonly PluginConnection[]
  readonly hooks: readonly string[]
  readonly providedTools: readonly string[]
  readonly toolPresentations: readonly PluginToolPresentation[]
  readonly features: ReadonlyArray<{ readonly id: string; readonly displayName: string; readonly description: string }>
  /** The names of the agent's skills that come with it. */
  readonly skills: readonly string[]
  readonly activationContributions: readonly PluginActivationContribution[]
  readonly permissions?: readonly PluginPermission[]
  readonly usage?: { readonly summary: string; readonly steps: readonly string[] }
}

export interface PluginToolPresentation {
  readonly name: string
  readonly displayName: string
  readonly description: string
}

/** What it adds to a conversation, and where. */
export type PluginActivationContribution =
  | {
      readonly kind: 'product_capability'
      readonly capabilityId: string
      readonly placements: readonly PluginPlacement[]
    }
  | { readonly kind: 'runtime_skills'; readonly placements: readonly PluginPlacement[] }

export type PluginPlacement = 'conversation_composer' | 'conversation_quick_access'

export interface PluginPermission {
  readonly id: string
  readonly displayName: string
  readonly description: string
  readonly required: boolean
  /** The system's own page for it. */
  readonly settingsTarget?: 'accessibility' | 'screen_recording'
}

export type PluginConnection = DeviceProviderConnection | McpConnection | IntegrationConnection

interface ConnectionBase {
  readonly id: string
  readonly displayName: string
  readonly description: string
  readonly availability: 'available' | 'coming_soon'
  readonly capability: 'read_only' | 'full_duplex'
  /** What the user has to do first. */
  readonly requirements: readonly string[]
}

/** By a component on this computer. */
export interface DeviceProviderConnection extends ConnectionBase {
  readonly kind: 'device_provider'
  readonly provider: {
    readonly providerId: string
    readonly nativeComponentId: string
    readonly tool: DeviceTool
    readonly displayName: string
    readonly enabledTools: readonly string[]
  }
}

/** By a server of tools. */
export interface McpConnection extends ConnectionBase {
  readonly kind: 'mcp'
  readonly mcp: {
    readonly serverName: string
    readonly displayName: string
    readonly url: string
    readonly auth: 'none' | 'oauth'
    readonly enabledTools: readonly string[]
  }
}

/** By an account of the user. */
export interface IntegrationConnection extends ConnectionBase {
  readonly kind: 'integration'
  readonly authorization: {
    readonly kind: 'browser_oauth'
    readonly identity: 'user'
    readonly supportsLogout: boolean
  }
  readonly integration: {
    readonly providerKey: string
    readonly providerVersion: string
    readonly capabilities: ReadonlyArray<{ readonly key: string; readonly version: string }>
    readonly toolRefs: readonly string[]
    readonly grantKind: 'personal_source'
  }
}
