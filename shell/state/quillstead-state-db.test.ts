/*
 * Works on real SQLite files in a fresh folder for each test, some of them damaged byte by byte,
 * to pin down how connections are set up, what statements accept, how foreign tables are met, and
 * what is saved from a broken file. Accesses made by `notes` share the connections of one
 * process-wide coordinator, so these have to be closed before a file is changed from outside or
 * its folder removed. Tests that call `openStateSqliteConnection` themselves bypass the
 * coordinator and close what they open.
 */
import { mkdtemp, open, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { forgetDamageReport, readDamageReports } from '@quillstead/desktop-host-storage/damage-reports'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { sqliteGet, withReadonlySqliteSnapshot } from './quillstead-sqlite-readonly.ts'
import { closeAllStateDbs, createQuillsteadStateDbAccess } from './quillstead-state-db.ts'
import { openStateSqliteConnection } from './sqlite-connection.ts'

let folder = ''
let dbPath = ''

beforeEach(async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  folder = await mkdtemp(path.join(tmpdir(), 'state-db-'))
  dbPath = path.join(folder, 'state.db')
})

afterEach(async () => {
  await closeAllStateDbs()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})

/**
 * The columns have no type, so SQLite stores values without converting them. The table is created
 * only if it is missing, because the preparation runs again when a test opens the same file anew.
 */
function notes() {
  return createQuillsteadStateDbAccess({
    stateDbPath: () => dbPath,
    initializeKey: 'notes',
    ownedTables: ['notes'],
    initialize: (state) => state.exec('CREATE TABLE IF NOT EXISTS notes (word, page)'),
  })
}

test('connections survive a power cut after each commit', async () => {
  // The first round creates the file and the second opens it again. Only the journal mode is kept
  // in the file; the other settings must be made for each connection.
  for (let start = 0; start < 2; start += 1) {
    const { db } = await notes().openStateDb()
    const settings = ['journal_mode', 'synchronous', 'foreign_keys', 'busy_timeout'].map((name) =>
      Object.values(db.prepare(`PRAGMA ${name}`).get() ?? {}).at(0),
    )
    expect(settings).toEqual(['wal', 2, 1, 5000])
    await closeAllStateDbs()
  }
})

test('values are stored as they are or refused', async () => {
  const state = await notes().openStateDb()
  const insert = 'INSERT INTO notes VALUES (?, ?)'
  await state.run(insert, [true, new Uint8Array([1, 2])])
  // Only the bare question mark is a placeholder. Those in the text and in the comments don't
  // count, so one value is right.
  await state.run("INSERT INTO notes VALUES ('why?' /* ? */, ?) -- ?", [null])
  expect(await state.all('SELECT * FROM notes')).toEqual([
    { word: 1, page: new Uint8Array([1, 2]) },
    { word: 'why?', page: null },
  ])
  // In turn: too few values, a missing value, two kinds of object, NaN, a named and a numbered
  // placeholder, and two statements in one text.
  const refused: [string, unknown[]][] = [
    [insert, ['a']],
    [insert, ['a', undefined]],
    [insert, [new Date(), 'a']],
    [insert, [{ word: 'a' }, 'b']],
    [insert, [Number.NaN, 'b']],
    ['INSERT INTO notes VALUES (:word, ?)', ['a', 'b']],
    ['INSERT INTO notes VALUES (?2, ?1)', ['a', 'b']],
    ["DELETE FROM notes WHERE word = 'x'; DELETE FROM notes", []],
  ]
  for (const [sql, values] of refused) {
    await expect(state.run(sql, values), sql).rejects.toMatchObject({ code: 'SQL_STATEMENT_REFUSED' })
  }
  // Still the two rows from above, so no refused insert got through and neither DELETE ran.
  expect(await state.get('SELECT count(*) AS rows FROM notes')).toEqual({ rows: 2 })
})

test('a repeated query answers with the columns that the table has now', async () => {
  const state = await notes().openStateDb()
  await state.run("INSERT INTO notes VALUES ('a', 1)")
  // Leaves the prepared statement in the cache, which is what the next steps put to the test.
  await state.get('SELECT * FROM notes')
  await state.exec('ALTER TABLE notes ADD COLUMN line DEFAULT 7')
  expect(await state.get('SELECT * FROM notes')).toEqual({ word: 'a', page: 1, line: 7 })
  // `exec` empties the cache before it runs, whereas `run` does so while preparing a statement
  // that doesn't read or write rows. Both ways are covered.
  await state.run('ALTER TABLE notes DROP COLUMN line')
  expect(await state.get('SELECT * FROM notes')).toEqual({ word: 'a', page: 1 })
})

test('foreign tables are reported once, and refused once where that is asked for', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  vi.stubEnv('QUILLSTEAD_STATE_DB_OWNERSHIP_GUARD_THROW', ' Yes ')
  const access = notes()
  const state = await access.openStateDb()
  await state.run('INSERT INTO notes VALUES (1, 2)')
  await expect(state.exec('CREATE TABLE other (word)')).rejects.toMatchObject({
    code: 'QUILLSTEAD_STATE_DB_OWNERSHIP_VIOLATION',
    message: 'State DB owner notes attempted to access unowned table other',
    details: { owner: 'notes', table: 'other', sql: 'CREATE TABLE other (word)' },
  })
  // The guard runs before the statement, so the refused table was never created.
  expect(await state.get("SELECT name FROM sqlite_master WHERE name = 'other'")).toBeUndefined()
  // The transaction passes its inner state through the same guard, which has already objected to
  // this table and now lets it pass.
  await access.withTransaction((inner) => inner.exec('CREATE TABLE other (word)'))
  expect(warn).toHaveBeenCalledTimes(1)
})

