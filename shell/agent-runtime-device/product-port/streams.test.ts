/*
 * Runs the port's three subscriptions against handlers that play the device. The cases cover when
 * a stream opens, what ends it, and how each kind of change is translated or refused. Most of them
 * gather a stream with collect, which keeps the items that came before an error, so a test can
 * check both.
 */
import type { DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import { LIVE } from '@quillstead/agent-device/src/handlers'
import { id, TIME, uuid } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { expect, test, vi } from 'vitest'
import { CONVERSATION, createTestPort, CURSOR_TEXT, ledgerRecord, TENANT } from './port.fixture.ts'

const tenantId = { value: TENANT }
const conversationId = { value: CONVERSATION }
/**
 * The position that CURSOR_TEXT must decode to. Sequence 9 is the last one seen, so the records
 * below go on with 10 and 11.
 */
const latestCursor = { conversationId, homeEpoch: 1n, afterConversationSeq: 9n }
/**
 * Returns the error instead of throwing it, as a rejection would lose the items already read. The
 * error key is absent when the stream ended normally.
 */
async function collect(items: AsyncIterable<object>): Promise<{ items: object[]; error?: unknown }> {
  const collected: object[] = []
  try {
    for await (const item of items) collected.push(item)
    return { items: collected }
  } catch (error) {
    return { items: collected, error }
  }
}

test('records come one by one, after the word that the stream is live', async () => {
  const events: string[] = []
  const asked = vi.fn()
  const port = createTestPort({
    async *subscribeConversationRecords(request) {
      asked(request.cursor)
      // LIVE isn't a record: it must surface as the onConnected call and not as an item.
      yield LIVE
      yield ledgerRecord(10n)
      yield ledgerRecord(11n)
    },
  })
  const onConnected = () => void events.push('live')
  const records = port.subscribeRecords(CONVERSATION, CURSOR_TEXT, undefined, { onConnected })
  // Calling subscribeRecords alone doesn't reach the device. The handler runs once the loop asks
  // for an item.
  expect(asked).not.toHaveBeenCalled()
  for await (const { record_id } of records) events.push(record_id)
  expect(asked.mock.calls).toMatchObject([[latestCursor]])
  // Both records come from the fixture with the same record id, so this proves their number and
  // that 'live' came first, but not their order.
  expect(events).toEqual(['live', uuid(1), uuid(1)])
})

test('a bad cursor is refused at the call', () => {
  // The cursor belongs to CONVERSATION, so it's bad for any other id. Nothing is iterated here,
  // which proves that the call itself throws.
  expect(() => createTestPort({}).subscribeRecords(uuid(99), CURSOR_TEXT)).toThrow(
    expect.objectContaining({ code: 'INVALID_CURSOR' }),
  )
})

test('leaving the loop ends the stream on the device, and so does the signal', async () => {
  const ended = vi.fn()
  const port = createTestPort({
    async *subscribeConversationRecords(_request, { signal }) {
      signal.addEventListener('abort', ended)
      yield ledgerRecord(10n)
      // Keeps the device's stream open after one record, so that only the reader or the signal can
      // end it.
      await new Promise((resolve) => signal.addEventListener('abort', resolve))
    },
  })
  for await (const _ of port.subscribeRecords(CONVERSATION, CURSOR_TEXT)) break
  // The abort reaches the handler some time after the loop has ended, so the count has to be
  // awaited.
  await vi.waitFor(() => expect(ended).toHaveBeenCalledTimes(1))

  const abort = new AbortController()
  const reading = collect(port.subscribeRecords(CONVERSATION, CURSOR_TEXT, abort.signal))
  // The delay leaves time for the first record, which is why one item is expected beside the
  // CANCELLED error.
  setTimeout(() => abort.abort(), 10)
  expect(await reading).toMatchObject({ items: [{}], error: { code: 'CANCELLED' } })
  await vi.waitFor(() => expect(ended).toHaveBeenCalledTimes(2))
})

/**
 * Lifecycle 1 on the wire is 'active' in the product record, as the next test expects.
 */
const summary = { tenantId, conversationId, kind: 1, lifecycle: 1, latestCursor, createdAt: TIME, updatedAt: TIME }
const follow = (changes: object[]) =>
  collect(
    createTestPort({
      async *subscribeConversationCatalog() {
        yield* changes
      },
    }).subscribeConversationCatalog(),
  )

test('changes of the catalog are new states, removals and the word that some were lost', async () => {
  const { items } = await follow([
    { resyncRequired: true },
    { conversationId, conversation: summary },
    { conversationId, removed: true },
  ])
  expect(items).toMatchObject([
    { resync_required: true, removed: false },
    { conversation_id: CONVERSATION, conversation: { lifecycle: 'active' }, resync_required: false, removed: false },
    { conversation_id: CONVERSATION, resync_required: false, removed: true },
  ])
})

// The first six rows break the shape of a change: a resync that names a conversation, a removal
// without an id, both a state and a removal, neither of them, a state without an id, and a
// malformed id. The last two are well formed but belong to another conversation or tenant, hence
// the other code.
test.each([
  [{ resyncRequired: true, conversationId }, 'INVALID_CONVERSATION_CATALOG_CHANGE'],
  [{ removed: true }, 'INVALID_CONVERSATION_CATALOG_CHANGE'],
  [{ conversationId, removed: true, conversation: summary }, 'INVALID_CONVERSATION_CATALOG_CHANGE'],
  [{ conversationId }, 'INVALID_CONVERSATION_CATALOG_CHANGE'],
  [{ conversation: summary }, 'INVALID_CONVERSATION_CATALOG_CHANGE'],
  [{ conversationId: { value: 'A' }, removed: true }, 'INVALID_CONVERSATION_CATALOG_CHANGE'],
  [{ conversationId: id(99), conversation: summary }, 'CONVERSATION_AUTHORITY_MISMATCH'],
  [{ conversationId, conversation: { ...summary, tenantId: id(99) } }, 'CONVERSATION_AUTHORITY_MISMATCH'],
])('the change %# ends the stream behind the good ones', async (bad, code) => {
  // The bad change stands between two good ones. One collected item means that the first was
  // delivered and that nothing was read past the error.
  const { items, error } = await follow([{ resyncRequired: true }, bad, { resyncRequired: true }])
  expect(items).toHaveLength(1)
  expect(error).toMatchObject({ code })
})

const catalogSummary = {
  ...summary,
  controlHome: { home: { case: 'cloud', value: {} } },
  homeEpoch: 1n,
  lastUserVisibleActivityAt: TIME,
  metadataUpdatedAt: TIME,
  execution: { root: {}, child: {}, pursuit: {} },
  actionRequired: {},
  unread: {},
}

// A string as the second value is the code of the expected error, and an object is the expected
// item without its position.
test.each([
  [
    { case: 'upsert', value: catalogSummary },
    { kind: 'upsert', conversation: { conversation_id: CONVERSATION } },
  ],
  [
    { case: 'remove', value: conversationId },
    { kind: 'remove', conversation_id: CONVERSATION },
  ],
  [{ case: 'resyncRequired', value: true }, { kind: 'resync_required' }],
  [{ case: 'resyncRequired', value: false }, 'INVALID_CONVERSATION_CATALOG_CHANGE'],
  [{ case: 'remove', value: { value: 'A' } }, 'INVALID_CONVERSATION_CATALOG_CHANGE'],
  [{ case: undefined }, 'INVALID_CONVERSATION_CATALOG_CHANGE'],
  [{ case: 'upsert', value: { ...catalogSummary, tenantId: id(99) } }, 'CONVERSATION_AUTHORITY_MISMATCH'],
])('the second catalog gives for %# %o', async (change, expected) => {
  async function* subscribeConversationCatalogV2() {
    // The position is a bigint on the wire and must come out as the string '7'.
    yield { latestPosition: 7n, change }
  }
  const port = createTestPort({ subscribeConversationCatalogV2 } as DeviceHandlers)
  const { items, error } = await collect(port.subscribeConversationCatalogV2('active'))
  if (typeof expected === 'string') expect(error).toMatchObject({ code: expected })
  else expect(items).toMatchObject([{ latest_position: '7', ...expected }])
})

test('a wrong lifecycle shows with the first item', async () => {
  // This call doesn't throw. The refusal waits until collect asks for the first item.
  const items = createTestPort({}).subscribeConversationCatalogV2('deleted')
  expect((await collect(items)).error).toMatchObject({ code: 'INVALID_LIST_CONVERSATION_CATALOG_V2_REQUEST' })
})
