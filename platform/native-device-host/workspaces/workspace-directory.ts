/** The directory of the folders in which the agent may work: rows of the table `workspaces`. */
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, realpath, stat } from 'node:fs/promises'
import path from 'node:path'
import type { SqlRow, SqlState } from '@quillstead/desktop-host-storage/sql-state'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { DeviceHostError } from '../errors.ts'
import type { KeptWorkspaceIds } from './kept-workspace-ids.ts'

export const DEFAULT_WORKSPACE_ID = 'workspace-default'

/** Two rows may name one folder: the default workspace can move to where another one is registered. */
export const WORKSPACE_DIRECTORY_SCHEMA = `
  CREATE TABLE IF NOT EXISTS workspaces (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    path TEXT NOT NULL,
    runtime_scope_id TEXT,
    kind TEXT NOT NULL DEFAULT 'local',
    default_agent_profile_id TEXT,
    last_agent_profile_id TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    last_opened_at TEXT
  );
  CREATE INDEX IF NOT EXISTS workspaces_path ON workspaces (path);
`

/** Agent profiles that the record doesn't name stay as they are stored. */
export type WorkspaceDirectoryEntry = WorkspaceRecord & {
  defaultAgentProfileId?: string
  lastAgentProfileId?: string
}

export interface WorkspaceDirectoryCatalog {
  /** The default workspace with its folder, both created when they are missing. Called for each file command. */
  ensureDefault(): Promise<WorkspaceRecord>
  /** The default workspace first, then the oldest. Without `ensureDefault` nothing is created. */
  list(options?: { ensureDefault?: boolean }): Promise<WorkspaceRecord[]>
  /** Takes the folder from `path`, `workspacePath` or `workspace_path`. A known folder keeps its id, name and scope. */
  registerSelectedDirectory(selection: Record<string, unknown>): Promise<WorkspaceRecord>
  /**
   * A workspace that the user has moved on the disk keeps everything but its path; `follow` has whatever else names the
   * old one come along. The new place may be registered already: then the two are one folder.
   */
  relocate(
    place: { id: string; directory: string },
    follow: (state: SqlState, oldPath: string, newPath: string) => Promise<unknown>,
  ): Promise<WorkspaceRecord>
  /** The same for the default workspace, whose folder is made where it is missing. */
  moveDefault(
    directory: string,
    follow: (state: SqlState, oldPath: string, newPath: string) => Promise<unknown>,
  ): Promise<void>
}

export interface WorkspaceDirectoryMembers {
  openStateDb(): Promise<SqlState>
  defaultDirectory(): string
  /** The runtime scope id of a new workspace, and its own: both are kept for good, wherever the folder goes. */
  newWorkspaceId(directory: string): string
  localId(directory: string): string
  nowIso(): string
  decodeRow(row: SqlRow): WorkspaceRecord
  /** Where the application keeps its own data. It can't be a workspace. */
  userDataRoot?(): string
  keptIds: KeptWorkspaceIds
}

