/*
 * Checks how `FileQueryController` shares, reads, reloads and withdraws lists of files. A test
 * acquires a handle through `view`, which records the states it is told, then drives the list with
 * the handle or with `invalidate`, `revoke` and `dispose`. Answers come from `scriptFilePort`,
 * which pages through a list of files, or from `portOf`, which plays fixed pages. What counts is
 * the recorded states and the queries that reached the port.
 */
import type { FileEntry, FileListQuery, FilePage } from '@quillstead/types/file-reference'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CONVERSATION, outputFile, projectFile, scriptFilePort, WORKSPACE } from './file-port.fixture.ts'
import {
  FileQueryController,
  type FileQueryBinding,
  type FileQueryHandle,
  type FileQueryState,
} from './file-query-controller.ts'

// The clock stands still until a test advances it, so ages and pauses can be checked to the
// millisecond.
beforeEach(() => vi.useFakeTimers({ now: 1_000_000 }))
afterEach(() => vi.useRealTimers())

const binding: FileQueryBinding = {
  partition: 'mara',
  target: { conversation_id: CONVERSATION },
  query: { scope: 'conversation' },
}
/**
 * The names count up from f0, so a shorter list equals the beginning of a longer one.
 */
const outputs = (count: number) => Array.from({ length: count }, (_, index) => outputFile(`f${index}`))
const fail = (members: object) => Object.assign(new Error('refused'), members)

/** A view on the conversation's files that remembers all states. */
function view(controller: FileQueryController, wanted = binding) {
  // `acquire` tells the listener the current state before it returns, so `last()` has a state from
  // the start.
  const states: FileQueryState[] = []
  const handle: FileQueryHandle = controller.acquire(wanted, (state) => states.push(state))
  return { handle, states, last: () => states.at(-1)! }
}

test('views of one list share it, and it is read when it is wanted', async () => {
  const script = scriptFilePort(outputs(3))
  const controller = new FileQueryController(script.port)
  const first = view(controller)
  const second = view(controller, { ...binding, query: { scope: 'conversation', name_query: '' } })
  await vi.advanceTimersByTimeAsync(5000)
  // Acquiring alone reads nothing, however long the views have been there; the first `ensureFresh`
  // does.
  expect([script.queries, first.last()]).toEqual([[], expect.objectContaining({ entries: [], revision: null })])

  await Promise.all([first.handle.ensureFresh(), second.handle.ensureFresh()])
  expect(script.queries).toHaveLength(1)
  expect(first.states.map(({ loading, entries }) => [loading, entries.length])).toEqual([
    [false, 0],
    [true, 0],
    [false, 3],
  ])
  expect(view(controller).states).toEqual([second.last()])

  // A list counts as fresh for 30 seconds: at 29,999 ms nothing is read, one millisecond later it
  // is.
  await vi.advanceTimersByTimeAsync(29_999)
  await first.handle.ensureFresh()
  expect(script.queries).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(1)
  await first.handle.ensureFresh()
  expect(script.queries).toHaveLength(2)
})

test('a list that has changed is read again as far as it was shown', async () => {
  const script = scriptFilePort(outputs(250))
  const controller = new FileQueryController(script.port)
  const { handle, last } = view(controller)
  await handle.ensureFresh()
  await handle.loadMore()
  expect([last().entries.length, last().nextCursor]).toEqual([200, '200'])

  script.files = outputs(240).toReversed()
  controller.invalidate(({ target }) => target.conversation_id === CONVERSATION)
  // The list is outdated by now, so this call does not go on from cursor "200". It reads anew from
  // the start until the 200 entries shown before are there again, and only the next call fetches
  // the remaining 40.
  await handle.loadMore()
  expect(last().entries.map(({ name }) => name)).toEqual(script.files.slice(0, 200).map(({ name }) => name))
  expect(script.queries.map(({ cursor }) => cursor)).toEqual([null, '100', null, '100'])
  await handle.loadMore()
  expect([last().entries.length, last().nextCursor]).toEqual([240, null])
})

