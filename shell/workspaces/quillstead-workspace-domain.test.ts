/*
 * Runs the workspace domain on real folders and a real SQLite database below a temporary root that
 * is made anew for each test. `start` makes another domain on the same database and so plays a new
 * start of the shell, which lets a test show what outlasts one. The tests go from the catalog's
 * ids and refusals through the taking over of older lists and tables to the one-time move of the
 * default workspace, at last with a process that is killed while it moves files.
 */
import { mkdir, mkdtemp, readFile, readdir, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { killWhileRunning } from '@quillstead/desktop-host-storage/killed-process.fixture'
import { createDesktopLocalState } from '../state/desktop-local-state.ts'
import { sqliteGet } from '../state/quillstead-sqlite-readonly.ts'
import { closeAllStateDbs } from '../state/quillstead-state-db.ts'
import { openStateSqliteConnection } from '../state/sqlite-connection.ts'
import { createQuillsteadWorkspaceDomain } from './quillstead-workspace-domain.ts'
import { stableLegacyRuntimeScopeId } from './workspace-identifiers.ts'

let root = ''
/**
 * Reads `root` at the time of the call, so a test that gives `root` another value changes the
 * paths of `start` and the other helpers too.
 */
const at = (...names: string[]) => path.join(root, ...names)

beforeEach(async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  root = await mkdtemp(path.join(tmpdir(), 'workspaces-'))
})

afterEach(async () => {
  // The connections are closed before the folder goes, as some systems refuse to delete a file
  // that is still open.
  await closeAllStateDbs()
  vi.restoreAllMocks()
  await rm(root, { recursive: true })
})

/**
 * Calls with different folder names share one database. `start('old')` followed by `start()` is
 * therefore a shell whose default folder has changed between two starts.
 */
function start(defaultFolder = 'new', readLegacyWorkspaceStore?: (fallback: unknown) => Promise<unknown>) {
  return createQuillsteadWorkspaceDomain({
    defaultWorkspaceDir: () => at(defaultFolder),
    stateDbPath: () => at('state.db'),
    readLegacyWorkspaceStore,
  })
}

/** Statements on the database while no domain has it open. */
async function changeDatabase(sql: string): Promise<void> {
  await closeAllStateDbs()
  const database = await openStateSqliteConnection(at('state.db'), { busyTimeoutMs: 100 })
  await database.exec(sql)
  await database.close()
}

async function writeFiles(files: Record<string, string>): Promise<void> {
  for (const [name, content] of Object.entries(files)) {
    await mkdir(path.dirname(at(name)), { recursive: true })
    await writeFile(at(name), content)
  }
}

