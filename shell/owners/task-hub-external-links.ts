/*
 * Exchanges a decision token at the Task Hub service for one approved https link and opens it, in
 * a browser session or through the shell. The payload and the API origin are checked before the
 * tokens go out; then the reply and the host's current DNS answers are checked before anything
 * opens. The token is acknowledged only after the opening, with the same kind of request to
 * another path. Refusals decided here are thrown as one error class with a code, while a failed
 * acknowledgement is only logged and shown in the receipt. Nothing is kept between calls.
 */
import { lookup } from 'node:dns/promises'
import { BlockList, isIP } from 'node:net'
import type { ExternalDecisionReceipt } from '@quillstead/types/desktop-commands/application'
import { isJsonObject } from '@quillstead/types/json-object'
import { parseJson, textOrEmpty } from '@quillstead/types/untested-values'
import { readBuildSettings } from '../environment/build-settings.ts'
import type { HostSystem } from '../host/desktop-host.ts'

export interface TaskHubExternalLinkDependencies {
  /** Shows the source beside the conversation, where the page names a browser session. */
  browserUse?: { navigate?(request: { browserSessionId: string; url: string }): Promise<unknown> } | null
  shell: Pick<HostSystem, 'openExternal'>
  fetchImpl?: typeof fetch
  /** Answers all addresses of a host. */
  dnsLookup?: (host: string) => Promise<string[]>
  logger?: Pick<Console, 'warn'>
}

export class TaskHubExternalLinkSecurityError extends Error {
  override readonly name = 'TaskHubExternalLinkSecurityError'
  readonly code: string

  constructor(code: string, message = code) {
    super(message)
    this.code = code
  }
}

/**
 * Opens the one address that the service has approved for a decision token, unless it could lead anywhere but to the
 * public site that the service saw.
 */
export async function dispatchTaskHubExternalLink(
  payload: unknown,
  {
    browserUse,
    shell,
    fetchImpl = globalThis.fetch,
    dnsLookup = defaultTaskHubDnsLookup,
    logger = console,
  }: TaskHubExternalLinkDependencies,
): Promise<ExternalDecisionReceipt> {
  const { decisionToken, accessToken, apiOrigin, browserSessionId } = readPayload(payload)
  // This has to come before the first request, which carries the access token to that origin.
  const origin = resolveTrustedTaskHubApiOrigin(apiOrigin)
  if (typeof fetchImpl !== 'function') throw new TaskHubExternalLinkSecurityError('TASK_HUB_FETCH_UNAVAILABLE')
  const ask = (path: string) => fetchDecision(fetchImpl, origin + path, decisionToken, accessToken)

  const link = validateResolvedExternalLink(await ask(RESOLVE_PATH))
  const addresses = distinctAddresses(await dnsLookup(link.canonicalHost))
  // Each current address has to be public and on the approved list. With A and B approved, an
  // answer of B alone passes, while B and C is refused.
  const isAsApproved = (address: string) => isPublicAddress(address) && link.approvedAddresses.includes(address)
  // `every` is true of an empty list, so a host without addresses needs its own test.
  if (addresses.length === 0 || !addresses.every(isAsApproved)) {
    throw new TaskHubExternalLinkSecurityError(
      'TASK_HUB_DNS_REBINDING_BLOCKED',
      'External host DNS changed after the backend decision',
    )
  }

  if (browserSessionId) {
    // A named session without a browser to show it is an error; the link doesn't fall back to the
    // shell.
    if (!browserUse?.navigate) throw new TaskHubExternalLinkSecurityError('TASK_HUB_EMBEDDED_BROWSER_UNAVAILABLE')
    await browserUse.navigate({ browserSessionId, url: link.url })
  } else {
    await shell.openExternal(link.url)
  }

  // Reached only when the opening didn't fail, so a link that failed to open is never
  // acknowledged.
  const receipt = { action_id: link.actionId, status: 'open_dispatched' } as const
  try {
    await ask(ACK_PATH)
    return { ...receipt, acknowledged: true }
  } catch (error) {
    // The link is already open, so throwing here would report a failure for something that
    // happened.
    logger.warn('[task-hub] external-link dispatch acknowledgement failed', {
      actionId: link.actionId,
      message: error instanceof Error ? error.message : String(error),
    })
    return { ...receipt, acknowledged: false }
  }
}

/** The origin that an address names, which has to be encrypted unless it lies on this computer. */
export function normalizeTrustedApiOrigin(value: string): string {
  const url = URL.parse(value)
  if (!url) {
    throw new TaskHubExternalLinkSecurityError(
      'TASK_HUB_API_ORIGIN_INVALID',
      'Task Hub trusted API origin is unavailable',
    )
  }
  const isLocal = url.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname)
  if (url.protocol !== 'https:' && !isLocal) {
    throw new TaskHubExternalLinkSecurityError('TASK_HUB_API_ORIGIN_UNTRUSTED', 'Task Hub API origin must use HTTPS')
  }
  // A parsed address without a path has `/` as its pathname, so it passes with or without the
  // final slash, while `/v1` is refused.
  if (url.username || url.password || url.search || url.hash || url.pathname !== '/') {
    throw new TaskHubExternalLinkSecurityError(
      'TASK_HUB_API_ORIGIN_INVALID',
      'Task Hub API origin must not contain credentials or a path',
    )
  }
  return url.origin
}

