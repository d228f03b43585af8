/*
 * Plays the device against a ConversationCatalogStore and checks the snapshots that come of it. A
 * test opens a store, then answers its page requests and tells it changes one by one, and so
 * decides in which order they meet. Requests are answered oldest first, which makes the order of
 * asking matter. Positions are small numbers that show which page or change is the newer one. The
 * port, the promise that ends a retry's wait and the list of delays are shared with the helpers
 * and made anew before each test.
 */
import type { CatalogListOptions } from '@quillstead/types/product-requests'
import { beforeEach, expect, test, vi } from 'vitest'
import type {
  ConversationCatalogChange,
  ConversationCatalogPage,
  ConversationCatalogPort,
  ConversationCatalogRow,
  ConversationRenderedAcknowledgement,
} from './catalog-records.ts'
import { ConversationCatalogStore, type ConversationCatalogStoreOptions } from './catalog-store.ts'
import { catalogPage, catalogRow, idOf, type RowFields } from './catalog.fixture.ts'

/** The device's answers and changes, each as soon as the test gives it. */
class PlayedPort implements ConversationCatalogPort {
  readonly asked: CatalogListOptions[] = []
  /**
   * Requests that still wait for an answer, oldest first. An empty list shows that the store has
   * nothing open.
   */
  readonly answers: PromiseWithResolvers<ConversationCatalogPage>[] = []
  readonly receipts = vi.fn<ConversationCatalogPort['acknowledgeConversationSeenThrough']>()
  subscriptions = 0
  #changes: (ConversationCatalogChange | Error)[] = []
  #wake = Promise.withResolvers<void>()

  listConversationCatalogV2(options: CatalogListOptions) {
    this.asked.push(options)
    const answer = Promise.withResolvers<ConversationCatalogPage>()
    this.answers.push(answer)
    return answer.promise
  }

  acknowledgeConversationSeenThrough(...request: Parameters<PlayedPort['receipts']>) {
    return this.receipts(...request)
  }

  async *subscribeConversationCatalogV2(_lifecycle: string, signal: AbortSignal) {
    this.subscriptions++
    // Hands out what was told, then sleeps until the next tell. Aborting doesn't wake it, but the
    // signal is looked at before the queue, so a subscription that was left takes no change away
    // from the next one.
    for (; !signal.aborted; await this.#wake.promise) {
      for (const change of this.#changes.splice(0)) {
        // An Error among the changes breaks the subscription off at that place, after the changes
        // before it were given.
        if (change instanceof Error) throw change
        yield change
      }
    }
  }

  async answer(page: ConversationCatalogPage | Error): Promise<void> {
    // The store may not have asked yet, so this tries until a request is there, and fails with
    // 'Nobody asks' if none comes in time.
    const { resolve, reject } = await vi.waitFor(() => this.answers.shift() ?? Promise.reject(new Error('Nobody asks')))
    if (page instanceof Error) reject(page)
    else resolve(page)
    await settle()
  }

  async tell(...changes: (ConversationCatalogChange | Error)[]): Promise<void> {
    this.#changes.push(...changes)
    this.#wake.resolve()
    // The loop has to find a new promise for its next wait. On the resolved one it would go round
    // without end and hang the test.
    this.#wake = Promise.withResolvers()
    await settle()
  }
}

/**
 * A timer comes after the promise callbacks that are due, so the store can work through an answer
 * or a change before the test goes on.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve))
const schema_version = 'quillstead.product.agent.v1'
const upsert = (position: number, conversation: ConversationCatalogRow): ConversationCatalogChange => ({
  schema_version,
  latest_position: String(position),
  kind: 'upsert',
  conversation,
})
const removal = (position: number, number: number): ConversationCatalogChange => ({
  schema_version,
  latest_position: String(position),
  kind: 'remove',
  conversation_id: idOf(number),
})
/**
 * Says that changes were lost: the list needs a first page at this position or later.
 */
const gap = (position: number): ConversationCatalogChange => ({
  schema_version,
  latest_position: String(position),
  kind: 'resync_required',
})

let port: PlayedPort
let retry: PromiseWithResolvers<void>
let delays: number[]
beforeEach(() => {
  port = new PlayedPort()
  retry = Promise.withResolvers()
  delays = []
})

/**
 * Delays are written down instead of waited for, and the fixed random number makes them the same
 * in each run. Options given here win over these.
 */
