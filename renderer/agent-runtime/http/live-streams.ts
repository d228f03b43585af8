/*
 * Opens server-sent event streams and yields what they carry: records of one conversation, fetched
 * from the data edge with a ticket, and changes of the conversation catalog, fetched directly.
 * Both kinds link the caller's signal, check the reply, decode matching events and throw when an
 * event ends the stream; `finally` disposes of the link even if the consumer leaves early. When
 * the host falls asleep, a record stream fails, while a catalog stream starts over once the host
 * is awake. The catalog streams share one outage logger.
 */
import { decodeRecord } from '@quillstead/agent-runtime-product-client/page'
import type { ProductConversationCatalogChangeV2 } from '@quillstead/types/conversation-catalog'
import type { ConversationLifecycle } from '@quillstead/types/conversations'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { CatalogPort, RecordPort } from '@quillstead/types/product-port'
import { throwIfReadAborted } from '../../shell/support/abortable-read.ts'
import { AgentRuntimeStreamError, type ProductStreamErrorDetails } from '../port/errors.ts'
import { assertAuthority, assertRecordAuthority } from './authority-checks.ts'
import {
  type ConversationCatalogChange,
  decodeConversationCatalogChange,
  decodeConversationCatalogV2Change,
} from './catalog-changes.ts'
import { AGENT_RUNTIME_CHAT_BASE_PATH } from './command-transport.ts'
import type { RuntimeDataAccess } from './data-access.ts'
import { cursorErrorEnvelope, httpErrorFrom, readErrorBody } from './error-replies.ts'
import {
  linkAbortSignal,
  retryWhileHostInactive,
  runWhileHostActive,
  type SubscriptionLifecycle,
} from './host-lifecycle.ts'
import type { ServiceFetch } from './product-file-port.ts'
import { readSseEvents, type SseEvent, type SseOptions, type StreamLogger } from './sse-reader.ts'
import { sseResponseDiagnostics, sseStreamEndError } from './stream-end.ts'

export interface LiveStreamDependencies {
  dataAccess: RuntimeDataAccess
  /** For the catalog. */
  catalogFetch: ServiceFetch | undefined
  /**
   * Without one, streams run at once and are not suspended.
   */
  lifecycle: SubscriptionLifecycle | undefined
  logger: StreamLogger
}

export interface LiveStreams extends Pick<RecordPort, 'subscribeRecords'>, CatalogPort {
  subscribeConversationCatalog(signal: AbortSignal): AsyncIterable<ConversationCatalogChange>
}

const EVENT_STREAM = 'text/event-stream'

/** What happens on the service, as it happens. Nothing is sent before the first item is asked for. */
export function createLiveStreams({
  dataAccess,
  catalogFetch,
  lifecycle,
  logger,
}: LiveStreamDependencies): LiveStreams {
  // Lives outside the single attempts, so a retry still knows that its outage has been logged.
  const outages = new StreamOutageLogger(logger)

  async function* followRecords(
    conversationId: string,
    cursor: string,
    signal: AbortSignal,
    onConnected?: () => void,
  ): AsyncGenerator<ProductLedgerRecord, void, undefined> {
    const link = linkAbortSignal(signal)
    try {
      const path = `/conversations/${encodeURIComponent(conversationId)}/records:subscribe`
      const headers = { Accept: EVENT_STREAM, 'Last-Event-ID': cursor }
      // The cursor travels twice: escaped in the query, and in `Last-Event-ID`, the header by
      // which event streams resume.
      const query = new URLSearchParams({ cursor })
      const init = { headers, signal: link.signal }
      // A first 401 has already been answered with a new ticket in there. One that comes back here
      // is final and is handled as a failure below.
      const { response, access } = await dataAccess.fetch(conversationId, `${path}?${query}`, init)
      if (!response.ok || !response.body) {
        const body = await readErrorBody(response)
        // Tells a cursor that can't be resumed from any other refusal, so the caller can recover
        // instead of just trying again.
        const recovery = cursorErrorEnvelope(body)
        throw recovery ? new AgentRuntimeStreamError(recovery) : httpErrorFrom(response, body, RECORDS_FAILURE)
      }
      // The prefix test lets parameters pass, as in "text/event-stream; charset=utf-8". A missing
      // header gives undefined and fails.
      const mediaType = response.headers.get('Content-Type')?.toLowerCase()
      assertAuthority(mediaType?.startsWith(EVENT_STREAM) === true, NO_STREAM)
      // The caller may have left while the reply was coming, and `onConnected` must not be called
      // then.
      throwIfReadAborted(link.signal)
      onConnected?.()
      const options = {
        ...sseResponseDiagnostics(response, 'conversation_records', access.expires_at),
        // Whoever follows the conversation reports by itself.
        reportDisconnect: false,
        cancelTransport: link.abort,
      }
      for await (const event of readSseEvents(response.body, link.signal, logger, options)) {
        if (event.event === 'record') {
          const record = decodeRecord(decodeCanonicalBase64(event.data))
          // Both assertions stand before `yield`, so a record that fails one of them doesn't reach
          // the caller, who may resume from its cursor.
          assertAuthority(event.id === record.cursor, 'Agent Runtime SSE id does not match its Ledger cursor')
          assertRecordAuthority(record, access)
          yield record
          continue
        }
        const end = streamFailure(response, event)
        // By the local clock the ticket may still look fresh, and `ticket` would hand it out
        // again. Dropping it makes the next subscription ask for a new one.
        if (end && 'end' in end && end.end.reason === 'ticket_expired') dataAccess.drop(conversationId, access)
        if (end) throw end
      }
    } finally {
      link.dispose()
    }
  }

  async function* followCatalog<Change>(
    { path, streamName, outageName, event: changeEvent, decode, unavailable, failure }: CatalogStream<Change>,
    signal: AbortSignal,
  ): AsyncGenerator<Change, void, undefined> {
    const link = linkAbortSignal(signal)
    try {
      // Surfaces at the first `next()`, not at the subscription, since a generator's body doesn't
      // run earlier.
      if (!catalogFetch) throw new Error(unavailable)
      const response = await catalogFetch(path, { headers: { Accept: EVENT_STREAM }, signal: link.signal })
      if (!response.ok || !response.body) throw httpErrorFrom(response, await readErrorBody(response), failure)
      const options: SseOptions = {
        ...sseResponseDiagnostics(response, streamName),
        cancelTransport: link.abort,
        // Ends the outage, so that the next failure is worth a warning again.
        onActivity: () => outages.recovered(outageName),
      }
      for await (const event of readSseEvents(response.body, link.signal, outages.forStream(outageName), options)) {
        if (event.event === changeEvent) yield decode(event.data)
        else {
          const end = streamFailure(response, event)
          if (end) throw end
        }
      }
    } finally {
      link.dispose()
    }
  }

  return {
    // Doesn't retry by itself: a new attempt would start from the same `cursor` and repeat records
    // already given. The caller has to subscribe again from its latest one.
    subscribeRecords: (conversationId, cursor, signal, { onConnected } = {}) =>
      runWhileHostActive(lifecycle, signal, (inner) => followRecords(conversationId, cursor, inner, onConnected)),
    // Takes no cursor, so it can start over without anything from the caller.
    subscribeConversationCatalog: (signal) =>
      retryWhileHostInactive(lifecycle, signal, (inner) => followCatalog(CATALOG, inner)),
    subscribeConversationCatalogV2: (kind, signal) =>
      retryWhileHostInactive(lifecycle, signal, (inner) => followCatalog(catalogV2(kind), inner)),
  }
}

