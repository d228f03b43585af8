import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openPages } from './database-pages.ts'
import { recoverDatabase } from './recover-database.ts'

const VERSION = 5
let folder = ''
let file = ''

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'log-'))
  file = path.join(folder, 'words.db')
  const database = new DatabaseSync(path.join(folder, 'first.db'))
  database.exec(`PRAGMA journal_mode = WAL; CREATE TABLE word (id INTEGER PRIMARY KEY, text TEXT);
    PRAGMA user_version = ${VERSION}; PRAGMA wal_checkpoint; PRAGMA wal_autocheckpoint = 0`)
  write(database, 'first', 20)
  leaveKilled(database, path.join(folder, 'first.db'))
  const log = readFileSync(`${file}-wal`)
  writeFileSync(`${file}-wal`, log.fill(0xee, log.length / 2, log.length / 2 + 16))
})
afterEach(() => rmSync(folder, { recursive: true }))

test('what lies behind the damaged part of a log is newer where each process begins its own', () => {
  expect(hasHiddenLog(VERSION)).toBe(true)
  expect(hasHiddenLog(VERSION + 1)).toBe(false)
  expect(wordsAfter(VERSION)).toContain('first 20')
})

test('elsewhere SQLite may have gone on from there, and nothing old takes the place of its work', () => {
  const next = path.join(folder, 'next.db')
  for (const part of ['', '-wal']) cpSync(file + part, next + part)
  const database = new DatabaseSync(next)
  database.exec('PRAGMA wal_autocheckpoint = 0')
  write(database, 'newest', 2)
  leaveKilled(database, next)
  const words = wordsAfter(VERSION + 1)
  expect(words.slice(-2)).toEqual(['newest 1', 'newest 2'])
  expect(words).not.toContain('first 20')
})

function write(database: DatabaseSync, text: string, count: number): void {
  for (let index = 1; index <= count; index++) {
    database.prepare('INSERT INTO word (text) VALUES (?)').run(`${text} ${index}`)
  }
}

/** Ending, it would write back the log. */
function leaveKilled(database: DatabaseSync, from: string): void {
  for (const part of ['', '-wal']) cpSync(from + part, file + part)
  database.close()
}

function hasHiddenLog(ownLogsSince: number): boolean {
  const pages = openPages(file, ownLogsSince)
  pages.close()
  return pages.hasHiddenLog
}

function wordsAfter(ownLogsSince: number): unknown[] {
  recoverDatabase(file, { of: 'settings', partOf: () => null, ownLogsSince })
  const database = new DatabaseSync(file)
  const words = database.prepare('SELECT text FROM word ORDER BY id').all()
  database.close()
  return words.map(({ text }) => text)
}
