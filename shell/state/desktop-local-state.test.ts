import { mkdir, mkdtemp, readFile, readdir, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { killWhileRunning } from '@quillstead/desktop-host-storage/killed-process.fixture'
import { createDesktopLocalState, initializeDesktopLocalStateDb } from './desktop-local-state.ts'
import { sqliteGet } from './quillstead-sqlite-readonly.ts'
import { closeAllStateDbs, createQuillsteadStateDbAccess } from './quillstead-state-db.ts'
import { openStateSqliteConnection } from './sqlite-connection.ts'

const MARKER = 'desktop-local-state.legacy-imported-at'
const logger = { warn: vi.fn() }
let root = ''
const at = (name: string) => path.join(root, name)

beforeEach(async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  logger.warn.mockReset()
  root = await mkdtemp(path.join(tmpdir(), 'local-state-'))
})

afterEach(async () => {
  await closeAllStateDbs()
  vi.restoreAllMocks()
  await rm(root, { recursive: true })
})

function start(backend = 'sqlite') {
  return createDesktopLocalState({ getRootDir: () => root, backend, logger })
}

/** As an earlier release left it: a database and single files. */
async function writeLegacyState(rows: Record<string, string>, files: Record<string, string>): Promise<void> {
  const database = await openStateSqliteConnection(at('quillstead-local-state.sqlite3'), { busyTimeoutMs: 100 })
  await database.exec('CREATE TABLE json_documents (name TEXT, value_json TEXT, updated_at_ms INTEGER)')
  for (const row of Object.entries(rows)) await database.run('INSERT INTO json_documents VALUES (?, ?, 7)', row)
  await database.close()
  for (const [name, content] of Object.entries(files)) await writeFile(at(name), content)
}

describe.each(['sqlite', 'JSON_FILE'])('kept by %s', (backend) => {
  test('settings and encrypted values last, and belong to the store alone', async () => {
    const before = start(backend)
    const setting = { pages: [1] }
    await before.writeAppLocalKv(' desktop.view ', setting)
    setting.pages.push(2)
    await before.writeAppLocalKv('empty', null)
    await before.writeAppLocalKv('gone', 1)
    await before.deleteAppLocalKv('gone')
    await before.replaceSecureProfileEnv('work', { OLD: 'x' })
    const values = await before.replaceSecureProfileEnv('work', { ' KEY ': ' secret ', BLANK: ' ', '': 'y' })
    expect(values).toEqual({ KEY: 'secret' })
    await closeAllStateDbs()

    const after = start(backend)
    expect(await after.getBackendName()).toBe(backend === 'sqlite' ? 'sqlite' : 'json-file')
    expect(await after.readAppLocalKv('desktop.view')).toEqual({ pages: [1] })
    expect(await after.readAppLocalKv('empty', 'fallback')).toBeNull()
    expect(await after.readSecureProfileEnv('work')).toEqual({ KEY: 'secret' })
    for (const absent of ['gone', 'constructor', '__proto__']) {
      expect(await after.readAppLocalKv(absent, 'fallback'), absent).toBe('fallback')
      expect(await after.readSecureProfileEnv(absent), absent).toEqual({})
      expect(await after.readLegacyDocument(absent, 'fallback'), absent).toBe('fallback')
    }
  })

  test('refuses values without a JSON form and empty names', async () => {
    const state = start(backend)
    await expect(state.writeAppLocalKv('key', undefined)).rejects.toThrow(TypeError)
    await expect(state.readAppLocalKv(' ')).rejects.toThrow('desktop local state requires key')
    await expect(state.readSecureProfileEnv('')).rejects.toThrow('desktop local state requires profile id')
    await expect(state.readLegacyDocument('')).rejects.toThrow('desktop local state requires legacy document name')
  })

  test('many writers at once lose nothing', async () => {
    const state = start(backend)
    const keys = Array.from({ length: 40 }, (_key, index) => `key-${index}`)
    await Promise.all(keys.map((key) => state.writeAppLocalKv(key, key)))
    expect(await Promise.all(keys.map((key) => state.readAppLocalKv(key)))).toEqual(keys)
  })
})

