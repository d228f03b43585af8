/*
 * Tests the life of a stream subscription: a page subscribes, activates, receives events and
 * unsubscribes, or loses the stream in some other way. `createStreams` builds the real
 * subscriptions over a fake port, a recorded renderer and a clock set by hand. Tests drive the
 * source through a `TestStream` and then compare the events sent to pages, the abort signals and
 * the error codes.
 */
import { uuid } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { expect, test, vi } from 'vitest'
import { CONVERSATION, CURSOR_TEXT } from '../../agent-runtime-device/product-port/port.fixture.ts'
import type { RuntimeProductPort } from '../../agent-runtime-device/product-port/runtime-product-port.ts'
import { createStreamSubscriptions, type StreamSubscriptionDependencies } from './stream-subscriptions.ts'

/**
 * The port's side of one stream. `signal` shows whether the subscriptions have cancelled it, and
 * `connect` reports the connection, which items alone don't do.
 */
interface TestStream {
  next(item: unknown): void
  end(): void
  fail(error: unknown): void
  signal: AbortSignal
  connect(): void
}

/** A port whose streams do what the test says. */
function createStreams(options: Partial<StreamSubscriptionDependencies> = {}) {
  const opened: TestStream[] = []
  const events: [pageId: number, event: string, payload: Record<string, unknown>][] = []
  const gonePages = new Set<number>()
  const clock = { now: 1000 }
  // Counting up gives each subscription its own id, unless a test passes its own generator.
  let ids = 100

  // Catalog streams pass no second argument, so their `connect` does nothing.
  function open(signal: AbortSignal, { onConnected = () => {} } = {}): AsyncIterable<unknown> {
    // Room for 1000 items lets a test write before anyone reads.
    const { readable, writable } = new TransformStream<unknown>({}, { highWaterMark: 1000 })
    const writer = writable.getWriter()
    const stream: TestStream = {
      // Writing to a cancelled stream rejects. The catch keeps that from surfacing as an unhandled
      // rejection, because some tests write after the end on purpose.
      next: (item) => void writer.write(item).catch(() => {}),
      end: () => void writer.close().catch(() => {}),
      fail: (error) => void writer.abort(error).catch(() => {}),
      signal,
      connect: onConnected,
    }
    // Cancelling makes the reader fail, so the tests also cover that this error isn't reported to
    // the page.
    signal.addEventListener('abort', () => stream.fail(new Error('cancelled')))
    // A generator's body starts with the first read, so a stream is listed in `opened` only once
    // somebody consumes it, not when the port is called.
    return (async function* () {
      opened.push(stream)
      yield* readable
    })()
  }
  const port = {
    subscribeRecords: (_id: unknown, _cursor: unknown, signal: AbortSignal, how: object) => open(signal, how),
    subscribeConversationCatalog: (signal: AbortSignal) => open(signal),
    subscribeConversationCatalogV2: (_lifecycle: unknown, signal: AbortSignal) => open(signal),
  } as unknown as RuntimeProductPort

  const streams = createStreamSubscriptions({
    port: () => port,
    sendToRenderer(pageId, event, payload) {
      // False tells the subscriptions that the page no longer exists. Nothing is recorded for it.
      if (gonePages.has(pageId)) return false
      events.push([pageId, event, payload as Record<string, unknown>])
      return true
    },
    resolveSurfaceRenderer: () => null,
    createSubscriptionId: () => uuid(ids++),
    now: () => clock.now,
    subscriptionTombstoneTtlMs: 300_000,
    maxSubscriptionTombstones: 4096,
    ...options,
  })
  const routes = new Map<string, (payload: object) => unknown>(Object.entries(streams.routes))
  // Calls a route as page 1 unless told otherwise. The sender is `unknown` so that a test can pass
  // an invalid one.
  const call = (command: string, payload: object = {}, senderWebContentsId: unknown = 1) =>
    routes.get(`agent_runtime_product_${command}`)!({ senderWebContentsId, ...payload }) as { subscriptionId: string }

  return {
    ...streams,
    call,
    clock,
    opened,
    gonePages,
    kinds: () => events.map(([, , { kind }]) => kind),
    events,
    // Subscribes and activates, then waits for the stream to be read.
    async follow(pageId = 1): Promise<[{ subscriptionId: string }, TestStream]> {
      const subscription = call('subscribe_records', { conversationId: CONVERSATION, cursor: CURSOR_TEXT }, pageId)
      expect(call('activate_records_subscription', subscription, pageId)).toEqual({ ...subscription, active: true })
      await vi.waitFor(() => expect(opened).not.toHaveLength(0))
      // Taking the stream out leaves `opened` empty, so the next `follow` waits for its own stream
      // and can't return this one.
      return [subscription, opened.pop()!]
    },
  }
}

