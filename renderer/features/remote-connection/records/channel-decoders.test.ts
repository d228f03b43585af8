/*
 * Holds the decoders to two sides of their contract: which records pass, and which are refused and
 * under what message. Sound records come from the fixture, and a row changes one or two members,
 * so the message shows which rule was hit first. The decoders are plain functions, so the rows
 * share no state and need no setup.
 */
import { expect, test } from 'vitest'
import {
  decodeChannelAccount,
  decodeChannelBinding,
  decodeChannelCatalog,
  decodeChannelPlacementHealth,
  decodeChannelPlacementHome,
  decodeChannelProvider,
  decodeChannelQrFlow,
} from './channel-decoders.ts'
import { account, catalog, provider, qrFlow } from './channel-records.fixture.ts'

/**
 * The fixture's one binding has no `personal_destination`; the rows below spread it into a new
 * object and add that member.
 */
const [binding] = catalog().bindings

test('a sound catalog is read as it is, without what nobody knows', () => {
  const sound = catalog()
  // One unknown member sits at the top and one inside an account, so dropping is tested at both
  // depths.
  const received = { ...sound, accounts: [{ ...account(), secret: 'no' }], later: 1 }
  expect(decodeChannelCatalog(received)).toEqual(sound)
})

// Each of these is close to a refusal: `''` passes for `qr_url` but not for a name, and a missing
// `revoked_at` counts as null.
test.for<[string, (value: unknown) => unknown, object]>([
  ['a name with blanks around', decodeChannelAccount, account({ display_name: ' Studio ' })],
  ['a binding that names no person', decodeChannelBinding, { ...binding, personal_destination: null }],
  ['a home in the cloud', decodeChannelPlacementHome, { kind: 'cloud' }],
  ['a code without an address', decodeChannelQrFlow, qrFlow({ qr_url: '' })],
  ['an account that was never revoked', decodeChannelAccount, { ...account(), revoked_at: undefined }],
])('%s passes', ([, decode, value]) => {
  expect(() => decode(value)).not.toThrow()
})

// Rows with two faults pin the order of the tests: with `release_state` 'beta' and `setup_mode`
// 'none', the release state has to be named.
test.for<[(value: unknown) => unknown, object, string]>([
  [decodeChannelBinding, { ...binding, personal_destination: 'ou_1' }, 'Ordinary Channel target is invalid'],
  [decodeChannelPlacementHome, { kind: 'cloud', device_id: 'd1' }, 'Channel placement home is invalid'],
  [decodeChannelPlacementHome, { kind: 'device' }, 'Channel placement device id is invalid'],
  [decodeChannelPlacementHome, { kind: 'edge' }, 'Channel placement home is invalid'],
  [decodeChannelQrFlow, { ...qrFlow(), account: undefined }, 'Channel account is invalid'],
  [decodeChannelQrFlow, { ...qrFlow(), status: 'cancelled' }, 'Channel QR flow status is invalid'],
  [decodeChannelAccount, account({ display_name: '  ' }), 'Channel account name is invalid'],
  ...[0, 1.5, -1, '1', 2 ** 53].map((revision): [typeof decodeChannelAccount, object, string] => [
    decodeChannelAccount,
    { ...account(), revision },
    'Channel account revision is invalid',
  ]),
  [decodeChannelPlacementHealth, { available: true, error_code: 4 }, 'Channel placement health is invalid'],
  [
    decodeChannelProvider,
    { ...provider(), release_state: 'beta', setup_mode: 'none' },
    'Channel provider release state is invalid',
  ],
  [
    decodeChannelProvider,
    { ...provider(), capabilities: undefined, id: 1 },
    'Channel provider capabilities is invalid',
  ],
  [decodeChannelCatalog, { ...catalog(), accounts: {} }, 'Channel accounts is invalid'],
])('%o refuses what breaks a rule, and says which: %o', ([decode, value, message]) => {
  expect(() => decode(value)).toThrow(
    expect.objectContaining({ status: 502, code: 'channel_control_response_invalid', retryable: false, message }),
  )
})
