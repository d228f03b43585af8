/*
 * Runs the migration on real temporary folders and compares what is on disk afterwards with the
 * result, the receipt and the logger calls. A test builds its trees below `root` with `write`,
 * starts the move with `migrate`, and looks at the outcome with `read`. In the tests repeated for
 * each volume the old root is a second temporary folder; elsewhere it lies below `root`. Because
 * `root` is replaced before each test, paths have to be built with `at` while a test runs, not
 * while the module loads.
 */
import { existsSync } from 'node:fs'
import {
  chmod,
  cp,
  link,
  mkdir,
  mkdtemp,
  readFile,
  readdir,
  readlink,
  rm,
  stat,
  symlink,
  writeFile,
} from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { killWhileRunning } from '@quillstead/desktop-host-storage/killed-process.fixture'
import { migrateLegacyTavelNamespace } from './quillstead-namespace-migration.ts'

const RECEIPT = 'quillstead-namespace-migration-v1.json'
let root = ''
const at = (...names: string[]) => path.join(root, ...names)

beforeEach(async () => {
  root = await mkdtemp(path.join(tmpdir(), 'migration-'))
})

afterEach(() => rm(root, { recursive: true }))

/** Folders on two volumes can't be renamed into one another. */
const volumes = [tmpdir(), '/dev/shm'].filter((folder) => existsSync(folder))

// `root` lies in the system's temporary folder, so only the second entry can put the old root on
// another volume. Where that folder is missing, these tests run once.
describe.each(volumes)('a migration from %s', (volume) => {
  let old = ''

  beforeEach(async () => {
    old = await mkdtemp(path.join(volume, 'migration-'))
  })

  // A complete move takes the old folder away, so its removal has to tolerate a missing path.
  afterEach(() => rm(old, { recursive: true, force: true }))

  test('takes the whole folder with its links', async () => {
    await mkdir(path.join(old, 'deep'))
    await writeFile(path.join(old, 'deep/file'), 'x')
    await symlink('deep/file', path.join(old, 'link'))
    // With no new root to merge into, the old one is taken whole, links included, and "." stands
    // for it. A merge would leave the link behind.
    expect((await migrate(old)).result).toMatchObject({ moved: ['.'], conflicts: [] })
    expect(await readlink(at('new/link'))).toBe('deep/file')
    expect(await readFile(at('new/link'), 'utf8')).toBe('x')
    expect(existsSync(old)).toBe(false)
  })

  test('loses nothing when it is killed, and the next start completes it', async () => {
    // Thirty files spread over three folders: index 4 becomes `profile/1/4`, with its own name
    // repeated a thousand times as content, so a mixed-up or shortened file shows.
    const names = Array.from({ length: 30 }, (_name, index) => `profile/${index % 3}/${index}`)
    const files = Object.fromEntries(names.map((name) => [name, name.repeat(1000)]))
    await write(Object.fromEntries(Object.entries(files).map(([name, content]) => [`template/${name}`, content])))
    // Stays open until the rounds are over. Closing the last connection would write the log into
    // the database and delete it, and with automatic checkpoints off the rows sit in the log. A
    // round that loses or separates the log therefore loses rows.
    const database = new DatabaseSync(at('template/tavel-state.db'))
    database.exec('PRAGMA journal_mode = WAL; PRAGMA wal_autocheckpoint = 0; CREATE TABLE t (value TEXT)')
    const insert = database.prepare('INSERT INTO t VALUES (?)')
    for (let row = 0; row < 50; row += 1) insert.run(`${row}`.repeat(2000))

    const migrating = new URL('migrating-namespace.fixture.ts', import.meta.url)
    let killed = 0
    for (let round = 0; round < 9; round += 1) {
      // Takes the receipt of the round before with it; otherwise the migration would return at
      // once with `receipt-exists`.
      await rm(at('new'), { recursive: true, force: true })
      // Folders 0 and 1 exist already and have to be merged, while folder 2 is new to the target.
      await write({ 'new/profile/0/own': 'x', 'new/profile/1/own': 'x' })
      await cp(at('template'), old, { recursive: true })
      killed += Number(await killWhileRunning(migrating, [at('new'), old], round * 4))

      await migrate(old)
      // Read from disk, because the result has no conflicts to look at if the first run got as far
      // as its receipt before it ended.
      expect(JSON.parse(await readFile(at('new', RECEIPT), 'utf8')).conflicts).toEqual([])
      expect(await read('new')).toMatchObject(files)
      const migrated = new DatabaseSync(at('new/quillstead-state.db'))
      expect(migrated.prepare('PRAGMA integrity_check').get()).toEqual({ integrity_check: 'ok' })
      expect(migrated.prepare('SELECT count(*) AS rows FROM t').get()).toEqual({ rows: 50 })
      migrated.close()
    }
    database.close()
    // If no round had been interrupted, the checks above would have covered undisturbed runs only.
    expect(killed).toBeGreaterThan(0)
  })
})

