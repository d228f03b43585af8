import { vi } from 'vitest'
import { CancellationToken } from '../../../shell/support/cancellation-token.ts'
import { account, catalog, placement, provider } from '../records/channel-records.fixture.ts'
import { accountItem, configurationField, pairingItem, qrFlowItem, snapshotItem } from '../runtime/channel-items.ts'
import type {
  RemoteAccountItem,
  RemoteConnectionClient,
  RemoteConnectionRuntime,
  RemoteQrFlowItem,
} from '../runtime/page-runtime-types.ts'
import { WALL_CLOCK } from './page-services.ts'
import { RemoteConnectionController } from './remote-connection-controller.ts'

/** An account whose connection is as the test says. */
export function accountThatIs(
  connectionState: NonNullable<RemoteAccountItem['placement']>['connectionState'],
  changes: Partial<RemoteAccountItem> = {},
): RemoteAccountItem {
  return { ...accountItem(account(), placement({ connection_state: connectionState })), ...changes }
}

export function codeThatIs(changes: Partial<RemoteQrFlowItem> = {}): RemoteQrFlowItem {
  const flow = { platform: 'feishu', flow_id: 'flow-1', account_id: 'account-2', qr_data: '', user_code: '' }
  const base = { status: 'pending', qr_url: 'https://scan.example/', expires_at: 0, interval_seconds: 2 } as const
  return { ...qrFlowItem({ ...flow, ...base, message: null, account: null }), ...changes }
}

/** Channels that answer as the test has them, and a user who agrees to everything. */
export function scriptedPage() {
  const feishu = provider()
  const slack = provider({ id: 'slack', provider_key: 'channel.slack', order: 2, display_name: 'Slack' })
  const changes = new Set<() => void>()
  const runtime = {
    loadSnapshot: vi.fn(async () => snapshotItem(catalog({ providers: [feishu, slack] }))),
    loadSchema: vi.fn(async (platform: string) => ({
      platform,
      fields: feishu.configuration_fields.map(configurationField),
      value: { domain: 'Feishu' },
      advancedValue: {},
    })),
    loadAccounts: vi.fn(async (_platform: string) => [accountThatIs('connected')]),
    loadPairings: vi.fn(async (platform: string) => ({
      pending: catalog().identities.map((identity) => pairingItem(identity, platform, Date.now())),
    })),
    approvePairing: vi.fn(async () => {}),
    revokePairing: vi.fn(async () => {}),
    setupAccount: vi.fn(async (_platform: string, _values: object, { accountId }: { accountId: string }) => ({
      accountId,
    })),
    pauseAccount: vi.fn(async () => accountThatIs('configured')),
    resumeAccount: vi.fn(async () => accountThatIs('connecting')),
    revokeAccount: vi.fn(async () => accountThatIs('configured')),
    markAccountCompromised: vi.fn(async () => accountThatIs('configured')),
    takeOverAccount: vi.fn(async () => {}),
    startQrLogin: vi.fn(async (_platform: string) => codeThatIs()),
    pollQrLogin: vi.fn(async (_platform: string, _flow: string) => codeThatIs()),
    encodeQrCode: vi.fn(async (text: string) => `picture of ${text}`),
    onChange(listener: () => void) {
      changes.add(listener)
      return () => void changes.delete(listener)
    },
  } satisfies RemoteConnectionRuntime
  const client = {
    translate: (key: string) => key,
    locale: () => 'en-US',
    notify: vi.fn(),
    confirm: vi.fn<RemoteConnectionClient['confirm']>(async () => true),
    event: vi.fn(),
    failure: vi.fn(),
  } satisfies RemoteConnectionClient
  const owner = new CancellationToken()
  const tellChange = () => {
    for (const listener of changes) listener()
  }
  return { runtime, client, owner, tellChange }
}

export function openScriptedPage({ initialProviderId = '' } = {}) {
  const page = scriptedPage()
  return { ...page, controller: new RemoteConnectionController({ ...page, initialProviderId, clock: WALL_CLOCK }) }
}