describe('the catalog', () => {
  test('has one default workspace with a folder, however many ask at once', async () => {
    const domain = start()
    expect(await domain.listWorkspaces({ ensureDefault: false })).toEqual([])
    // Three calls overlap before a default exists. The others must equal the first in their times
    // as well, which shows one registration and not three.
    const [first, ...others] = await Promise.all([1, 2, 3].map(() => domain.ensureDefaultWorkspace()))
    expect(first).toMatchObject({ id: 'workspace-default', kind: 'default', path: at('new') })
    expect(others).toEqual([first, first])
    // Reading the folder would reject if it hadn't been made.
    expect(await readdir(at('new'))).toEqual([])
  })

  test('registers a folder once and finds it by id and path', async () => {
    const domain = start()
    await mkdir(at('notes'))
    // The folder may come as `workspace_path` or as `path`; the calls below use the other
    // spelling.
    const notes = await domain.registerWorkspace({ workspace_path: at('notes'), name: 'Notes' })
    const again = await domain.resolveWorkspace({ path: at('.', 'notes', '.') })
    const { value: byId } = await domain.handleCommand('quillstead_workspace_resolve', { workspaceId: notes.id })
    expect([again, byId]).toEqual([notes, notes])
    // A folder that is known keeps its first name, whatever name comes with a later registration.
    expect(await domain.registerWorkspace({ path: at('notes'), name: 'Other' })).toMatchObject({
      id: notes.id,
      name: 'Notes',
      runtimeScopeId: notes.runtimeScopeId,
    })
    expect((await domain.listWorkspaces()).map(({ name }) => name)).toEqual(['new', 'Notes'])
    // A scope id is no workspace id. The lookup finds nothing, no path is given, and so the
    // default workspace is the answer.
    expect((await domain.resolveWorkspace({ workspaceId: notes.runtimeScopeId })).id).toBe('workspace-default')
    expect(await domain.handleCommand('quillstead_workspace_forget')).toEqual({ handled: false })
  })

  test('keeps a folder that was moved, and gives a new one at its old place ids of its own', async () => {
    const domain = start()
    await mkdir(at('notes'))
    const notes = await domain.registerWorkspace({ path: at('notes') })
    await rename(at('notes'), at('ideas'))
    const moved = await domain.relocateWorkspace({ workspaceId: notes.id, path: at('ideas') })
    const { id, runtimeScopeId } = notes
    // The name follows the folder from `notes` to `ideas`, while both ids stay.
    expect(moved).toMatchObject({ id, runtimeScopeId, path: at('ideas'), name: 'ideas' })

    await mkdir(at('notes'))
    // The ids that the path `notes` would give belong to the moved workspace already, so the new
    // folder needs others. Two registrations at once must still agree on them.
    const [second, same] = await Promise.all([1, 2].map(() => domain.registerWorkspace({ path: at('notes') })))
    expect(same?.id).toBe(second?.id)
    // Two workspaces with an id and a scope id each make four different values. A smaller set
    // would mean that the second shares something with the first.
    expect(new Set([id, second?.id, runtimeScopeId, second?.runtimeScopeId]).size).toBe(4)
    expect((await domain.listWorkspaces()).map(({ name }) => name)).toEqual(['new', 'ideas', 'notes'])

    const nowhere = domain.relocateWorkspace({ workspaceId: id, path: at('missing') })
    await expect(nowhere).rejects.toMatchObject({ code: 'WORKSPACE_DIRECTORY_REFUSED' })
    // The default workspace can't be relocated this way, even to a folder that exists. Its place
    // changes through `placeDefaultWorkspace` or the one-time move.
    const standard = domain.relocateWorkspace({ workspaceId: 'workspace-default', path: at('notes') })
    await expect(standard).rejects.toMatchObject({ code: 'WORKSPACE_DIRECTORY_REFUSED' })
  })

  test('knows a folder that was moved again after its list is lost', async () => {
    // One folder is moved after its registration and the other stays, so that both ways of finding
    // the old ids are tried.
    await writeFiles({ 'notes/a.md': 'a', 'plain/b.md': 'b' })
    const notes = await start().registerWorkspace({ path: at('notes') })
    const plain = await start().registerWorkspace({ path: at('plain') })
    await rename(at('notes'), at('moved'))
    await start().relocateWorkspace({ workspaceId: notes.id, path: at('moved') })

    // This empties the table but leaves `workspace-ids.json`, which lies beside the database.
    await changeDatabase('DELETE FROM workspaces')
    const domain = start()
    // Listing first lets the start-up steps run over the emptied table. They must not take the
    // missing rows as a reason to forget the kept ids.
    await domain.listWorkspaces()
    const ids = ({ id, runtimeScopeId }: typeof notes) => ({ id, runtimeScopeId })
    expect(ids(await domain.registerWorkspace({ path: at('moved') }))).toEqual(ids(notes))
    expect(ids(await domain.registerWorkspace({ path: at('plain') }))).toEqual(ids(plain))
  })

  test('has its default elsewhere for one start, and back where its files are', async () => {
    // Each call is a start of its own, so what the next one knows of the last comes from the
    // database.
    const place = async (chosen: string | null) => {
      const domain = start()
      await domain.placeDefaultWorkspace(chosen)
      return (await domain.ensureDefaultWorkspace()).path
    }
    await start().ensureDefaultWorkspace()
    await writeFiles({ 'new/a.md': 'a' })
    expect(await place(at('once'))).toBe(at('once'))
    // `new/a.md` is still there, so the default returns to `new`.
    expect(await place(null)).toBe(at('new'))

    // Whoever has brought the files along stays there.
    await place(at('moved'))
    // With its one file gone, `new` has no user content left, and the following start without a
    // chosen folder stays in `moved`.
    await rename(at('new', 'a.md'), at('moved', 'a.md'))
    expect(await place(null)).toBe(at('moved'))
  })

  test('refuses what can be no workspace', async () => {
    const domain = start()
    await writeFiles({ file: '' })
    await symlink('/', at('root'))
    // `root` is refused as the folder that holds the state database, and the link shows that `/`
    // is recognised through another name. The second argument of `expect` tells which path failed.
    for (const refused of [at('file'), at('missing'), '/', at('root'), root, ' ']) {
      const registration = domain.registerWorkspace({ path: refused })
      await expect(registration, refused).rejects.toMatchObject({ code: 'WORKSPACE_DIRECTORY_REFUSED' })
    }
  })
})