const code = (expected: string) => expect.objectContaining({ code: expected })

test('a page gets its records in order, and one word about the end', async () => {
  const { follow, call, events, kinds } = createStreams()
  const [subscription, stream] = await follow()
  stream.connect()
  stream.next({ seq: 1 })
  stream.next({ seq: 2 })
  stream.end()
  await vi.waitFor(() => expect(kinds()).toEqual(['connected', 'record', 'record', 'closed']))
  // Index 1 is the first record, since index 0 is the `connected` event.
  expect(events[1]).toEqual([
    1,
    'agent-runtime-records',
    {
      schemaVersion: 'quillstead.desktop.agent-runtime-record-stream.v1',
      ...subscription,
      kind: 'record',
      record: { seq: 1 },
    },
  ])
  // The stream ended by itself, yet its id is still remembered, so unsubscribing succeeds and says
  // that it came late.
  expect(call('unsubscribe_records', subscription)).toEqual({ ...subscription, released: true, alreadyReleased: true })
})

test('a failure tells the page only what it may know', async () => {
  const { follow, events } = createStreams()
  const [, trusted] = await follow()
  // The name and codes of a runtime service error, whose message and codes the page may see.
  const more = { name: 'RuntimeServiceClientError', code: 'UNAVAILABLE', runtimeCode: 'UNAVAILABLE', retryable: true }
  // The details hold a BigInt, which JSON can't represent; the page is expected to get null for
  // them.
  trusted.fail(Object.assign(new Error('Not there'), more, { details: { size: 1n } }))
  const [, foreign] = await follow()
  // An ordinary error may carry a local path in its message, so a general text replaces it. The
  // lower-case `runtimeCode` is expected to become null.
  foreign.fail(Object.assign(new Error('/home/ada'), { runtimeCode: 'lower' }))
  await vi.waitFor(() => expect(events).toHaveLength(2))
  expect(events.map(([, , { error }]) => error)).toMatchObject([
    { code: 'UNAVAILABLE', message: 'Not there', runtimeCode: 'UNAVAILABLE', retryable: true, details: null },
    { message: 'Agent Runtime record stream failed', runtimeCode: null, retryable: false },
  ])
})

test('nothing reaches a page after it has unsubscribed, gone away or shown a new document', async () => {
  const { follow, call, events, releaseSender, gonePages } = createStreams()
  const [subscription, left] = await follow()
  expect(call('unsubscribe_records', subscription)).toMatchObject({ alreadyReleased: false })
  const [, reloaded] = await follow()
  // Ends the streams page 1 has so far, but doesn't bar the page: the `follow` after it works with
  // the same page id.
  releaseSender(1)
  const [kept, after] = await follow()
  const [, lost] = await follow(2)
  gonePages.add(2)
  // The failed delivery is what reveals that page 2 is gone, and it must abort the stream.
  lost.next({})
  for (const stream of [left, reloaded]) {
    stream.connect()
    stream.next({})
  }
  // The one event that may arrive. Seeing it alone shows that the items written before it to the
  // ended streams were dropped.
  after.next({ seq: 3 })
  await vi.waitFor(() => expect(lost.signal.aborted).toBe(true))
  await vi.waitFor(() => expect(events).toHaveLength(1))
  expect(events[0]?.[2]).toMatchObject({ ...kept, record: { seq: 3 } })
  expect([left, reloaded, after].map(({ signal }) => signal.aborted)).toEqual([true, true, false])
})

