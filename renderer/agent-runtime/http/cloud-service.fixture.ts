/*
 * Builds a product client over fake transports kept in memory, and the replies a test feeds it.
 * Posts to the command transport give out numbered tickets; requests to the data edge are noted
 * and then either refused or passed to the test's `answer`. The client, the lists of what was
 * seen, sent and warned, and the changeable `service` object come back together, so that a test
 * can steer the service while the client runs. Each call makes its own set, and nothing carries
 * over between tests.
 */
import { LedgerRecordSchema } from '@quillstead/agent-protocol/records'
import { onTestFinished } from 'vitest'
import { encode, id, TIME, uuid } from '../../../packages/agent-runtime-product-client/src/messages.fixture.ts'
import { createAgentRuntimeProductClient, type ProductClientOptions } from './product-client.ts'

/** The conversation, the tenant and the epoch of the records that the shared fixtures make. */
export const CONVERSATION = uuid(3)
export const TENANT = uuid(2)

export interface SeenRequest {
  /** Method and address, without the root of the data edge. */
  asked: string
  headers: Headers
  body: unknown
  signal: AbortSignal | null | undefined
}

type Answer = Response | Promise<Response>

/**
 * A product service whose data edge answers with `answer`, but only to the last ticket that it has given out. Tickets
 * are named by their number.
 */
export function aService(answer: (request: SeenRequest) => Answer, options: Partial<ProductClientOptions> = {}) {
  const seen: SeenRequest[] = []
  const sent: { path: string; body: unknown }[] = []
  // Tests change these in mid-run. `refusesTicket` 0 refuses none, since the first ticket is
  // number 1. Fields in `ticket` replace those of the ticket reply.
  const service = { tickets: 0, refusesTicket: 0, ticket: {} as object, ticketFailure: undefined as object | undefined }
  const warnings: string[] = []

  // Only a body that is a string is parsed; anything else is noted as undefined.
  const note = (address: string, { method = 'GET', headers, body, signal }: RequestInit) => {
    const request = {
      asked: `${method} ${address.replace('https://edge.test', '')}`,
      headers: new Headers(headers),
      body: typeof body === 'string' ? (JSON.parse(body) as unknown) : undefined,
      signal,
    }
    seen.push(request)
    return request
  }
  const client = createAgentRuntimeProductClient({
    commandTransport: {
      get: async (path) => void sent.push({ path, body: undefined }),
      async post(path, body) {
        sent.push({ path, body })
        if (!path.endsWith('/runtime-data-ticket')) return {}
        // Thrown before the count rises, so a failed request uses up no ticket number.
        if (service.ticketFailure) throw service.ticketFailure
        service.tickets += 1
        return {
          schema_version: 'tavel.product.agent.v1',
          tenant_id: TENANT,
          conversation_id: CONVERSATION,
          home_epoch: '4',
          data_edge_url: 'https://edge.test',
          access_ticket: `ticket-${service.tickets}`,
          expires_at: new Date(Date.now() + 60_000).toISOString(),
          ...service.ticket,
        }
      },
    },
    async dataFetch(address, init) {
      const request = note(address, init)
      // With `refusesTicket` at 1, `Bearer ticket-1` gets a 401 without `answer` being called,
      // while the request still shows in `seen`.
      const isRefused = request.headers.get('Authorization') === `Bearer ticket-${service.refusesTicket}`
      return isRefused ? new Response('{}', { status: 401 }) : answer(request)
    },
    // Catalogue requests land in the same `seen` list, but no ticket is looked at.
    catalogFetch: async (address, init) => answer(note(address, init)),
    logger: { warn: (message) => void warnings.push(message) },
    ...options,
  })
  // Whatever a test starts with this signal is aborted when the test ends, even if it fails.
  const over = new AbortController()
  onTestFinished(() => over.abort())
  return { client, service, seen, sent, warnings, signal: over.signal }
}

/** A record as a stream brings it. */
export function recordEvent(sequence: bigint, part: object = {}): string {
  // `part` replaces whole fields at the top level; nothing nested is merged.
  const record = {
    schemaVersion: 'quillstead.ledger-record.v1',
    recordId: id(1),
    tenantId: id(2),
    conversationId: id(3),
    conversationSeq: sequence,
    homeEpoch: 4n,
    occurredAt: TIME,
    committedAt: TIME,
    correlationId: id(5),
    payloadHash: { value: new Uint8Array(32) },
    payload: { case: 'domainEvent' as const, value: { event: { case: 'runStarted' as const, value: {} } } },
    ...part,
  }
  return btoa(String.fromCharCode(...encode(LedgerRecordSchema, record)))
}

/**
 * The blank line ends each event. `init` is spread last, so `headers` given there replace the
 * content type altogether.
 */
export function eventStream(events: readonly (readonly [event: string, data: string, id?: string])[], init?: object) {
  const text = events.map(([event, data, id]) => `event: ${event}\n${id ? `id: ${id}\n` : ''}data: ${data}\n\n`)
  return new Response(text.join(''), { headers: { 'Content-Type': 'TEXT/event-stream; charset=utf-8' }, ...init })
}
