/*
 * Tests the channel runtime against a faked control: `loadCatalog` answers the fixture with a
 * test's changes, the other calls answer fixed records, and the clock stands still. The first
 * tests read the snapshot and its statuses. The later ones perform actions and look at the
 * recorded calls, both for what was sent and for nothing having been sent after a refusal.
 */
import type { ChannelCatalog } from '@quillstead/types/channel-records'
import { expect, test, vi } from 'vitest'
import { account, catalog, identity, placement, provider, qrFlow } from '../records/channel-records.fixture.ts'
import { type ChannelRuntimeDependencies, createAgentRuntimeChannelRuntime } from './channel-runtime.ts'

/**
 * Twelve and a half minutes after the time in the fixture, so that rounding down shows in the
 * ages.
 */
const NOW = Date.parse('2026-03-10T09:12:30.000Z')
/**
 * The same device as in the fixture's placement; the binding test uses another one to provoke a
 * refusal.
 */
const HOME = { kind: 'device', device_id: 'device-1' } as const
/**
 * Has no error code, so the platform has to fall back on 'channel_placement_unavailable'.
 */
const DOWN = { available: false, error_code: null, retryable: true }
/**
 * All counts are zero. `changes` replaces `delivery_health` whole, so a row spreads this and
 * raises one count.
 */
const QUIET = catalog().delivery_health

/**
 * Each call makes new mocks, so recorded calls don't carry over from one test or row to the next.
 */
function runtimeOver(changes: Partial<ChannelCatalog> = {}) {
  // `satisfies` checks the fake against the real interface yet keeps the mock types, which the
  // tests need for `mock.calls` and `mockRejectedValueOnce`.
  const control = {
    loadCatalog: vi.fn(async () => catalog(changes)),
    setupProviderAccount: vi.fn(async () => account()),
    startProviderQrFlow: vi.fn(async () => qrFlow()),
    pollProviderQrFlow: vi.fn(async () => qrFlow()),
    placeAccount: vi.fn(async () => placement()),
    claimIdentity: vi.fn(async () => identity()),
    pauseAccount: vi.fn(async () => account()),
    resumeAccount: vi.fn(async () => account()),
    revokeAccount: vi.fn(async () => account()),
    markAccountCompromised: vi.fn(async () => account()),
  } satisfies ChannelRuntimeDependencies['control']
  const createBinding = vi.fn<ChannelRuntimeDependencies['createBinding']>()
  return {
    control,
    createBinding,
    runtime: createAgentRuntimeChannelRuntime({ control, createBinding, now: () => NOW }),
  }
}

async function snapshotOf(changes: Partial<ChannelCatalog>) {
  return runtimeOver(changes).runtime.loadAgentRuntimeRemoteConnectionSnapshot()
}

test('platforms stand in their order, and no two may be the same', async () => {
  // Id and key are the same word here, so platforms with different names can clash by their order
  // alone.
  const named = (id: string, order: number) => provider({ id, order, provider_key: id })
  const { platforms } = await snapshotOf({ providers: [named('c', 2), named('a', 0), named('b', 1)] })
  expect(platforms.map(({ id }) => id)).toEqual(['a', 'b', 'c'])
  // 'a' and 'b' differ in id and key, so it is the shared order 1 that is refused.
  await expect(snapshotOf({ providers: [named('a', 1), named('b', 1)] })).rejects.toThrow('duplicated')
})

