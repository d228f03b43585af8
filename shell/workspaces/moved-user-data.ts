/** Workspaces that lay within the user data of an earlier release follow it to where this one keeps it. */
import { stat } from 'node:fs/promises'
import path from 'node:path'
import type { SqlState } from '@quillstead/desktop-host-storage/sql-state'
import { isChildPathInside } from '../environment/shared-helpers.ts'
import { hasUserContent } from './default-folder-move.ts'
import { rebaseStoredPaths } from './stored-paths.ts'

export interface MovedUserData {
  userDataRoot: string
  legacyUserDataRoots: readonly string[]
}

/** Only what was moved: a folder that still holds files at its old place stays the workspace. */
export async function followMovedUserData(
  state: SqlState,
  { userDataRoot, legacyUserDataRoots }: MovedUserData,
): Promise<void> {
  for (const row of await state.all('SELECT id, path FROM workspaces')) {
    const oldPath = path.resolve(String(row.path))
    const root = legacyUserDataRoots.find(
      (legacyRoot) => oldPath !== legacyRoot && isChildPathInside(oldPath, legacyRoot),
    )
    if (root === undefined) continue
    const newPath = path.join(userDataRoot, path.relative(root, oldPath))
    if ((await hasUserContent(oldPath)) || !(await isDirectory(newPath))) continue
    await state.transaction(async (inner) => {
      await inner.run('UPDATE workspaces SET path = ? WHERE id = ?', [newPath, row.id])
      await rebaseStoredPaths(inner, oldPath, newPath)
    })
  }
}

async function isDirectory(target: string): Promise<boolean> {
  const status = await stat(target).catch(() => null)
  return status?.isDirectory() ?? false
}
