/** Conversations go on naming files as they were called when they were written. */
import { lstat } from 'node:fs/promises'
import path from 'node:path'
import type { WorkspaceFileRenamed } from '@quillstead/types/workspace-files'
import { createQueuePerFile } from './queue-per-file.ts'
import { normalizeWorkspaceRelativePath } from './workspace-entries.ts'
import type { AuthorizedPayload, WorkspacePaths } from './workspace-paths.ts'

export interface RenamedFiles {
  /** Keeps in mind what comes of a renaming. Whoever looks for a file meanwhile waits for it. */
  remember(payload: AuthorizedPayload, rename: () => Promise<WorkspaceFileRenamed>): Promise<WorkspaceFileRenamed>
  /** What bears the name of a removed file later is another one. */
  forget<Result>(payload: AuthorizedPayload, remove: () => Promise<Result>): Promise<Result>
  /** The payload, naming the file where it lies now. What is there under the name that it has stays as it is. */
  follow(payload: AuthorizedPayload): Promise<AuthorizedPayload>
}

export interface RenamedFileDependencies extends Pick<WorkspacePaths, 'resolveScopedWorkspacePath'> {
  /** Outlives the application. */
  renamedFileMemory: {
    read(key: string): Promise<unknown>
    write(key: string, value: unknown): Promise<unknown>
  }
  logger: Pick<Console, 'warn'>
}

export function createRenamedFiles({
  resolveScopedWorkspacePath,
  renamedFileMemory: memory,
  logger,
}: RenamedFileDependencies): RenamedFiles {
  /** One for each workspace. */
  const turns = createQueuePerFile()

  return {
    remember: (payload, rename) =>
      turns(payload.workspace_id, async () => {
        const renamed = await rename()
        await note(payload, renamed).catch((error: unknown) =>
          logger.warn('[workspace-files] a new name was not kept in mind', error),
        )
        return renamed
      }),

    forget: (payload, remove) =>
      turns(payload.workspace_id, async () => {
        const place = resolveScopedWorkspacePath(payload, ...PATH_FIELDS)
        const removed = await remove()
        await forgetWaysTo(payload, place ?? '').catch((error: unknown) =>
          logger.warn('[workspace-files] the names of a removed file were kept', error),
        )
        return removed
      }),

    async follow(payload) {
      const asked = resolveScopedWorkspacePath(payload, ...PATH_FIELDS)
      if (!asked || (await exists(asked))) return payload
      const { workspace_root: root, workspace_id: id } = payload
      const names = await turns(id, () => read(id))
      let place: string | undefined = normalizeWorkspaceRelativePath(asked, root)
      while ((place = names.get(place))) {
        const now = path.join(root, place)
        if (await exists(now)) return { ...payload, ...Object.fromEntries(PATH_FIELDS.map((field) => [field, now])) }
      }
      return payload
    },
  }

  async function note({ workspace_id: id, workspace_root: root }: AuthorizedPayload, renamed: WorkspaceFileRenamed) {
    const [from, to] = [renamed.oldPath, renamed.newPath].map((place) => normalizeWorkspaceRelativePath(place, root))
    if (!from || !to || from === to) return
    const names = await read(id)
    // What had this name before is another file, unless this one only gets it back.
    if (!leadsTo(names, to, from)) dropWays(names, (place) => place === to)
    // Without it no way leads round in a circle, either.
    names.delete(to)
    names.delete(from)
    names.set(from, to)
    await memory.write(keyOf(id), [...names].slice(-MAX_NAMES))
  }

  async function forgetWaysTo({ workspace_id: id, workspace_root: root }: AuthorizedPayload, place: string) {
    const removed = normalizeWorkspaceRelativePath(place, root)
    const names = await read(id)
    const count = names.size
    if (removed) dropWays(names, (name) => name === removed || name.startsWith(`${removed}/`))
    if (names.size < count) await memory.write(keyOf(id), [...names])
  }

  async function read(id: string): Promise<Names> {
    const kept = await memory.read(keyOf(id))
    return new Map(Array.isArray(kept) ? kept.filter(isNamePair) : [])
  }
}

/** Under each of them pages may name a file. */
const PATH_FIELDS = ['path', 'filePath', 'file_path']

/** Of each workspace, the newest last. */
const MAX_NAMES = 2000

type Names = Map<string, string>

function leadsTo(names: Names, former: string, later: string): boolean {
  let place: string | undefined = former
  while (place !== undefined && place !== later) place = names.get(place)
  return place === later
}

function dropWays(names: Names, isEnd: (place: string) => boolean): void {
  for (const [former, later] of names) if (isEnd(later)) names.delete(former)
}

function keyOf(workspaceId: string): string {
  return `workspace-files.renamed.${workspaceId}`
}

function isNamePair(value: unknown): value is [former: string, later: string] {
  return Array.isArray(value) && value.length === 2 && value.every((name) => typeof name === 'string')
}

async function exists(filePath: string): Promise<boolean> {
  return lstat(filePath).then(
    () => true,
    () => false,
  )
}
