/*
 * Pins down what the control client sends and what it takes for an answer, over a fake transport
 * whose reply each test chooses. The table goes through the POST operations with path, body and
 * headers; the tests after it cover answers that break the agreement, refusals by the service, and
 * arguments turned down before sending. The records come from the shared fixture, since each
 * answer has to get past a decoder.
 */
import { expect, test, vi } from 'vitest'
import { ApiError } from '../../../shell/http/api-error.ts'
import { type ChannelControlClient, createChannelControlClient } from './channel-control-client.ts'
import { account, catalog, identity, placement, qrFlow } from './channel-records.fixture.ts'

/**
 * `reply` is called inside async functions, so that an error it throws becomes a rejected promise,
 * as it would with a real request.
 */
function clientOf(reply: (path: string) => unknown) {
  const transport = {
    get: vi.fn(async (path: string) => reply(path)),
    post: vi.fn(async (path: string, _body?: unknown, _options?: object) => reply(path)),
  }
  return { transport, client: createChannelControlClient(transport) }
}

/**
 * No operation knows this member. It must arrive unchanged, because the client hands bodies on
 * without looking into them.
 */
const BODY = { any: 'thing' }
const keyed = (key: string) => ({ headers: { 'Idempotency-Key': key } })

// Each row holds the call, the path below `/v1/channels/`, the body, the options and the record
// answered. Without a key the options are undefined, not an object with empty headers. The key ` k
// ` is sent as `k`, and the id `a/b` becomes `a%2Fb`, so that it stays one segment of the path.
test.for<[(client: ChannelControlClient) => Promise<unknown>, string, unknown, object | undefined, object]>([
  [(c) => c.setupProviderAccount('feishu', BODY, 'k'), 'providers/feishu:setup', BODY, keyed('k'), account()],
  [(c) => c.startProviderQrFlow('feishu', BODY, ' k '), 'providers/feishu/qr-flows', BODY, keyed('k'), qrFlow()],
  [(c) => c.pollProviderQrFlow('feishu', 'f'), 'providers/feishu/qr-flows/f:poll', undefined, undefined, qrFlow()],
  [(c) => c.rotateAccountCredential('a', BODY), 'accounts/a:rotate-provider-credentials', BODY, undefined, account()],
  [(c) => c.placeAccount('a', BODY, 'k'), 'accounts/a:place', BODY, keyed('k'), placement()],
  [(c) => c.createCloudBinding('a', BODY, 'k'), 'accounts/a/bindings', BODY, keyed('k'), catalog().bindings[0]!],
  [
    (c) => c.claimIdentity('a', 'i', 2, 'k'),
    'accounts/a/identities/i:claim',
    { expected_revision: 2 },
    keyed('k'),
    identity(),
  ],
  [(c) => c.pauseAccount('a/b'), 'accounts/a%2Fb:pause', undefined, undefined, account()],
  [(c) => c.resumeAccount('a'), 'accounts/a:resume', undefined, undefined, account()],
  [(c) => c.revokeAccount('a', 'why'), 'accounts/a:revoke', { reason: 'why' }, undefined, account()],
  [
    (c) => c.markAccountCompromised('a', 'why', 'k'),
    'accounts/a:mark-compromised',
    { reason: 'why' },
    keyed('k'),
    account(),
  ],
])('%o goes to %s', async ([call, path, body, options, data]) => {
  const { client, transport } = clientOf(() => ({ status: 200, data }))
  expect(await call(client)).toEqual(data)
  // Compares the whole list of calls, so a second request would fail the test as well.
  expect(transport.post.mock.calls).toEqual([[`/v1/channels/${path}`, body, options]])
})

// Each answer gets one check further: no object, a status other than 200 despite good data, no
// `data`, and at last `data` that the decoder itself refuses.
test.for<[unknown, string]>([
  [[], 'Channel catalog response is invalid'],
  [{ status: 201, data: catalog() }, 'Channel catalog response envelope is invalid'],
  [{ status: 200 }, 'Channel catalog response envelope is invalid'],
  [{ status: 200, data: null }, 'Channel catalog is invalid'],
])('an answer like %o isn’t taken', async ([reply, message]) => {
  const { client } = clientOf(() => reply)
  await expect(client.loadCatalog()).rejects.toMatchObject({ code: 'channel_control_response_invalid', message })
})

test('a refusal carries the service’s own words, where it has any', async () => {
  // The blanks around code and message are to be trimmed, and the text `true` isn't the value
  // `true`, so this refusal must not count as retryable.
  const detail = { code: ' channel_refused ', message: ' Feishu says no. ', retryable: 'true' }
  const refusals = [
    new ApiError('Refused', 422, { detail }),
    new ApiError('Failed', 500, {}),
    new DOMException('Gone', 'AbortError'),
  ]
  // Each call takes the next refusal from the list, so the three calls below must keep this order.
  const { client } = clientOf(() => {
    throw refusals.shift()
  })
  const refusal = { name: 'ChannelControlApiError', retryable: false }
  await expect(client.loadCatalog()).rejects.toMatchObject({
    ...refusal,
    status: 422,
    code: 'channel_refused',
    message: 'Feishu says no.',
  })
  // With no detail in the answer, the code is the general one and the message that of the error
  // itself.
  await expect(client.pauseAccount('a')).rejects.toMatchObject({
    ...refusal,
    status: 500,
    code: 'channel_control_request_failed',
    message: 'Failed',
  })
  // An abort has no HTTP status and comes through as it was thrown, so that callers can tell it
  // from a refusal.
  await expect(client.loadCatalog()).rejects.toThrow(DOMException)
})

// Blanks alone are no key, 201 characters are one too many, and a revision must be above 0. The
// calls reject instead of throwing at once, so callers need only one way to handle errors.
test('what can’t be meant is never sent', async () => {
  const { client, transport } = clientOf(() => ({ status: 200, data: account() }))
  const wrongKey = new TypeError('Channel idempotency key is invalid')
  await expect(client.placeAccount('a', {}, '  ')).rejects.toEqual(wrongKey)
  await expect(client.revokeAccount('a', 'why', 'k'.repeat(201))).rejects.toEqual(wrongKey)
  await expect(client.claimIdentity('a', 'i', 0, 'k')).rejects.toThrow('Channel identity revision is invalid')
  expect(transport.post).not.toHaveBeenCalled()
})
