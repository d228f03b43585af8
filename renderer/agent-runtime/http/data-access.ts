/*
 * Gets short-lived tickets by POST, keeps the latest for each conversation, and sends it as a
 * bearer token with requests to the data edge. The state is one map of roads, each with a
 * generation, the first tenant, the current ticket and the request under way. Renewal puts a new
 * road in the map instead of changing the old one; a request still under way then finds that its
 * road has been replaced and fails. Each `DataReply` carries its generation, which can later be
 * compared with `generationOf`.
 */
import { isUuidText } from '@quillstead/types/uuid'
import { memberOf, statusOf } from '../../shell/diagnostics/thrown-values.ts'
import { abortableRead } from '../../shell/support/abortable-read.ts'
import { acceptRuntimeSchemaVersion } from '../port/error-reply.ts'
import { AgentRuntimeConversationUnavailableError, AgentRuntimeDataAuthorityError } from '../port/errors.ts'
import { AGENT_RUNTIME_CHAT_BASE_PATH, type ProductCommands } from './command-transport.ts'
import type { ServiceFetch } from './product-file-port.ts'
import type { ResolveDataEdgeUrl } from './workspace-files.ts'

/** Entitles to read one conversation from the data edge for a short while. */
export interface RuntimeDataTicket {
  schema_version: string
  tenant_id: string
  conversation_id: string
  /**
   * If present, a positive integer below 2^64, kept as text because a number is exact only up to
   * 2^53.
   */
  home_epoch?: string
  data_edge_url: string
  access_ticket: string
  expires_at: string
}

export interface DataReply {
  response: Response
  access: RuntimeDataTicket
  /** Of the conversation's road to its data, when this reply was asked for. */
  generation: number
}

export interface DataAccessDependencies {
  commands: Pick<ProductCommands, 'post'>
  dataFetch: ServiceFetch
  resolveDataEdgeUrl: ResolveDataEdgeUrl
  /** The conversation is gone, or has never been. */
  onUnavailable(conversationId: string): void
}

/**
 * A kept ticket with 30 seconds or less to go is not handed out again, lest it expire on the way.
 */
const MIN_TICKET_LIFE_MS = 30_000

/** The tickets by which conversations are read. One request at a time gets a new one, for all who wait for it. */
export class RuntimeDataAccess {
  readonly #dependencies: DataAccessDependencies
  readonly #roads = new Map<string, Road>()

  constructor(dependencies: DataAccessDependencies) {
    this.#dependencies = dependencies
  }

  /** Moves when whatever was asked for before must no longer count. */
  generationOf(conversationId: string): number {
    // Asking about an unknown conversation also creates its road, at generation 0.
    return this.#roadOf(conversationId).generation
  }

  async ticket(conversationId: string, signal?: AbortSignal): Promise<RuntimeDataTicket> {
    const road = this.#roadOf(conversationId)
    const { ticket } = road
    if (ticket && Date.parse(ticket.expires_at) - Date.now() > MIN_TICKET_LIFE_MS) return ticket
    road.request ??= this.#request(conversationId, road)
    // The shared request doesn't get the signal. Whoever aborts ends only their own wait, and the
    // others still receive the ticket.
    return abortableRead(road.request, signal)
  }

  /** Another ticket, whose generation makes all that is under way void. */
  renew(conversationId: string, signal?: AbortSignal): Promise<RuntimeDataTicket> {
    const { tenantId, generation } = this.#roadOf(conversationId)
    // The tenant is carried over, so the next ticket is still held to it. The old ticket and
    // request stay behind, which forces `ticket` to ask anew.
    this.#roads.set(conversationId, { tenantId, generation: generation + 1 })
    return this.ticket(conversationId, signal)
  }

  /** Unless others have another one by now. */
  drop(conversationId: string, { access_ticket }: RuntimeDataTicket): void {
    const road = this.#roadOf(conversationId)
    // A late refusal of an old ticket must not throw away the fresh one that another caller has
    // stored meanwhile.
    if (road.ticket?.access_ticket === access_ticket) road.ticket = undefined
  }

