/** Moves the files of a workspace to another folder, without taking the place of any file that is there. */
import { lstat, mkdir, readdir, realpath, rename, rmdir, unlink } from 'node:fs/promises'
import path from 'node:path'
import { compactError, isChildPathInside } from '../environment/shared-helpers.ts'
import { mapAtOnce } from '../state/at-once.ts'
import { copyIntoPlace, moveWithoutOverwrite } from '../state/durable-files.ts'

/** Answers why the files could not all be moved, or the empty text. What was not moved stays in the old folder. */
export async function moveDefaultFolder(oldPath: string, newPath: string): Promise<string> {
  if (!(await hasUserContent(oldPath))) return ''
  try {
    await refuseNestedTarget(oldPath, newPath)
    if (!(await hasUserContent(newPath)) && (await renamedTo(oldPath, newPath))) return ''
    await migrateDirectoryTreeMerging(oldPath, newPath)
    return ''
  } catch (error) {
    return compactError(error) || 'merge failed'
  }
}

/** Files that systems leave behind by themselves don't count. */
export async function hasUserContent(directory: string): Promise<boolean> {
  const names = await readdir(directory).catch(() => [])
  return names.some((name) => !TRIVIAL_DIR_ENTRIES.has(name))
}

/** Where both folders have an entry of one name, the target's stays and the source's stays where it was. */
export async function migrateDirectoryTreeMerging(source: string, target: string): Promise<void> {
  await mkdir(target, { recursive: true })
  const entries = await readdir(source, { withFileTypes: true })
  await mapAtOnce(entries, FILES_AT_ONCE, async (entry) => {
    if (!entry.isDirectory() && !entry.isSymbolicLink()) {
      await moveFile(path.join(source, entry.name), path.join(target, entry.name))
    }
  })
  for (const { name } of entries.filter((entry) => entry.isDirectory())) {
    await migrateDirectoryTreeMerging(path.join(source, name), path.join(target, name))
    // It stays while it holds anything.
    await rmdir(path.join(source, name)).catch(() => {})
  }
}

const TRIVIAL_DIR_ENTRIES = new Set(['.DS_Store', 'Thumbs.db', 'desktop.ini'])
const FILES_AT_ONCE = 16

/** False when the volumes differ, or something else stands in the way. */
async function renamedTo(oldPath: string, newPath: string): Promise<boolean> {
  await rmdir(newPath).catch(() => {})
  return rename(oldPath, newPath).then(
    () => true,
    () => false,
  )
}

/** A tree can't move into itself. Through links the two may even be one folder. */
async function refuseNestedTarget(oldPath: string, newPath: string): Promise<void> {
  await mkdir(newPath, { recursive: true })
  const isNested = isChildPathInside(await realpath(newPath), await realpath(oldPath))
  if (isNested) throw new Error('the old folder holds the new one')
}

async function moveFile(source: string, target: string): Promise<void> {
  try {
    await moveWithoutOverwrite(source, target)
    return
  } catch (error) {
    if (isTaken(error)) return finishMove(source, target)
  }
  // Another volume, most likely. Pipes and sockets have no content to copy.
  if (!(await lstat(source)).isFile()) return
  try {
    await copyIntoPlace(source, target)
  } catch (error) {
    if (isTaken(error)) return
    throw error
  }
  await unlink(source).catch(() => {})
}

/** A move that was killed half-way leaves one file under both names. */
async function finishMove(source: string, target: string): Promise<void> {
  const [from, to] = await Promise.all([lstat(source, { bigint: true }), lstat(target, { bigint: true })])
  if (from.isFile() && from.nlink > 1n && from.dev === to.dev && from.ino === to.ino) await unlink(source)
}

function isTaken(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'EEXIST'
}
