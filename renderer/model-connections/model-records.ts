import type { ModelProviderRow } from '@quillstead/types/model-connections'

/**
 * The lasting name of a chosen model, as `normalizeModelSelection` makes it. Preferences, composer and settings keep
 * selections, never display names.
 */
export interface ModelSelection {
  schemaVersion: 1
  /** How the model is reached: `QUILLSTEAD_CLOUD` or `DEVICE_DIRECT`. Others are refused where they are used. */
  expectedRouteKind: string
  connectionId: string
  providerId: string
  /** As the provider knows it. */
  modelId: string
  /** As the catalog lists it, where that may differ. */
  catalogModelId?: string
  /** The state of the connection that the choice was made against. */
  connectionRevision?: number
}

/** Route kind and catalog source of the cloud service's own models. */
export const QUILLSTEAD_CLOUD = 'quillstead_cloud'

/** Route kind and catalog source of the models that the agent's device calls with the user's own key. */
export const DEVICE_DIRECT = 'device_direct'

export type ModelCatalogSourceId = typeof QUILLSTEAD_CLOUD | typeof DEVICE_DIRECT

export interface ModelDescriptor {
  selection: ModelSelection
  /** Names the model in lists. Two entries with one selection have different keys. */
  optionKey: string
  displayName: string
  providerDisplayName: string
  catalogSource: ModelCatalogSourceId
  /** "platform" for the cloud's models; "manual" for those that the user added by hand. */
  origin: string
  enabled: boolean
  /** Whether a conversation may use it. */
  selectable: boolean
  /** Whether pickers list it. */
  pickerVisible: boolean
  availability: string
  capabilities: ModelCapabilities
  /** The same model as the cloud's list would have it, whatever its source. */
  compatibilityModel: ChatModel
}

/** What its source doesn't know is absent. */
export interface ModelCapabilities {
  tools?: boolean
  vision?: boolean
  inputModalities?: readonly string[]
  reasoning?: boolean
  protocols?: readonly string[]
  /** In tokens, as the next. */
  contextWindow?: number
  maxOutputTokens?: number
}

/** A model as the cloud service lists it. Fields that aren't named here are kept. */
export interface ChatModel {
  id: string
  name?: string
  /** The provider's display name. */
  provider?: string
  /** The provider's id. */
  api_provider?: string
  api_format?: string
  /** Absent counts as enabled. */
  enabled?: boolean
  is_default?: boolean
  /** Other ids under which it may be asked for. */
  aliases?: readonly string[]
  tools_enabled?: boolean
  vision_enabled?: boolean
  input_modalities?: readonly string[]
  reasoning_enabled?: boolean
  reasoning_efforts?: readonly string[]
  default_reasoning_effort?: string
  reasoning_extra_body_enabled?: boolean
  reasoning_format?: string
  context_window?: number
  max_output_tokens?: number
}

/** A row of the shell's list of providers, in the page's spelling, with what screens ask of it. */
export interface ModelProviderDescriptor extends CamelCased<ModelProviderRow> {
  displayName: string
  kind: 'builtin' | 'custom_endpoint'
  /** It stands for the addresses that can still be added, and is no connection. */
  template: boolean
  connected: boolean
}

/** Replaced whole, never changed in place. */
export interface ModelCatalogSnapshot {
  /** The cloud's models first, then those of the user's connections. */
  models: readonly ModelDescriptor[]
  providers: readonly ModelProviderDescriptor[]
  /** How each source answered last, by its id. */
  sources: Readonly<Partial<Record<ModelCatalogSourceId, ModelSourceState>>>
  /** When a source last answered, in milliseconds; 0 before that. */
  loadedAt: number
  status: ModelCatalogStatus
}

export interface ModelSourceState {
  source: ModelCatalogSourceId
  status: 'ready' | 'error'
}

/** "degraded": only one source answered; "error": none did. */
export type ModelCatalogStatus = 'idle' | 'loading' | 'ready' | 'degraded' | 'error'

/** The record with the names of its members in camelCase, at every depth. */
export type CamelCased<Value> = Value extends readonly (infer Element)[]
  ? CamelCased<Element>[]
  : Value extends object
    ? { [Name in keyof Value as Name extends string ? CamelCasedName<Name> : Name]: CamelCased<Value[Name]> }
    : Value

type CamelCasedName<Name extends string> = Name extends `${infer Start}_${infer Rest}`
  ? `${Start}${Capitalize<CamelCasedName<Rest>>}`
  : Name
