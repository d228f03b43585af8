/*
 * Checks the journal of shared commands through its own methods and, where a state can't be
 * reached that way, by writing to its database directly. `publication` and `rename` build one
 * valid record of each kind, which a test then spoils or varies by `changes`. The journal gets its
 * factory as an argument and `withDatabase` takes the global one, so both have to be the same
 * object for the tests to see what was stored.
 */
import 'fake-indexeddb/auto'
import { IDBFactory } from 'fake-indexeddb'
import { openDB } from 'idb'
import { beforeEach, expect, test, vi } from 'vitest'
import { SharedCommandJournal, SharedCommandJournalError } from './shared-command-journal.ts'
import type { SharedCommandRecord } from './shared-command-records.ts'

/**
 * Pads the number to twelve digits, so `id(90)` ends in `000000000090` and remains a canonical
 * UUID.
 */
const id = (number: number) => `00000000-0000-4000-8000-${`${number}`.padStart(12, '0')}`
const ORIGIN = 'https://cloud.example'
const DATABASE = 'quillstead-shared-command-queries-v1'
const bytes = (value: number, length = 32) => new Uint8Array(length).fill(value)

const publication = (number: number, changes: object = {}) =>
  ({
    commandId: id(number),
    kind: 'publish_workspace',
    requestDigest: bytes(number),
    contextRevision: '1',
    createdAt: number,
    ...changes,
  }) as SharedCommandRecord
/**
 * The default revision is 2^63 - 1, the highest that is accepted; the table of invalid records
 * below has 2^63.
 */
const rename = (number: number, changes: object = {}) =>
  ({
    commandId: id(number),
    kind: 'set_conversation_title',
    conversationId: id(90),
    canonicalCommand: bytes(number, 5),
    contextRevision: `${2n ** 63n - 1n}`,
    createdAt: number,
    ...changes,
  }) as SharedCommandRecord

let factory: IDBFactory
const openJournal = (binding = bytes(1)) => SharedCommandJournal.open(ORIGIN, id(1), binding, factory)

/** What lies in the database itself. */
async function withDatabase<Result>(work: (database: Awaited<ReturnType<typeof openDB>>) => Promise<Result>) {
  // Without a version, the database is opened as it stands and no upgrade runs.
  const database = await openDB(DATABASE)
  try {
    return await work(database)
  } finally {
    // A connection left open could block a later upgrade or deletion.
    database.close()
  }
}
const usage = () => withDatabase((database) => database.get('usage', 'usage'))

beforeEach(() => {
  factory = new IDBFactory()
  vi.stubGlobal('indexedDB', factory)
})

test('a command is remembered once, until somebody forgets it', async () => {
  const journal = await openJournal()
  await journal.remember(publication(2))
  await journal.remember(rename(3))
  await journal.remember(publication(2, { createdAt: 7 }))
  // The third call added nothing, as a different `createdAt` doesn't make it another command. The
  // bytes are 32 of the digest and 5 of the renaming.
  expect(await usage()).toEqual({ count: 2, bytes: 37 })

  await journal.remember(publication(2, { outcome: 'conflict', createdAt: 7 }))
  await journal.remember(publication(2))
  // The conflict has stayed although the same command came again without one, and `createdAt` is
  // still 2 rather than 7. That is why `rename(3)` comes first.
  expect(await (await openJournal()).list()).toEqual([rename(3), publication(2, { outcome: 'conflict' })])
  // Another binding leads to another scope key, under which nothing is stored.
  expect(await (await openJournal(bytes(2))).list()).toEqual([])

  await journal.forget(id(2))
  // Forgetting what is already gone is no error, and mustn't lower the usage a second time.
  await journal.forget(id(2))
  expect(await journal.list()).toEqual([rename(3)])
  expect(await usage()).toEqual({ count: 1, bytes: 5 })
})