function createStore(options: Partial<ConversationCatalogStoreOptions> = {}) {
  const scheduler = {
    delay(milliseconds: number) {
      delays.push(milliseconds)
      // Read at the time of the call, so a test that has put a new promise in its place holds up
      // the next wait.
      return retry.promise
    },
  }
  return new ConversationCatalogStore({ port, scheduler, random: () => 0.5, ...options })
}

/** A store with a listener and these rows, up to date at position 100. */
async function openStore(rows: ConversationCatalogRow[], options?: Partial<ConversationCatalogStoreOptions>) {
  const store = createStore(options)
  const unsubscribe = store.subscribe(() => {})
  await port.answer(catalogPage(100, rows))
  // Reads the last three characters of each id as a number, so that lists can be compared as [3,
  // 2, 1].
  const numbers = () => store.getSnapshot().rows.map((row) => Number(row.conversation_id.slice(-3)))
  return { store, numbers, unsubscribe }
}

test('keeps every row at the newest state, the latest activity first', async () => {
  const { store, numbers } = await openStore([catalogRow(3), catalogRow(2), catalogRow(1)])
  // As texts 99 would come after 101.
  await port.tell(upsert(99, catalogRow(2, { title: 'Old' })), removal(100, 3))
  // The page at 100 already decides both rows: 99 is older, and a change at 100 itself isn't after
  // it, so row 3 stays.
  expect(numbers()).toEqual([3, 2, 1])
  await port.tell(
    upsert(1000, catalogRow(1, { title: 'New', last_user_visible_activity_at: '2026-02-01T00:00:00.000Z' })),
  )
  // Each row is judged by its own last position. Row 1 stands at 1000, so 999 is ignored, while
  // 1001 still adds row 4 and 1002 removes row 2.
  await port.tell(upsert(999, catalogRow(1, { title: 'Old' })), upsert(1001, catalogRow(4)), removal(1002, 2))
  expect(numbers()).toEqual([1, 4, 3])
  expect(store.getSnapshot()).toMatchObject({ connection: 'fresh', snapshotPosition: '1002', loading: false })
  expect(store.getSnapshot().rows[0]?.title).toBe('New')
  // An upsert can also take a row out, here because its lifecycle is no longer that of the list.
  await port.tell(upsert(1003, catalogRow(4, { lifecycle: 'archived' })))
  expect(numbers()).toEqual([1, 3])
})

test('a scope narrows the list, and only what the device knows of it is sent', async () => {
  const device = (id: number): RowFields => ({ control_home: { kind: 'device', device_id: idOf(id) } })
  const scope = {
    workspaceId: idOf(7),
    tenantId: idOf(0),
    controlHome: { kind: 'device', device_id: idOf(1) },
  } as const
  const inside = { workspace_id: idOf(7) }
  const rows = [catalogRow(4, inside), catalogRow(3), catalogRow(2, { ...inside, ...device(2) })]
  const { numbers } = await openStore(rows, { scope })
  // The tenant and the device are missing from the request, so the store itself has to leave out
  // rows that don't match them, such as row 2.
  expect(port.asked).toEqual([{ lifecycle: 'active', page_size: 100, workspace_id: idOf(7) }])
  // Row 4 comes again without the workspace and so falls out of the scope.
  await port.tell(upsert(101, catalogRow(5, inside)), upsert(102, catalogRow(4)))
  expect(numbers()).toEqual([5])
})

test('changes that arrive while a page is on its way are in the list afterwards', async () => {
  const { store, numbers } = await openStore([catalogRow(3), catalogRow(2)])
  void store.refresh()
  await port.tell(upsert(110, catalogRow(4)), upsert(111, catalogRow(2, { title: 'New' })))
  await port.answer(catalogPage(110, [catalogRow(4, { title: 'Of the page' }), catalogRow(3), catalogRow(2)]))
  expect(numbers()).toEqual([4, 3, 2])
  // The page at 110 wins the tie with the change at 110, so row 4 has the page's title. The change
  // at 111 is newer than the page and keeps 'New' on row 2.
  expect(store.getSnapshot().rows.map(({ title }) => title)).toEqual(['Of the page', 'Conversation 3', 'New'])
})

