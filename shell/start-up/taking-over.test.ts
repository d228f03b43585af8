import { execFile } from 'node:child_process'
import { cp, mkdir, mkdtemp, readFile, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { expect, onTestFinished, test, vi } from 'vitest'
import { killWhileRunning } from '@quillstead/desktop-host-storage/killed-process.fixture'

const FILES = Array.from({ length: 60 }, (_file, index) => `part-${index % 4}/${index}.md`)

test('a start that is killed while it takes over the data of an earlier release loses nothing', async () => {
  const root = await mkdtemp(path.join(tmpdir(), 'taking-over-'))
  onTestFinished(() => rm(root, { recursive: true }))
  // Otherwise each of the processes would spend most of its time on compiling the same files.
  vi.stubEnv('NODE_COMPILE_CACHE', path.join(root, 'compiled'))
  await start(path.join(root, 'first'))
  const rounds = Array.from({ length: 8 }, (_, round) => roundIn(path.join(root, String(round)), round % 2 === 1))
  // In the middle of these this process could come too late to kill anything.
  await Promise.all(rounds.map(prepare))
  const killed = await Promise.all(rounds.map(({ root: own }, round) => killWhileRunning(START, [own], round * 12)))
  expect(killed.filter(Boolean).length).toBeGreaterThan(2)
  await Promise.all(rounds.map(completeAndCheck))
})

const START = new URL('taking-over.fixture.ts', import.meta.url)
const start = (root: string) => promisify(execFile)(process.execPath, [fileURLToPath(START), root])

interface Round {
  root: string
  oldData: string
  newData: string
  oldWorkspace: string
  newWorkspace: string
  newProject: string
}

function roundIn(root: string, isWithinData: boolean): Round {
  const [oldData, newData] = [
    path.join(root, 'appData/com.tavel.client'),
    path.join(root, 'appData/com.quillstead.client'),
  ]
  return {
    root,
    oldData,
    newData,
    oldWorkspace: isWithinData ? path.join(oldData, 'workspace') : path.join(root, 'home/Tavel/workspace'),
    newWorkspace: path.join(root, 'home/Quillstead/workspace'),
    newProject: path.join(newData, 'project'),
  }
}

async function prepare({ root, oldData, newData, oldWorkspace }: Round): Promise<void> {
  const template = path.join(root, 'template')
  const earlier = await createEarlierData(template)
  addWorkspace(earlier, 'default', oldWorkspace)
  addWorkspace(earlier, 'project', path.join(oldData, 'project'))
  await cp(path.join(template, 'data'), oldData, { recursive: true })
  await cp(path.join(template, 'files'), oldWorkspace, { recursive: true })
  earlier.close()
  // The page engine and the login shell write there before anything is taken over.
  await mkdir(path.join(newData, 'startup'), { recursive: true })
}

/** The next start goes on where the first one was killed. */
async function completeAndCheck({ root, newData, oldWorkspace, newWorkspace, newProject }: Round): Promise<void> {
  await start(root)
  const state = new DatabaseSync(path.join(newData, 'quillstead-state.db'))
  const values = (sql: string) =>
    state
      .prepare(sql)
      .all()
      .map((row) => Object.values(row)[0])
  expect(values('PRAGMA integrity_check')).toEqual(['ok'])
  expect(values("SELECT count(*) FROM app_local_kv WHERE key LIKE 'quillstead.%'")).toEqual([100])
  expect(values('SELECT value_json FROM legacy_local_state_documents')).toEqual(['{"id":"abc"}'])
  expect(values('SELECT path FROM workspaces ORDER BY id')).toEqual([newWorkspace, newProject])
  const links = [path.join(newWorkspace, 'part-0/0.md'), path.join(newProject, 'part-0/0.md')]
  expect(values('SELECT path FROM message_artifact_links ORDER BY id')).toEqual(links)
  state.close()
  for (const name of FILES) expect(await readFile(path.join(newWorkspace, name), 'utf8')).toBe(name)
  expect(await readdir(oldWorkspace).catch(() => [])).toEqual([])
}

/** The database stays open, so that a part of its rows is in its log only. */
async function createEarlierData(folder: string): Promise<DatabaseSync> {
  for (const name of FILES) {
    await mkdir(path.dirname(path.join(folder, 'files', name)), { recursive: true })
    await writeFile(path.join(folder, 'files', name), name)
  }
  await mkdir(path.join(folder, 'data/project'), { recursive: true })
  await writeFile(path.join(folder, 'data/app-update.json'), '{"id":"abc"}')
  const state = new DatabaseSync(path.join(folder, 'data/tavel-state.db'))
  state.exec(`
    PRAGMA journal_mode = WAL;
    CREATE TABLE app_local_kv (key TEXT PRIMARY KEY, value_json TEXT NOT NULL, updated_at TEXT NOT NULL);
    CREATE TABLE workspaces (id TEXT PRIMARY KEY, name TEXT, path TEXT, kind TEXT, created_at TEXT, updated_at TEXT,
      last_opened_at TEXT);
    CREATE TABLE message_artifact_links (id TEXT PRIMARY KEY, session_id TEXT, workspace_id TEXT, artifact_id TEXT,
      path TEXT, message_id TEXT, run_id TEXT, turn_id TEXT, client_message_id TEXT, updated_at TEXT);
  `)
  const insert = state.prepare("INSERT INTO app_local_kv VALUES (?, '1', '')")
  for (let key = 0; key < 100; key += 1) insert.run(`tavel.${key}`)
  return state
}

function addWorkspace(state: DatabaseSync, name: string, folder: string): void {
  const workspace = state.prepare("INSERT OR REPLACE INTO workspaces VALUES (?, ?, ?, ?, '', '', '')")
  workspace.run(`workspace-${name}`, name, folder, name === 'default' ? 'default' : 'local')
  const link = state.prepare('INSERT OR REPLACE INTO message_artifact_links (id, path) VALUES (?, ?)')
  link.run(name, path.join(folder, 'part-0/0.md'))
}