export function createWorkspaceDirectoryCatalog(members: WorkspaceDirectoryMembers): WorkspaceDirectoryCatalog {
  const { openStateDb, defaultDirectory, newWorkspaceId, localId, nowIso, decodeRow, userDataRoot, keptIds } = members

  return { ensureDefault, list, registerSelectedDirectory, relocate, moveDefault }

  async function ensureDefault(): Promise<WorkspaceRecord> {
    const state = await openStateDb()
    const known = await readById(state, DEFAULT_WORKSPACE_ID)
    if (known) {
      await restoreFolder(known.path)
      return known
    }
    const earlier = await keptIds.placeOf(DEFAULT_WORKSPACE_ID)
    const directory = earlier && existsSync(earlier) ? earlier : path.resolve(defaultDirectory())
    await mkdir(directory, { recursive: true })
    return state.transaction(
      async (inner) =>
        (await readById(inner, DEFAULT_WORKSPACE_ID)) ??
        insertNew(inner, { id: DEFAULT_WORKSPACE_ID, kind: 'default', name: nameOf(directory), path: directory }),
    )
  }

  async function list({ ensureDefault: ensures = true }: { ensureDefault?: boolean } = {}): Promise<WorkspaceRecord[]> {
    const state = await openStateDb()
    const rows = await state.all('SELECT * FROM workspaces ORDER BY id <> ?, created_at, id', [DEFAULT_WORKSPACE_ID])
    const workspaces = rows.map(decodeRow)
    if (!ensures) return workspaces
    if (workspaces[0]?.id !== DEFAULT_WORKSPACE_ID) return [await ensureDefault(), ...workspaces]
    await restoreFolder(workspaces[0].path)
    return workspaces
  }

  async function registerSelectedDirectory(selection: Record<string, unknown>): Promise<WorkspaceRecord> {
    const selected = firstText(selection, 'path', 'workspacePath', 'workspace_path')
    if (!selected) throw refusal('请选择一个文件夹')
    const directory = path.resolve(selected)
    await refuseUnusable(directory)

    const state = await openStateDb()
    const name = firstText(selection, 'name') || nameOf(directory)
    const record = await state.transaction(
      async (inner) =>
        (await readByPath(inner, directory)) ??
        insertNew(inner, { id: localId(directory), kind: 'local', name, path: directory }),
    )
    const opened = { ...record, updatedAt: nowIso(), lastOpenedAt: nowIso() }
    await upsertWorkspaceDirectory(state, {
      ...opened,
      defaultAgentProfileId: firstText(selection, 'defaultAgentProfileId', 'default_agent_profile_id') || undefined,
      lastAgentProfileId: firstText(selection, 'lastAgentProfileId', 'last_agent_profile_id') || undefined,
    })
    return opened
  }

  async function relocate(
    place: { id: string; directory: string },
    follow: (state: SqlState, oldPath: string, newPath: string) => Promise<unknown>,
  ): Promise<WorkspaceRecord> {
    const directory = path.resolve(place.directory)
    await refuseUnusable(directory)
    const state = await openStateDb()
    return state.transaction(async (inner) => {
      const known = await readById(inner, place.id)
      // The default folder is the application's own: it is made anew where it is missing.
      if (!known || known.kind === 'default') throw refusal('找不到这个工作区')
      return move(inner, known, directory, follow)
    })
  }

  async function moveDefault(
    directory: string,
    follow: (state: SqlState, oldPath: string, newPath: string) => Promise<unknown>,
  ): Promise<void> {
    const state = await openStateDb()
    const known = await readById(state, DEFAULT_WORKSPACE_ID)
    if (!known || known.path === directory) return
    await mkdir(directory, { recursive: true })
    await state.transaction((inner) => move(inner, known, directory, follow))
  }

  async function move(
    state: SqlState,
    known: WorkspaceRecord,
    directory: string,
    follow: (state: SqlState, oldPath: string, newPath: string) => Promise<unknown>,
  ): Promise<WorkspaceRecord> {
    const name = known.name === nameOf(known.path) ? nameOf(directory) : known.name
    const moved = { ...known, name, path: directory, updatedAt: nowIso() }
    await upsertWorkspaceDirectory(state, moved)
    await follow(state, known.path, directory)
    await keepIds(state)
    return moved
  }

  async function keepIds(state: SqlState): Promise<void> {
    await keptIds.keep((await state.all('SELECT * FROM workspaces')).map(decodeRow))
  }

  async function refuseUnusable(directory: string): Promise<void> {
    const status = await stat(directory).catch(() => null)
    if (!status?.isDirectory()) throw refusal('路径不是目录')
    const real = await realpath(directory)
    const reserved = userDataRoot && (await realpath(userDataRoot()).catch(() => ''))
    if (real === path.parse(real).root || real === reserved) throw refusal('此文件夹不能用作工作区')
  }

  async function insertNew(
    state: SqlState,
    wanted: Pick<WorkspaceRecord, 'id' | 'kind' | 'name' | 'path'>,
  ): Promise<WorkspaceRecord> {
    const kept = await keptIds.at(wanted.path)
    const runtimeScopeId = kept?.runtimeScopeId ?? newWorkspaceId(wanted.path)
    const id = wanted.kind === 'default' ? wanted.id : (kept?.id ?? wanted.id)
    const now = nowIso()
    const ids = await idsOfItsOwn(state, { id, runtimeScopeId })
    const record: WorkspaceRecord = { ...wanted, ...ids, createdAt: now, updatedAt: now }
    await upsertWorkspaceDirectory(state, record)
    await keepIds(state)
    return record
  }

  async function readByPath(state: SqlState, directory: string): Promise<WorkspaceRecord | undefined> {
    const oldest = 'SELECT * FROM workspaces WHERE path = ? ORDER BY id <> ?, created_at, id LIMIT 1'
    const row = await state.get(oldest, [directory, DEFAULT_WORKSPACE_ID])
    return row && decodeRow(row)
  }

  async function readById(state: SqlState, id: string): Promise<WorkspaceRecord | undefined> {
    const row = await state.get('SELECT * FROM workspaces WHERE id = ?', [id])
    return row && decodeRow(row)
  }
}

