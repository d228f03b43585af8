import { isAbortError } from '../../shell/diagnostics/thrown-values.ts'
import { SubscriptionSuspendedError } from '../port/errors.ts'
import { readChunkWithLiveness } from './sse-liveness.ts'
import { type SseDiagnostics, sseDiagnosticFields, sseStreamEndReason } from './stream-end.ts'

/** One event of a stream of server-sent events. */
export interface SseEvent {
  /** "message" when the sender names none. */
  event: string
  id?: string
  data: string
}

export interface SseOptions extends SseDiagnostics {
  /** The longest silence. 45 seconds without it. */
  livenessTimeoutMs?: number
  onActivity?(): void
  /** Ends the request behind the stream. Called once, with the failure if there was one. */
  cancelTransport?(failure: unknown): void
  /** False for a stream whose follower reports by itself. */
  reportDisconnect?: boolean
}

export interface StreamLogger {
  warn(message: string, fields: Record<string, unknown>): void
}

/** In characters of the decoded text. */
const MAX_BUFFERED_LENGTH = 9 * 1024 * 1024
const LIVENESS_TIMEOUT_MS = 45_000

/** Cuts a reply into its events. Whoever stops reading closes the stream. */
export async function* readSseEvents(
  body: ReadableStream<Uint8Array>,
  signal: AbortSignal,
  logger: StreamLogger,
  options: SseOptions,
): AsyncGenerator<SseEvent, void, undefined> {
  const { streamName, livenessTimeoutMs = LIVENESS_TIMEOUT_MS, reportDisconnect = true } = options
  if (!(Number.isFinite(livenessTimeoutMs) && livenessTimeoutMs > 0)) {
    throw new Error('Agent Runtime SSE liveness timeout must be positive')
  }
  const reader = body.getReader()
  const decoder = new TextDecoder('utf-8', { fatal: true })
  const buffer = new SseBuffer()
  const startedAt = Date.now()
  let lastChunkAt = startedAt
  let hasEnded = false
  let hasSaidWhy = false
  let failure: unknown

  const note = (event: SseEvent) => {
    hasSaidWhy ||= sseStreamEndReason(event.event, event.data) !== undefined
    return event
  }
  const warn = (message: string, classification: string, fields: object = {}) =>
    logger.warn(message, {
      ...sseDiagnosticFields(options),
      classification,
      signalAborted: signal.aborted,
      ...fields,
    })
  const ages = () => ({ connectedDurationMs: Date.now() - startedAt, lastChunkAgeMs: Date.now() - lastChunkAt })

  try {
    while (!hasEnded && !signal.aborted) {
      const { value, done } = await readChunkWithLiveness(reader, streamName, livenessTimeoutMs, signal)
      if (value?.length) options.onActivity?.()
      lastChunkAt = Date.now()
      hasEnded = done
      for (const block of buffer.add(done ? decoder.decode() : decoder.decode(value, { stream: true }))) {
        const event = parseSseEvent(block)
        if (event) yield note(event)
      }
    }
    const last = parseSseEvent(buffer.rest())
    if (last) yield note(last)
    if (hasEnded && !signal.aborted && !hasSaidWhy) {
      warn('Agent Runtime SSE stream ended without a terminal event', 'unexpected_eof', ages())
    }
  } catch (error) {
    failure = error
    if (!signal.aborted && reportDisconnect && !(error instanceof SubscriptionSuspendedError)) {
      warn('Agent Runtime SSE stream disconnected', 'stream_disconnected', { ...describe(error), ...ages() })
    }
    throw error
  } finally {
    const problem = await closeStream(reader, hasEnded, failure, options.cancelTransport)
    if (problem !== undefined && failure === undefined && !(signal.aborted && isAbortError(problem))) {
      warn('Agent Runtime SSE reader cleanup was degraded', 'cleanup_degraded', describe(problem))
    }
  }
}

/** Nothing for a block that has no data, such as a comment. */
export function parseSseEvent(block: string): SseEvent | undefined {
  const data: string[] = []
  let event = 'message'
  let id: string | undefined
  const lines = block.split('\n')
  for (const [index, text] of lines.entries()) {
    const line = text.endsWith('\r') && index < lines.length - 1 ? text.slice(0, -1) : text
    const colon = line.indexOf(':')
    const name = colon < 0 ? line : line.slice(0, colon)
    const value = colon < 0 ? '' : line.slice(line[colon + 1] === ' ' ? colon + 2 : colon + 1)
    if (name === 'data') data.push(value)
    else if (name === 'event') event = value
    else if (name === 'id') id = value
  }
  return data.length ? { event, ...(id !== undefined && { id }), data: data.join('\n') } : undefined
}

/** The first blank line, which ends an event. */
export function findSseEventBoundary(text: string, from = 0): { index: number; length: number } | undefined {
  // Events can be megabytes long, which a regular expression would feel.
  for (let end = text.indexOf('\n', from); end >= 0; end = text.indexOf('\n', end + 1)) {
    if (text[end + 1] === '\n') return { index: end, length: 2 }
    if (end > from && text.startsWith('\r\n\r\n', end - 1)) return { index: end - 1, length: 4 }
  }
  return undefined
}

/**
 * Text that waits for the end of its event. It stays in the pieces in which it came, and only their seams are searched
 * again: one text that grew and was searched each time would take seconds for a large event.
 */
class SseBuffer {
  #pieces: string[] = []
  /** May hold the beginning of a blank line. */
  #seam = ''
  #length = 0

  /** Answers the events that are whole now. */
  add(chunk: string): string[] {
    this.#length += chunk.length
    if (this.#length > MAX_BUFFERED_LENGTH) {
      throw new Error('Agent Runtime SSE event exceeded the bounded client buffer')
    }
    const text = this.#seam + chunk
    const events: string[] = []
    let start = 0
    for (let end = findSseEventBoundary(text); end; end = findSseEventBoundary(text, start)) {
      events.push(this.#pieces.join('') + text.slice(start, end.index))
      this.#pieces = []
      start = end.index + end.length
    }
    const seamStart = Math.max(start, text.length - 3)
    this.#pieces.push(text.slice(start, seamStart))
    this.#seam = text.slice(seamStart)
    if (events.length) this.#length = text.length - start
    return events
  }

  rest(): string {
    return this.#pieces.join('') + this.#seam
  }
}

async function closeStream(
  reader: ReadableStreamDefaultReader<Uint8Array>,
  hasEnded: boolean,
  failure: unknown,
  cancelTransport: SseOptions['cancelTransport'],
): Promise<unknown> {
  let problem: unknown
  try {
    cancelTransport?.(failure)
  } catch (error) {
    problem = error
  }
  if (!hasEnded) await reader.cancel().catch((error: unknown) => (problem ??= error))
  reader.releaseLock()
  return problem
}

function describe(error: unknown): Record<string, unknown> {
  const { name, message } = error instanceof Error ? error : new Error(String(error))
  return { errorType: name, errorMessage: message }
}