test.each([
  ['another payload', { canonicalCommand: bytes(9, 5) }],
  ['another conversation', { conversationId: id(91) }],
  ['another revision', { contextRevision: '1' }],
])('the same command with %s is refused, and the first one stays', async (_, changes) => {
  const journal = await openJournal()
  await journal.remember(rename(3))
  await expect(journal.remember(rename(3, changes))).rejects.toThrow(SharedCommandJournalError)
  expect(await journal.list()).toEqual([rename(3)])
})

// Several of these miss a limit by one: a digest of 31 bytes, a command of 262,145, and the
// revisions 0 and 2^63.
test.each([
  ['a publication of a conversation', publication(2, { conversationId: id(90) })],
  ['a publication with a command', publication(2, { canonicalCommand: bytes(1) })],
  ['a short digest', publication(2, { requestDigest: bytes(1, 31) })],
  ['another outcome', publication(2, { outcome: 'applied' })],
  ['an unknown kind', rename(2, { kind: 'delete_everything' })],
  ['no payload', rename(2, { canonicalCommand: undefined })],
  ['too much', rename(2, { canonicalCommand: bytes(1, 262_145) })],
  ['revision 0', rename(2, { contextRevision: '0' })],
  ['a revision that is too high', rename(2, { contextRevision: `${2n ** 63n}` })],
])('%s is no record', async (_, record) => {
  const journal = await openJournal()
  await expect(journal.remember(record)).rejects.toThrow(SharedCommandJournalError)
  expect(await journal.list()).toEqual([])
})

test('a scope that is full takes nothing more, and can still be read and emptied', async () => {
  const journal = await openJournal()
  await journal.remember(rename(1))
  await withDatabase(async (database) => {
    const [stored] = await database.getAll('commands')
    const filling = database.transaction(['commands', 'usage'], 'readwrite')
    for (let number = 2; number <= 1000; number++) {
      // Copies of a stored record keep its scope key, payload and digest, so `list` accepts them.
      // Writing them in one transaction avoids 999 calls of `remember`, each of which reads the
      // whole scope.
      void filling.objectStore('commands').put({ ...stored, commandId: id(number) })
    }
    // The usage has to agree with the records: 1000 payloads of 5 bytes each.
    void filling.objectStore('usage').put({ count: 1000, bytes: 5000 }, 'usage')
    await filling.done
  })
  await expect(journal.remember(rename(1001))).rejects.toThrow(SharedCommandJournalError)
  expect(await journal.list()).toHaveLength(1000)
  await journal.forget(id(1))
  // Forgetting one has left 999, so this one fits again.
  await journal.remember(rename(1001))
})

test('nothing is listed once a record has been altered', async () => {
  const journal = await openJournal()
  await journal.remember(publication(2))
  await withDatabase(async (database) => {
    const [stored] = await database.getAll('commands')
    // The record is still well formed, with 32 bytes as before. Only the `digest` stored beside it
    // tells that they have changed.
    await database.put('commands', { ...stored, requestDigest: bytes(9) })
  })
  await expect(journal.list()).rejects.toThrow(SharedCommandJournalError)
})

test('half a database is refused', async () => {
  const half = await openDB(DATABASE, 1, { upgrade: (database) => void database.createObjectStore('usage') })
  // If it stayed open, the upgrade would be blocked, and the journal would fail for that reason
  // instead.
  half.close()
  // `open` doesn't touch the database yet, so the failure comes with the first reading.
  await expect((await openJournal()).list()).rejects.toThrow(SharedCommandJournalError)
})

test.each([
  [`${ORIGIN}/`, id(1), bytes(1)],
  [`${ORIGIN}/a`, id(1), bytes(1)],
  ['cloud', id(1), bytes(1)],
  [ORIGIN, 'ada', bytes(1)],
  [ORIGIN, id(1), bytes(1, 0)],
  [ORIGIN, id(1), bytes(1, 8193)],
])('there is no journal for %s, %s and such a binding', async (origin, principalId, binding) => {
  // No factory is passed, so the global one from `beforeEach` is used, and the refusal is due to
  // the arguments.
  await expect(SharedCommandJournal.open(origin, principalId, binding)).rejects.toThrow(SharedCommandJournalError)
})
