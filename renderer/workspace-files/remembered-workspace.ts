import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { readStoredRecord, writeStoredRecord } from '../shell/state/stored-record.ts'

export interface RememberedWorkspace {
  workspaceId: string
  workspacePath: string
}

/** The workspace in which the user last began something. It may no longer be registered. */
export function readRememberedWorkspace(): RememberedWorkspace | undefined {
  const { workspaceId, workspacePath } = readStoredRecord(localStorage, STORAGE_KEY) ?? {}
  if (typeof workspaceId !== 'string') return undefined
  return { workspaceId, workspacePath: typeof workspacePath === 'string' ? workspacePath : '' }
}

export const rememberedWorkspace = {
  read: readRememberedWorkspace,
  remember({ id, path }: Pick<WorkspaceRecord, 'id' | 'path'>): void {
    writeStoredRecord(localStorage, STORAGE_KEY, { workspaceId: id, workspacePath: path })
  },
}

const STORAGE_KEY = 'quillstead-remembered-workspace'
