/** Moves the files of a workspace to another folder, without taking the place of any file that is there. */
import { mkdir, readdir, realpath, rename, rmdir } from 'node:fs/promises'
import path from 'node:path'
import { compactError, isChildPathInside } from '../environment/shared-helpers.ts'
import { moveWithoutOverwrite } from '../state/durable-files.ts'
import { moveFiles } from '../state/move-files.ts'
import { readFolder } from '../state/read-folder.ts'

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
  const entries = await readFolder(source)
  const files = entries.filter((entry) => entry.isFile()).map(({ name }) => name)
  await moveFiles(source, target, files)
  for (const entry of entries.filter((entry) => !entry.isFile() && !entry.isSymbolicLink())) {
    const [from, to] = [path.join(source, entry.name), path.join(target, entry.name)]
    if (entry.isDirectory()) {
      await migrateDirectoryTreeMerging(from, to)
      // It stays while it holds anything.
      await rmdir(from).catch(() => {})
    } else {
      // Pipes and sockets have no content that could be lost.
      await moveWithoutOverwrite(from, to).catch(() => {})
    }
  }
}

const TRIVIAL_DIR_ENTRIES = new Set(['.DS_Store', 'Thumbs.db', 'desktop.ini'])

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
