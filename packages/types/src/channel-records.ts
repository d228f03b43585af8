/**
 * What pages are told of messaging channels. The device that the accounts live on builds these records, the service
 * hands them on, and pages test them field by field. Times are ISO texts, and revisions begin with 1.
 */
export interface ChannelCatalog {
  providers: ChannelProvider[]
  accounts: ChannelAccount[]
  bindings: ChannelBinding[]
  identities: ChannelIdentity[]
  placements: ChannelPlacement[]
  placement_health: ChannelPlacementHealth
  binding_count: number
  identity_count: number
  delivery_health: ChannelDeliveryHealth
}

/** A messaging platform. */
export interface ChannelProvider {
  id: string
  /** What accounts name it by. */
  provider_key: string
  display_name: string
  /** Its place in the list, which no other has. */
  order: number
  release_state: 'not_released' | 'preview' | 'released'
  /** What the user enters to connect an account. */
  setup_mode: 'credentials' | 'qr' | 'unsupported'
  capabilities: ChannelProviderCapabilities
  configuration_fields: ChannelConfigurationField[]
}

export interface ChannelProviderCapabilities {
  config: boolean
  /** An account can be made by scanning a code. */
  qr_login: boolean
  /** Whoever writes for the first time waits until the user lets them in. */
  pairing: boolean
  accounts: boolean
  channel_directory: boolean
  multiple_accounts: boolean
}

export interface ChannelConfigurationField {
  key: string
  kind: 'string' | 'boolean' | 'enum' | 'array' | 'textarea'
  required: boolean
  /** A secret, which travels apart from the rest. */
  sensitive: boolean
  /** Of an enum. */
  options: string[]
}

export interface ChannelAccount {
  id: string
  provider_key: string
  /** What the platform knows it by. */
  external_account_ref: string
  display_name: string
  status: 'pending' | 'active' | 'paused' | 'revoked'
  revision: number
  credential_bound: boolean
  created_at: string
  updated_at: string
  revoked_at: string | null
}

/** Which conversation a chat of the platform belongs to. */
export interface ChannelBinding {
  id: string
  account_id: string
  external_thread_ref: string
  runtime_home: ChannelPlacementHome
  placement_assignment_epoch: number
  status: 'active' | 'paused' | 'revoked'
  revision: number
  created_at: string
  updated_at: string
  conversation_id: string
  target_agent_id: string
  conversation_home_epoch: number
}

/** Somebody who has written to an account. */
export interface ChannelIdentity {
  id: string
  account_id: string
  external_sender_ref: string
  display_name: string
  /** Who has been let in is claimed, who waits for it a shadow. */
  status: 'shadow' | 'claimed' | 'suspended'
  principal_id: string | null
  revision: number
  created_at: string
  updated_at: string
}

/** Where an account is connected to its platform, and how that goes. */
export interface ChannelPlacement {
  account_id: string
  desired_home: ChannelPlacementHome
  revision: number
  /** Grows when the account moves elsewhere. */
  assignment_epoch: number
  assigned_at: string
  updated_at: string
  connection_state: 'configured' | 'connecting' | 'connected' | 'degraded' | 'releasing' | 'stale'
  lease_home: ChannelPlacementHome | null
  heartbeat_at: string | null
  expires_at: string | null
  connected_at: string | null
  /** What is wrong. The device names it by a `ChannelTrouble`, which the service puts into the reader's language. */
  safe_error: string | null
}

export type ChannelPlacementHome = { kind: 'device'; device_id: string } | { kind: 'cloud'; device_id: null }

/** Whether accounts can be connected at all. */
export interface ChannelPlacementHealth {
  available: boolean
  error_code: string | null
  retryable: boolean
}

export interface ChannelDeliveryHealth {
  unresolved_ingresses: number
  pending_ingresses: number
  retrying_ingresses: number
  dead_letter_ingresses: number
  pending_outbound: number
  retrying_outbound: number
  dead_letter_outbound: number
}

/** A code that somebody scans to make an account. */
export interface ChannelQrFlow {
  platform: string
  flow_id: string
  account_id: string
  status: 'pending' | 'scanned' | 'confirmed' | 'expired' | 'failed'
  qr_url: string
  /** What the picture holds; when empty, that is the URL. */
  qr_data: string
  user_code: string
  /** In milliseconds since 1970, 0 for never. */
  expires_at: number
  interval_seconds: number
  /** Why it failed, by a `ChannelTrouble` too. */
  message: string | null
  account: ChannelAccount | null
}

/** What the device can be asked about its channels, and which record it answers with. */
export interface ChannelRecords {
  loadCatalog: ChannelCatalog
  setupProviderAccount: ChannelAccount
  startProviderQrFlow: ChannelQrFlow
  pollProviderQrFlow: ChannelQrFlow
  rotateAccountCredential: ChannelAccount
  placeAccount: ChannelPlacement
  createCloudBinding: ChannelBinding
  claimIdentity: ChannelIdentity
  pauseAccount: ChannelAccount
  resumeAccount: ChannelAccount
  revokeAccount: ChannelAccount
  markAccountCompromised: ChannelAccount
}

export type ChannelOperation = keyof ChannelRecords

/** A page's request as it came: what its address names, the key that tells repetitions, and the body, which is untested. */
export interface ChannelRequest {
  providerId?: string
  flowId?: string
  accountId?: string
  identityId?: string
  idempotencyKey?: string
  body?: unknown
}

/** What is wrong with an account's connection. */
export type ChannelTrouble =
  /** The platform doesn't take the app's id and secret. */
  | 'channel_refused'
  /** The platform can't be reached. */
  | 'channel_unreachable'

/** Why the device doesn't do what it was asked for. */
export type ChannelRefusal =
  | ChannelTrouble
  /** No device works for whoever asks, or it has no connector. */
  | 'channel_unavailable'
  /** There is no such platform, account, person or code. */
  | 'channel_unknown'
  /** It has changed since the page looked. */
  | 'channel_changed'
  | 'incomplete_request'
  /** Only an account's own device can hold it. */
  | 'not_available_here'

/** How the device's connector is: absent, at work or ready for it, or broken. */
export type ChannelRuntimeState = 'disabled' | 'ready' | 'connector_failed'
