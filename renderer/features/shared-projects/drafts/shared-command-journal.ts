/*
 * Keeps a journal of commands in IndexedDB, divided into scopes. `open` checks its arguments and
 * hashes them into a scope key, without touching the database; each later call opens a connection,
 * does its work and closes it again. Changes go through one transaction over both stores, so that
 * the commands and the totals of their number and bytes stay in step. Reading compares each
 * payload with the digest stored beside it. Whatever fails on the way reaches the caller as a
 * `SharedCommandJournalError`.
 */
import { type DBSchema, type IDBPDatabase, type IDBPTransaction, wrap } from 'idb'
import { sha256Hex } from '@quillstead/types/digests'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { translate } from '../../../shell/text/translate.ts'
import { copyRecord, isSharedCommandRecord, payloadOf, type SharedCommandRecord } from './shared-command-records.ts'

const DATABASE = 'quillstead-shared-command-queries-v1'
const VERSION = 2
const COMMANDS = 'commands'
/**
 * Names both the store and the single entry in it.
 */
const USAGE = 'usage'
const OPEN_TIMEOUT_MS = 5000
const MAX_BINDING_BYTES = 8192
/** Of one scope. */
const MAX_RECORDS = 1000
const MAX_BYTES = 32 * 1024 * 1024

/**
 * Remembers what was sent to the home of a shared project until its outcome is known, over reloads too, so that nothing is
 * ever sent twice. Each member, service and binding of a project has records of its own.
 */
export class SharedCommandJournal {
  readonly #scopeKey: string
  readonly #factory: IDBFactory

  private constructor(scopeKey: string, factory: IDBFactory) {
    this.#scopeKey = scopeKey
    this.#factory = factory
  }

  static open(
    origin: string,
    principalId: string,
    binding: Uint8Array<ArrayBuffer>,
    factory: IDBFactory | undefined = globalThis.indexedDB,
  ): Promise<SharedCommandJournal> {
    return orJournalError(async () => {
      ensure(factory && URL.parse(origin)?.origin === origin && isCanonicalUuid(principalId))
      ensure(binding.length > 0 && binding.length <= MAX_BINDING_BYTES)
      const scope = JSON.stringify([origin, principalId, await sha256Hex(binding)])
      return new SharedCommandJournal(await sha256Hex(new TextEncoder().encode(scope)), factory)
    })
  }

  /** Once this is done, the record outlasts a power cut. The same one may come again. */
  remember(record: SharedCommandRecord): Promise<void> {
    return orJournalError(async () => {
      // The payload is overwritten with zeros at the end, so it has to belong to a copy and not to
      // the caller.
      const copy = copyRecord(record)
      const payload = payloadOf(copy)
      try {
        ensure(isSharedCommandRecord(copy))
        // Hashed before the transaction begins. IndexedDB commits a transaction that has no
        // request pending, so waiting for a digest inside it would end it early.
        const digest = await sha256Hex(payload)
        await this.#change((transaction) => this.#store(transaction, { ...copy, scopeKey: this.#scopeKey, digest }))
      } finally {
        payload?.fill(0)
      }
    })
  }