test('a burst of changes brings one reload, an endless one a reload after a second', async () => {
  const script = scriptFilePort(outputs(1))
  const controller = new FileQueryController(script.port)
  await view(controller).handle.ensureFresh()
  // Leaves out the first read, which `ensureFresh` made.
  const reads = () => script.queries.length - 1

  for (let change = 0; change < 10; change++) {
    controller.invalidate(() => true)
    await vi.advanceTimersByTimeAsync(50)
  }
  // Each change restarts a wait of 100 ms. The last one came 50 ms ago, so the reload is still 50
  // ms away.
  expect(reads()).toBe(0)
  await vi.advanceTimersByTimeAsync(50)
  expect(reads()).toBe(1)

  // Changes every 50 ms would put off the reload for ever. A second after the first of them it
  // happens all the same.
  for (let elapsed = 0; elapsed < 1000; elapsed += 50) {
    expect(reads()).toBe(1)
    controller.invalidate(() => true)
    await vi.advanceTimersByTimeAsync(50)
  }
  expect(reads()).toBe(2)
})

test('a change while the list is being read brings another read', async () => {
  const script = scriptFilePort(outputs(1))
  const answer = Promise.withResolvers<void>()
  script.delay = answer.promise
  const controller = new FileQueryController(script.port)
  const { handle, last } = view(controller)
  const read = handle.ensureFresh()
  // The answer under way may predate this change, so it is shown but does not settle the matter: a
  // second read follows after 100 ms.
  controller.invalidate(() => true)
  answer.resolve()
  await read
  script.files = outputs(2)
  await vi.advanceTimersByTimeAsync(99)
  expect(last().entries).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(last().entries).toHaveLength(2)
})

/** A port that answers with these pages in turn, the last one for ever. */
function portOf(...pages: Partial<FilePage>[]) {
  // With two pages the calls get page 0, then 1, 1 and so on. Members that a page leaves out take
  // the defaults above it, so an empty object is a complete, empty list.
  let answered = 0
  const listFiles = vi.fn(async (_target: object, _query: FileListQuery): Promise<FilePage> => ({
    entries: [],
    next_cursor: null,
    revision: 'r',
    coverage: 'projected_conversation',
    ...pages[Math.min(answered++, pages.length - 1)],
  }))
  return { listFiles }
}

// Each row gives the pages that follow a good first read. A file repeats even when its revision
// differs, and the limit of 4 is broken by 3 and 2 entries.
test.each<[string, Partial<FilePage>[], string]>([
  [
    'a page that leads to itself',
    [
      { entries: outputs(1), next_cursor: 'a' },
      { entries: [outputFile('b')], next_cursor: 'a' },
    ],
    'listStuck',
  ],
  ['an empty page before the end', [{ next_cursor: 'a' }], 'listStuck'],
  ['a file that comes twice', [{ entries: [outputFile('a'), outputFile('a', { revision: 'r2' })] }], 'listRepeats'],
  [
    'a file that comes again on a later page',
    [{ entries: outputs(2), next_cursor: 'a' }, { entries: [outputFile('f1')] }],
    'listRepeats',
  ],
  ['a file from elsewhere', [{ entries: [projectFile('a')] }], 'elsewhere'],
  [
    'too many files',
    [{ entries: outputs(3), next_cursor: 'a' }, { entries: [outputFile('x'), outputFile('y')] }],
    'listTooLong',
  ],
])('%s is refused, and what was there stays', async (_fault, pages, text) => {
  const port = portOf({ entries: outputs(2), next_cursor: 'n' }, ...pages)
  const controller = new FileQueryController(port, { maxEntries: 4 })
  const { handle, last } = view(controller)
  await handle.ensureFresh()
  const before = last().entries
  controller.invalidate(() => true)
  await handle.ensureFresh()
  // Some faults show during the reload, as it reads on until two entries are there again. Others
  // sit on the page after that, which has to be asked for: the reload is content with f0 and f1,
  // and f1 comes again only with the next page.
  if (!last().error) await handle.loadMore()
  expect(last()).toMatchObject({ error: { message: expect.stringContaining(text) }, loading: false })
  // Only the first two are compared, since the reload in the last row succeeds and brings a third
  // entry.
  expect(last().entries.slice(0, 2)).toEqual(before)
})

