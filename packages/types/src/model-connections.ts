/** A connection to a provider of models, as it is stored. Its key lies in the device's vault. */
export interface ModelConnectionRecord {
  /** "builtin:" and the provider's id, or "custom:" and an id of its own. */
  connection_id: string
  provider_id: string
  kind: ModelConnectionKind
  name: string
  enabled: boolean
  /** Whether a successful validation takes over the provider's list of models. */
  discover_models: boolean
  base_url?: string
  api_mode?: ModelApiMode
  /** Only for an address of this computer. */
  allow_insecure_http?: boolean
  /** Names the key in the vault. */
  credential_ref?: string
  /** By model id, as are the preferences. */
  manual_models?: Record<string, ManualModel>
  model_preferences?: Record<string, { picker_visible: boolean }>
  picker_visibility_default?: boolean
  /** What the last validation found out. */
  validation?: StoredValidation
  discovered_models?: string[]
  /** Goes up with every write. */
  revision: number
  created_at: string
  updated_at: string
  /** Only in what is left of a removed connection. */
  deleted_at?: string
}

export type ModelConnectionKind = 'builtin' | 'custom_endpoint'

/** How requests to the provider are written. */
export type ModelApiMode = 'openai' | 'anthropic'

/** A model that the user has added by hand. */
export interface ManualModel {
  id: string
  display_name?: string
  /** In tokens. */
  context_window?: number
  vision_enabled?: boolean
  reasoning_enabled?: boolean
  reasoning_efforts?: string[]
  default_reasoning_effort?: string
}

export type ValidationStatus =
  | 'ready'
  /** The provider answered, but not with a list of models. */
  | 'limited'
  | 'credential_required'
  | 'credential_pending'
  | 'credential_invalid'

/** The result of asking a provider for its models. */
export interface ValidationOutcome {
  status: ValidationStatus
  /** Whether the provider answered. */
  reachable: boolean
  /** False only when all is well. */
  limited: boolean
  /** Of the provider's answer. */
  http_status?: number
  /** What the provider has answered in place of its models, where that says more than that it has no list. */
  answer?: string
  /** Ids of the models that the provider listed. */
  models: string[]
  validated_at: string
}

export interface StoredValidation {
  /** Older files may hold others, such as "unreachable". */
  status: string
  reachable: boolean
  limited: boolean
  answer?: string
  validated_at: string
}

/** One entry of the list of providers: a connection, a well-known provider without one, or the template for new ones. */
export interface ModelProviderRow {
  provider_id: string
  connection_id: string
  /** 0 as long as nothing is stored. */
  connection_revision: number
  name: string
  auth_type: 'api_key'
  /** In the order in which they are offered. So far only keys are. */
  auth_methods: ('api_key' | 'oauth')[]
  enabled: boolean
  availability: ModelProviderAvailability
  /** Only in the entry from which the user makes connections to addresses of their own. */
  is_connection_template?: true
  configuration: ProviderConfiguration
  /** Where to get a key. */
  help_url?: string
  credential_status: PublicCredentialStatus
  base_url?: string
  api_mode?: string
  discover_models: boolean
  model_descriptors: ConnectionModelDescriptor[]
  is_user_defined: boolean
  updated_at?: string
  validation?: { status: string; validated_at: string; answer?: string }
  notice_code?: 'credential_unreadable' | 'validation_limited'
}

export type ModelProviderAvailability =
  | 'ready'
  | 'disabled'
  | 'credential_required'
  | 'credential_pending'
  | 'credential_invalid'
  | 'unreachable'

/** What a connection of this kind asks of the user. */
export interface ProviderConfiguration {
  schema_version: 1
  connection_kind: ModelConnectionKind
  template: boolean
  /** Whether there may be several. */
  repeatable: boolean
  /** With "none" there is nothing to enter, and the connection is made when it is first used. */
  credential: { mode: 'required' | 'optional' | 'none'; auth_type: 'api_key'; key_label: string }
  endpoint: { mode: 'fixed' | 'required'; default_base_url: string }
  api_mode: { configurable: boolean; default: string; options: { value: ModelApiMode; label: string }[] }
  discover_models: { configurable: boolean; default: boolean }
  allow_insecure_http: { configurable: boolean }
}

/** What a page may know of a key. */
export interface PublicCredentialStatus {
  configured: boolean
  status: ModelCredentialStatus
  generation: number
  secret_kind: ModelSecretKind
}

export type ModelCredentialStatus =
  | 'missing'
  /** Kept until it is known whether the provider takes it. */
  | 'staged'
  | 'active'
  | 'invalid'
  | 'revoked'
  /** Kept by an earlier version, and can't be decrypted at the moment. */
  | 'unreadable'

export type ModelSecretKind = 'api_key' | 'bearer_token' | 'oauth_bundle'

/** A model of a connection. What isn't known of it is absent. */
export interface ConnectionModelDescriptor extends ManualModel {
  /** Known to the application, listed by the provider, or added by hand. */
  origin: 'curated' | 'discovered' | 'manual'
  api_format?: string
  picker_visible: boolean
}

/** A model of one of the user's connections, chosen for something. */
export interface ConnectedModel {
  connection_id: string
  model_id: string
}

/** The model that describes images for models that can't see. */
export type VisionAuxModel = ConnectedModel
