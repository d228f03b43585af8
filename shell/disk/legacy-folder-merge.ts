/** Takes over folders of earlier releases without replacing anything. */
import type { Dirent } from 'node:fs'
import { lstat, mkdir, readlink, rmdir, symlink, unlink } from 'node:fs/promises'
import path from 'node:path'
import { moveWithoutOverwrite, syncDirectory } from '@quillstead/desktop-host-storage/durable-files'
import { yieldToEventLoop } from '@quillstead/desktop-host-storage/yield-to-event-loop'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { type MovingThreads, createMovingThreads, moveFiles } from './move-files.ts'
import { readFolder } from './read-folder.ts'

export interface LegacyFolderMove {
  /** Paths relative to the legacy root, "." being the root itself. A folder that moved whole is named alone. */
  moved: string[]
  /** What stays in the legacy root. */
  conflicts: { path: string; reason: 'legacy-symlink-preserved' | 'canonical-entry-exists' }[]
}

/** Moves the folder whole or, where the target exists, what is in it. */
export async function moveLegacyFolder(
  source: string,
  target: string,
  { relativePath = '.', movesLinks = false, threads = createMovingThreads() } = {},
): Promise<LegacyFolderMove> {
  // Trying the move before looking at the target leaves no gap in which the answer could change.
  // The target is examined only after a failure.
  try {
    await moveWithoutOverwrite(source, target)
    // The new name is an entry of the parent folder, so the parent is what gets synced.
    await syncDirectory(path.dirname(target))
    return moved(relativePath)
  } catch (error) {
    // What stands at the target decides, not the error. A folder is merged into, anything else
    // there is a conflict, and with a missing target only a refused rename leads on to moving
    // entry by entry.
    const kind = await kindOf(target)
    if (kind === 'directory') return mergeFolder(source, target, { relativePath, movesLinks, threads })
    if (kind !== 'missing') return conflict(relativePath, 'canonical-entry-exists')
    if (!isRefusedRename(error)) throw error
  }
  // On another volume, most likely.
  const move = await mergeFolder(source, target, { relativePath, movesLinks: true, threads })
  // If the emptied source can be removed, nothing stayed behind, and the single entries shrink to
  // one path: "docs" instead of "docs/a.md" and "docs/b.md". Otherwise the detailed lists are
  // kept.
  return (await isRemoved(source)) ? moved(relativePath) : move
}

export type PathKind = 'directory' | 'file' | 'symlink' | 'other' | 'missing'

/**
 * Links are not followed, so a target that is a link to a folder counts as a conflict and is not
 * merged into.
 */
export async function kindOf(entryPath: string): Promise<PathKind> {
  try {
    const status = await lstat(entryPath)
    if (status.isDirectory()) return 'directory'
    if (status.isFile()) return 'file'
    return status.isSymbolicLink() ? 'symlink' : 'other'
  } catch (error) {
    // ENOTDIR means that a part of the path above is no folder, so nothing can be at this path.
    if (hasCode(error, 'ENOENT', 'ENOTDIR')) return 'missing'
    throw error
  }
}

/**
 * In `mergeFolder` the path is that of the folder, in `moveEntry` that of the entry. The other two
 * pass down unchanged.
 */
interface MergeOptions {
  relativePath: string
  movesLinks: boolean
  threads: MovingThreads
}

async function mergeFolder(source: string, target: string, options: MergeOptions): Promise<LegacyFolderMove> {
  // An existing folder is no error here and keeps its mode.
  await mkdir(target, { recursive: true, mode: 0o700 })
  const entries = await readFolder(source)
  const files = entries.filter((entry) => entry.isFile()).map(({ name }) => name)
  // All regular files go in one call, because `moveFiles` has to see the files of a database
  // together.
  const staying = new Set(await moveFiles(source, target, files, options.threads))
  const moves: LegacyFolderMove[] = []
  // The entries were read before the files moved, so for regular files the loop only reports what
  // happened. Other kinds are moved here.
  for (const entry of entries) {
    const relativePath = path.join(options.relativePath, entry.name)
    if (staying.has(entry.name)) moves.push(conflict(relativePath, 'canonical-entry-exists'))
    else if (entry.isFile()) moves.push(moved(relativePath))
    else moves.push(await moveEntry(entry, target, { ...options, relativePath }))
    await yieldToEventLoop()
  }
  return { moved: moves.flatMap((move) => move.moved), conflicts: moves.flatMap((move) => move.conflicts) }
}

/** For everything but regular files. */
async function moveEntry(entry: Dirent, targetFolder: string, options: MergeOptions): Promise<LegacyFolderMove> {
  const { relativePath, movesLinks } = options
  const source = path.join(entry.parentPath, entry.name)
  const target = path.join(targetFolder, entry.name)
  // A link stays behind when its folder is merged into an existing one, but goes along when the
  // merge stands in for a refused rename.
  if (entry.isSymbolicLink() && !movesLinks) return conflict(relativePath, 'legacy-symlink-preserved')
  if (entry.isDirectory()) {
    const move = await moveLegacyFolder(source, target, options)
    // After a merge this removes the source if it is empty. If it has gone already or still holds
    // something, the failure is ignored.
    await isRemoved(source)
    return move
  }
  try {
    if (entry.isSymbolicLink()) await moveLink(source, target)
    else await moveWithoutOverwrite(source, target)
    return moved(relativePath)
  } catch (error) {
    if (hasCode(error, 'EEXIST')) return conflict(relativePath, 'canonical-entry-exists')
    // A refused rename has no second way here, so the whole merge ends with this error. What moved
    // earlier stays moved.
    if (!isRefusedRename(error)) throw error
    const message = `Unsupported namespace migration entry: ${source}`
    throw Object.assign(new Error(message, { cause: error }), { code: 'QUILLSTEAD_NAMESPACE_UNSUPPORTED_ENTRY' })
  }
}

async function moveLink(source: string, target: string): Promise<void> {
  // The link's text is taken as it is, so a relative one now counts from the new folder. The old
  // link goes last: a taken target fails before anything is removed.
  await symlink(await readlink(source), target)
  await unlink(source)
}

/** False while the folder holds anything. */
async function isRemoved(folder: string): Promise<boolean> {
  // Every failure counts as false, also that of a folder that no longer exists.
  return rmdir(folder).then(
    () => true,
    () => false,
  )
}

function moved(relativePath: string): LegacyFolderMove {
  return { moved: [relativePath], conflicts: [] }
}

function conflict(relativePath: string, reason: LegacyFolderMove['conflicts'][number]['reason']): LegacyFolderMove {
  return { moved: [], conflicts: [{ path: relativePath, reason }] }
}

function isRefusedRename(error: unknown): boolean {
  return hasCode(error, 'EXDEV', 'EPERM', 'EACCES')
}