// The last two columns are the platform's status and the gateway's state. They part where the
// gateway looks at less: a paused account or a connection under way leaves it 'ready'. With no
// device, the platform is 'degraded' while the gateway names the cause.
test.for<[string, Partial<ChannelCatalog>, string, string]>([
  ['a connected account', {}, 'connected', 'ready'],
  ['an answer that was given up', { delivery_health: { ...QUIET, dead_letter_outbound: 1 } }, 'degraded', 'degraded'],
  ['a broken connection', { placements: [placement({ connection_state: 'degraded' })] }, 'degraded', 'degraded'],
  ['a connection under way', { placements: [placement({ connection_state: 'connecting' })] }, 'connecting', 'ready'],
  ['an account without a connection', { placements: [] }, 'configured', 'ready'],
  ['a paused account', { placements: [], accounts: [account({ status: 'paused' })] }, 'disabled', 'ready'],
  ['a revoked account', { placements: [], accounts: [account({ status: 'revoked' })] }, 'not_configured', 'ready'],
  ['no device', { placement_health: DOWN }, 'degraded', 'placement_unavailable'],
  ['a platform to come', { providers: [provider({ release_state: 'not_released' })] }, 'not_released', 'not_released'],
])('%s is seen on its platform and on the whole', async ([, changes, status, state]) => {
  const { platforms, gateway } = await snapshotOf(changes)
  expect({ status: platforms[0]!.status, state: gateway.state }).toEqual({ status, state })
})

test('without a device nothing can be connected, and the platform says so', async () => {
  const accounts = [account(), account({ id: 'account-2', display_name: 'Old', status: 'revoked' })]
  const { platforms, placementAvailable } = await snapshotOf({ placement_health: DOWN, accounts })
  expect(placementAvailable).toBe(false)
  // The revoked account is counted but not named, and setup stays available because that depends
  // on the provider alone.
  expect(platforms[0]).toMatchObject({ accountCount: 2, connectionText: 'Studio', setupAvailable: true })
  expect(platforms[0]!.error?.code).toBe('channel_placement_unavailable')
  // Seven is the number of capabilities on the page's item; a new one has to be added here as
  // well.
  expect(Object.values(platforms[0]!.capabilities)).toEqual(Array.from({ length: 7 }, () => false))
})

/**
 * One value for each field of the fixture's provider, with the one that isn't required left empty.
 */
const VALUES = { domain: 'Lark', app_id: 'cli_1', app_secret: 'words', greeting: '' }
/**
 * Chosen by the caller, and expected to arrive unchanged: the id in the body, the key as the last
 * argument.
 */
const IDENTITY = { accountId: 'account-9', idempotencyKey: 'key' }

test('secrets travel apart, and what was left empty doesn’t travel', async () => {
  const { runtime, control } = runtimeOver()
  await runtime.setupAgentRuntimeRemotePlatformAccount('feishu', VALUES, IDENTITY, HOME)
  const body = {
    account_id: 'account-9',
    placement: HOME,
    configuration: { domain: 'Lark', app_id: 'cli_1' },
    secret: { app_secret: 'words' },
  }
  // Comparing the whole list of calls also proves that there was exactly one. `app_secret` went
  // apart because its field is marked sensitive.
  expect(control.setupProviderAccount.mock.calls).toEqual([['feishu', body, 'key']])
})

// The row with `setup_mode` 'qr' is a platform that is available as such, but not by typing in
// credentials.
test.for<[string, object, string, Partial<ChannelCatalog>?]>([
  ['a field that nobody asked for', { ...VALUES, port: '1' }, 'contains unknown fields'],
  ['a missing field', { ...VALUES, app_secret: '' }, "requires 'app_secret'"],
  ['a secret that is no text', { ...VALUES, app_secret: true }, "secret 'app_secret' is invalid"],
  ['a platform that wants a code', VALUES, 'is not released', { providers: [provider({ setup_mode: 'qr' })] }],
  ['no such platform', VALUES, "Unknown Channel platform 'feishu'", { providers: [] }],
])('%s is refused before anything is sent', async ([, values, message, changes]) => {
  const { runtime, control } = runtimeOver(changes)
  // The cast lets a row pass values that the types forbid, such as `true` for a secret.
  const refused = runtime.setupAgentRuntimeRemotePlatformAccount('feishu', values as never, IDENTITY, HOME)
  await expect(refused).rejects.toThrow(message)
  expect(control.setupProviderAccount).not.toHaveBeenCalled()
})

