/** What a diagnostic record is about. */
export interface FlightIdentity {
  conversationId?: string
  activityId?: string
  participantId?: string
  runId?: string
  turnId?: string
  commandId?: string
  streamId?: string
  subscriptionId?: string
  providerCallId?: string
  gatewayGeneration?: string | number
}

/** The same identifiers so that records of this page can be brought together, but nobody finds out whose they are. */
export function hashIdentity(identity: FlightIdentity = {}): Record<string, string> {
  const hashed: Record<string, string> = {}
  for (const [field, key] of FIELDS) {
    const hash = hashIdentifier(identity[field])
    if (hash) hashed[key] = hash
  }
  return hashed
}

const FIELDS: readonly (readonly [keyof FlightIdentity, string])[] = [
  ['conversationId', 'conversation'],
  ['activityId', 'activity'],
  ['participantId', 'participant'],
  ['runId', 'run'],
  ['turnId', 'turn'],
  ['commandId', 'command'],
  ['streamId', 'stream'],
  ['subscriptionId', 'subscription'],
  ['providerCallId', 'provider_call'],
  ['gatewayGeneration', 'gateway_generation'],
]

/** There are records for every event, and they name the same few identifiers over and over. */
const MAX_KNOWN_HASHES = 1000
const hashes = new Map<string, string>()

function hashIdentifier(value: string | number | undefined): string {
  const identifier = String(value ?? '')
  if (!identifier) return ''
  let hash = hashes.get(identifier)
  if (hash === undefined) {
    hash = digest(identifier)
    if (hashes.size === MAX_KNOWN_HASHES) hashes.clear()
    hashes.set(identifier, hash)
  }
  return hash
}

/** Another one for each page. */
let salt: Uint32Array | undefined

/** 52 bits in hexadecimal. */
function digest(text: string): string {
  salt ??= crypto.getRandomValues(new Uint32Array(2))
  const high = mix(text, salt[0]!) % 2 ** 26
  const low = mix(text, salt[1]!) % 2 ** 26
  return (high * 2 ** 26 + low).toString(16).padStart(13, '0')
}

/** Multiplies by odd numbers, and folds the upper bits back into the lower ones. */
function mix(text: string, seed: number): number {
  let state = seed
  for (let index = 0; index < text.length; index++) {
    state = Math.imul(state ^ text.charCodeAt(index), 0x9e3779b1)
    state ^= state >>> 15
  }
  state = Math.imul(state ^ text.length, 0x85ebca6b)
  return (state ^ (state >>> 13)) >>> 0
}