test('when the device goes, active streams are closed and waiting ones vanish', async () => {
  const { follow, call, releaseAll, kinds } = createStreams()
  const waiting = call('subscribe_conversation_catalog')
  const [active] = await follow()
  releaseAll('runtime_stop')
  // Checked without waiting: `closed` is sent during `releaseAll`, and only for the active stream.
  expect(kinds()).toEqual(['closed'])
  // The waiting subscription leaves no memory, so its id is unknown, whereas the active one below
  // is still recognised as released.
  expect(() => call('activate_conversation_catalog_subscription', waiting)).toThrow(
    code('CATALOG_SUBSCRIPTION_NOT_OWNED'),
  )
  expect(call('unsubscribe_records', active)).toMatchObject({ alreadyReleased: true })
})

test('a subscription serves its page, its kind and one activation', async () => {
  const { call, follow } = createStreams()
  const [records] = await follow()
  const catalog = call('subscribe_conversation_catalog_v2', { lifecycle: 'active' })
  // `follow` has already activated it once, so a second activation is refused even for the right
  // page and kind.
  expect(() => call('activate_records_subscription', records)).toThrow(code('RECORD_SUBSCRIPTION_ALREADY_ACTIVE'))
  expect(() => call('activate_records_subscription', catalog)).toThrow(code('RECORD_SUBSCRIPTION_KIND_MISMATCH'))
  expect(() => call('activate_records_subscription', records, 2)).toThrow(code('RECORD_SUBSCRIPTION_NOT_OWNED'))
  expect(() => call('unsubscribe_conversation_catalog', records, 2)).toThrow(code('RECORD_SUBSCRIPTION_NOT_OWNED'))
  // The id isn't trimmed: one leading space makes it invalid, not merely unknown.
  expect(() => call('unsubscribe_records', { subscriptionId: ` ${records.subscriptionId}` })).toThrow(
    code('INVALID_RECORD_SUBSCRIPTION_ID'),
  )
  // A page id must be a number, so the string `'1'` is refused although it looks like page 1.
  expect(() => call('subscribe_records', {}, '1')).toThrow(code('INVALID_RECORD_SUBSCRIPTION_SENDER'))
  // Either command ends any stream of its page.
  expect(call('unsubscribe_records', catalog)).toMatchObject({ alreadyReleased: false })
})

test('ended subscriptions are remembered for a while, and not without end', () => {
  // With room for two, ending the third subscription pushes out the first, before any time has
  // passed.
  const { call, clock } = createStreams({ maxSubscriptionTombstones: 2 })
  const ended = [1, 2, 3].map(() => call('subscribe_conversation_catalog'))
  for (const subscription of ended) call('unsubscribe_records', subscription)
  const again = (subscription: object) => () => call('unsubscribe_records', subscription)
  expect(again(ended[0]!)).toThrow(code('RECORD_SUBSCRIPTION_NOT_OWNED'))
  expect(again(ended[1]!)()).toMatchObject({ alreadyReleased: true })
  // One millisecond short of the 300,000 for which an ended id is kept, so it is still known.
  clock.now += 299_999
  expect(again(ended[2]!)()).toMatchObject({ alreadyReleased: true })
  // At exactly 300,000 the id is forgotten. Asking a millisecond earlier didn't extend its time.
  clock.now += 1
  expect(again(ended[2]!)).toThrow(code('RECORD_SUBSCRIPTION_NOT_OWNED'))
})

// The generator repeats one id. It collides while the first subscription is waiting and also after
// that one has ended, because remembered ids count as taken. The error's prefix follows the kind
// being requested, not the kind that holds the id.
test('an id is given once', () => {
  const { call } = createStreams({ createSubscriptionId: () => uuid(1) })
  const first = call('subscribe_conversation_catalog')
  expect(() => call('subscribe_conversation_catalog')).toThrow(code('CATALOG_SUBSCRIPTION_ID_COLLISION'))
  call('unsubscribe_records', first)
  expect(() => call('subscribe_records')).toThrow(code('RECORD_SUBSCRIPTION_ID_COLLISION'))
})