test('a folder is listed by its newest version, and may be gone', async () => {
  // The folder is at revision "new", while the parent reference below still carries the default
  // "r1". The folder is inspected before it is listed, and the query takes the reference from that
  // answer.
  const script = scriptFilePort([projectFile('docs/', { revision: 'new' }), projectFile('docs/a.txt')])
  const controller = new FileQueryController(script.port)
  const target = { workspace_id: WORKSPACE.runtimeScopeId }
  const parent = projectFile('docs/').file_ref
  const { handle, last } = view(controller, { partition: 'mara', target, query: { scope: 'project', parent } })
  await handle.ensureFresh()
  expect(last().entries.map(({ name }) => name)).toEqual(['a.txt'])
  expect(script.queries[0]?.parent?.revision).toBe('new')

  const [folder] = script.files as [FileEntry]
  // A folder that is gone empties the list, unlike the refused pages above, which leave the old
  // entries in place.
  script.files = [{ ...folder, availability: 'unavailable' }]
  await handle.retry()
  expect(last()).toMatchObject({
    entries: [],
    error: { message: expect.stringContaining('folderGone'), code: 'file_query_not_found' },
  })
})

test('a list that changes between two pages is read anew at once', async () => {
  const older = { entries: [outputFile('a')], next_cursor: 'n', revision: 'older' }
  const newer = { entries: [outputFile('b')], next_cursor: 'n', revision: 'newer' }
  const port = portOf(older, newer)
  const { handle, last } = view(new FileQueryController(port))
  await handle.ensureFresh()
  // The page for cursor "n" tells of another revision and cannot be joined to the first. The list
  // is read from its start within the same call, without any timer.
  await handle.loadMore()
  expect(last()).toMatchObject({ entries: newer.entries, revision: 'newer', loading: false, error: null })
  expect(port.listFiles.mock.calls.map(([, { cursor }]) => cursor)).toEqual([null, 'n', null])
})

test('a list that keeps changing is tried ever more slowly, then given up until the user asks', async () => {
  const times = new Set<number>()
  const startedAt = Date.now()
  const listFiles = async () => {
    times.add(Date.now() - startedAt)
    throw fail({ code: 'file_query_changed' })
  }
  const { handle, last } = view(new FileQueryController({ listFiles }))
  await handle.ensureFresh()
  // While tries remain the user sees a list that is loading, not an error.
  expect(last()).toMatchObject({ error: null, loading: true })
  await vi.advanceTimersByTimeAsync(60_000)
  // The pauses double: 200, 400, 800 and 1600 ms. After the fifth moment the error is shown and
  // nothing more is read.
  expect([...times]).toEqual([0, 200, 600, 1400, 3000])
  expect(last()).toMatchObject({
    error: { message: expect.stringContaining('listKeepsChanging'), code: 'file_query_changed' },
  })
  await handle.retry()
  expect(last()).toMatchObject({ error: null, loading: true })
})

// The pauses are in seconds; they double from 2 and are capped at 30. A status of 500 brings no
// further read by itself.
test.each([
  ['an incomplete answer', { code: 'file_query_incomplete' }, [2, 4, 8, 16, 30, 30, 30, 30]],
  ['an outage', { status: 503 }, [2, 4, 8, 16, 30, 30, 30, 30, 30, 30]],
  ['a fault', { status: 500 }, []],
])('after %s the list is read again by itself as often as it makes sense', async (_failure, members, pauses) => {
  const script = scriptFilePort(outputs(2))
  const controller = new FileQueryController(script.port)
  const { handle, last } = view(controller)
  await handle.ensureFresh()
  script.failure = fail(members)
  await handle.retry()
  // The two empty objects match any two entries: the old ones stay visible beside the error.
  expect(last()).toMatchObject({ error: script.failure, entries: [{}, {}] })
  for (const pause of pauses) {
    // Each pause is checked from both sides: no read a millisecond before its end, exactly one at
    // its end.
    const before = script.queries.length
    await vi.advanceTimersByTimeAsync(pause * 1000 - 1)
    expect(script.queries.length - before).toBe(0)
    await vi.advanceTimersByTimeAsync(1)
    expect(script.queries.length - before).toBe(1)
  }
  const before = script.queries.length
  // This stops a millisecond short of another pause of 30 seconds, so it only shows that no read
  // comes earlier than that.
  await vi.advanceTimersByTimeAsync(29_999)
  expect(script.queries.length - before).toBe(0)
})

