import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openStateSqliteConnection } from '../../shell/state/sqlite-connection.ts'
import type { SqlState } from './sql-state.ts'
import { type StateDbAccessOptions, createStateDatabaseCoordinator } from './state-database-coordinator.ts'

let folder = ''
const coordinator = createStateDatabaseCoordinator({ openConnection: openStateSqliteConnection })

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'coordinator-'))
})

afterEach(async () => {
  await coordinator.closeAll()
  await rm(folder, { recursive: true })
})

function owner(initializeKey: string, options: Partial<StateDbAccessOptions> = {}) {
  return coordinator.createAccess({
    stateDbPath: () => path.join(folder, 'state.db'),
    busyTimeoutMs: 100,
    initializeKey,
    initialize: (state) => state.exec(`CREATE TABLE IF NOT EXISTS ${initializeKey} (word TEXT UNIQUE)`),
    wrap: (state) => state,
    ...options,
  })
}

async function words(state: SqlState, table: string): Promise<unknown[]> {
  return (await state.all(`SELECT word FROM ${table} ORDER BY rowid`)).map(({ word }) => word)
}

test('a statement of one owner waits for the transaction of another, and is not taken back with it', async () => {
  const [notes, marks] = [owner('notes'), owner('marks')]
  const state = await marks.openStateDb()
  const failing = notes.withTransaction(async (inner) => {
    await inner.run("INSERT INTO notes VALUES ('lost')")
    await sleep(20)
    throw new Error('changed my mind')
  })
  const writing = sleep(5).then(() => state.run("INSERT INTO marks VALUES ('kept')"))
  await expect(failing).rejects.toThrow('changed my mind')
  await writing
  expect(await words(state, 'marks')).toEqual(['kept'])
  expect(await words(state, 'notes')).toEqual([])
})

test('work that would wait for itself fails at once', async () => {
  const notes = owner('notes')
  const outer = await notes.openStateDb()
  const reentered = { code: 'STATE_DATABASE_REENTERED' }
  await notes.withTransaction(async (state) => {
    await expect(outer.get('SELECT 1')).rejects.toMatchObject(reentered)
    await expect(owner('marks').openStateDb()).rejects.toMatchObject(reentered)
    await expect(coordinator.closeAll()).rejects.toMatchObject({ errors: [reentered] })
    await state.transaction(async () => {
      await expect(state.get('SELECT 1')).rejects.toMatchObject(reentered)
    })
  })
  const marks = owner('marks', { initialize: async () => void (await notes.openStateDb()) })
  await expect(marks.openStateDb()).rejects.toMatchObject(reentered)
  expect(await outer.get('SELECT 1 AS one')).toEqual({ one: 1 })
})

test('a part of a transaction can fail alone, and parts side by side keep apart', async () => {
  const notes = owner('notes')
  await notes.withTransaction(async (state) => {
    const part = async (word: string, fails: boolean) => {
      await state.transaction(async (inner) => {
        await inner.run('INSERT INTO notes VALUES (?)', [word])
        await sleep(5)
        if (fails) throw new Error(word)
      })
    }
    const outcomes = await Promise.allSettled([part('a', false), part('b', true), part('c', false)])
    expect(outcomes.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled'])
  })
  expect(await words(await notes.openStateDb(), 'notes')).toEqual(['a', 'c'])
})

test('a transaction includes what its body began without waiting, and its state ends with it', async () => {
  const notes = owner('notes')
  let left: SqlState | undefined
  let unawaited: Promise<unknown> | undefined
  const failing = notes.withTransaction(async (state) => {
    left = state
    unawaited = state.run("INSERT INTO notes VALUES ('late')")
    throw new Error('no')
  })
  await expect(failing).rejects.toThrow('no')
  await unawaited
  expect(await words(await notes.openStateDb(), 'notes')).toEqual([])
  await expect(left?.run("INSERT INTO notes VALUES ('later')")).rejects.toMatchObject({
    code: 'STATE_DATABASE_SCOPE_ENDED',
  })
})

test('nothing is carried out alone after SQLite has taken the transaction back', async () => {
  const notes = owner('notes')
  const failing = notes.withTransaction(async (state) => {
    await state.run("INSERT INTO notes VALUES ('a')")
    await state.run("INSERT OR ROLLBACK INTO notes VALUES ('a')").catch(() => {})
    await state.run("INSERT INTO notes VALUES ('b')").catch(() => {})
  })
  await expect(failing).rejects.toMatchObject({ code: 'STATE_DATABASE_TRANSACTION_LOST' })
  expect(await words(await notes.openStateDb(), 'notes')).toEqual([])
})

test('a transaction begun by hand is taken back before others get into it', async () => {
  const state = await owner('notes').openStateDb()
  await expect(state.exec("BEGIN; INSERT INTO notes VALUES ('a')")).rejects.toThrow('left open')
  expect(await words(state, 'notes')).toEqual([])
})

test('an initialiser runs once, after a failure again, and leaves no trace on the connection of others', async () => {
  let runs = 0
  const notes = owner('notes', {
    async initialize(state) {
      runs += 1
      await state.exec('PRAGMA foreign_keys = OFF; BEGIN; CREATE TABLE notes (word TEXT)')
      if (runs === 1) throw new Error('power cut')
      await state.exec('COMMIT; PRAGMA foreign_keys = ON')
    },
  })
  await expect(notes.openStateDb()).rejects.toThrow('power cut')
  const marks = await owner('marks').openStateDb()
  expect(await marks.get('PRAGMA foreign_keys')).toEqual({ foreign_keys: 1 })
  await Promise.all([notes.openStateDb(), notes.withTransaction(async () => {}), notes.openStateDb()])
  expect(runs).toBe(2)
})

test('closing waits for work under way, and whoever comes later opens again', async () => {
  const notes = owner('notes')
  const state = await notes.openStateDb()
  const writing = notes.withTransaction(async (inner) => {
    await sleep(10)
    await inner.run("INSERT INTO notes VALUES ('a')")
  })
  await coordinator.closeAll()
  await writing
  expect(() => state.db.exec('SELECT 1')).toThrow('not open')
  expect(await words(state, 'notes')).toEqual(['a'])
})

test('a long row of statements lets everything else run', async () => {
  const state = await owner('notes').openStateDb()
  let turns = 0
  const timer = setInterval(() => (turns += 1), 1)
  const startedAt = performance.now()
  // A busy machine has few turns for anybody.
  while (turns <= 5 && performance.now() - startedAt < 10_000) await state.get('SELECT count(*) FROM sqlite_master')
  clearInterval(timer)
  expect(turns).toBeGreaterThan(5)
})
