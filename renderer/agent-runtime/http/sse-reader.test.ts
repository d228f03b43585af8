/*
 * Feeds the event reader by hand and looks at the events, the failures and the warnings that come
 * out. Most cases use one helper that opens a stream and collects its log, and the simpler ones
 * send all pieces at once and gather the events. Silence and sleep are played with a fake clock,
 * and the message that ends a stream is also decoded by itself.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { findSseEventBoundary, readSseEvents, type SseEvent, type SseOptions } from './sse-reader.ts'
import { decodeSseStreamEnd, sseStreamEndError } from './stream-end.ts'

// Also restores the real clock when a test with fake timers fails halfway.
afterEach(() => void vi.useRealTimers())

const encoder = new TextEncoder()

/** A reply whose pieces the test sends. */
function aStream(options: Partial<SseOptions> = {}) {
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>()
  const writer = writable.getWriter()
  const over = new AbortController()
  const warnings: Record<string, unknown>[] = []
  const logger = { warn: (_message: string, fields: Record<string, unknown>) => void warnings.push(fields) }
  const events = readSseEvents(readable, over.signal, logger, { streamName: 'news', ...options })
  const send = (piece: string | Uint8Array) => {
    // Not awaited, because a write waits until somebody reads, and eventsOf sends everything
    // before it reads. Writes that fail after the reader has left are ignored.
    writer.write(typeof piece === 'string' ? encoder.encode(piece) : piece).catch(() => {})
  }
  return { events, over, warnings, send, end: () => void writer.close().catch(() => {}) }
}

async function eventsOf(pieces: (string | Uint8Array)[]): Promise<SseEvent[]> {
  const { events, send, end } = aStream()
  pieces.forEach(send)
  end()
  return Array.fromAsync(events)
}

const message = (data: string) => ({ event: 'message', data })

// In the first row a blank line of two CRLF pairs is spread over three pieces, and "c" comes out
// only because the stream ends. In the second, one space after the colon is dropped, a bare "data"
// adds an empty line and "retry" is ignored. The last row cuts a two-byte character in the middle.
test.each<[string, (string | Uint8Array)[], SseEvent[]]>([
  [
    'both kinds of line breaks, wherever they are cut',
    ['data: a\r', '\n\r', '\ndata: b\n', '\ndata:c'],
    [message('a'), message('b'), message('c')],
  ],
  [
    'names, ids and several lines of data',
    ['event: news\nid: 7\nretry: 9\ndata:  a\ndata\ndata: b:c\n\n'],
    [{ event: 'news', id: '7', data: ' a\n\nb:c' }],
  ],
  ['no event without data', [': hello\n\nevent: news\nid: 1\n\n'], []],
  [
    'a character that arrives in two pieces',
    [encoder.encode('data: é').slice(0, -1), new Uint8Array([0xa9])],
    [message('é')],
  ],
])('reads %s', async (_, pieces, expected) => {
  expect(await eventsOf(pieces)).toEqual(expected)
})

test('finds the first blank line of either kind', () => {
  // The index is where the event ends and the length is what to skip: 1 + 4 = 5 is the place of
  // "b".
  expect(findSseEventBoundary('a\r\n\r\nb\n\n')).toEqual({ index: 1, length: 4 })
  expect(findSseEventBoundary('a\n\nb\r\n\r\n')).toEqual({ index: 1, length: 2 })
  expect(findSseEventBoundary('a\nb')).toBeUndefined()
})

test('holds a large event, but not one without end', async () => {
  const megabyte = 'x'.repeat(1024 * 1024)
  // Eight pieces and "data:" make 8 MiB and 5 characters, within the limit of 9 MiB. The ninth
  // exceeds it by 5, so the blank line after it comes too late.
  const pieces = ['data:', ...Array<string>(8).fill(megabyte)]
  expect((await eventsOf(pieces))[0]!.data).toHaveLength(8 * 1024 * 1024)
  await expect(eventsOf([...pieces, megabyte, '!\n\n'])).rejects.toThrow('exceeded the bounded client buffer')
})