describe('documents of earlier releases', () => {
  test('are taken over once, kept in a backup, and removed', async () => {
    await writeLegacyState(
      { 'app-update': '{"from":"database"}', torn: '{"half":' },
      {
        'app-update.json': '{"from":"file"}',
        'quillstead-workspaces.json': '[1]',
        'quillstead-agent-profiles.json': '{',
      },
    )
    const state = start()
    expect(await state.readLegacyDocument('app-update')).toEqual({ from: 'database' })
    const { imported, skipped, backupPath } = await state.prepare()
    expect(imported).toBe(2)
    expect(skipped).toEqual([
      { from: `${at('quillstead-local-state.sqlite3')}:torn`, reason: 'invalid JSON document' },
      { from: at('quillstead-agent-profiles.json'), reason: expect.stringContaining('JSON') },
    ])
    expect((await stat(backupPath)).mode & 0o777).toBe(0o600)
    const backup = JSON.parse(await readFile(backupPath, 'utf8'))
    expect(backup.fileDocuments).toContainEqual({ name: 'app-update', source: 'legacy-file', value: { from: 'file' } })
    expect(backup.skipped[0].text).toBe('{"half":')
    expect(backup.effectiveDocuments.map(({ name }: { name: string }) => name)).toEqual([
      'app-update',
      'quillstead-workspaces',
    ])
    expect((await readdir(root)).filter((name) => !name.startsWith('quillstead-state'))).toEqual([
      'quillstead-agent-profiles.json',
      path.basename(backupPath),
    ])

    const longAgo = Date.now() / 1000 - 91 * 24 * 60 * 60
    await utimes(backupPath, longAgo, longAgo)
    const later = start()
    expect(await later.prepare()).toEqual({ imported: 0, skipped: [], backupPath: '' })
    expect(await later.readLegacyDocument('quillstead-workspaces')).toEqual([1])
    await expect(stat(backupPath)).rejects.toThrow('ENOENT')
  })

  test('leave no backup where there are none', async () => {
    const state = start()
    expect(await state.prepare()).toEqual({ imported: 0, skipped: [], backupPath: '' })
    expect(await state.readAppLocalKv(MARKER)).toMatchObject({ backupPath: '', documents: 0 })
  })

  test('wait in their place while their database cannot be read', async () => {
    await writeFile(at('quillstead-local-state.sqlite3'), 'no database '.repeat(100))
    await writeFile(at('app-update.json'), '{}')
    for (const imported of [1, 0]) {
      const outcome = await start().prepare()
      expect(outcome).toMatchObject({ imported, skipped: [{ from: at('quillstead-local-state.sqlite3') }] })
    }
    expect(await start().readAppLocalKv(MARKER)).toBeNull()
    expect(await readdir(root)).toContain('app-update.json')
  })

  test('wait in their place while a file stands in for the state database', async () => {
    await writeLegacyState({ 'app-update': '1' }, {})
    await mkdir(at('quillstead-state.db'))
    const standIn = start()
    expect(await standIn.readLegacyDocument('app-update')).toBe(1)
    expect(await standIn.getBackendName()).toBe('json-file')
    expect(logger.warn).toHaveBeenCalledWith(expect.stringContaining('falling back to json-file'), expect.anything())

    await rm(at('quillstead-state.db'), { recursive: true })
    const state = start()
    expect(await state.readLegacyDocument('app-update')).toBe(1)
    expect(await state.getBackendName()).toBe('sqlite')
  })
})

test('keys of the earlier name are renamed, unless the current one is taken', async () => {
  const state = start()
  await state.writeAppLocalKv('TAVEL.view', 'old')
  await state.writeAppLocalKv('tavel.size', 'old')
  await state.writeAppLocalKv('quillstead.size', 'new')
  // Only a new process prepares the tables again.
  await createQuillsteadStateDbAccess({
    stateDbPath: () => at('quillstead-state.db'),
    initializeKey: 'next process',
    initialize: initializeDesktopLocalStateDb,
  }).openStateDb()
  expect(await state.readAppLocalKv('quillstead.view')).toBe('old')
  expect(await state.readAppLocalKv('quillstead.size')).toBe('new')
  expect(await state.readAppLocalKv('TAVEL.view', 'gone')).toBe('gone')
})

test('a damaged state file is set aside, not overwritten', async () => {
  await writeFile(at('quillstead-local-state.json'), '{"appLocalKv":{"a":')
  await start('json-file').writeAppLocalKv('b', 1)
  const kept = (await readdir(root)).find((name) => name.includes('.damaged-')) ?? ''
  expect(await readFile(at(kept), 'utf8')).toBe('{"appLocalKv":{"a":')
  expect(logger.warn).toHaveBeenCalledTimes(1)
})

test('a process killed at any moment leaves whole values, and no document is lost', async () => {
  const documents = Object.fromEntries(Array.from({ length: 300 }, (_row, index) => [`document-${index}`, `${index}`]))
  await writeLegacyState(documents, { 'app-update.json': '"file"' })
  const writer = new URL('endless-settings.fixture.ts', import.meta.url)
  const seen = new Set<unknown>()
  // A busy machine gets far in no few milliseconds, so the writer gets ever more of them.
  for (let delay = 0; seen.size < 5; delay = delay * 1.5 + 4) {
    expect(await killWhileRunning(writer, [root], delay)).toBe(true)
    const state = start()
    const values = Object.values(await state.readSecureProfileEnv('profile'))
    expect(await sqliteGet(await state.stateDbFilePath(), 'PRAGMA integrity_check')).toEqual({ integrity_check: 'ok' })
    expect(new Set(values).size).toBeLessThanOrEqual(1)
    expect(values.length).toBe(Number(values[0]?.split('/')[1] ?? 0))
    seen.add(values[0])
    await closeAllStateDbs()
  }
  const state = start()
  expect(await state.readLegacyDocument('app-update')).toBe('file')
  expect(await state.readLegacyDocument('document-299')).toBe(299)
})