test('nobody sees what may no longer be seen', async () => {
  const script = scriptFilePort(outputs(2))
  const controller = new FileQueryController(script.port)
  const { handle, last } = view(controller)
  await handle.ensureFresh()
  // A refusal for lack of rights takes the entries away, where an outage would leave them.
  script.failure = fail({ status: 403 })
  await handle.retry()
  expect(last()).toMatchObject({ entries: [], revision: null, error: script.failure })

  script.failure = undefined
  await handle.retry()
  // Only lists of the named partition are revoked, so this one keeps its entries.
  controller.revoke('somebody else')
  expect(last().entries).toHaveLength(2)
  controller.revoke('mara')
  expect(last()).toMatchObject({ entries: [], error: { message: expect.stringContaining('accessEnded') } })
  // The port would answer again by now, but a revoked list stays empty even when the user retries.
  await handle.retry()
  expect(last().entries).toEqual([])
})

test('while files are being removed from the conversation the list follows', async () => {
  const removing = { pending: 1, applied: 0, retained: 0, conflict: 0, indeterminate: 0 }
  // The first two answers report a pending removal, and each brings another read, after 2 seconds
  // and then within 4 more. The third reports none, which ends the reading.
  const port = portOf({ retraction_status: removing }, { retraction_status: removing }, {})
  await view(new FileQueryController(port)).handle.ensureFresh()
  await vi.advanceTimersByTimeAsync(2000)
  expect(port.listFiles).toHaveBeenCalledTimes(2)
  await vi.advanceTimersByTimeAsync(4000)
  expect(port.listFiles).toHaveBeenCalledTimes(3)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(port.listFiles).toHaveBeenCalledTimes(3)
})

test('a list stays for a while after its last view, as long as there are few', async () => {
  const script = scriptFilePort(outputs(1))
  const controller = new FileQueryController(script.port, { maxInactiveQueries: 2 })
  const search = (name_query: string) => ({ ...binding, query: { ...binding.query, name_query } })
  // A list that was dropped comes back new, without a revision, because acquiring reads nothing.
  // Asking also leaves one more inactive list behind, so the order of the questions matters.
  const isKept = (name: string) => {
    const { handle } = view(controller, search(name))
    const { revision } = handle.snapshot
    handle.release()
    return revision !== null
  }
  for (const name of ['a', 'b', 'c']) {
    const { handle } = view(controller, search(name))
    await handle.ensureFresh()
    handle.release()
    // Gives each release a time of its own, so it is clear which list is the oldest.
    await vi.advanceTimersByTimeAsync(1)
  }
  // Two inactive lists may stay, so releasing "c" pushed out "a". "b" is asked first, before the
  // question about "a" adds a list that could displace it.
  expect([isKept('b'), isKept('a')]).toEqual([true, false])
  // After a minute without a view a list is dropped even when there are few.
  await vi.advanceTimersByTimeAsync(60_001)
  expect([isKept('d'), isKept('b')]).toEqual([false, false])
})

test('an answer that comes too late changes nothing', async () => {
  const script = scriptFilePort(outputs(1))
  const answer = Promise.withResolvers<void>()
  script.delay = answer.promise
  const controller = new FileQueryController(script.port)
  const { handle, states } = view(controller)
  // This view is not released, so it still hears what `dispose` does to the list: no entries and
  // no longer loading.
  const other = view(controller)
  const read = handle.ensureFresh()
  handle.release()
  const seen = states.length
  controller.dispose()
  answer.resolve()
  // The read has to resolve although its answer is discarded; a rejection would fail the test
  // here.
  await read
  expect([states.length, other.last().entries, other.last().loading]).toEqual([seen, [], false])
  expect(() => view(controller)).toThrow('File query controller disposed')
})
