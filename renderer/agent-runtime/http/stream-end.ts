import { isJsonObject } from '@quillstead/types/json-object'
import { isUuidText } from '@quillstead/types/uuid'
import { AgentRuntimeDataAuthorityError, AgentRuntimeSseStreamEndError, type SseStreamEnd } from '../port/errors.ts'

export const SSE_STREAM_END_REASONS: readonly unknown[] = [
  'ticket_expired',
  'source_closed',
  'upstream_closed',
  'runtime_error',
  'internal_error',
] satisfies SseStreamEnd['reason'][]

/** Names a stream for the service's own log. */
const STREAM_ID_HEADER = 'x-quillstead-stream-id'

/** Reads the last event of a stream. */
export function decodeSseStreamEnd(text: string): SseStreamEnd {
  const end: unknown = JSON.parse(text)
  if (!isJsonObject(end) || !isStreamEnd(end)) throw new Error('Agent Runtime SSE terminal event is invalid')
  const { ticket_expires_at_ms: expiry } = end
  if (expiry != null && !(Number.isSafeInteger(expiry) && expiry >= 0)) {
    throw new Error('Agent Runtime SSE terminal ticket expiry is invalid')
  }
  return end
}

function isStreamEnd(value: object): value is SseStreamEnd {
  const { schema_version, reason, retryable, stream_id } = value as Record<string, unknown>
  return (
    schema_version === 'quillstead.sse-stream-end.v1' &&
    SSE_STREAM_END_REASONS.includes(reason) &&
    typeof retryable === 'boolean' &&
    isUuidText(stream_id)
  )
}

/** Nothing for every other event, and for an end that breaks its rules. */
export function sseStreamEndReason(event: string, data: string): SseStreamEnd['reason'] | undefined {
  if (event !== 'stream_end') return undefined
  try {
    return decodeSseStreamEnd(data).reason
  } catch {
    return undefined
  }
}

/** For whoever follows the stream, to throw. */
export function sseStreamEndError({ headers }: Response, data: string): AgentRuntimeSseStreamEndError {
  const end = decodeSseStreamEnd(data)
  const streamId = headers.get(STREAM_ID_HEADER)
  if (streamId && streamId !== end.stream_id) {
    throw new AgentRuntimeDataAuthorityError('Agent Runtime SSE terminal event crossed its stream identity boundary')
  }
  return new AgentRuntimeSseStreamEndError(end)
}

/** What the log says about a stream, so that the service's own log can be searched for it. */
export interface SseDiagnostics {
  streamName: string
  connectionId?: string
  requestId?: string
  edgeRay?: string
  endpointOrigin?: string
  /** Milliseconds since the epoch, or an ISO time. */
  ticketExpiresAt?: string
}

export function sseResponseDiagnostics(
  { headers, url }: Response,
  streamName: string,
  ticketExpiresAt?: string,
): SseDiagnostics {
  return {
    streamName,
    connectionId: headers.get(STREAM_ID_HEADER) ?? undefined,
    requestId: headers.get('x-request-id') ?? undefined,
    edgeRay: headers.get('cf-ray') ?? undefined,
    endpointOrigin: URL.parse(url)?.origin,
    ticketExpiresAt: headers.get('x-quillstead-stream-expires-at') ?? ticketExpiresAt,
  }
}

/** Only what is known. */
export function sseDiagnosticFields({
  streamName,
  connectionId,
  requestId,
  edgeRay,
  endpointOrigin,
  ticketExpiresAt,
}: SseDiagnostics): Record<string, unknown> {
  const known = { streamName, connectionId, requestId, edgeRay, endpointOrigin, ticketExpiresAt }
  const fields: Record<string, unknown> = Object.fromEntries(Object.entries(known).filter(([, value]) => value))
  const expiry = ticketExpiresAt ? timeOf(ticketExpiresAt) : Number.NaN
  return Number.isNaN(expiry) ? fields : { ...fields, ticketRemainingMs: expiry - Date.now() }
}

function timeOf(text: string): number {
  const milliseconds = Number(text)
  return Number.isNaN(milliseconds) ? Date.parse(text) : milliseconds
}
