import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { readStoredRecord, writeStoredRecord } from '../shell/state/stored-record.ts'
import { hiddenWorkspacePaths, normalizeWorkspacePath } from './hidden-workspace-paths.ts'

export interface RememberedWorkspace {
  workspaceId: string
  workspacePath: string
}

/** The workspace in which the user last began something, unless they have taken it off the page since. */
export function readRememberedWorkspace(): RememberedWorkspace | undefined {
  const { workspaceId, workspacePath: stored } = readStoredRecord(localStorage, STORAGE_KEY) ?? {}
  const workspacePath = typeof stored === 'string' ? stored : ''
  const isHidden = hiddenWorkspacePaths.read().includes(normalizeWorkspacePath(workspacePath))
  return typeof workspaceId === 'string' && !isHidden ? { workspaceId, workspacePath } : undefined
}

export const rememberedWorkspace = {
  read: readRememberedWorkspace,
  remember({ id, path }: Pick<WorkspaceRecord, 'id' | 'path'>): void {
    writeStoredRecord(localStorage, STORAGE_KEY, { workspaceId: id, workspacePath: path })
  },
  forget: (): void => localStorage.removeItem(STORAGE_KEY),
}

const STORAGE_KEY = 'quillstead-remembered-workspace'