/**
 * Ids made of a path find the conversations again if the directory is ever lost. But a folder that went elsewhere has
 * taken them along, and whatever lies at its old place now needs others.
 */
export async function idsOfItsOwn<Ids extends Pick<WorkspaceRecord, 'id' | 'runtimeScopeId'>>(
  state: SqlState,
  wanted: Ids,
): Promise<Ids> {
  const isTaken = (column: string, id: string) => state.get(`SELECT 1 FROM workspaces WHERE ${column} = ?`, [id])
  return {
    ...wanted,
    ...((await isTaken('id', wanted.id)) && { id: `workspace-${randomUUID()}` }),
    ...((await isTaken('runtime_scope_id', wanted.runtimeScopeId)) && { runtimeScopeId: randomUUID() }),
  }
}

/** Inserts the row, or replaces the one of the same id. */
export async function upsertWorkspaceDirectory(state: SqlState, record: WorkspaceDirectoryEntry): Promise<void> {
  const values: Record<string, string | null> = {
    id: record.id,
    name: record.name,
    path: record.path,
    runtime_scope_id: record.runtimeScopeId,
    kind: record.kind,
    created_at: record.createdAt,
    updated_at: record.updatedAt,
    last_opened_at: record.lastOpenedAt ?? null,
  }
  // Older tables know no agent profiles.
  const known = new Set((await state.all('PRAGMA table_info(workspaces)')).map(({ name }) => name))
  const { defaultAgentProfileId, lastAgentProfileId } = record
  if (defaultAgentProfileId !== undefined && known.has('default_agent_profile_id')) {
    values.default_agent_profile_id = defaultAgentProfileId
  }
  if (lastAgentProfileId !== undefined && known.has('last_agent_profile_id')) {
    values.last_agent_profile_id = lastAgentProfileId
  }
  const columns = Object.keys(values)
  await state.run(
    `INSERT INTO workspaces (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})
     ON CONFLICT (id) DO UPDATE SET ${columns.map((column) => `${column} = excluded.${column}`).join(', ')}`,
    Object.values(values),
  )
}

/** One that can't be made now, as on a disk that is away, only fails those who use it. */
async function restoreFolder(directory: string): Promise<void> {
  // Asked in place, since every file command comes here: by way of a thread that would take longer than all the rest.
  if (!existsSync(directory)) await mkdir(directory, { recursive: true }).catch(() => {})
}

function nameOf(directory: string): string {
  return path.basename(directory) || 'workspace'
}

function firstText(selection: Record<string, unknown>, ...fields: string[]): string {
  const texts = fields.map((field) => selection[field])
  return texts.map((value) => (typeof value === 'string' ? value.trim() : '')).find(Boolean) ?? ''
}

function refusal(message: string): DeviceHostError {
  return new DeviceHostError('WORKSPACE_DIRECTORY_REFUSED', message)
}