describe('workspaces of earlier releases', () => {
  // The entry whose path is a number is skipped. The others lack some fields, which the import has
  // to fill in.
  const legacyList = [
    { path: '/ws/a', name: 'A', kind: 'default', updated_at: '2024-01-01T00:00:00.000Z' },
    { path: 7 },
    { path: '/ws/b', id: 'kept' },
  ]

  test('are taken over from the local state, which lives in the same database', async () => {
    await writeFile(at('quillstead-workspaces.json'), JSON.stringify(legacyList))
    // The local state and the domain have the same database file open, and reading the old list
    // happens while the domain is still starting on it.
    const localState = createDesktopLocalState({ getRootDir: () => root, stateDbPath: () => at('state.db') })
    const domain = start('new', (fallback) => localState.readLegacyDocument('quillstead-workspaces', fallback))
    const workspaces = await domain.listWorkspaces({ ensureDefault: false })
    // Two of three entries remain. The first has its `updated_at` as the time of creation, and the
    // second takes its name `b` from the folder and its scope from the path, but keeps the id it
    // came with.
    expect(workspaces).toMatchObject([
      { path: '/ws/a', name: 'A', kind: 'default', createdAt: '2024-01-01T00:00:00.000Z' },
      { path: '/ws/b', name: 'b', kind: 'local', id: 'kept', runtimeScopeId: stableLegacyRuntimeScopeId('/ws/b') },
    ])
  })

  test('are all taken over after a first attempt that failed half-way', async () => {
    const circular: Record<string, unknown> = { path: '/ws/c' }
    // Reading `name` throws. The entry stands last, so the import fails after it has met the good
    // ones.
    Object.defineProperty(circular, 'name', {
      enumerable: true,
      get() {
        throw new Error('torn')
      },
    })
    const read = vi
      .fn()
      .mockResolvedValueOnce([...legacyList, circular])
      .mockResolvedValue(legacyList)
    const domain = start('new', read)
    // The failure clears the domain's shared migration promise, so the next call on the same
    // domain imports again. Finding two entries shows that none was lost or doubled by the first
    // attempt.
    await expect(domain.listWorkspaces()).rejects.toThrow('torn')
    expect(await domain.listWorkspaces({ ensureDefault: false })).toHaveLength(2)
  })

  test('keep their scope when their table had none, and gain what it lacked', async () => {
    // The old `workspaces` table has no column for the scope. The shares lie an hour to either
    // side of one day: 25 hours is too old and goes, 23 hours stays, and so does the one without a
    // time.
    await changeDatabase(`
      CREATE TABLE workspaces (id TEXT PRIMARY KEY, name TEXT, path TEXT UNIQUE, kind TEXT,
        created_at TEXT, updated_at TEXT, last_opened_at TEXT);
      INSERT INTO workspaces VALUES ('old', 'Old', '/ws/old', 'local', '2024', '2024', '');
      CREATE TABLE message_artifact_links (id TEXT PRIMARY KEY, session_id, workspace_id, artifact_id, path,
        message_id, run_id, turn_id, client_message_id, source, operation, confidence, created_at, updated_at);
      CREATE TABLE artifact_shares (share_id TEXT PRIMARY KEY, session_id, workspace_id, artifact_id, path, url,
        created_at, updated_at, revoked_at);
      INSERT INTO artifact_shares (share_id, updated_at) VALUES
        ('stale', '${new Date(Date.now() - 25 * 3_600_000).toISOString()}'),
        ('fresh', '${new Date(Date.now() - 23 * 3_600_000).toISOString()}'), ('timeless', '');
      CREATE TABLE artifacts (id);
      CREATE TABLE artifacts_legacy_snapshot (kept);
      CREATE TABLE legacy_artifact_imports (id);
    `)
    const domain = start()
    expect(await domain.resolveWorkspace({ workspaceId: 'old' })).toMatchObject({
      runtimeScopeId: stableLegacyRuntimeScopeId('/ws/old'),
    })
    await mkdir(at('notes'))
    // The profile is a field for which the old table had no column.
    await domain.registerWorkspace({ path: at('notes'), lastAgentProfileId: 'writer' })
    await closeAllStateDbs()
    // Joins three columns without a gap: `fresh300legacy_local_cache` is the id `fresh`, a
    // lifetime of 300 seconds and the source `legacy_local_cache`. The last two come from columns
    // that the old table lacked.
    const shares = 'SELECT group_concat(share_id || cache_ttl_seconds || cache_source) AS found FROM artifact_shares'
    expect(await sqliteGet(at('state.db'), shares)).toEqual({
      found: 'fresh300legacy_local_cache,timeless300legacy_local_cache',
    })
    // The pattern matches `artifacts` and `artifacts_legacy_snapshot`, of which the first must be
    // gone. `legacy_artifact_imports` doesn't contain `artifacts` and isn't covered by it.
    const artifactTables = "SELECT group_concat(name) AS found FROM sqlite_master WHERE name GLOB '*artifacts*'"
    expect(await sqliteGet(at('state.db'), artifactTables)).toEqual({ found: 'artifacts_legacy_snapshot' })
  })
})

