/** Folders that the user has moved, renamed or deleted, or whose disk is away. */
import { stat } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'

/** A disk of the network may never answer. Nothing is said of its folders then, and nobody waits for them. */
const PATIENCE_MS = 500

export function markMissingFolders(workspaces: readonly WorkspaceRecord[]): Promise<WorkspaceRecord[]> {
  return Promise.all(
    workspaces.map(async (workspace): Promise<WorkspaceRecord> => {
      return (await isMissing(workspace.path)) ? { ...workspace, isMissing: true } : workspace
    }),
  )
}

async function isMissing(folder: string): Promise<boolean> {
  const patience = new AbortController()
  const answer = stat(folder).then(
    (status) => !status.isDirectory(),
    (error: unknown) => hasCode(error, 'ENOENT', 'ENOTDIR'),
  )
  const silence = pause(PATIENCE_MS, false, { signal: patience.signal, ref: false }).catch(() => false)
  try {
    return await Promise.race([answer, silence])
  } finally {
    patience.abort()
  }
}
