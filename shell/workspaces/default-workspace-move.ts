/** Moves the default workspace, once, out of the folders in which earlier releases kept it. */
import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import type { SqlState } from '@quillstead/desktop-host-storage/sql-state'
import { idsOfItsOwn } from '@quillstead/native-device-host/workspaces/workspace-directory'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { nowIso } from '../environment/shared-helpers.ts'
import { hasUserContent, moveDefaultFolder } from './default-folder-move.ts'
import { rebaseStoredPaths } from './stored-paths.ts'
import { DEFAULT_WORKSPACE_ID, stablePathId, stableRuntimeScopeId } from './workspace-identifiers.ts'

export interface DefaultWorkspaceMove {
  migrated: boolean
  reason?: 'already-migrated' | 'no-existing-default' | 'already-at-new-path' | 'custom-default-preserved'
  existingPath?: string
  newPath?: string
  oldPath?: string
  oldStillHasContent?: boolean
  /** Empty when all files were moved. */
  moveError?: string
  /** For each table how many rows name files in the new folder now, or why they don't. */
  pathRebaseCounts?: Record<string, number | string>
}

export interface DefaultWorkspaceMoveOptions {
  state: SqlState
  newPath: string
  /** Only a default workspace in one of these is moved; with none named, any is. */
  legacyWorkspaceRoots: readonly string[]
  decodeRow(row: Record<string, unknown>): WorkspaceRecord
  upsertWorkspaceRow(state: SqlState, record: WorkspaceRecord): Promise<void>
}

export async function moveDefaultWorkspace(options: DefaultWorkspaceMoveOptions): Promise<DefaultWorkspaceMove> {
  const { state, newPath, decodeRow } = options
  const marker = await state.get('SELECT value FROM schema_meta WHERE key = ?', [MARKER_KEY])
  if (marker?.value) return { migrated: false, reason: 'already-migrated' }

  const row = await state.get('SELECT * FROM workspaces WHERE id = ?', [DEFAULT_WORKSPACE_ID])
  const workspace = row && decodeRow(row)
  const stay = reasonToStay(workspace?.path, options)
  if (!workspace || stay) {
    await writeMarker(state)
    return stay ?? { migrated: false, reason: 'no-existing-default' }
  }

  const oldPath = workspace.path
  const moveError = await moveDefaultFolder(oldPath, newPath)
  await mkdir(newPath, { recursive: true })
  const oldStillHasContent = await hasUserContent(oldPath)
  // Together: a marker without the rest, or a new default without its files, could never be put right.
  const pathRebaseCounts = await state.transaction(async (inner) => {
    await repointDefault(inner, workspace, oldStillHasContent, options)
    const counts = await rebaseStoredPaths(inner, oldPath, newPath)
    await writeMarker(inner)
    return counts
  })
  return { migrated: !moveError, oldPath, newPath, oldStillHasContent, moveError, pathRebaseCounts }
}

const MARKER_KEY = 'workspace_default_migrated_to_quillstead_namespace_v1'

function reasonToStay(
  existingPath: string | undefined,
  { newPath, legacyWorkspaceRoots }: DefaultWorkspaceMoveOptions,
): DefaultWorkspaceMove | null {
  if (existingPath === undefined) return null
  if (existingPath === newPath) return { migrated: false, reason: 'already-at-new-path' }
  const legacyRoots = legacyWorkspaceRoots.map((root) => path.resolve(root))
  if (legacyRoots.length === 0 || legacyRoots.includes(existingPath)) return null
  return { migrated: false, reason: 'custom-default-preserved', existingPath, newPath }
}

/** What the move left behind stays reachable as a workspace of its own. */
async function repointDefault(
  state: SqlState,
  workspace: WorkspaceRecord,
  oldStillHasContent: boolean,
  { newPath, upsertWorkspaceRow }: DefaultWorkspaceMoveOptions,
): Promise<void> {
  const now = nowIso()
  await upsertWorkspaceRow(state, { ...workspace, path: newPath, updatedAt: now, lastOpenedAt: now })
  if (!oldStillHasContent) return
  const ids = await idsOfItsOwn(state, {
    id: stablePathId('workspace', workspace.path),
    runtimeScopeId: stableRuntimeScopeId(workspace.path),
  })
  await upsertWorkspaceRow(state, {
    ...ids,
    name: 'workspace (previous)',
    path: workspace.path,
    kind: 'local',
    createdAt: workspace.createdAt,
    updatedAt: now,
    lastOpenedAt: workspace.lastOpenedAt ?? now,
  })
}

async function writeMarker(state: SqlState): Promise<void> {
  await state.run('INSERT OR REPLACE INTO schema_meta (key, value) VALUES (?, ?)', [MARKER_KEY, nowIso()])
}
