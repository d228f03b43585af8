/*
 * Turns unknown values from the channel service into typed records, or throws a
 * `ChannelControlApiError` that names the first rule broken. The small rules at the end test
 * single values, `record` joins them into a decoder for one kind of object, and the catalog
 * decoder nests the others. The result is a new object that holds the listed members and nothing
 * else. Decoders that are constants must stand above the ones that name them, since the tables are
 * built when the module loads; the rules are hoisted functions and may stand below.
 */
import type {
  ChannelAccount,
  ChannelBinding,
  ChannelCatalog,
  ChannelConfigurationField,
  ChannelDeliveryHealth,
  ChannelIdentity,
  ChannelPlacement,
  ChannelPlacementHealth,
  ChannelPlacementHome,
  ChannelProvider,
  ChannelProviderCapabilities,
  ChannelQrFlow,
} from '@quillstead/types/channel-records'
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { contractError } from './channel-control-error.ts'

/** Tests a value and answers it. One that breaks the rule fails as a `ChannelControlApiError`, which names it. */
type Rule<Value> = (value: unknown, label: string) => Value
/**
 * Unlike a `Rule` it isn't told a label, as it brings its own; that is why it can stand in a table
 * without a pair.
 */
type Decoder<Value> = (value: unknown) => Value

/**
 * The records of the channel service. Members are tested in the order in which they stand here, those that decide how
 * the rest is read first. Members that aren't listed are dropped.
 */
function record<Fields extends object>(
  label: string,
  members: { [Name in keyof Fields]: [Rule<Fields[Name]>, string] | Decoder<Fields[Name]> },
): Decoder<Fields> {
  // Taken once, when the decoder is made. Entries keep the order in which the names were written,
  // so moving a line in a table changes which fault is reported first.
  const decoders = Object.entries<[Rule<unknown>, string] | Decoder<unknown>>(members)
  return (value) => {
    // What isn't an object is refused under the record's own label, before a member is looked at.
    const message = object(value, label)
    // The first rule that throws ends the walk, so an answer with several faults yields one error,
    // for the member that stands highest.
    const read = decoders.map(([name, member]) => {
      const found = message[name]
      // A missing member arrives as undefined, and its rule decides whether that is allowed. A
      // pair is called with its label, a bare function with the value alone.
      return [name, typeof member === 'function' ? member(found) : member[0](found, member[1])]
    })
    return Object.fromEntries(read) as Fields
  }
}

/**
 * Has to stand above `decodeChannelProvider`, whose table reads this constant while the module
 * loads.
 */
const decodeCapabilities = record<ChannelProviderCapabilities>('Channel provider capabilities', {
  config: [flag, 'Channel config capability'],
  qr_login: [flag, 'Channel QR capability'],
  pairing: [flag, 'Channel pairing capability'],
  accounts: [flag, 'Channel accounts capability'],
  channel_directory: [flag, 'Channel directory capability'],
  multiple_accounts: [flag, 'Channel multiple accounts capability'],
})

/**
 * `options` has to be a list for every kind of field, even one with nothing to choose from, which
 * sends `[]`.
 */
const decodeChannelConfigurationField = record<ChannelConfigurationField>('Channel configuration field', {
  kind: [oneOf('string', 'boolean', 'enum', 'array', 'textarea'), 'Channel configuration field kind'],
  key: [filled, 'Channel configuration field key'],
  required: [flag, 'Channel configuration field requirement'],
  sensitive: [flag, 'Channel configuration field sensitivity'],
  options: [listOf((option) => filled(option, 'Channel configuration option')), 'Channel configuration field options'],
})

/**
 * With `capabilities` missing and `id` 1, the error speaks of the capabilities, since they are
 * tested before the id.
 */
export const decodeChannelProvider = record<ChannelProvider>('Channel provider', {
  release_state: [oneOf('not_released', 'preview', 'released'), 'Channel provider release state'],
  setup_mode: [oneOf('credentials', 'qr', 'unsupported'), 'Channel provider setup mode'],
  capabilities: decodeCapabilities,
  id: [filled, 'Channel provider id'],
  provider_key: [filled, 'Channel provider key'],
  display_name: [filled, 'Channel provider name'],
  order: [count, 'Channel provider order'],
  configuration_fields: [listOf(decodeChannelConfigurationField), 'Channel configuration fields'],
})

/**
 * Dropping unlisted members matters here: were the service to send a `secret` along, it would go
 * no further than this decoder. `credential_bound` merely tells whether there is one. A missing
 * `revoked_at` comes out as null.
 */
