import type {
  RemoteAccountItem,
  RemoteDeliveryHealth,
  RemoteFormValues,
  RemoteGatewayState,
  RemotePairingItem,
  RemotePlatformItem,
  RemotePlatformSchema,
  RemoteQrFlowItem,
} from '../runtime/page-runtime-types.ts'

/** All that the page shows at a moment. A change makes a new one. */
export interface RemoteConnectionState {
  loading: boolean
  loadError: string
  platforms: readonly RemotePlatformItem[]
  gatewayState: RemoteGatewayState
  selectedPlatformId: string
  /** Whether accounts can be connected at all. */
  placementAvailable: boolean
  placementError: string
  deliveryHealth: RemoteDeliveryHealth | null

  schemaLoading: boolean
  schemaError: string
  schema: RemotePlatformSchema
  /** What the form holds, by the keys of its fields. */
  formDraft: RemoteFormValues
  saving: boolean

  pendingPairings: readonly RemotePairingItem[]
  pairingLoading: boolean
  pairingError: string
  /** The `code` of whoever is being let in. */
  approvingCode: string
  ignoringUserId: string

  accounts: readonly RemoteAccountItem[]
  accountsLoading: boolean
  accountsError: string
  /** What is being done to an account, by its id. */
  accountActionById: Readonly<Record<string, RemoteAccountAction>>
  /** The account that this device is taking over. */
  placementActionAccountId: string

  qrDomain: string
  /** A code is being asked for or given up. */
  qrBusy: boolean
  qrFlow: RemoteQrFlowItem | null
  qrImageUrl: string
  qrError: string

  /** The page has ended, or the user has signed out. */
  retired: boolean
}

export type RemoteAccountAction = 'pause' | 'resume' | 'revoke' | 'mark_compromised'

export const EMPTY_SCHEMA: RemotePlatformSchema = { platform: '', fields: [], value: {}, advancedValue: {} }

/** What belongs to the platform that is selected. */
export const NOTHING_SELECTED = {
  schemaLoading: false,
  schemaError: '',
  schema: EMPTY_SCHEMA,
  formDraft: {},
  saving: false,
  pendingPairings: [],
  pairingLoading: false,
  pairingError: '',
  approvingCode: '',
  ignoringUserId: '',
  accounts: [],
  accountsLoading: false,
  accountsError: '',
  accountActionById: {},
  placementActionAccountId: '',
  qrBusy: false,
  qrFlow: null,
  qrImageUrl: '',
  qrError: '',
} satisfies Partial<RemoteConnectionState>

export const INITIAL_STATE: RemoteConnectionState = {
  ...NOTHING_SELECTED,
  loading: false,
  loadError: '',
  platforms: [],
  gatewayState: 'unknown',
  selectedPlatformId: '',
  placementAvailable: true,
  placementError: '',
  deliveryHealth: null,
  qrDomain: 'feishu',
  retired: false,
}
