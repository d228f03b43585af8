/*
 * Asks the runtime for a ticket that lets a browser session connect to the gateway, and returns
 * the reply only after checking it. The session id is checked before the request; session, ticket
 * and gateway address are checked after it, and any mismatch throws.
 */
import { isUuidText } from '@quillstead/types/uuid'
import { AGENT_RUNTIME_CHAT_BASE_PATH, type ProductCommands } from './command-transport.ts'

/** Lets a browser work for the agent, over a socket. */
export interface BrowserProviderAccess {
  browser_session_id: string
  gateway_url: string
  access_ticket: string
  expires_at: string
}

/**
 * The version is part of the prefix, so a ticket of another version is refused.
 */
const TICKET_PREFIX = 'quillstead-browser-provider-v1.'
const GATEWAY_PATH = '/api/v1/runtime-browser/provider'

/** For a session that there is, or for a new one. */
export async function issueBrowserProviderAccess(
  { post }: Pick<ProductCommands, 'post'>,
  sessionId?: string,
): Promise<BrowserProviderAccess> {
  if (sessionId !== undefined && !isUuidText(sessionId)) throw new Error('Browser Provider session identity is invalid')
  const path = `${AGENT_RUNTIME_CHAT_BASE_PATH}/browser-provider-ticket`
  // A null id asks for a new session. The type argument is a promise to the compiler and checks
  // nothing, hence the tests below.
  const access = await post<BrowserProviderAccess>(path, { browser_session_id: sessionId ?? null })
  const { browser_session_id, access_ticket, expires_at } = access
  // URL.parse returns null for a malformed address and doesn't throw.
  const gateway = URL.parse(access.gateway_url)
  if (!gateway) throw new Error('Browser Provider Gateway URL is invalid')
  // A new session may come back with any UUID, a requested one only with its own.
  const isOwn = isUuidText(browser_session_id) && (!sessionId || browser_session_id === sessionId)
  // String() turns a missing ticket into 'undefined', which lacks the prefix. An unreadable date
  // parses to NaN, and no comparison with NaN holds, so it counts as expired.
  const isTicket = String(access_ticket).startsWith(TICKET_PREFIX) && Date.parse(expires_at) > Date.now()
  if (!isOwn || !isTicket || !isGateway(gateway)) {
    throw new Error('Browser Provider access violates Gateway authority')
  }
  return access
}

/**
 * The path must match exactly, so a trailing slash fails, as does a query such as '?a=1'.
 */
function isGateway({ protocol, username, password, pathname, search, hash }: URL): boolean {
  const isPlain = [username, password, search, hash].every((part) => part === '')
  return (protocol === 'ws:' || protocol === 'wss:') && pathname === GATEWAY_PATH && isPlain
}