test('whoever has written waits or was let in', async () => {
  // 'out' is suspended and 'other' belongs to an account of another provider, so neither may turn
  // up in a list.
  const { runtime, control } = runtimeOver({
    accounts: [account(), account({ id: 'elsewhere', provider_key: 'other' })],
    identities: [
      identity({ id: 'waits' }),
      identity({ id: 'unreadable', created_at: 'long ago' }),
      identity({ id: 'in', status: 'claimed' }),
      identity({ id: 'out', status: 'suspended' }),
      identity({ id: 'other', account_id: 'elsewhere' }),
    ],
  })
  const { pending, approved } = await runtime.loadAgentRuntimeRemotePlatformPairings('feishu')
  // 'waits' was created at 09:00:00 and it is 09:12:30, hence 12. A time that can't be read counts
  // as now, hence 0.
  expect(pending.map(({ code, age_minutes }) => [code, age_minutes])).toEqual([
    ['waits', 12],
    ['unreadable', 0],
  ])
  expect(approved).toMatchObject([{ code: 'in', approved_at: Date.parse('2026-03-10T09:00:00Z') / 1000 }])

  await runtime.approveAgentRuntimeRemotePlatformPairing('feishu', 'waits')
  // Carries the identity's id and its revision, 1 in the fixture, which is also sent as the third
  // argument.
  const key = 'desktop-channel-identity-claim-waits-1'
  expect(control.claimIdentity.mock.calls).toEqual([['account-1', 'waits', 1, key]])
  // The identity exists, but under another platform, so its id alone isn't enough to approve it.
  const foreign = runtime.approveAgentRuntimeRemotePlatformPairing('feishu', 'other')
  await expect(foreign).rejects.toThrow("does not belong to 'feishu'")
})

test('a code that couldn’t be had is asked for again as the same, the next one is new', async () => {
  const { runtime, control } = runtimeOver()
  // Fails the first call alone; the two after it get the flow from the fixture.
  control.startProviderQrFlow.mockRejectedValueOnce(new Error('Offline'))
  const start = () => runtime.startAgentRuntimeRemotePlatformQrLogin('feishu', HOME)
  await expect(start()).rejects.toThrow('Offline')
  await start()
  await start()
  const [failed, repeated, next] = control.startProviderQrFlow.mock.calls as unknown[][]
  // All arguments are compared, the key at the end included, so the repeated request can't be told
  // from the failed one. After a success the next start has to differ.
  expect(repeated).toEqual(failed)
  expect(next).not.toEqual(failed)
  // The caller gave just the platform and the home; the domain and the key are added by the
  // runtime.
  expect(failed).toEqual(['feishu', expect.objectContaining({ placement: HOME, domain: 'feishu' }), expect.any(String)])
})

// Each row breaks one condition for a binding: the account is active, it has a placement, and that
// placement is meant for this very device. A cloud home gets a message of its own. The first
// column is both part of the test's name and the message expected.
test.for<[string, Partial<ChannelCatalog>]>([
  ["'account-1' is not active", { accounts: [account({ status: 'paused' })] }],
  ['has no Runtime placement', { placements: [] }],
  [
    'belongs to another Device Runtime',
    { placements: [placement({ desired_home: { kind: 'device', device_id: 'device-2' } })] },
  ],
  ['Move this Channel account', { placements: [placement({ desired_home: { kind: 'cloud', device_id: null } })] }],
])('no chat is tied to a conversation when the account %s', async ([message, changes]) => {
  const { runtime, createBinding } = runtimeOver(changes)
  const request = {
    accountId: 'account-1',
    identity: { bindingId: 'binding' },
    externalThreadRef: ' oc_chat ',
    conversationId: 'conversation',
  }
  // Matches the fixture's placement, so in the rows that leave the placement alone the device
  // isn't the reason for the refusal.
  const device = { deviceId: 'device-1', targetAgentId: 'agent' }
  await expect(runtime.createAgentRuntimeRemoteChannelBinding(request, device)).rejects.toThrow(message)
  expect(createBinding).not.toHaveBeenCalled()
})