test('a gap is closed by a first page that is new enough', async () => {
  const { store, numbers } = await openStore([catalogRow(1)])
  void store.refresh()
  await port.tell(gap(120))
  expect(store.getSnapshot()).toMatchObject({ connection: 'stale', loading: true })
  // This page was on its way already, so it is asked for again.
  await port.answer(catalogPage(110, [catalogRow(1)]))
  await port.answer(catalogPage(120, [catalogRow(2), catalogRow(1)]))
  expect(store.getSnapshot()).toMatchObject({ connection: 'fresh', loading: false })
  expect(numbers()).toEqual([2, 1])

  // This time the gap itself causes the request. A page at 129 is then an error and not asked for
  // again at once, and its empty list isn't taken over.
  await port.tell(gap(130))
  await port.answer(catalogPage(129, []))
  expect(numbers()).toEqual([2, 1])
  expect(store.getSnapshot()).toMatchObject({
    connection: 'degraded',
    error: { message: 'Conversation Catalog snapshot did not reach the resync watermark' },
  })
  retry.resolve()
  await port.tell(upsert(131, catalogRow(3)))
  // At 131 the page reaches beyond the gap at 130. No more pages follow it, so row 1, which it
  // lacks, is gone.
  await port.answer(catalogPage(131, [catalogRow(3), catalogRow(2)]))
  expect(store.getSnapshot()).toMatchObject({ connection: 'fresh', error: undefined })
  expect(numbers()).toEqual([3, 2])
})

test('more changes than can be remembered lead to a new first page', async () => {
  const { store } = await openStore([catalogRow(1)])
  // Positions 101 to 612 just fill the memory of 512 changes, so nothing has to be asked.
  const changes = Array.from({ length: 512 }, (_, index) => upsert(101 + index, catalogRow(1)))
  await port.tell(...changes)
  expect(port.answers).toHaveLength(0)
  // The 513th change pushes out the one at 101. That is after the first page at 100, so a page on
  // its way could miss it, and a newer first page is needed.
  await port.tell(upsert(613, catalogRow(1)))
  expect(store.getSnapshot().connection).toBe('stale')
  await port.answer(catalogPage(613, [catalogRow(1)]))
  expect(store.getSnapshot().connection).toBe('fresh')
})

test('older pages extend the list, and a refresh keeps what was shown', async () => {
  const store = createStore({ pageSize: 2 })
  store.subscribe(() => {})
  await port.answer(catalogPage(100, [catalogRow(6), catalogRow(5)], true))
  const numbers = () => store.getSnapshot().rows.map((row) => Number(row.conversation_id.slice(-3)))

  // Both calls share one request: a single answer below lets both finish.
  const more = [store.loadMore(), store.loadMore()]
  // Row 4 is removed at 105, before the page of 101 that still has it arrives. The later position
  // wins, so it doesn't come back.
  await port.tell(removal(105, 4))
  expect(store.getSnapshot().loadingMore).toBe(true)
  await port.answer(catalogPage(101, [catalogRow(4), catalogRow(3)], true))
  await Promise.all(more)
  expect(numbers()).toEqual([6, 5, 3])
  expect(port.asked.at(-1)).toMatchObject({ after: { after_conversation_id: idOf(5) } })

  // Two pages were read, so the refresh asks for two. Row 3 lies behind the first and stays
  // meanwhile; the second brings row 2.
  void store.refresh()
  await port.answer(catalogPage(110, [catalogRow(6), catalogRow(5)], true))
  expect(numbers()).toEqual([6, 5, 3])
  await port.answer(catalogPage(110, [catalogRow(3), catalogRow(2)], true))
  expect(numbers()).toEqual([6, 5, 3, 2])
  expect(store.getSnapshot()).toMatchObject({ nextCursor: { after_conversation_id: idOf(2) }, loading: false })
})

test('what a workspace has added stays through a refresh, and is listed anew once changes were missed', async () => {
  const store = createStore({ pageSize: 2 })
  store.subscribe(() => {})
  const numbers = () => store.getSnapshot().rows.map((row) => Number(row.conversation_id.slice(-3)))
  const inside = { workspace_id: idOf(7) }
  await port.tell(gap(100))
  await port.answer(catalogPage(100, [catalogRow(9), catalogRow(8)], true))
  const more = store.loadMore(idOf(7))
  await port.answer(catalogPage(101, [catalogRow(3, inside), catalogRow(2, inside)], true))
  expect(await more).toBe(true)
  expect(port.asked.at(-1)).toEqual({ lifecycle: 'active', page_size: 2, workspace_id: idOf(7) })
  expect(store.getSnapshot().workspaces).toEqual(new Map([[idOf(7), 'partly']]))

  // A change that the new page lacks since it lies further back, and that comes after it.
  const refresh = store.refresh()
  await port.answer(catalogPage(110, [catalogRow(10), catalogRow(9)], true))
  await refresh
  // Row 2 was last decided by its workspace's page at 101, so the change at 105 still counts,
  // although the first page already stands at 110.
  await port.tell(upsert(105, catalogRow(2, { ...inside, title: 'New' })), removal(111, 3))
  expect(numbers()).toEqual([10, 9, 8, 2])
  expect(store.getSnapshot().rows.at(-1)?.title).toBe('New')

  await port.tell(gap(120))
  await port.answer(catalogPage(120, [catalogRow(10), catalogRow(9)], true))
  // The rows stay as they were until the workspace has been listed anew too.
  expect(numbers()).toEqual([10, 9, 8, 2])
  await port.answer(catalogPage(120, [catalogRow(1, inside)]))
  // After the gap, what lay behind the first page no longer stays by itself: row 8 goes, and so
  // does row 2, which the workspace's new page lacks.
  expect(numbers()).toEqual([10, 9, 1])
  expect(store.getSnapshot().workspaces).toEqual(new Map([[idOf(7), 'whole']]))
  // False tells that the workspace was read to its end.
  expect(await store.loadMore(idOf(7))).toBe(false)
})