const RECORDS_FAILURE = 'Agent Runtime SSE 请求失败'
const NO_STREAM = 'Agent Runtime Record subscription is not an SSE response'

/**
 * All in which the catalog streams differ; `followCatalog` does the rest.
 */
interface CatalogStream<Change> {
  path: string
  streamName: string
  /**
   * Key in the outage logger. Two streams under one name would silence each other's warnings.
   */
  outageName: string
  event: string
  decode(text: string): Change
  unavailable: string
  failure: string
}

const CATALOG: CatalogStream<ConversationCatalogChange> = {
  path: `${AGENT_RUNTIME_CHAT_BASE_PATH}/conversations:subscribe`,
  streamName: 'conversation_catalog_v1',
  outageName: 'catalog_v1',
  event: 'catalog_change',
  decode: decodeConversationCatalogChange,
  unavailable: 'Agent Runtime catalog streaming transport is unavailable',
  failure: 'Agent Runtime catalog SSE 请求失败',
}

/**
 * The lifecycle is part of both names, so an outage for one lifecycle doesn't hide that of
 * another.
 */
function catalogV2(lifecycle: ConversationLifecycle): CatalogStream<ProductConversationCatalogChangeV2> {
  return {
    path: `${AGENT_RUNTIME_CHAT_BASE_PATH}/conversation-catalog:subscribe?lifecycle=${lifecycle}`,
    streamName: `conversation_catalog_v2:${lifecycle}`,
    outageName: `catalog_v2:${lifecycle}`,
    event: 'catalog_v2_change',
    decode: decodeConversationCatalogV2Change,
    unavailable: 'Agent Runtime Conversation Catalog V2 streaming transport is unavailable',
    failure: 'Agent Runtime Catalog V2 SSE 请求失败',
  }
}

/** The error behind an event that ends its stream. Other events mean nothing here. */
function streamFailure(response: Response, { event, data }: SseEvent) {
  if (event === 'stream_end') return sseStreamEndError(response, data)
  // Data that isn't JSON makes the parser throw, which ends the stream too.
  if (event === 'runtime_error') return new AgentRuntimeStreamError(JSON.parse(data) as ProductStreamErrorDetails)
  return undefined
}

/** Logs one warning for each outage of a stream, however often it fails. */
export class StreamOutageLogger {
  readonly #logger: StreamLogger
  /**
   * Names of streams that have logged a warning and not recovered since.
   */
  readonly #outages = new Set<string>()

  constructor(logger: StreamLogger) {
    this.#logger = logger
  }

  /**
   * Each attempt may take a new logger, since the memory lies in the shared set and not in the
   * object returned.
   */
  forStream(name: string): StreamLogger {
    return {
      warn: (message, fields) => {
        // Of three failures in a row under "catalog_v1" only the first gets past this line; after
        // `recovered` the next one does again.
        if (this.#outages.has(name)) return
        this.#outages.add(name)
        this.#logger.warn(message, fields)
      },
    }
  }

  recovered(name: string): void {
    // Does nothing for a name without an outage, so it can be called as often as activity is seen.
    this.#outages.delete(name)
  }
}

export function decodeCanonicalBase64(text: string): Uint8Array {
  // The decoder itself also takes white space.
  if (!/^[A-Za-z0-9+/]*={0,2}$/.test(text))
    throw new Error('Agent Runtime SSE Protobuf payload is not canonical base64')
  // `atob` gives one character per byte, so "AQI=" becomes the bytes 1 and 2. It throws if the
  // length is impossible, as with a single letter.
  return Uint8Array.from(atob(text), (character) => character.charCodeAt(0))
}