export const decodeChannelAccount = record<ChannelAccount>('Channel account', {
  status: [oneOf('pending', 'active', 'paused', 'revoked'), 'Channel account status'],
  id: [filled, 'Channel account id'],
  provider_key: [filled, 'Channel account provider'],
  external_account_ref: [filled, 'Channel external account reference'],
  display_name: [filled, 'Channel account name'],
  revision: [positive, 'Channel account revision'],
  credential_bound: [flag, 'Channel credential binding'],
  created_at: [filled, 'Channel account creation time'],
  updated_at: [filled, 'Channel account update time'],
  revoked_at: [optionalText, 'Channel account revocation time'],
})

/**
 * Written by hand because `kind` decides whether a device id is required or forbidden. A device
 * without an id fails on the id, a cloud home with 'd1' fails as a whole, and so does a kind such
 * as 'edge'.
 */
export function decodeChannelPlacementHome(value: unknown): ChannelPlacementHome {
  const { kind, device_id } = object(value, 'Channel placement home')
  filled(kind, 'Channel placement home kind')
  if (kind === 'device') return { kind, device_id: filled(device_id, 'Channel placement device id') }
  // A missing device id and null are the same here, and both come out as null, so readers find the
  // member in either kind of home.
  if (kind === 'cloud' && (device_id ?? null) === null) return { kind, device_id: null }
  throw contractError('Channel placement home is invalid')
}

const decodeOrdinaryBinding = record<ChannelBinding>('Channel binding', {
  status: [oneOf('active', 'paused', 'revoked'), 'Channel binding status'],
  id: [filled, 'Channel binding id'],
  account_id: [filled, 'Channel binding account id'],
  external_thread_ref: [filled, 'Channel binding external thread reference'],
  runtime_home: decodeChannelPlacementHome,
  placement_assignment_epoch: [positive, 'Channel binding placement assignment epoch'],
  revision: [positive, 'Channel binding revision'],
  created_at: [filled, 'Channel binding creation time'],
  updated_at: [filled, 'Channel binding update time'],
  conversation_id: [filled, 'Channel binding conversation id'],
  target_agent_id: [filled, 'Channel binding Agent id'],
  conversation_home_epoch: [positive, 'Channel binding Conversation home epoch'],
})

/** Chats lead to conversations only. */
export function decodeChannelBinding(value: unknown): ChannelBinding {
  // Looked at before the rest, so a binding with a personal destination is refused for that reason
  // even if other members are wrong too. Missing and null pass; an empty string doesn't. The
  // member itself isn't listed in the table and so never reaches the result.
  const { personal_destination: other } = object(value, 'Channel binding')
  if ((other ?? null) !== null) throw contractError('Ordinary Channel target is invalid')
  return decodeOrdinaryBinding(value)
}

/**
 * `principal_id` may be missing or null, and is null then; all other members have to be there.
 */
export const decodeChannelIdentity = record<ChannelIdentity>('Channel identity', {
  status: [oneOf('shadow', 'claimed', 'suspended'), 'Channel identity status'],
  id: [filled, 'Channel identity id'],
  account_id: [filled, 'Channel identity account id'],
  external_sender_ref: [filled, 'Channel identity external sender reference'],
  display_name: [filled, 'Channel identity display name'],
  principal_id: [optionalText, 'Channel identity principal id'],
  revision: [positive, 'Channel identity revision'],
  created_at: [filled, 'Channel identity creation time'],
  updated_at: [filled, 'Channel identity update time'],
})

export const decodeChannelPlacement = record<ChannelPlacement>('Channel placement', {
  connection_state: [
    oneOf('configured', 'connecting', 'connected', 'degraded', 'releasing', 'stale'),
    'Channel placement connection state',
  ],
  account_id: [filled, 'Channel placement account id'],
  desired_home: decodeChannelPlacementHome,
  revision: [positive, 'Channel placement revision'],
  assignment_epoch: [positive, 'Channel placement assignment epoch'],
  assigned_at: [filled, 'Channel placement assignment time'],
  updated_at: [filled, 'Channel placement update time'],
  // Unlike `desired_home` this may be missing or null. When there is one, it has to pass the same
  // test as any other home.
  lease_home: (home) => ((home ?? null) === null ? null : decodeChannelPlacementHome(home)),
  heartbeat_at: [optionalText, 'Channel placement heartbeat time'],
  expires_at: [optionalText, 'Channel placement expiry time'],
  connected_at: [optionalText, 'Channel placement connection time'],
  safe_error: [optionalText, 'Channel placement safe error'],
})

/**
 * Both flags share a label, so the message can't tell them apart. `{ available: true, error_code:
 * 4 }` fails on the missing `retryable`, before the error code is reached.
 */
export const decodeChannelPlacementHealth = record<ChannelPlacementHealth>('Channel placement health', {
  available: [flag, 'Channel placement health'],
  retryable: [flag, 'Channel placement health'],
  error_code: [optionalText, 'Channel placement health error code'],
})

