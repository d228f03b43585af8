import type { Cancellation } from '../../../shell/support/cancellation-token.ts'
import type {
  RemoteAccountItem,
  RemoteConnectionClient,
  RemoteConnectionRuntime,
  RemoteFormValue,
  RemotePairingItem,
  RemotePlatformItem,
  RemotePlatformStatus,
} from '../runtime/page-runtime-types.ts'
import type { RemoteAccountAction, RemoteConnectionState } from './remote-connection-state.ts'

/** What the page is opened with. */
export interface RemoteConnectionPageProps {
  runtime: RemoteConnectionRuntime
  /** Cancelled when the user signs out, which ends the page. */
  owner: Cancellation
  client: RemoteConnectionClient
  /** The platform to show first. */
  initialProviderId: string
}

/**
 * The page as its components see it: a reactive object, so nobody unwraps anything. It has every field of the state,
 * what follows from them for the screen, and what the controls do. No operation rejects: failures are shown.
 */
export interface RemoteConnectionPageModel extends Readonly<RemoteConnectionState> {
  readonly selectedPlatform: RemotePlatformItem | undefined

  /** Nothing has come yet. */
  readonly showGatewayProcess: boolean
  readonly gatewayProcessTitle: string
  readonly selectedAdapterSetupAvailable: boolean
  readonly showAccountInventory: boolean
  readonly showPairingInventory: boolean

  /** A code waits to be scanned or confirmed. */
  readonly qrPending: boolean
  readonly qrStatusText: string
  /** Where the code leads, or nothing when it's no plain https address. */
  readonly qrAuthorizationUrl: string
  readonly canCancelQr: boolean
  readonly qrDomains: readonly string[]

  readonly canMarkCompromised: boolean
  readonly canTakeOver: boolean

  /** As its text says it: a platform of which this device can't connect an account is degraded. */
  platformStatus(platform: RemotePlatformItem): RemotePlatformStatus
  platformStatusText(platform: RemotePlatformItem): string
  platformTone(status: RemotePlatformStatus): PlatformTone
  accountStatusText(status: RemoteAccountItem['status']): string
  accountPlacementText(account: RemoteAccountItem): string
  accountAction(accountId: string): RemoteAccountAction | ''
  formTextValue(key: string): string
  formBooleanValue(key: string): boolean

  loadAll(): Promise<void>
  selectPlatform(id: string): Promise<void>
  setFieldValue(key: string, value: RemoteFormValue): void
  saveConfig(): Promise<void>

  setQrDomain(domain: string): void
  startQrLogin(): Promise<void>
  pollQrLogin(): Promise<void>
  cancelQrLogin(): Promise<void>

  refreshPairings(): Promise<void>
  approvePairing(code: string): Promise<void>
  ignorePairing(pairing: RemotePairingItem): Promise<void>

  takeOverAccount(account: RemoteAccountItem): Promise<void>
  pauseAccount(account: RemoteAccountItem): Promise<void>
  resumeAccount(account: RemoteAccountItem): Promise<void>
  /** Asks the user first, as the next one does. */
  revokeAccount(account: RemoteAccountItem): Promise<void>
  markAccountCompromised(account: RemoteAccountItem): Promise<void>
}

export type PlatformTone = 'success' | 'configured' | 'warning' | 'danger' | 'neutral'
