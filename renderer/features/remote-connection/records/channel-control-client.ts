/*
 * Turns each operation of the channel service into one HTTP exchange, and the answer into a
 * decoded record. A method builds its path with `at` and, where it takes a key, the header with
 * `requiredKey` or `optionalKey`; `exchange` then sends the request and reads the reply by its
 * `ReplyKind`. Faulty keys and revisions reject before anything is sent. After that, a failed
 * request goes through `describeFailure`, and an answer through the check of its envelope and then
 * its decoder.
 */
import type { ChannelRecords } from '@quillstead/types/channel-records'
import { isJsonObject } from '@quillstead/types/json-object'
import { filledText } from '@quillstead/types/untested-values'
import { memberOf } from '../../../shell/diagnostics/thrown-values.ts'
import { ChannelControlApiError, contractError } from './channel-control-error.ts'
import {
  decodeChannelAccount,
  decodeChannelBinding,
  decodeChannelCatalog,
  decodeChannelIdentity,
  decodeChannelPlacement,
  decodeChannelQrFlow,
  positive,
} from './channel-decoders.ts'

/**
 * The channel service's operations. Whatever it refuses, and each answer that isn't as agreed, is a
 * `ChannelControlApiError`. Nothing is repeated here: whoever tries again sends the same key.
 */
export interface ChannelControlClient {
  loadCatalog(): Answer<'loadCatalog'>
  setupProviderAccount(providerId: string, body: object, key?: string): Answer<'setupProviderAccount'>
  startProviderQrFlow(providerId: string, body: object, key: string): Answer<'startProviderQrFlow'>
  pollProviderQrFlow(providerId: string, flowId: string): Answer<'pollProviderQrFlow'>
  rotateAccountCredential(accountId: string, body: object, key?: string): Answer<'rotateAccountCredential'>
  placeAccount(accountId: string, body: object, key: string): Answer<'placeAccount'>
  createCloudBinding(accountId: string, body: object, key: string): Answer<'createCloudBinding'>
  claimIdentity(accountId: string, identityId: string, revision: number, key: string): Answer<'claimIdentity'>
  pauseAccount(accountId: string): Answer<'pauseAccount'>
  resumeAccount(accountId: string): Answer<'resumeAccount'>
  revokeAccount(accountId: string, reason: string, key?: string): Answer<'revokeAccount'>
  markAccountCompromised(accountId: string, reason: string, key?: string): Answer<'markAccountCompromised'>
}

/**
 * Ties each operation to the record listed under the same name in `ChannelRecords`, so an
 * operation that isn't listed there doesn't compile.
 */
type Answer<Operation extends keyof ChannelRecords> = Promise<ChannelRecords[Operation]>

/** What of the page's HTTP client is needed. */
export interface ChannelTransport {
  /**
   * Has no parameter for an abort signal: the transport of the session guard adds its own to each
   * request.
   */
  get(path: string): Promise<unknown>
  post(path: string, body?: unknown, options?: { headers?: Record<string, string> }): Promise<unknown>
}

/**
 * Counted after trimming, in UTF-16 units: 200 pass, 201 don't.
 */
const MAX_KEY_LENGTH = 200

export function createChannelControlClient(transport: ChannelTransport): ChannelControlClient {
  // Without headers the options are undefined as a whole, so the transport gets no empty `headers`
  // member.
  const post = <Reply>(reply: ReplyKind<Reply>, path: string, body?: object, headers?: Record<string, string>) =>
    exchange(reply, () => transport.post(path, body, headers && { headers }))

  return Object.freeze<ChannelControlClient>({
    loadCatalog: () => exchange(CATALOG, () => transport.get('/v1/channels')),

    // `async` here and below even without an `await`: a bad key, or an id that can't be encoded,
    // throws while the arguments are built, and this turns it into a rejection before the
    // transport is called.
    setupProviderAccount: async (provider, body, key) =>
      post(ACCOUNT, at`providers/${provider}:setup`, body, optionalKey(key)),
    startProviderQrFlow: async (provider, body, key) =>
      post(QR_FLOW, at`providers/${provider}/qr-flows`, body, requiredKey(key)),
    pollProviderQrFlow: async (provider, flow) => post(QR_FLOW, at`providers/${provider}/qr-flows/${flow}:poll`),

    rotateAccountCredential: async (account, body, key) =>
      post(ACCOUNT, at`accounts/${account}:rotate-provider-credentials`, body, optionalKey(key)),
    placeAccount: async (account, body, key) => post(PLACEMENT, at`accounts/${account}:place`, body, requiredKey(key)),
    createCloudBinding: async (account, body, key) =>
      post(BINDING, at`accounts/${account}/bindings`, body, requiredKey(key)),

    // The key is checked before the revision, so if both are wrong the error is about the key. The
    // revision goes along as `expected_revision` and must be positive.
    async claimIdentity(account, identity, revision, key) {
      const headers = requiredKey(key)
      const body = { expected_revision: positive(revision, 'Channel identity revision') }
      return post(IDENTITY, at`accounts/${account}/identities/${identity}:claim`, body, headers)
    },

    pauseAccount: async (account) => post(ACCOUNT, at`accounts/${account}:pause`),
    resumeAccount: async (account) => post(ACCOUNT, at`accounts/${account}:resume`),
    revokeAccount: async (account, reason, key) =>
      post(ACCOUNT, at`accounts/${account}:revoke`, { reason }, optionalKey(key)),
    markAccountCompromised: async (account, reason, key) =>
      post(ACCOUNT, at`accounts/${account}:mark-compromised`, { reason }, optionalKey(key)),
  })
}