  /** The newest first. Fails when one of them isn't what it was any more. */
  list(): Promise<SharedCommandRecord[]> {
    return orJournalError(async () => {
      // Asks for one more than is allowed, so that a scope with 1001 records is refused rather
      // than silently cut to 1000.
      const stored = await this.#withDatabase((database) =>
        database.getAllFromIndex(COMMANDS, 'scope', this.#scopeKey, MAX_RECORDS + 1),
      )
      ensure(fitsScope(stored))
      const records = await Promise.all(stored.map((command) => this.#restore(command)))
      return records.toSorted((left, right) => right.createdAt - left.createdAt)
    })
  }

  forget(commandId: string): Promise<void> {
    return orJournalError(async () => {
      ensure(isCanonicalUuid(commandId))
      await this.#change(async (transaction) => {
        const commands = transaction.objectStore(COMMANDS)
        const stored = await commands.get([this.#scopeKey, commandId])
        if (!stored) return
        // The length of the payload is about to be subtracted, so the record has to be valid
        // first.
        ensure(isSharedCommandRecord(withoutScope(stored)))
        await changeUsage(transaction, -1, -payloadOf(stored).length)
        await commands.delete([this.#scopeKey, commandId])
      })
    })
  }

  async #store(transaction: Change, command: StoredCommand): Promise<void> {
    const commands = transaction.objectStore(COMMANDS)
    const stored = await commands.get([this.#scopeKey, command.commandId])
    if (stored) {
      // An id stands for one command for good. The same id with another meaning fails, and the
      // first record stays.
      ensure(meansTheSame(stored, command))
      // A conflict is the one thing that a repeated command can add. It is never taken back, and
      // the first `createdAt` is kept.
      const hasConflict = command.kind === 'publish_workspace' && command.outcome === 'conflict'
      if (hasConflict) await commands.put({ ...stored, outcome: 'conflict' } as StoredCommand)
      return
    }
    // Here, since a scope that holds too much could never be listed again.
    const others = await commands.index('scope').getAll(this.#scopeKey, MAX_RECORDS)
    // With 1000 others the new command would be the 1001st, so reading no more than `MAX_RECORDS`
    // of them is enough to refuse it.
    ensure(fitsScope([...others, command]))
    await changeUsage(transaction, 1, payloadOf(command).length)
    await commands.add(command)
  }

  async #restore(stored: StoredCommand): Promise<SharedCommandRecord> {
    const record = withoutScope(stored)
    ensure(isSharedCommandRecord(record) && stored.scopeKey === this.#scopeKey)
    ensure((await sha256Hex(payloadOf(record))) === stored.digest)
    return record
  }

  /** All of it happens or nothing. */
  #change(work: (transaction: Change) => Promise<void>): Promise<void> {
    return this.#withDatabase(async (database) => {
      // Strict durability asks the browser to report completion only after the data has been
      // written to disk.
      const transaction = database.transaction([COMMANDS, USAGE], 'readwrite', { durability: 'strict' })
      // It rejects along with the work, whose failure is the one to tell.
      transaction.done.catch(() => {})
      try {
        await work(transaction)
      } catch (error) {
        // Requests that have succeeded would otherwise be committed although the work failed, such
        // as a changed usage without its command.
        transaction.abort()
        throw error
      }
      // Committing can still fail after every request has succeeded, for instance for lack of
      // space.
      await transaction.done
    })
  }

  async #withDatabase<Result>(work: (database: JournalDatabase) => Promise<Result>): Promise<Result> {
    const database = await openDatabase(this.#factory)
    try {
      return await work(database)
    } finally {
      database.close()
    }
  }
}

/** Whatever has gone wrong: nobody may send a command that isn't remembered, or again one that may be. */
export class SharedCommandJournalError extends Error {
  override readonly name = 'SharedCommandJournalError'

  constructor(cause: unknown) {
    super(translate('sharedProject.commandJournalUnavailable'), { cause })
  }
}

type StoredCommand = SharedCommandRecord & { scopeKey: string; digest: string }

interface JournalSchema extends DBSchema {
  [COMMANDS]: { key: [scopeKey: string, commandId: string]; value: StoredCommand; indexes: { scope: string } }
  /** Of all scopes together. */
  [USAGE]: { key: string; value: { count: number; bytes: number } }
}

type JournalDatabase = IDBPDatabase<JournalSchema>
type Change = IDBPTransaction<JournalSchema, [typeof COMMANDS, typeof USAGE], 'readwrite'>

function openDatabase(factory: IDBFactory): Promise<JournalDatabase> {
  const { promise, resolve, reject } = Promise.withResolvers<JournalDatabase>()
  const request = factory.open(DATABASE, VERSION)
  let isTooLate = false
  const giveUp = (reason: unknown) => {
    // The request can't be cancelled and may still succeed after a timeout or a block. The
    // connection then has no owner and is closed at once, or it would stand in the way of other
    // pages.
    isTooLate = true
    reject(reason)
  }
  const timeout = setTimeout(() => giveUp(new Error('The database did not open in time')), OPEN_TIMEOUT_MS)
  request.addEventListener('upgradeneeded', () => prepareStores(request.result, request.transaction!))
  request.addEventListener('blocked', () => giveUp(new Error('Another page keeps the database')))
  request.addEventListener('error', () => giveUp(request.error))
  request.addEventListener('success', () => {
    const database = request.result
    // Another page wants a newer version.
    database.addEventListener('versionchange', () => database.close())
    if (isTooLate) database.close()
    else resolve(wrap(database) as unknown as JournalDatabase)
  })
  return promise.finally(() => clearTimeout(timeout))
}

function prepareStores(database: IDBDatabase, upgrade: IDBTransaction): void {
  const found = [COMMANDS, USAGE].filter((store) => database.objectStoreNames.contains(store))
  if (found.length === 2) return
  // Aborting makes the open request fail and leaves the database at its former version, so later
  // attempts fail in the same way.
  if (found.length === 1) {
    // Nobody knows any more what it held.
    upgrade.abort()
    return
  }
  // The key has both parts, so the same command id may occur in two scopes. The index finds
  // everything in one of them.
  database.createObjectStore(COMMANDS, { keyPath: ['scopeKey', 'commandId'] }).createIndex('scope', 'scopeKey')
  database.createObjectStore(USAGE).put({ count: 0, bytes: 0 }, USAGE)
}

async function changeUsage(transaction: Change, records: number, bytes: number): Promise<void> {
  const usage = transaction.objectStore(USAGE)
  const before = await usage.get(USAGE)
  // A missing or damaged entry stops the change instead of being counted anew from zero.
  ensure(before && isUsage(before))
  const after = { count: before.count + records, bytes: before.bytes + bytes }
  // Forgetting a record when the count is 0 would give -1. That is refused, and the transaction is
  // undone.
  ensure(isUsage(after))
  await usage.put(after, USAGE)
}

function isUsage({ count, bytes }: { count: number; bytes: number }): boolean {
  return [count, bytes].every((value) => Number.isSafeInteger(value) && value >= 0)
}

function fitsScope(commands: readonly StoredCommand[]): boolean {
  const bytes = commands.reduce((sum, command) => sum + payloadOf(command).length, 0)
  return commands.length <= MAX_RECORDS && bytes <= MAX_BYTES
}

function meansTheSame(stored: StoredCommand, command: StoredCommand): boolean {
  // `createdAt` and `outcome` are left out, so a repeated command may differ in them. The payload
  // is compared by its digest, and a publication, which has no conversation, counts as `null`.
  const meaningOf = ({ digest, kind, contextRevision, ...rest }: StoredCommand) =>
    JSON.stringify([digest, kind, contextRevision, 'conversationId' in rest ? rest.conversationId : null])
  return meaningOf(stored) === meaningOf(command)
}

function withoutScope({ scopeKey: _scopeKey, digest: _digest, ...record }: StoredCommand): SharedCommandRecord {
  return record
}

async function orJournalError<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    // Without `await` here, a rejection would pass by the `catch` and reach the caller unwrapped.
    return await work()
  } catch (error) {
    throw new SharedCommandJournalError(error)
  }
}

function ensure(condition: unknown): asserts condition {
  if (!condition) throw new Error('The journal or its record is not as it must be')
}