const end = {
  schema_version: 'quillstead.sse-stream-end.v1',
  reason: 'source_closed',
  retryable: true,
  stream_id: '00000000-0000-4000-8000-000000000001',
}

test('warns of a stream that ends without a word', async () => {
  // An end with an unknown reason is still handed out as an event, but doesn't count as an
  // explanation.
  for (const [reason, warnings] of [
    ['source_closed', 0],
    ['tired', 1],
  ] as const) {
    const stream = aStream()
    stream.send(`event: stream_end\ndata: ${JSON.stringify({ ...end, reason })}\n\n`)
    stream.end()
    expect(await Array.fromAsync(stream.events)).toHaveLength(1)
    expect(stream.warnings).toHaveLength(warnings)
  }
})

test('a stream that falls silent fails; one whose computer has slept is only interrupted', async () => {
  vi.useFakeTimers()
  const silent = aStream()
  // The handler is attached at once, since the rejection happens while the timers are being
  // advanced.
  const failure = silent.events.next().catch((error: unknown) => error)
  // The watchdog looks every 5 seconds, so its ninth look falls on 45,000 ms, one millisecond
  // after this.
  await vi.advanceTimersByTimeAsync(44_999)
  expect(silent.warnings).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(await failure).toMatchObject({ name: 'AgentRuntimeSseLivenessError', timeoutMs: 45_000 })
  expect(silent.warnings).toMatchObject([{ classification: 'stream_disconnected', connectedDurationMs: 45_000 }])

  const asleep = aStream()
  const interruption = asleep.events.next().catch((error: unknown) => error)
  // Moves the clock without firing timers, as sleep does. The next tick, due after 5000 ms, sees
  // 65,000 and thus a lag of 60,000; the lag is tested before the time-out, which has passed as
  // well.
  vi.setSystemTime(Date.now() + 60_000)
  await vi.advanceTimersByTimeAsync(5000)
  expect(await interruption).toMatchObject({ reason: 'host_inactive', timerLagMs: 60_000 })
  expect(asleep.warnings).toEqual([])
})

test('whoever leaves closes the request, without any warning', async () => {
  const cancelTransport = vi.fn<(failure: unknown) => void>()
  const aborted = aStream({ cancelTransport })
  const next = aborted.events.next()
  aborted.over.abort(new Error('enough'))
  await expect(next).rejects.toThrow('enough')
  expect(cancelTransport).toHaveBeenCalledOnce()

  const left = aStream({ cancelTransport })
  // Both events arrive in one piece, so the second is already cut out when the loop is left.
  left.send('data: a\n\ndata: b\n\n')
  for await (const event of left.events) {
    expect(event.data).toBe('a')
    break
  }
  // Leaving the loop is no failure, so there is none to hand on.
  expect(cancelTransport).toHaveBeenLastCalledWith(undefined)
  expect([...aborted.warnings, ...left.warnings]).toEqual([])
})

test('takes only the end of the very stream', () => {
  const headers = (id: string) => new Response(null, { headers: { 'x-quillstead-stream-id': id } })
  const text = JSON.stringify({ ...end, ticket_expires_at_ms: null })
  expect(sseStreamEndError(headers(end.stream_id), text)).toMatchObject({
    code: 'sse_stream_source_closed',
    retryable: true,
  })
  // Without the header there is no id to compare, and the end is accepted; a different id is
  // refused.
  expect(sseStreamEndError(new Response(), text)).toMatchObject({ end: { reason: 'source_closed' } })
  expect(() => sseStreamEndError(headers('another'), text)).toThrow('crossed its stream identity boundary')
  for (const ticket_expires_at_ms of [-1, 1.5]) {
    expect(() => decodeSseStreamEnd(JSON.stringify({ ...end, ticket_expires_at_ms }))).toThrow('ticket expiry')
  }
})
