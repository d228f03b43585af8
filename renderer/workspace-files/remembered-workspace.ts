import { isJsonObject } from '@quillstead/types/json-object'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { readStoredRecord, type StoredRecord } from '../shell/state/stored-record.ts'
import { accountRecord } from './account-record.ts'
import { hiddenWorkspacePaths, normalizeWorkspacePath } from './hidden-workspace-paths.ts'

export interface RememberedWorkspace {
  workspaceId: string
  workspacePath: string
}

/** The workspace in which the user last began something, unless they have taken it off the page since. */
export function readRememberedWorkspace(): RememberedWorkspace | undefined {
  const { workspaceId, workspacePath: stored } = readLast() ?? {}
  const workspacePath = typeof stored === 'string' ? stored : ''
  const isHidden = hiddenWorkspacePaths.read().includes(normalizeWorkspacePath(workspacePath))
  return typeof workspaceId === 'string' && !isHidden ? { workspaceId, workspacePath } : undefined
}

export const rememberedWorkspace = {
  read: readRememberedWorkspace,
  remember({ id, path }: Pick<WorkspaceRecord, 'id' | 'path'>): void {
    accountRecord.change({ last: { workspaceId: id, workspacePath: path } })
  },
  forget(): void {
    accountRecord.change({ last: undefined })
    localStorage.removeItem(OF_ALL_ACCOUNTS)
  },
}

/** Where it was kept when there was one for all. Nobody but the first account can have left it. */
const OF_ALL_ACCOUNTS = 'quillstead-remembered-workspace'

function readLast(): StoredRecord | undefined {
  const { last } = accountRecord.read()
  if (isJsonObject(last)) return last
  return accountRecord.ofOthers().length > 0 ? undefined : readStoredRecord(localStorage, OF_ALL_ACCOUNTS)
}
