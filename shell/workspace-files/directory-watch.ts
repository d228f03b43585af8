import { type Dirent, type FSWatcher, type WatchEventType, watch } from 'node:fs'
import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { yieldToEventLoop } from '@quillstead/desktop-host-storage/yield-to-event-loop'
import { mapAtOnce } from '../disk/at-once.ts'
import { readFolder } from '../disk/read-folder.ts'

export interface DirectoryWatchListener {
  /** The changed entry's path below the folder; empty when anything in it may have changed. */
  onChange(name: string): void
  /** Changes may have been missed. The watch goes on as well as it can. */
  onError(error: Error): void
}

export interface DirectoryWatch {
  /** Until then, a file that is edited in place in a folder below may go unnoticed. */
  ready: Promise<void>
  close(): void
}

export interface DirectoryWatchOptions {
  platform?: NodeJS.Platform
  watchFolder?: WatchFolder
  /** How often a change is assumed once the system can't watch any more folders. */
  assumeChangeEveryMs?: number
}

export type WatchFolder = (
  folderPath: string,
  options: { recursive?: boolean },
  listener: (event: WatchEventType, name: string | null) => void,
) => FSWatcher

/** Reports every change below a folder. Fails when the folder itself can't be watched. */
export function watchDirectoryTree(
  root: string,
  listener: DirectoryWatchListener,
  { platform = process.platform, watchFolder = watch, assumeChangeEveryMs = 30_000 }: DirectoryWatchOptions = {},
): DirectoryWatch {
  // On Linux Node would take a watch for every single file, and lose sight of a file that was replaced.
  if (platform === 'linux') return watchFolderByFolder(root, listener, watchFolder, assumeChangeEveryMs)
  const watcher = watchFolder(root, { recursive: true }, (_event, name) => listener.onChange(name ?? ''))
  watcher.on('error', (error) => listener.onError(error))
  return { ready: Promise.resolve(), close: () => watcher.close() }
}

interface WatchedFolder {
  /** Its path below the root; empty for the root itself. */
  name: string
  watcher: FSWatcher
  folders: Map<string, WatchedFolder>
  isReleased: boolean
}

/** Each folder has a watch of its own; links have none. New folders get theirs as they come. */
function watchFolderByFolder(
  root: string,
  { onChange, onError }: DirectoryWatchListener,
  watchFolder: WatchFolder,
  assumeChangeEveryMs: number,
): DirectoryWatch {
  // The clock that stamps files is some milliseconds behind.
  const startedAt = Date.now() - 20
  const renamed = new Map<string, { parent: WatchedFolder; entry: string }>()
  let isSettling = false
  let isClosed = false
  let assumingChanges: NodeJS.Timeout | undefined

  const top = watchOne('')
  return {
    ready: watchBelow(top, 'known'),
    close() {
      isClosed = true
      clearInterval(assumingChanges)
      void release(top)
    },
  }

  function watchOne(name: string): WatchedFolder {
    const watcher = watchFolder(path.join(root, name), {}, (event, entry) => void takeNotice(folder, event, entry))
    watcher.on('error', onError)
    const folder: WatchedFolder = { name, watcher, folders: new Map(), isReleased: false }
    return folder
  }

  function report(...names: string[]): void {
    if (!isClosed) onChange(path.join(...names).replace(/^\.$/, ''))
  }

  async function takeNotice(folder: WatchedFolder, event: WatchEventType, entry: string | null): Promise<void> {
    if (entry === null) return report(folder.name)
    if (entry === path.basename(path.join(root, folder.name)) && (await isAboutItself(folder, event, entry))) {
      // Its parent reports the same; only the root has none.
      if (folder === top) report()
      return
    }
    report(folder.name, entry)
    if (event !== 'rename' || folder.isReleased) return
    renamed.set(path.join(folder.name, entry), { parent: folder, entry })
    if (!isSettling) void settleRenamed()
  }

  /** What happens to a folder itself comes under its own name, as if it held an entry of that name. */
  async function isAboutItself({ name }: WatchedFolder, event: WatchEventType, entry: string): Promise<boolean> {
    if (await exists(path.join(root, name, entry))) return false
    return event === 'change' || !(await exists(path.join(root, name)))
  }

  /** Finds out which names are folders now. One after the other, since thousands of files may come at once. */
  async function settleRenamed(): Promise<void> {
    isSettling = true
    for (const [name, { parent, entry }] of renamed) {
      renamed.delete(name)
      const before = parent.folders.get(entry)
      parent.folders.delete(entry)
      if (before) void release(before)
      const status = await lstat(path.join(root, name)).catch(() => null)
      const folder = status?.isDirectory() && watchEntry(parent, entry)
      if (folder) void watchBelow(folder, 'new')
    }
    isSettling = false
  }

  /** Goes on level by level. What a new folder holds came before its watch, so it is reported. */
  async function watchBelow(start: WatchedFolder, age: 'known' | 'new'): Promise<void> {
    let level = [start]
    while (level.length > 0) level = (await mapAtOnce(level, 16, (folder) => watchInside(folder, age))).flat()
  }

  async function watchInside(folder: WatchedFolder, age: 'known' | 'new'): Promise<WatchedFolder[]> {
    const isWanted = (entry: Dirent) => age === 'new' || entry.isDirectory()
    const { modifiedMs, entries } = await lookInto(path.join(root, folder.name), isWanted)
    // It may have changed between the start and its own watch.
    if (age === 'known' && modifiedMs >= startedAt) report(folder.name)
    const inside: WatchedFolder[] = []
    for (const entry of entries) {
      if (age === 'new') report(folder.name, entry.name)
      const found = entry.isDirectory() && !folder.folders.has(entry.name) && watchEntry(folder, entry.name)
      if (found) inside.push(found)
      await yieldToEventLoop()
    }
    return inside
  }

  function watchEntry(parent: WatchedFolder, entry: string): WatchedFolder | null {
    if (isClosed || parent.isReleased || assumingChanges) return null
    try {
      const folder = watchOne(path.join(parent.name, entry))
      parent.folders.set(entry, folder)
      return folder
    } catch (error) {
      if (hasCode(error, 'ENOSPC', 'EMFILE', 'ENOMEM')) assumeChanges(error as Error)
      return null
    }
  }

  /** All programs of the user share a limited number of watches, and need some themselves. */
  function assumeChanges(error: Error): void {
    assumingChanges = setInterval(() => report(), assumeChangeEveryMs)
    for (const folder of top.folders.values()) void release(folder)
    top.folders.clear()
    onError(error)
  }
}

async function release(top: WatchedFolder): Promise<void> {
  const released = [top]
  for (const folder of released) {
    folder.isReleased = true
    folder.watcher.close()
    released.push(...folder.folders.values())
    await yieldToEventLoop()
  }
}

/** Empty when it is gone, which its parent reports, or unreadable. */
async function lookInto(
  folderPath: string,
  isWanted: (entry: Dirent) => boolean,
): Promise<{ modifiedMs: number; entries: Dirent[] }> {
  try {
    const { mtimeMs, size } = await lstat(folderPath)
    return { modifiedMs: mtimeMs, entries: await readFolder(folderPath, { size, isWanted }) }
  } catch {
    return { modifiedMs: 0, entries: [] }
  }
}

function exists(filePath: string): Promise<boolean> {
  return lstat(filePath).then(
    () => true,
    () => false,
  )
}
