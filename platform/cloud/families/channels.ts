/*
 * Passes requests about messaging channels on to the device that keeps them and puts its answers
 * into the reader's language. One table maps each operation to its path, and a loop makes a route
 * from each entry. Every request goes through `ask`, which finds the device and calls it, and then
 * through `inWords`, which replaces codes by text. Without a device the catalogue is answered with
 * an empty one, while all other operations fail.
 */
import { CHANNEL_PROVIDER } from '@quillstead/agent-device/wire/channel-provider'
import type {
  ChannelCatalog,
  ChannelOperation,
  ChannelPlacement,
  ChannelRecords,
  ChannelRequest,
} from '@quillstead/types/channel-records'
import type { FastifyRequest } from 'fastify'
import type { CloudApp } from '../app.ts'
import { loginOf } from '../guard.ts'
import { accepted, languageOf, Refusal } from '../reply.ts'
import { type Language, REFUSALS } from '../texts.ts'

/** The device on which an account keeps its messaging channels. What it won't do fails with a `Refusal`. */
export interface ChannelHome {
  /**
   * `Name` ties the answer to the operation, so asking for `loadCatalog` gives the record type of
   * exactly that operation.
   */
  ask<Name extends ChannelOperation>(
    accountId: string,
    operation: Name,
    request: ChannelRequest,
  ): Promise<ChannelRecords[Name]>
}

/** Keeps nothing itself, so that pages always see what is so on the device. */
export function serveChannels(app: CloudApp, findHome: () => ChannelHome | null): void {
  async function ask(operation: ChannelOperation, request: FastifyRequest): Promise<ChannelRecords[ChannelOperation]> {
    // This is the account of the person signed in. The `accountId` in some paths is a channel
    // account and travels separately, among the request's params.
    const { accountId } = loginOf(request)
    const { params, headers, body } = request
    const key = headers['idempotency-key']?.toString()
    try {
      // Looked up for each request, since the device may come and go while the service runs.
      const home = findHome()
      if (!home) throw new Refusal('channel_unavailable')
      // The `await` is needed: without it a rejected promise would leave the function past the
      // `catch` below. Key and body come after the params, so a param of the same name can't
      // replace them.
      return await home.ask(accountId, operation, { ...(params as ChannelRequest), idempotencyKey: key, body })
    } catch (error) {
      // Covers a missing home as well as a home that refuses with this code itself. Only reading
      // gets a substitute; an operation that should change something must not look as if it had
      // worked.
      const isWithoutDevice = error instanceof Refusal && error.code === 'channel_unavailable'
      if (isWithoutDevice && operation === 'loadCatalog') return WITHOUT_DEVICE
      throw error
    }
  }

  // `Object.entries` gives plain strings as keys, hence the cast back to the operations.
  for (const [operation, route] of Object.entries(ROUTES) as [ChannelOperation, string][]) {
    app.route({
      method: operation === 'loadCatalog' ? 'GET' : 'POST',
      url: `/api/v1/channels${route}`,
      handler: async (request) => accepted(inWords(await ask(operation, request), languageOf(request))),
    })
  }
}

// "::" stands for one colon, and an id ends before it.
const PROVIDER = '/providers/:providerId([^:]+)'
/**
 * The pattern keeps the id from swallowing the colon and the verb: in `/accounts/a1:pause` the id
 * is `a1`.
 */
const ACCOUNT = '/accounts/:accountId([^:]+)'
/**
 * The `Record` type makes a missing operation a type error. The param names matter too, since they
 * reach the device as fields of the request.
 */
const ROUTES: Record<ChannelOperation, string> = {
  loadCatalog: '',
  setupProviderAccount: `${PROVIDER}::setup`,
  startProviderQrFlow: '/providers/:providerId/qr-flows',
  pollProviderQrFlow: '/providers/:providerId/qr-flows/:flowId([^:]+)::poll',
  rotateAccountCredential: `${ACCOUNT}::rotate-provider-credentials`,
  placeAccount: `${ACCOUNT}::place`,
  createCloudBinding: '/accounts/:accountId/bindings',
  claimIdentity: '/accounts/:accountId/identities/:identityId([^:]+)::claim',
  pauseAccount: `${ACCOUNT}::pause`,
  resumeAccount: `${ACCOUNT}::resume`,
  revokeAccount: `${ACCOUNT}::revoke`,
  markAccountCompromised: `${ACCOUNT}::mark-compromised`,
}

/**
 * Has the full shape of a catalogue, so pages can show it like any other; `retryable` tells them
 * that asking again may help. It is shared between requests, which works because `inWords` copies
 * what it changes.
 */
const WITHOUT_DEVICE: ChannelCatalog = {
  providers: [CHANNEL_PROVIDER],
  accounts: [],
  bindings: [],
  identities: [],
  placements: [],
  placement_health: { available: false, error_code: 'device_unavailable', retryable: true },
  binding_count: 0,
  identity_count: 0,
  delivery_health: {
    unresolved_ingresses: 0,
    pending_ingresses: 0,
    retrying_ingresses: 0,
    dead_letter_ingresses: 0,
    pending_outbound: 0,
    retrying_outbound: 0,
    dead_letter_outbound: 0,
  },
}

/** The device names what is wrong by codes, and doesn't know who reads them. */
function inWords(record: ChannelRecords[ChannelOperation], language: Language): ChannelRecords[ChannelOperation] {
  // `null` stays `null`, and a code without a text is passed on unchanged. `Object.hasOwn` keeps
  // inherited names such as `toString` from being taken for known codes.
  const say = (code: string | null) =>
    code !== null && Object.hasOwn(REFUSALS, code) ? REFUSALS[code as keyof typeof REFUSALS].text[language] : code
  const withWords = (placement: ChannelPlacement) => ({ ...placement, safe_error: say(placement.safe_error) })
  // Tells the records apart by their fields: a catalogue has `placements`, a single placement has
  // `safe_error`, and some others have a `message`. Whatever has none of these goes out as it
  // came.
  if ('placements' in record) return { ...record, placements: record.placements.map(withWords) }
  if ('safe_error' in record) return withWords(record)
  return 'message' in record ? { ...record, message: say(record.message) } : record
}