test('a refresh changes only the rows of which it has news', async () => {
  const store = createStore()
  store.subscribe(() => {})
  await port.tell(gap(100))
  await port.answer(catalogPage(100, [catalogRow(2), catalogRow(1)]))
  const { rows } = store.getSnapshot()
  void store.refresh()
  await port.answer(catalogPage(101, [catalogRow(2), catalogRow(1)]))
  // Rows are compared by their content, so a page without news keeps even the same array.
  expect(store.getSnapshot().rows).toBe(rows)
  void store.refresh()
  await port.answer(catalogPage(102, [catalogRow(2, { unread: { count: 1 } }), catalogRow(1)]))
  const after = store.getSnapshot().rows
  expect(after[0]!.unread.count).toBe(1)
  // Row 2 has changed and makes a new array, but row 1 is still the same object in it.
  expect(after[1]).toBe(rows[1])
})

test('a later page that a refresh has overtaken is dropped', async () => {
  const { store, numbers } = await openStore([catalogRow(5)])
  void store.refresh()
  await port.answer(catalogPage(101, [catalogRow(5)], true))
  const more = store.loadMore()
  // Lets the later page be asked for before the refresh, since answers go out in the order of
  // asking.
  await settle()
  void store.refresh()
  // This answers loadMore, whose page the refresh has made obsolete, so row 4 must not show up.
  await port.answer(catalogPage(101, [catalogRow(4)]))
  await port.answer(catalogPage(102, [catalogRow(6)]))
  await more
  expect(numbers()).toEqual([6])
  expect(store.getSnapshot().loadingMore).toBe(false)
})

test('a page that has gone back in time is refused', async () => {
  const { store, numbers } = await openStore([catalogRow(1)])
  const refresh = store.refresh()
  // The refresh rejects while the answer is still being awaited. Without a handler by then it
  // would count as an unhandled rejection.
  refresh.catch(() => {})
  await port.answer(catalogPage(99, []))
  await expect(refresh).rejects.toThrow('Conversation Catalog snapshot watermark moved backwards')
  expect(numbers()).toEqual([1])
  expect(store.getSnapshot().connection).toBe('degraded')
})

test('reconnects ever more rarely, and at once after a success', async () => {
  const { store } = await openStore([catalogRow(1)])
  // The wait doubles with each failure in a row up to a cap: after 8000 would come 16000, which is
  // cut to 10000.
  for (const expected of [500, 1000, 2000, 4000, 8000, 10_000, 10_000]) {
    await port.tell(new Error('Gone'))
    expect(delays.at(-1)).toBe(expected)
    expect(store.getSnapshot()).toMatchObject({ connection: 'degraded', error: { technicalMessage: 'Gone' } })
    retry.resolve()
    // Put in place before the store goes on, so that the next failure waits again instead of
    // finding a resolved promise.
    retry = Promise.withResolvers()
    await settle()
  }
  // The change that arrives before the error counts as a success, so the waits start again at 500.
  await port.tell(upsert(101, catalogRow(1)), new Error('Gone again'))
  expect(delays.at(-1)).toBe(500)
})

test('it works as long as somebody listens', async () => {
  const { store, unsubscribe } = await openStore([catalogRow(1)])
  const listener = vi.fn()
  const leave = store.subscribe(listener)
  unsubscribe()
  // Leaving twice counts once. Otherwise the second call would also end the work for the listener
  // that is still there.
  unsubscribe()
  await port.tell(upsert(101, catalogRow(2)))
  expect(listener).toHaveBeenLastCalledWith(store.getSnapshot())
  leave()
  expect(store.getSnapshot().connection).toBe('stale')
  store.subscribe(() => {})
  expect(port.subscriptions).toBe(2)
  // Fails if nobody asks, and so also shows that the new subscription wants a first page.
  await port.answer(catalogPage(102, [catalogRow(3)]))
})

