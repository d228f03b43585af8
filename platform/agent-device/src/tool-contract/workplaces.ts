import { realpath } from 'node:fs/promises'
import type { DeviceBootstrap } from '../surroundings.ts'
import type { Workplace } from './workplace.ts'

/** Knows where each conversation works. */
export interface Workplaces {
  /** Must come before any work, and again whenever the user adds folders. */
  update(bootstrap: Pick<DeviceBootstrap, 'workspaceRoots' | 'commandPath'>): void
  find(workspaceId: string | null): Promise<Workplace>
  /** The folder as the application calls it, perhaps by a link. */
  pathOf(workspaceId: string): string | undefined
}

export function createWorkplaces(ownFolder: string): Workplaces {
  let folders: ReadonlyMap<string | null, string> = new Map()
  let commandPath = ''
  return {
    update(bootstrap) {
      folders = new Map(bootstrap.workspaceRoots.map(({ runtimeScopeId, path }) => [runtimeScopeId, path]))
      commandPath = bootstrap.commandPath
    },
    async find(workspaceId) {
      const folder = folders.get(workspaceId)
      // It may lie on a disk that is not there now.
      const real = folder === undefined ? null : await realpath(folder).catch(() => null)
      const isFolderGone = workspaceId !== null && real === null
      return {
        workspaceId: workspaceId ?? undefined,
        folder: real,
        isFolderGone,
        commandPath,
        ownFolder: await realpath(ownFolder),
      }
    },
    pathOf: (workspaceId) => folders.get(workspaceId),
  }
}