describe('the move of the default workspace', () => {
  /** A default workspace in the folder "old", and a stored path for each of these. */
  async function registerOld(...storedPaths: string[]): Promise<void> {
    // The default has to be registered first, since that start also creates the table into which
    // the paths go.
    await start('old').ensureDefaultWorkspace()
    for (const [index, stored] of storedPaths.entries()) {
      await changeDatabase(`INSERT INTO artifact_observations
        (id, session_id, workspace_id, run_id, path, operation, source, observed_at)
        VALUES ('${index}', '', '', '', '${stored}', '', '', '')`)
    }
  }

  async function storedPaths(): Promise<unknown> {
    const row = await sqliteGet(at('state.db'), "SELECT group_concat(path, ' ') AS paths FROM artifact_observations")
    return row?.paths
  }

  test('takes the whole folder and every path that names a file in it, once', async () => {
    // `%` and `_` are wildcards in SQL's `LIKE`, and the emoji counts as two units in a JavaScript
    // string but as one character in SQLite. A rebase that matched by pattern or cut by the wrong
    // length would spoil these paths.
    root = at('我的😀%_')
    await writeFiles({ 'old/docs/a.md': 'a' })
    // The folder itself and a file in it have to follow, which makes the count of 2 below. `old2`
    // merely begins alike and `OLD` differs in case, so both stay.
    await registerOld(at('old'), at('old/docs/a.md'), at('old2/b.md'), at('OLD/c.md'))
    const before = await start('old').ensureDefaultWorkspace()
    const domain = start()
    const outcome = await domain.migrateDefaultWorkspaceIfNeeded({ legacyWorkspaceRoots: [at('old')] })
    expect(outcome).toMatchObject({ migrated: true, moveError: '', oldStillHasContent: false })
    expect(outcome.pathRebaseCounts).toMatchObject({ artifact_observations: 2, artifact_shares: 0 })
    expect(await storedPaths()).toBe([at('new'), at('new/docs/a.md'), at('old2/b.md'), at('OLD/c.md')].join(' '))
    expect(await readFile(at('new/docs/a.md'), 'utf8')).toBe('a')
    const { id, runtimeScopeId } = before
    expect(await domain.listWorkspaces()).toMatchObject([{ id, runtimeScopeId, path: at('new') }])
    // The marker in the database ends the second call before it looks at any folder.
    expect(await domain.migrateDefaultWorkspaceIfNeeded()).toEqual({ migrated: false, reason: 'already-migrated' })
    await closeAllStateDbs()
    // Back to the temporary folder itself, so that the clean-up deletes it and not just the folder
    // inside it.
    root = path.dirname(root)
  })

  test('keeps both files of one name, and leaves links and the rest reachable', async () => {
    // `same.md` exists on both sides and `sub/only.md` on one. The file in `new` also keeps the
    // move from being a single rename.
    await writeFiles({ 'old/same.md': 'old', 'old/sub/only.md': 'old', 'new/same.md': 'new' })
    await symlink(at('new'), at('old/link'))
    await registerOld()
    const domain = start()
    // A name that is taken is no error: `migrated` is true although the old folder still holds
    // something.
    expect(await domain.migrateDefaultWorkspaceIfNeeded()).toMatchObject({ migrated: true, oldStillHasContent: true })
    expect((await readdir(at('old'))).toSorted()).toEqual(['link', 'same.md'])
    expect(await readFile(at('new/same.md'), 'utf8')).toBe('new')
    expect(await readFile(at('new/sub/only.md'), 'utf8')).toBe('old')
    // As `old` still has content, it gets a row of its own beside the default.
    expect(await domain.listWorkspaces()).toMatchObject([
      { path: at('new') },
      { path: at('old'), name: 'workspace (previous)' },
    ])
  })

  test.each([
    ['into itself', 'old/inner/new', true],
    ['into itself by a link', 'link/new', true],
    ['out of a folder that holds it', '.', false],
  ])('%s ends', async (_what, target, fails) => {
    // In the last case the target is the root, which holds the database and `old`. It has content,
    // so the files are merged into it and `old/a.md` becomes `a.md`.
    await writeFiles({ 'old/a.md': 'a' })
    // `link/new` looks as if it lay outside `old`. Resolving the links shows that it lies within.
    await symlink(at('old'), at('link'))
    await registerOld()
    const outcome = await start(target).migrateDefaultWorkspaceIfNeeded()
    expect(outcome.migrated).toBe(!fails)
    expect(await readFile(at(fails ? 'old/a.md' : 'a.md'), 'utf8')).toBe('a')
  })

  test('leaves a folder alone that the user chose', async () => {
    await writeFiles({ 'old/a.md': 'a' })
    await registerOld()
    // The default lies in `old`, which isn't among the named roots, so it counts as the user's
    // choice.
    const outcome = await start().migrateDefaultWorkspaceIfNeeded({ legacyWorkspaceRoots: [at('other')] })
    expect(outcome).toMatchObject({ reason: 'custom-default-preserved', existingPath: at('old') })
    expect(await readdir(at('old'))).toEqual(['a.md'])
  })

  test('killed at any moment, it is completed by the next start', async () => {
    // Spreads 600 files over 100 folders, six in each: number 101 becomes `1/101.md`.
    const files = Object.fromEntries(
      Array.from({ length: 600 }, (_file, index) => [`${index % 100}/${index}.md`, `content ${index}`.repeat(20)]),
    )
    await writeFiles(Object.fromEntries(Object.entries(files).map(([name, content]) => [`old/${name}`, content])))
    // A file at the target rules out the quick rename of the whole folder, so the files move one
    // by one and a kill can strike between them.
    await writeFiles({ 'new/mine.md': 'mine' })
    await registerOld(at('old/1/1.md'))
    const mover = new URL('moving-default.fixture.ts', import.meta.url)
    const left = new Set<number>()
    // Each goes on where the last one was killed. The steps grow, since a busy machine takes its time.
    for (let delay = 0; await killWhileRunning(mover, [root], delay); delay = delay * 1.4 + 1) {
      // After each kill the database must be sound, and the count of what is left in `old` is
      // noted.
      expect(await sqliteGet(at('state.db'), 'PRAGMA integrity_check')).toEqual({ integrity_check: 'ok' })
      left.add((await readdir(at('old'), { recursive: true })).length)
    }
    // At first `old` holds 700 entries, 600 files and 100 folders. Unless some kill left a number
    // between 0 and 700, none struck in the midst of the move and the test would prove nothing.
    expect([...left].some((entries) => entries > 0 && entries < 700)).toBe(true)
    const domain = start()
    await domain.migrateDefaultWorkspaceIfNeeded()
    for (const [name, content] of Object.entries(files)) expect(await readFile(at('new', name), 'utf8')).toBe(content)
    // Nothing is left behind, so there is no second row for the previous folder either.
    expect(await readdir(at('old'))).toEqual([])
    expect(await domain.listWorkspaces()).toMatchObject([{ path: at('new') }])
    expect(await storedPaths()).toBe(at('new/1/1.md'))
  })
})