/**
 * Names are resolved below `root`, so "old" becomes `root/old`, while an absolute path such as
 * that of the other volume stays as it is. The fixed clock makes the whole receipt comparable.
 */
async function migrate(...legacyRoots: string[]) {
  const logger = { info: vi.fn(), warn: vi.fn() }
  const result = await migrateLegacyTavelNamespace({
    runtimeEnv: { userDataRoot: at('new'), legacyUserDataRoots: legacyRoots.map((name) => path.resolve(root, name)) },
    logger,
    now: () => '2030-01-02T03:04:05.678Z',
  })
  return { result, logger }
}

async function write(files: Record<string, string>): Promise<void> {
  for (const [name, content] of Object.entries(files)) {
    await mkdir(path.dirname(at(name)), { recursive: true })
    await writeFile(at(name), content)
  }
}

/** Every file below the folder with its content; links as "-> target". */
async function read(folder: string): Promise<Record<string, string>> {
  const entries = await readdir(at(folder), { recursive: true, withFileTypes: true })
  // Folders are left out, so an empty one doesn't show in the result. Tests that care about it ask
  // for the folder itself.
  const files = entries.filter((entry) => !entry.isDirectory() && entry.name !== RECEIPT)
  const contents = await Promise.all(
    files.map(async (entry) => {
      const file = path.join(entry.parentPath, entry.name)
      // Only plain files are opened: a link may lead nowhere, and reading through it would fail.
      return [path.relative(at(folder), file), entry.isFile() ? await readFile(file, 'utf8') : '->'] as const
    }),
  )
  return Object.fromEntries(contents)
}

test('a legacy root becomes the new one as a whole, once', async () => {
  await write({ 'old/tavel-state.db': 'db', 'old/tavel-state.db-wal': 'wal', 'old/deep/file': 'x' })
  await symlink('nowhere', at('old/link'))
  // An empty new root is removed first, so the old one can still move as a whole.
  await mkdir(at('new'))
  // Only "old" counts as a source: "missing" isn't there, and "new" is the target itself.
  const { result, logger } = await migrate('old', 'missing', 'new')
  expect(result).toEqual({
    migrated: true,
    receiptPath: at('new', RECEIPT),
    schema: 'quillstead.desktop.namespace-migration.v1',
    completedAt: '2030-01-02T03:04:05.678Z',
    canonicalRoot: at('new'),
    sources: [at('old')],
    moved: ['.', 'quillstead-state.db', 'quillstead-state.db-wal'],
    conflicts: [],
    status: 'completed',
  })
  expect(logger.info).toHaveBeenCalledOnce()
  expect(await read('new')).toEqual({
    'deep/file': 'x',
    link: '->',
    'quillstead-state.db': 'db',
    'quillstead-state.db-wal': 'wal',
  })
  const receipt = await readFile(at('new', RECEIPT), 'utf8')
  expect(receipt.startsWith('{\n  "schema"') && receipt.endsWith('}\n')).toBe(true)
  expect((await stat(at('new', RECEIPT))).mode & 0o777).toBe(0o600)

  await write({ 'old/more': 'x' })
  expect((await migrate('old')).result).toEqual({
    migrated: false,
    reason: 'receipt-exists',
    receiptPath: at('new', RECEIPT),
  })
  expect(await readdir(root)).toEqual(['new', 'old'])
})

test('without legacy data a receipt is all that is written', async () => {
  await write({ file: 'x' })
  await symlink(at('new'), at('link'))
  // None of the three is a folder of its own: one is missing, one is a file and one is a link. The
  // receipt is still written, so the next start needn't look again.
  const { result, logger } = await migrate('missing', 'file', 'link')
  expect(result).toMatchObject({ migrated: false, sources: [], moved: [], conflicts: [], status: 'completed' })
  expect([logger.info.mock.calls, logger.warn.mock.calls]).toEqual([[], []])
  expect(await readdir(at('new'))).toEqual([RECEIPT])
})