test('a damaged database is kept and reported, and all that can be read of it goes on', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const whole = await openStateSqliteConnection(dbPath, { busyTimeoutMs: 100 })
  await whole.exec('CREATE TABLE notes (word TEXT, number INTEGER PRIMARY KEY); CREATE INDEX by_word ON notes (word)')
  // Each text has 500 characters, so the rows fill many pages and damage to one part leaves others
  // readable.
  for (let row = 0; row < 200; row += 1) await whole.run('INSERT INTO notes (word) VALUES (?)', ['word '.repeat(100)])
  await whole.close()
  const bytes = await readFile(dbPath)
  // The first case overwrites the sixth page, the second cuts off the latter half of the file, and
  // the third has nothing of a database in it.
  const damages = [
    { content: Buffer.from(bytes).fill(0xee, 5 * 4096, 6 * 4096), extent: 'some' },
    { content: bytes.subarray(0, bytes.length / 2), extent: 'some' },
    { content: Buffer.from('{"not": "SQLite"}'), extent: 'all' },
  ]
  for (const { content, extent } of damages) {
    await writeFile(dbPath, content)
    const fresh = await openStateSqliteConnection(dbPath, { busyTimeoutMs: 100 })
    if (extent === 'some') {
      const { rows } = (await fresh.get("SELECT count(*) AS rows FROM notes WHERE word LIKE 'word%'"))!
      // The bounds are wide because the number of rows saved depends on which pages were hit: some
      // must be lost, but not most of them.
      expect(Number(rows)).toBeGreaterThan(50)
      expect(Number(rows)).toBeLessThan(200)
    } else expect(await fresh.all('SELECT name FROM sqlite_master')).toEqual([])
    await fresh.close()
    const [report] = await readDamageReports([folder])
    expect(report).toMatchObject({ of: 'settings', extent })
    expect(await readFile(report!.keptPath)).toEqual(content)
    // Without this, the next round could find this report in place of its own.
    await forgetDamageReport(report!.keptPath)
  }
})

test('a database with pages that nothing uses stays in use', async () => {
  const whole = await openStateSqliteConnection(dbPath, { busyTimeoutMs: 100 })
  await whole.exec('CREATE TABLE notes (word)')
  await whole.run("INSERT INTO notes VALUES ('kept')")
  await whole.close()
  // Two blank pages are added and the page count in the header is raised to match, so a file of
  // two pages becomes one of four. SQLite then counts pages that belong to no table and no list of
  // free ones, which costs no data.
  const bytes = Buffer.concat([await readFile(dbPath), Buffer.alloc(2 * 4096)])
  const PAGE_COUNT = 28
  bytes.writeUInt32BE(bytes.length / 4096, PAGE_COUNT)
  await writeFile(dbPath, bytes)

  const again = await openStateSqliteConnection(dbPath, { busyTimeoutMs: 100 })
  expect(await again.all('SELECT word FROM notes')).toEqual([{ word: 'kept' }])
  await again.close()
})

test('damage that a large database shows in use is dealt with when it is opened again', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const access = notes()
  const state = await access.openStateDb()
  await state.run('INSERT INTO notes VALUES (1, zeroblob(?))', [17 * 1024 * 1024])
  const root = await state.get("SELECT rootpage FROM sqlite_master WHERE name = 'notes'")
  await closeAllStateDbs()
  const file = await open(dbPath, 'r+')
  // Pages are numbered from 1, so root page 2 starts at byte 4096. Without its root page none of
  // the table's rows can be reached.
  await file.write(Buffer.alloc(4096, 0xee), 0, 4096, (Number(root?.rootpage) - 1) * 4096)
  await file.close()

  // The earlier state opens the file again by itself. That opening lets the damage pass, so it
  // first shows in the query, and nothing is reported until the next opening.
  await expect(state.all('SELECT word FROM notes')).rejects.toThrow('malformed')
  expect(await readDamageReports([folder])).toEqual([])
  await closeAllStateDbs()
  expect(await (await access.openStateDb()).all('SELECT word FROM notes')).toEqual([])
  expect(await readDamageReports([folder])).toMatchObject([{ keptPath: expect.stringContaining('state.db.damaged-') }])
})

test('a snapshot reads one moment, changes nothing, and fails with the failure of its reader', async () => {
  const state = await notes().openStateDb()
  await state.run('INSERT INTO notes VALUES (1, 1)')
  const count = 'SELECT count(*) AS rows FROM notes'
  await withReadonlySqliteSnapshot(dbPath, async (reader) => {
    // A deferred transaction fixes its moment at the first read, not at BEGIN. Without this query
    // before the insert, the next count would be 2.
    expect(await reader.get(count)).toEqual({ rows: 1 })
    await state.run('INSERT INTO notes VALUES (2, 2)')
    expect(await reader.all(count)).toEqual([{ rows: 1 }])
    await expect(reader.get('DELETE FROM notes RETURNING word')).rejects.toThrow('readonly')
  })
  const failing = withReadonlySqliteSnapshot(dbPath, async () => {
    throw new Error('enough')
  })
  await expect(failing).rejects.toThrow('enough')
  // Both rows are there: the insert made during the snapshot shows now, and the attempted DELETE
  // took nothing.
  expect(await sqliteGet(dbPath, `${count} WHERE word > ?`, [0])).toEqual({ rows: 2 })
  await expect(sqliteGet(path.join(folder, 'missing.db'), 'SELECT 1')).rejects.toThrow('unable to open')
})