/** Access tokens go to the product's own service only, or to this computer. */
export function resolveTrustedTaskHubApiOrigin(value: string, officialHosts = officialTaskHubApiHosts()): string {
  const origin = normalizeTrustedApiOrigin(value)
  const { hostname } = new URL(origin)
  if (LOOPBACK_HOSTS.includes(hostname) || officialHosts.includes(hostname)) return origin
  throw new TaskHubExternalLinkSecurityError(
    'TASK_HUB_API_ORIGIN_UNTRUSTED',
    'Task Hub API origin is not trusted by the desktop shell',
  )
}

export interface ApprovedExternalLink {
  actionId: string
  url: string
  canonicalHost: string
  approvedAddresses: string[]
}

/**
 * Checks an unknown reply field by field, throws at the first fault and otherwise builds a new
 * object, so unchecked fields of the reply go no further. `now` is in epoch milliseconds.
 */
export function validateResolvedExternalLink(decision: unknown, now = Date.now()): ApprovedExternalLink {
  const refuse = (code: string) => new TaskHubExternalLinkSecurityError(code)
  if (!isJsonObject(decision)) throw refuse('TASK_HUB_DECISION_RESPONSE_INVALID')
  const canonicalHost = plainHost(textOrEmpty(decision.canonical_host))

  const url = URL.parse(textOrEmpty(decision.url))
  if (!url) throw refuse('TASK_HUB_EXTERNAL_URL_INVALID')
  // The scheme's own port never shows in a parsed address.
  if (url.protocol !== 'https:' || url.username || url.password || url.port || url.hash) {
    throw refuse('TASK_HUB_EXTERNAL_URL_BLOCKED')
  }
  const host = plainHost(url.hostname)
  // Brackets go first because `isIP` doesn't recognise an IPv6 address inside them. Only a named
  // host can pass, and two empty names don't count as a match.
  if (!host || host !== canonicalHost || isIP(host.replace(/^\[|\]$/g, '')) !== 0) {
    throw refuse('TASK_HUB_EXTERNAL_HOST_MISMATCH')
  }
  // The parameters come out decoded, so `%3A%2F%2F` in a value is seen as `://`.
  for (const [key, value] of url.searchParams) {
    const compactKey = key.trim().toLowerCase().replace(/[-_]/g, '')
    const plainValue = value.trim().toLowerCase()
    if (SENSITIVE_QUERY_KEYS.has(compactKey)) throw refuse('TASK_HUB_EXTERNAL_QUERY_BLOCKED')
    // `return_to` becomes `returnto` and is refused whatever its value; any other name is refused
    // when its value holds `://` or starts with `//`.
    if (REDIRECT_QUERY_KEYS.has(compactKey) || plainValue.includes('://') || plainValue.startsWith('//')) {
      throw refuse('TASK_HUB_EXTERNAL_REDIRECT_BLOCKED')
    }
  }

  const actionId = textOrEmpty(decision.action_id)
  if (!ACTION_ID.test(actionId)) throw refuse('TASK_HUB_DECISION_RESPONSE_INVALID')
  // Written as a negated `>` because a missing or unreadable date gives NaN, which compares false
  // and so counts as expired. The exact moment of expiry is too late as well.
  if (!(Date.parse(textOrEmpty(decision.expires_at)) > now)) throw refuse('TASK_HUB_DECISION_EXPIRED')
  const approvedAddresses = distinctAddresses(decision.resolved_ips)
  if (approvedAddresses.length === 0 || !approvedAddresses.every(isPublicAddress)) {
    throw refuse('TASK_HUB_EXTERNAL_DNS_DECISION_INVALID')
  }
  return { actionId, url: url.href, canonicalHost, approvedAddresses }
}

export function isPublicAddress(value: string): boolean {
  const address = plainAddress(value)
  const version = isIP(address)
  // An IPv4 address in the form of the other family is judged as what it is.
  return version !== 0 && !blockedAddresses.check(address, version === 6 ? 'ipv6' : 'ipv4')
}

export async function defaultTaskHubDnsLookup(host: string): Promise<string[]> {
  // Asks the operating system's resolver for all addresses, not just the first. A failed lookup
  // rejects with Node's own error, which the dispatch passes on unchanged.
  const found = await lookup(host, { all: true, order: 'verbatim' })
  return found.map(({ address }) => address)
}