  /** Asks the data edge. A ticket that it refuses is renewed once. */
  async fetch(conversationId: string, path: string, init: RequestInit): Promise<DataReply> {
    const { dataFetch, resolveDataEdgeUrl } = this.#dependencies
    // The second pass returns whatever comes, even another 401. It sends `init` again, so a body
    // in it must be one that can be sent twice.
    for (let isSecondTry = false; ; isSecondTry = true) {
      const access = await this.ticket(conversationId, init.signal ?? undefined)
      // Read before the request goes out. If `renew` runs during the fetch, the reply still shows
      // the older generation.
      const generation = this.generationOf(conversationId)
      const headers = new Headers(init.headers)
      headers.set('Authorization', `Bearer ${access.access_ticket}`)
      const edge = resolveDataEdgeUrl(access.data_edge_url)
      if (!edge) throw new Error('Agent Runtime Data Edge URL resolver returned no URL')
      const response = await dataFetch(edge + path, { ...init, headers })
      if (response.status !== 401 || isSecondTry) return { response, access, generation }
      // Leaves the generation alone, so other replies under way keep counting.
      this.drop(conversationId, access)
    }
  }

  #roadOf(conversationId: string): Road {
    const known = this.#roads.get(conversationId)
    if (known) return known
    const road = { generation: 0 }
    this.#roads.set(conversationId, road)
    return road
  }

  async #request(conversationId: string, road: Road): Promise<RuntimeDataTicket> {
    const path = `${AGENT_RUNTIME_CHAT_BASE_PATH}/conversations/${encodeURIComponent(conversationId)}`
    try {
      const ticket = await this.#dependencies.commands.post<RuntimeDataTicket>(`${path}/runtime-data-ticket`, {})
      // After a renewal this answer belongs to an older generation and must not be stored.
      if (this.#roads.get(conversationId) !== road) throw authorityError(SUPERSEDED)
      if (!isTicketFor(conversationId, ticket)) throw authorityError(FOREIGN_CONVERSATION)
      if (road.tenantId && road.tenantId !== ticket.tenant_id) throw authorityError(FOREIGN_TENANT)
      road.tenantId = ticket.tenant_id
      road.ticket = ticket
      return ticket
    } catch (error) {
      // Other failures leave the road in place, and the next call of `ticket` can ask again.
      if (statusOf(error) !== 404) throw error
      this.#roads.set(conversationId, { generation: this.generationOf(conversationId) + 1 })
      this.#dependencies.onUnavailable(conversationId)
      const body = memberOf(error, 'data') ?? memberOf(error, 'body') ?? memberOf(error, 'details')
      throw new AgentRuntimeConversationUnavailableError(conversationId, body)
    } finally {
      // Also after a failure, or later callers would be given the same rejected promise.
      road.request = undefined
    }
  }
}

/** How a conversation's data are reached. */
interface Road {
  generation: number
  /** Of the first ticket. No later one may be for another tenant. */
  tenantId?: string
  ticket?: RuntimeDataTicket
  request?: Promise<RuntimeDataTicket>
}

const SUPERSEDED = 'Agent Runtime data ticket request was superseded by a newer recovery generation'
const FOREIGN_CONVERSATION = 'Agent Runtime data ticket violates Conversation ownership'
const FOREIGN_TENANT = 'Agent Runtime refreshed data ticket crossed tenant ownership'

function authorityError(message: string): Error {
  return new AgentRuntimeDataAuthorityError(message)
}

function isTicketFor(conversationId: string, ticket: RuntimeDataTicket | null): boolean {
  if (typeof ticket !== 'object' || !ticket) return false
  const { home_epoch, data_edge_url, access_ticket, expires_at } = ticket
  // An `expires_at` that can't be parsed would make the freshness test in `ticket` compare NaN,
  // and the ticket would never be reused.
  return (
    acceptRuntimeSchemaVersion(ticket) &&
    isUuidText(ticket.tenant_id) &&
    ticket.conversation_id === conversationId &&
    (home_epoch === undefined || isPositiveU64(home_epoch)) &&
    [data_edge_url, access_ticket].every((text) => typeof text === 'string' && text) &&
    !Number.isNaN(Date.parse(expires_at))
  )
}

function isPositiveU64(text: unknown): boolean {
  // 2^64 - 1 is 18446744073709551615, which has 20 digits, so the pattern allows 20 and the
  // comparison refuses larger ones such as 99999999999999999999. "0" and "007" fail at their first
  // digit.
  return typeof text === 'string' && /^[1-9]\d{0,19}$/.test(text) && BigInt(text) < 2n ** 64n
}