/**
 * Zero is a fine count, but a missing one is refused and not taken for zero.
 */
const decodeChannelDeliveryHealth = record<ChannelDeliveryHealth>('Channel delivery health', {
  unresolved_ingresses: [count, 'Unresolved ingress count'],
  pending_ingresses: [count, 'Pending ingress count'],
  retrying_ingresses: [count, 'Retrying ingress count'],
  dead_letter_ingresses: [count, 'Dead letter ingress count'],
  pending_outbound: [count, 'Pending outbound count'],
  retrying_outbound: [count, 'Retrying outbound count'],
  dead_letter_outbound: [count, 'Dead letter outbound count'],
})

/**
 * One bad record anywhere in the lists fails the whole catalog, as nothing here catches the error
 * of a nested decoder. The two counts are tested as numbers and aren't compared with the length of
 * the lists.
 */
export const decodeChannelCatalog = record<ChannelCatalog>('Channel catalog', {
  providers: [listOf(decodeChannelProvider), 'Channel providers'],
  accounts: [listOf(decodeChannelAccount), 'Channel accounts'],
  bindings: [listOf(decodeChannelBinding), 'Channel bindings'],
  identities: [listOf(decodeChannelIdentity), 'Channel identities'],
  placements: [listOf(decodeChannelPlacement), 'Channel placements'],
  placement_health: decodeChannelPlacementHealth,
  binding_count: [count, 'Channel binding count'],
  identity_count: [count, 'Channel identity count'],
  delivery_health: decodeChannelDeliveryHealth,
})

/**
 * The address, data and user code may be empty strings but not missing. `expires_at` may be 0,
 * whereas an interval of 0 is refused.
 */
export const decodeChannelQrFlow = record<ChannelQrFlow>('Channel QR flow', {
  status: [oneOf('pending', 'scanned', 'confirmed', 'expired', 'failed'), 'Channel QR flow status'],
  // It has to be there, though there may be none yet.
  account: (account) => (account === null ? null : decodeChannelAccount(account)),
  platform: [filled, 'Channel QR flow platform'],
  flow_id: [filled, 'Channel QR flow id'],
  account_id: [filled, 'Channel QR flow account id'],
  qr_url: [anyText, 'Channel QR flow URL'],
  qr_data: [anyText, 'Channel QR flow data'],
  user_code: [anyText, 'Channel QR flow user code'],
  expires_at: [count, 'Channel QR flow expiry'],
  interval_seconds: [positive, 'Channel QR flow interval'],
  message: [optionalText, 'Channel QR flow message'],
})

function object(value: unknown, label: string): JsonObject {
  return isJsonObject(value) ? value : refuse(label)
}

/**
 * The label given to the rule names the list when the value is no array; a bad item is named by
 * its own decoder. An empty list passes.
 */
function listOf<Item>(decode: Decoder<Item>): Rule<Item[]> {
  return (value, label) => (Array.isArray(value) ? value.map((item) => decode(item)) : refuse(label))
}

/** Blanks alone are no text. */
function filled(value: unknown, label: string): string {
  // Trimming serves the test alone: ' Studio ' comes back with its blanks, '  ' is refused.
  return typeof value === 'string' && value.trim() !== '' ? value : refuse(label)
}

/**
 * For text that must be sent but may be empty: '' passes, null and undefined don't.
 */
function anyText(value: unknown, label: string): string {
  return typeof value === 'string' ? value : refuse(label)
}

/**
 * Missing and null both become null. Blank text isn't taken for missing: it goes on to `filled`
 * and is refused.
 */
function optionalText(value: unknown, label: string): string | null {
  return (value ?? null) === null ? null : filled(value, label)
}

export function count(value: unknown, label: string): number {
  // Nothing is converted: the text '1' is refused, and so are 1.5, -1 and 2 ** 53, which is one
  // above the greatest safe integer.
  return Number.isSafeInteger(value) && (value as number) >= 0 ? (value as number) : refuse(label)
}

export function positive(value: unknown, label: string): number {
  // `count` has already refused negatives and fractions, so the one falsy number left is 0, which
  // `||` sends on to `refuse`.
  return count(value, label) || refuse(label)
}

function flag(value: unknown, label: string): boolean {
  return typeof value === 'boolean' ? value : refuse(label)
}

function oneOf<Word extends string>(...words: Word[]): Rule<Word> {
  // Compares strictly, so case and blanks matter. Answering the word from the list gives the
  // result its narrow type without a cast.
  return (value, label) => words.find((word) => word === value) ?? refuse(label)
}

/**
 * Returning `never` lets it stand as the other branch of an expression without widening the type
 * of the rule.
 */
function refuse(label: string): never {
  throw contractError(`${label} is invalid`)
}