test('nothing in the new root is replaced, and what stays is told', async () => {
  await write({
    'old/both': 'old',
    'old/fresh': 'old',
    'old/folder/both': 'old',
    'old/folder/fresh': 'old',
    'old/emptied/fresh': 'old',
    'old/kind': 'old',
    'other/fresh': 'other',
    'other/last': 'other',
    'new/both': 'new',
    'new/folder/both': 'new',
    'new/emptied/own': 'new',
    'new/kind/own': 'new',
  })
  await symlink('fresh', at('old/link'))
  // The order of the roots decides: "old" delivers `fresh` first, so the one in "other" finds its
  // place taken and stays.
  const { result, logger } = await migrate('old', 'other')
  expect(result).toMatchObject({
    moved: ['emptied/fresh', 'folder/fresh', 'fresh', 'last'],
    status: 'completed_with_conflicts',
  })
  const conflicts = 'conflicts' in result ? result.conflicts : []
  // Cutting off the temporary root turns `<root>/old` into "/old", which gives "/old/both:
  // canonical-entry-exists".
  const told = conflicts.map(({ legacyRoot, path, reason }) => `${legacyRoot?.slice(root.length)}/${path}: ${reason}`)
  expect(told.toSorted()).toEqual([
    '/old/both: canonical-entry-exists',
    '/old/folder/both: canonical-entry-exists',
    '/old/kind: canonical-entry-exists',
    '/old/link: legacy-symlink-preserved',
    '/other/fresh: canonical-entry-exists',
  ])
  expect(logger.warn).toHaveBeenCalledOnce()
  expect(await read('old')).toEqual({ both: 'old', 'folder/both': 'old', kind: 'old', link: '->' })
  // A folder goes once its last entry has moved, while `old/folder` stays with the file that it
  // still holds.
  expect(existsSync(at('old/emptied'))).toBe(false)
  expect(await read('new')).toMatchObject({ both: 'new', fresh: 'old', 'folder/both': 'new', 'folder/fresh': 'old' })
})

// A journal or log applied to a database it wasn't written for would damage it. So one such file
// in the new root holds back its relatives, even where the exact name is free:
// `quillstead-state.db` is missing here, but its "-shm" file blocks the rename.
test('files of two databases never come together', async () => {
  await write({
    'new/quillstead-state.db-shm': 'new',
    'new/tavel-state.db': 'new',
    'new/cookies': 'new',
    'old/cookies-journal': 'old',
    'old/tavel-state.db-wal': 'old',
  })
  const { result } = await migrate('old')
  expect(result).toMatchObject({
    moved: [],
    conflicts: [
      { path: 'cookies-journal', reason: 'canonical-entry-exists' },
      { path: 'tavel-state.db-wal', reason: 'canonical-entry-exists' },
      { path: 'tavel-state.db', reason: 'canonical-database-file-exists' },
    ],
  })
})

test('a move that was cut short is finished', async () => {
  await write({ 'old/a/file': 'x', 'new/a/own': 'x', 'new/tavel-state.db': 'db', 'new/quillstead-state.db-wal': 'wal' })
  // One file under two names, as a move leaves it when it stops between linking the new name and
  // removing the old. It must count as moved, not as a conflict.
  await link(at('old/a/file'), at('new/a/file'))
  await link(at('new/quillstead-state.db-wal'), at('new/tavel-state.db-wal'))
  expect((await migrate('old')).result).toMatchObject({ conflicts: [] })
  expect(await read('old')).toEqual({})
  expect(await read('new')).toMatchObject({ 'quillstead-state.db': 'db', 'quillstead-state.db-wal': 'wal' })
})

// The root user isn't bound by permission bits, so the folder would be changed all the same.
test.skipIf(process.getuid?.() === 0)('a legacy folder that may not be changed keeps its files', async () => {
  await write({ 'old/a/file': 'x', 'new/a/own': 'x' })
  await chmod(at('old/a'), 0o500)
  expect((await migrate('old')).result).toMatchObject({ moved: ['a/file'], conflicts: [] })
  await chmod(at('old/a'), 0o700)
  // The old file couldn't be removed, so both places have one. Writing to it must not reach the
  // new file, which rules out a shared hard link.
  await writeFile(at('old/a/file'), 'changed by an earlier release')
  expect(await readFile(at('new/a/file'), 'utf8')).toBe('x')
})

test('a legacy root that holds the new one is left alone', async () => {
  await write({ 'old/data': 'x' })
  await mkdir(at('old/inner'))
  await symlink(at('old/inner'), at('way'))
  // Neither root exists yet, so the nearest existing parent is resolved: `old` for the first, and
  // `old/inner`, by way of the link, for the second. Both lie in the legacy root.
  for (const userDataRoot of [at('old/new/root'), at('way/root')]) {
    const runtimeEnv = { userDataRoot, legacyUserDataRoots: [at('old')] }
    const result = await migrateLegacyTavelNamespace({ runtimeEnv, logger: console })
    expect(result).toMatchObject({ migrated: false, sources: [] })
  }
  expect(await readFile(at('old/data'), 'utf8')).toBe('x')
})

// The kind of the new root is checked when a legacy folder is about to move, which is why
// `old/data` has to be there.
test('a new root that is no folder stops the start', async () => {
  await write({ 'old/data': 'x', new: 'x' })
  await expect(migrate('old')).rejects.toMatchObject({ code: 'QUILLSTEAD_USER_DATA_ROOT_INVALID' })
})
