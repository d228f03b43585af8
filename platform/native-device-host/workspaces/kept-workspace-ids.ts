import { readFile } from 'node:fs/promises'
import { replaceFile } from '@quillstead/desktop-host-storage/durable-files'
import { isJsonObject } from '@quillstead/types/json-object'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'

export type WorkspaceIds = Pick<WorkspaceRecord, 'id' | 'runtimeScopeId'>

/**
 * Ids that nobody can make of a workspace's path again, since it has been moved, or dates from an earlier release. They lie
 * in a file of their own: whoever loses the list of workspaces would lose all conversations in them, too.
 */
export interface KeptWorkspaceIds {
  /** Of the workspace that lies there, or lay there before the list was lost. */
  at(directory: string): Promise<WorkspaceIds | undefined>
  /** Where the workspace of this id lay last. */
  placeOf(id: string): Promise<string | undefined>
  /** Notes those of all workspaces. What the list no longer knows stays, until another one takes its place. */
  keep(workspaces: readonly WorkspaceRecord[]): Promise<void>
}

export function createKeptWorkspaceIds(
  file: () => string,
  idsOf: (directory: string) => WorkspaceIds,
): KeptWorkspaceIds {
  async function read(): Promise<KeptEntry[]> {
    try {
      const stored = JSON.parse(await readFile(file(), 'utf8')) as unknown
      return Object.entries(isJsonObject(stored) ? stored : {}).filter(isEntry)
    } catch {
      // It is missing, or damaged itself. The list is there in most cases, and tells it all again.
      return []
    }
  }

  return {
    at: async (directory) => new Map(await read()).get(directory),
    placeOf: async (id) => (await read()).find(([, ids]) => ids.id === id)?.[0],

    async keep(workspaces) {
      const before = await read()
      const isListed = ([directory, { id, runtimeScopeId }]: KeptEntry) =>
        workspaces.some((one) => one.path === directory || one.id === id || one.runtimeScopeId === runtimeScopeId)
      const untold = workspaces.filter(({ id, kind, path, runtimeScopeId }) => {
        const told = idsOf(path)
        return runtimeScopeId !== told.runtimeScopeId || (id !== told.id && kind !== 'default')
      })
      const kept = Object.fromEntries([
        ...before.filter((entry) => !isListed(entry)),
        ...untold.map(({ path, id, runtimeScopeId }) => [path, { id, runtimeScopeId }] as const),
      ])
      if (JSON.stringify(kept) === JSON.stringify(Object.fromEntries(before))) return
      await replaceFile(file(), JSON.stringify(kept), { mode: 0o600 })
    },
  }
}

type KeptEntry = [directory: string, ids: WorkspaceIds]

function isEntry(entry: [string, unknown]): entry is KeptEntry {
  const [, ids] = entry
  return isJsonObject(ids) && typeof ids.id === 'string' && typeof ids.runtimeScopeId === 'string'
}