/** How an answer is called in messages, and what reads it. */
type ReplyKind<Reply> = [label: string, decode: (data: unknown) => Reply]

/**
 * `satisfies` checks the pair but keeps the decoder's own return type, from which `post` and
 * `exchange` infer `Reply`. Annotated as `ReplyKind<unknown>`, the answers would lose their types.
 */
const CATALOG = ['Channel catalog', decodeChannelCatalog] satisfies ReplyKind<unknown>
const ACCOUNT = ['Channel account', decodeChannelAccount] satisfies ReplyKind<unknown>
const QR_FLOW = ['Channel QR flow', decodeChannelQrFlow] satisfies ReplyKind<unknown>
const PLACEMENT = ['Channel placement', decodeChannelPlacement] satisfies ReplyKind<unknown>
const BINDING = ['Channel binding', decodeChannelBinding] satisfies ReplyKind<unknown>
const IDENTITY = ['Channel identity', decodeChannelIdentity] satisfies ReplyKind<unknown>

/**
 * Encodes the values and leaves the literal parts alone. With the id `a/b`, the template for
 * pausing gives `/v1/channels/accounts/a%2Fb:pause`. A colon inside an id becomes `%3A`, so it
 * can't be mistaken for the one before the operation.
 */
function at(parts: TemplateStringsArray, ...values: string[]): string {
  return `/v1/channels/${String.raw({ raw: parts }, ...values.map(encodeURIComponent))}`
}

/**
 * The trimmed key is what is sent, so ` k ` and `k` are the same key to the service.
 */
function requiredKey(key: string): Record<string, string> {
  const trimmed = key.trim()
  if (trimmed === '' || trimmed.length > MAX_KEY_LENGTH) throw new TypeError('Channel idempotency key is invalid')
  return { 'Idempotency-Key': trimmed }
}

/**
 * An empty string counts as no key and sends no header, but one made up of blanks gets to
 * `requiredKey` and is refused there.
 */
function optionalKey(key: string | undefined): Record<string, string> | undefined {
  return key ? requiredKey(key) : undefined
}

async function exchange<Reply>([label, decode]: ReplyKind<Reply>, send: () => Promise<unknown>): Promise<Reply> {
  // Covers the sending only. Errors from the checks and the decoder below are thrown as they are
  // and don't pass through `describeFailure`.
  const reply = await send().catch((error: unknown) => {
    throw describeFailure(error)
  })
  if (!isJsonObject(reply)) throw contractError(`${label} response is invalid`)
  // `hasOwn` tells missing data from empty data: `{ status: 200 }` fails here, while `data: null`
  // goes on to the decoder, which refuses it in its own words.
  if (reply.status !== 200 || !Object.hasOwn(reply, 'data')) {
    throw contractError(`${label} response envelope is invalid`)
  }
  return decode(reply.data)
}

/** What isn't an answer of the service, such as an abort, stays as it is. */
function describeFailure(error: unknown): unknown {
  // Only an `Error` with a whole number as its status is taken for a refusal by the service.
  const status = memberOf(error, 'status')
  if (!(error instanceof Error) || !Number.isSafeInteger(status)) return error
  // A missing `data` or `detail` leads to the fallbacks: a 500 with `{}` becomes
  // `channel_control_request_failed` with the error's own message. `retryable` must be exactly
  // `true`, so in doubt a refusal counts as final.
  const detail = memberOf(memberOf(error, 'data'), 'detail')
  return new ChannelControlApiError(
    status as number,
    filledText(memberOf(detail, 'code')) ?? 'channel_control_request_failed',
    filledText(memberOf(detail, 'message')) ?? error.message,
    memberOf(detail, 'retryable') === true,
  )
}