const RESOLVE_PATH = '/api/v1/task-hub/external-links:resolve'
const ACK_PATH = '/api/v1/task-hub/external-links:ack'
const REQUEST_TIMEOUT_MS = 10_000
const MIN_DECISION_TOKEN_LENGTH = 80
const MAX_DECISION_TOKEN_LENGTH = 2000
const MAX_ACCESS_TOKEN_LENGTH = 16_384
const PAYLOAD_KEYS = ['decision_token', 'access_token', 'api_origin', 'browser_session_id']
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]']
const ACTION_ID = /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i

/**
 * Names are listed in the compact form that the check produces, lower case without `-` or `_`; an
 * entry like `api_key` would never match.
 */
const SENSITIVE_QUERY_KEYS = new Set(
  (
    'accesstoken apikey auth authorization cache cachekey cached cookie credential jwt key password passwd session ' +
    'sessionid sig signature token'
  ).split(' '),
)
const REDIRECT_QUERY_KEYS = new Set(
  'continue dest destination next redirect redirecturi return returnto target url'.split(' '),
)

const BLOCKED_IPV4_CIDRS = [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.0.2.0/24',
  '192.88.99.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '198.51.100.0/24',
  '203.0.113.0/24',
  '224.0.0.0/4',
  '240.0.0.0/4',
]
/** Nobody and oneself, unique local, link-local, multicast, documentation. */
const BLOCKED_IPV6_CIDRS = ['::/127', 'fc00::/7', 'fe80::/10', 'ff00::/8', '2001:db8::/32']

/**
 * Filled once, as the module loads, so the range lists have to stand above it. A malformed entry
 * would already fail the import.
 */
const blockedAddresses = blockListOf([...BLOCKED_IPV4_CIDRS, ...BLOCKED_IPV6_CIDRS])

function blockListOf(cidrs: string[]): BlockList {
  const list = new BlockList()
  for (const cidr of cidrs) {
    const [base = '', prefix] = cidr.split('/')
    list.addSubnet(base, Number(prefix), isIP(base) === 6 ? 'ipv6' : 'ipv4')
  }
  return list
}

/** Where this build's product API lies, when that isn't on this computer. */
function officialTaskHubApiHosts(): string[] {
  const { protocol, hostname } = new URL(readBuildSettings().apiOrigin)
  // A build whose API uses plain http names no official host, which leaves loopback as the only
  // accepted origin.
  return protocol === 'https:' ? [hostname] : []
}

function readPayload(payload: unknown) {
  const invalid = () => new TaskHubExternalLinkSecurityError('TASK_HUB_EXTERNAL_PAYLOAD_INVALID')
  if (!isJsonObject(payload) || Object.keys(payload).some((key) => !PAYLOAD_KEYS.includes(key))) throw invalid()
  const decisionToken = textOrEmpty(payload.decision_token).trim()
  const accessToken = textOrEmpty(payload.access_token).trim()
  const { length } = decisionToken
  if (length < MIN_DECISION_TOKEN_LENGTH || length > MAX_DECISION_TOKEN_LENGTH) throw invalid()
  if (!accessToken || accessToken.length > MAX_ACCESS_TOKEN_LENGTH) throw invalid()
  return {
    decisionToken,
    accessToken,
    apiOrigin: textOrEmpty(payload.api_origin).trim(),
    browserSessionId: textOrEmpty(payload.browser_session_id).trim(),
  }
}

async function fetchDecision(
  fetchImpl: typeof fetch,
  url: string,
  decisionToken: string,
  accessToken: string,
): Promise<unknown> {
  // `redirect: 'error'` keeps the access token and the decision token from following a redirect to
  // another address.
  const response = await fetchImpl(url, {
    method: 'POST',
    headers: { Authorization: `Bearer ${accessToken}`, 'Content-Type': 'application/json' },
    body: JSON.stringify({ decision_token: decisionToken }),
    redirect: 'error',
    // It ends the reading of the reply as well.
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  })
  const text = await response.text()
  const envelope = response.ok ? parseJson(text) : undefined
  // Two statuses have to agree: the HTTP one and the number 200 inside the reply. The data is
  // handed on unchecked.
  if (isJsonObject(envelope) && envelope.status === 200) return envelope.data
  throw new TaskHubExternalLinkSecurityError(
    'TASK_HUB_DECISION_REJECTED',
    'The Task Hub external-link decision was rejected',
  )
}

/**
 * Duplicates are removed after normalising, so two spellings that differ only in case count once.
 * Anything but a list becomes empty, which both callers refuse.
 */
function distinctAddresses(list: unknown): string[] {
  return Array.isArray(list) ? [...new Set(list.map((address) => plainAddress(textOrEmpty(address))))] : []
}

/** Without the zone that an IPv6 address may end in. */
function plainAddress(value: string): string {
  return value.trim().toLowerCase().replace(/%.*$/s, '')
}

function plainHost(value: string): string {
  // A fully qualified name may end in a dot; `Example.test.` and `example.test` have to compare
  // equal.
  return value.trim().toLowerCase().replace(/\.$/, '')
}
