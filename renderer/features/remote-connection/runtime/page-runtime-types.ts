import type {
  ChannelAccount,
  ChannelConfigurationField,
  ChannelPlacement,
  ChannelProvider,
  ChannelQrFlow,
} from '@quillstead/types/channel-records'
import type { ClientConfirmRequest } from '../../../shell/feedback/client-feedback.ts'
import type { trackClientEvent, trackClientFailure } from '../../../shell/telemetry/telemetry.ts'
import type { MessageKey, TextParams } from '../../../shell/text/translate.ts'
import type { DeviceChannelBinding } from './device-channel-binding.ts'

/**
 * What the page of remote connections asks for, and what it shows. Whoever opens the page hands in a
 * `RemoteConnectionRuntime` for the channels, and a `RemoteConnectionClient` for everything else.
 */
export interface RemoteConnectionRuntime {
  loadSnapshot(): Promise<RemoteConnectionSnapshot>
  loadSchema(platformId: string): Promise<RemotePlatformSchema>
  loadAccounts(platformId: string): Promise<RemoteAccountItem[]>
  loadPairings(platformId: string): Promise<{ pending: RemotePairingItem[] }>

  /** Lets somebody in, named by the `code` of their item. */
  approvePairing(platformId: string, code: string): Promise<void>
  revokePairing(platformId: string, userId: string): Promise<void>

  setupAccount(
    platformId: string,
    values: RemoteFormValues,
    identity: RemoteSetupIdentity,
  ): Promise<Pick<RemoteAccountItem, 'accountId'>>
  pauseAccount(accountId: string): Promise<RemoteAccountItem>
  resumeAccount(accountId: string): Promise<RemoteAccountItem>
  revokeAccount(accountId: string, reason: string, idempotencyKey: string): Promise<RemoteAccountItem>
  markAccountCompromised(accountId: string, reason: string, idempotencyKey: string): Promise<RemoteAccountItem>
  /** Has this device keep the account's connection from now on. */
  takeOverAccount(accountId: string, expectedRevision: number, idempotencyKey: string): Promise<void>

  /** The region is named only where there are several. */
  startQrLogin(platformId: string, domain?: string): Promise<RemoteQrFlowItem>
  pollQrLogin(platformId: string, flowId: string): Promise<RemoteQrFlowItem>
  cancelQrLogin?(platformId: string, flowId: string): Promise<Partial<RemoteQrFlowItem>>
  /** A picture of the code, as the source of an image. */
  encodeQrCode(text: string): Promise<string>

  /** The regions that a code can be for. */
  qrDomains?: readonly string[]
  /** What is false here isn't offered. */
  accountActions?: { markCompromised?: boolean; takeOver?: boolean }
  /** Tells when somebody has written or a connection has changed. Answers how to stop listening. */
  onChange?(listener: () => void): () => void
}

export interface RemoteConnectionClient {
  translate(key: MessageKey, params?: TextParams): string
  locale(): string
  notify(kind: 'success' | 'error', text: string): void
  /** Whether the user agrees. */
  confirm(request: ClientConfirmRequest): Promise<boolean>
  event: typeof trackClientEvent
  failure: typeof trackClientFailure
}

export interface RemoteConnectionSnapshot {
  /** Whether accounts can be connected at all. */
  placementAvailable: boolean
  placementError: string | null
  deliveryHealth: RemoteDeliveryHealth
  gateway: { state: RemoteGatewayState; activeAgents: number; restartRequested: boolean }
  platforms: RemotePlatformItem[]
}

export type RemoteGatewayState =
  | 'placement_unavailable'
  | 'not_released'
  | 'degraded'
  | 'ready'
  | 'starting'
  | 'startup_failed'
  | 'unknown'

export interface RemoteDeliveryHealth {
  /** What people have written who wait to be let in. */
  unresolvedIngresses: number
  pendingIngresses: number
  retryingIngresses: number
  deadLetterIngresses: number
  pendingOutbound: number
  retryingOutbound: number
  deadLetterOutbound: number
}

