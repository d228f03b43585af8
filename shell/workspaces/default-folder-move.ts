/** Moves the files of a workspace to another folder, without taking the place of any file that is there. */
import { mkdir, readdir, realpath, rename, rmdir } from 'node:fs/promises'
import path from 'node:path'
import { moveWithoutOverwrite } from '@quillstead/desktop-host-storage/durable-files'
import { compactError, isChildPathInside } from '../environment/shared-helpers.ts'
import { mapAtOnce } from '../disk/at-once.ts'
import { type MovingThreads, createMovingThreads, moveFiles } from '../disk/move-files.ts'
import { readFolder } from '../disk/read-folder.ts'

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
  const threads = createMovingThreads()
  const levels = [['']]
  for (const level of levels) {
    const inside = await mapAtOnce(level, FOLDERS_AT_ONCE, (name) => mergeFolder(source, target, name, threads))
    if (inside.some((names) => names.length > 0)) levels.push(inside.flat())
  }
  // Each stays while it holds anything.
  for (const level of levels.slice(1).reverse()) {
    await mapAtOnce(level, FOLDERS_AT_ONCE, (name) => rmdir(path.join(source, name)).catch(() => {}))
  }
}

/** Most of the time goes in waiting until names are safe from a power cut. */
const FOLDERS_AT_ONCE = 8

/** Moves what lies in the folder itself. Answers the folders in it, as paths below the top ones. */
async function mergeFolder(source: string, target: string, name: string, threads: MovingThreads): Promise<string[]> {
  const [from, to] = [path.join(source, name), path.join(target, name)]
  await mkdir(to, { recursive: true })
  const entries = await readFolder(from)
  await moveFiles(
    from,
    to,
    entries.filter((entry) => entry.isFile()).map((entry) => entry.name),
    threads,
  )
  for (const entry of entries.filter((entry) => !entry.isFile() && !entry.isDirectory() && !entry.isSymbolicLink())) {
    // Pipes and sockets have no content that could be lost.
    await moveWithoutOverwrite(path.join(from, entry.name), path.join(to, entry.name)).catch(() => {})
  }
  return entries.filter((entry) => entry.isDirectory()).map((entry) => path.join(name, entry.name))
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