test('nothing of one account reaches the next', async () => {
  const { store, numbers } = await openStore([catalogRow(1, { unread: { count: 1 } })])
  const receipt = Promise.withResolvers<never>()
  port.receipts.mockReturnValue(receipt.promise)
  const seen = store.acknowledgeRendered(rendered(store.getSnapshot().rows[0]!))
  const refresh = store.refresh()
  // Taken out of the queue, so that the next answer goes to the request made after the reset.
  const late = port.answers.shift()!
  store.reset()
  expect(store.getSnapshot()).toMatchObject({ rows: [], connection: 'stale', loading: true })
  late.resolve(catalogPage(200, [catalogRow(2)]))
  receipt.resolve({ seen_through: '9' } as never)
  expect(await Promise.all([refresh, seen])).toEqual([undefined, undefined])
  // Position 3 is far below the 100 and 200 of before. It is accepted because the reset has
  // forgotten the old positions as well.
  await port.answer(catalogPage(3, [catalogRow(3)]))
  expect(numbers()).toEqual([3])

  store.reset(false)
  // With nobody signed in, both calls finish without a request; one would wait here without end.
  await Promise.all([store.refresh(), store.loadMore()])
  store.subscribe(() => {})
  expect(store.getSnapshot()).toMatchObject({ rows: [], connection: 'offline', loading: false })
  expect(port.answers).toHaveLength(0)
})

/**
 * Agrees with the row in each field, so that a test can spoil a single one and see it refused.
 */
function rendered(row: ConversationCatalogRow): ConversationRenderedAcknowledgement {
  return {
    conversationId: row.conversation_id,
    catalogRevision: row.catalog_revision,
    seenThrough: row.unread.latest_visible_revision,
    expectedHomeEpoch: row.home_epoch,
    snapshotTailComplete: true,
    conversationVisible: true,
    renderCommitted: true,
    renderedAt: '2026-01-01T00:00:00.000Z',
  }
}

test('marks as seen what was on the screen, once', async () => {
  const unread = { count: 2, latest_visible_revision: '20', latest_unread_kind: 'output' } as const
  const { store } = await openStore([catalogRow(2, { unread }), catalogRow(1)])
  const [row, read] = store.getSnapshot().rows
  // Nothing is unread in this row, so no receipt is sent and the call still succeeds.
  await store.acknowledgeRendered(rendered(read!))
  // Revisions have to match as texts: '020' is the same number as '20' and is refused all the
  // same.
  for (const mismatch of [{ seenThrough: '020' }, { catalogRevision: '2' }, { conversationVisible: false }]) {
    const answer = store.acknowledgeRendered({ ...rendered(row!), ...mismatch })
    await expect(answer).rejects.toThrow('rendered coverage is not authoritative')
  }
  expect(port.receipts).not.toHaveBeenCalled()

  const answerWith = (seen_through: string) =>
    port.receipts.mockResolvedValueOnce({
      schema_version,
      principal_id: '',
      conversation_id: '',
      seen_through,
      changed: true,
    })
  // The device confirms less than was asked for. As 20 lies after 19, the row keeps its count of 2
  // and moves only its seen_through.
  answerWith('19')
  await Promise.all([store.acknowledgeRendered(rendered(row!)), store.acknowledgeRendered(rendered(row!))])
  expect(port.receipts.mock.calls).toEqual([
    [idOf(2), { expected_home_epoch: '1', seen_through: '20', rendered_at: '2026-01-01T00:00:00.000Z' }],
  ])
  expect(store.getSnapshot().rows[0]?.unread).toEqual({ ...unread, seen_through: '19' })
  // Row 2 is still unread after 19, so a further receipt is sent. Now 20 is reached: the count
  // drops to 0 and the kind of the unread output goes.
  answerWith('20')
  await store.acknowledgeRendered(rendered(row!))
  expect(store.getSnapshot().rows[0]?.unread).toEqual({ count: 0, latest_visible_revision: '20', seen_through: '20' })
})

// One below the range, one above it, and one that is no whole number. The constructor itself
// refuses them, before a page could be asked for.
test.each([0, 101, 1.5])('refuses pages of %s rows', (pageSize) => {
  expect(() => createStore({ pageSize })).toThrow('Conversation Catalog page size must be within 1..=100')
})