/** A messaging platform. */
export interface RemotePlatformItem {
  id: string
  providerKey: string
  label: string
  description: string
  source: string
  order: number
  setupAvailable: boolean
  /** Revoked ones count too. */
  accountCount: number
  releaseState: ChannelProvider['release_state']
  status: RemotePlatformStatus
  /** The names of its accounts. */
  connectionText: string
  capabilities: RemotePlatformCapabilities
  setupInstructions: string[]
  error?: { code: string; message: string }
  raw: {
    setupMode: ChannelProvider['setup_mode']
    plannedCapabilities: RemotePlatformCapabilities
    placements: ChannelPlacement[]
  }
}

export type RemotePlatformStatus =
  | 'not_released'
  | 'not_configured'
  | 'configured'
  | 'connecting'
  | 'connected'
  | 'degraded'
  | 'disabled'
  | 'error'

export interface RemotePlatformCapabilities {
  config: boolean
  qrLogin: boolean
  pairing: boolean
  accounts: boolean
  channelDirectory: boolean
  install: boolean
  multipleAccounts: boolean
}

/** The form that connects an account. */
export interface RemotePlatformSchema {
  platform: string
  fields: RemoteConfigurationField[]
  /** What the form begins with. */
  value: RemoteFormValues
  advancedValue: RemoteFormValues
}

export interface RemoteConfigurationField {
  key: string
  label: string
  kind: ChannelConfigurationField['kind']
  required: boolean
  sensitive: boolean
  options: { label: string; value: string }[]
  help?: string
  placeholder?: string
}

export type RemoteFormValue = string | boolean | readonly string[] | null | undefined
export type RemoteFormValues = Readonly<Record<string, RemoteFormValue>>

/** What a new account will be called, and the key by which a second try is known. */
export interface RemoteSetupIdentity {
  accountId: string
  idempotencyKey: string
}

export interface RemoteAccountItem {
  providerKey: string
  accountId: string
  label: string
  externalAccountRef: string
  status: ChannelAccount['status']
  revision: number
  credentialBound: boolean
  createdAt: string
  updatedAt: string
  revokedAt: string | null
  placement?: RemoteAccountPlacement
  /** What keeps this device from connecting it. */
  runtimeIssue?: RemoteRuntimeIssue
  /** False when a paused account can't go on. */
  canResume?: boolean
}

export interface RemoteAccountPlacement {
  home: 'cloud' | 'device'
  deviceId: string | null
  revision: number
  connectionState: ChannelPlacement['connection_state']
  heartbeatAt: string | null
  expiresAt: string | null
  connectedAt: string | null
  /** What is wrong with the connection, in the user's language. */
  safeError: string | null
  /** Whether it's this device. Absent while that isn't known. */
  isCurrentRuntime?: boolean
}

export const REMOTE_RUNTIME_ISSUES = [
  'disabled',
  'assignment_unavailable',
  'connector_failed',
  'stopped',
  'unavailable',
] as const

export type RemoteRuntimeIssue = (typeof REMOTE_RUNTIME_ISSUES)[number]

/** Somebody who has written to an account. */
export interface RemotePairingItem {
  platform: string
  account_id: string
  identity_id: string
  revision: number
  can_ignore: boolean
  /** By this they are let in. */
  code: string
  /** This they have been told. */
  pairing_code: string
  user_id: string
  user_name: string
  age_minutes: number
  /** In seconds since 1970. */
  approved_at?: number
  status: 'shadow' | 'claimed' | 'suspended'
}

/** A code that somebody scans to make an account. */
export interface RemoteQrFlowItem {
  platform: string
  flowId: string
  status: ChannelQrFlow['status'] | 'cancelled'
  qrUrl: string
  /** What the picture holds; when empty, that is the URL. */
  qrData: string
  /** In milliseconds since 1970, 0 for never. */
  expiresAt: number
  intervalSeconds: number
  message?: string
  account?: RemoteAccountItem
}

/** Which conversation a chat of the platform belongs to. */
export type RemoteBindingItem = Omit<DeviceChannelBinding, 'tenantId'>
