/**
 * Opens what pages name, and proves afterwards that what was opened lies in the workspace: a link may be swapped in
 * between any earlier test and the opening.
 */
import { type BigIntStats, closeSync, constants, fstatSync, lstatSync, readlinkSync, realpathSync } from 'node:fs'
import { type FileHandle, mkdir, open, realpath } from 'node:fs/promises'
import path from 'node:path'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { openDescriptor, syncDirectory } from '@quillstead/desktop-host-storage/durable-files'
import { isChildPathInside } from '../environment/shared-helpers.ts'
import { OUTSIDE_WORKSPACE, assertRealPathInsideWorkspace, createWorkspaceFilePayloadError } from './workspace-paths.ts'

/** Something that lies in its workspace, under the path that it had when it was found there. */
export interface ConfinedEntry {
  realPath: string
  status: BigIntStats
}

/** An open file. Read it by the handle only: its path may lead elsewhere by now. */
export interface ConfinedFile extends ConfinedEntry, AsyncDisposable {
  handle: FileHandle
  /** Leads to this very file while it is open, for what takes no handle. Outside Linux it is the real path. */
  openPath: string
}

/** An open folder, to read or change what is in it. */
export interface ConfinedFolder extends Disposable {
  realPath: string
  /**
   * The path of an entry, or of the folder itself, for use while the folder is open. On Linux it leads into this very
   * folder, whatever links are swapped in above; elsewhere it is an ordinary path that was right a moment ago.
   */
  at(name?: string): string
}

/** Regular files only. */
export async function openConfinedFile(filePath: string, workspaceRoot: string): Promise<ConfinedFile> {
  // Opening a named pipe would otherwise wait for a writer, and hold one of the few threads for files.
  const flags = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)
  const handle = await open(filePath, flags).catch((error: unknown) => {
    // Sockets can't be opened at all.
    throw hasCode(error, 'ENXIO') ? wrongType('file') : error
  })
  try {
    const status = statusOfOpened(handle.fd)
    if (!status.isFile()) throw wrongType('file')
    const realPath = IS_LINUX ? pathKnownToSystem(handle.fd) : locate(filePath, status).realPath
    await confine(realPath, workspaceRoot)
    const openPath = IS_LINUX ? pathOfDescriptor(handle.fd) : realPath
    return { handle, realPath, openPath, status, [Symbol.asyncDispose]: () => handle.close() }
  } catch (error) {
    await handle.close()
    throw error
  }
}

export async function openConfinedFolder(folderPath: string, workspaceRoot: string): Promise<ConfinedFolder> {
  if (!IS_LINUX) {
    const { realPath, status } = locate(folderPath)
    if (!status.isDirectory()) throw wrongType('folder')
    await confine(realPath, workspaceRoot)
    return { realPath, at: (name = '.') => `${realPath}/${name}`, [Symbol.dispose]: () => {} }
  }
  const folder = await openDescriptor(folderPath, O_PATH | constants.O_DIRECTORY).catch((error: unknown) => {
    throw hasCode(error, 'ENOTDIR') ? wrongType('folder') : error
  })
  let isOpen = true
  const confined: ConfinedFolder = {
    realPath: readlinkSync(pathOfDescriptor(folder)),
    at(name = '.') {
      // The system gives the number to the next file that it opens.
      if (!isOpen) throw new Error('The folder is closed')
      return `${pathOfDescriptor(folder)}/${name}`
    },
    [Symbol.dispose]() {
      isOpen = false
      closeSync(folder)
    },
  }
  try {
    await confine(confined.realPath, workspaceRoot)
    return confined
  } catch (error) {
    confined[Symbol.dispose]()
    throw error
  }
}

/** A folder below an existing one, made where it is missing. `mode` is for what is made. */
export async function openOrMakeFolder(
  start: string,
  segments: readonly string[],
  workspaceRoot: string,
  { mode }: { mode?: number } = {},
): Promise<ConfinedFolder> {
  try {
    return await openConfinedFolder(path.join(start, ...segments), workspaceRoot)
  } catch (error) {
    if (!hasCode(error, 'ENOENT')) throw error
  }
  // One after the other, each in the one before: a link on the way would have folders made outside.
  using opened = new DisposableStack()
  let folder = opened.use(await openConfinedFolder(start, workspaceRoot))
  for (const segment of segments) {
    await mkdir(folder.at(segment), { mode }).catch((error: unknown) => {
      if (!hasCode(error, 'EEXIST')) throw error
    })
    await syncDirectory(folder.at())
    folder = opened.use(await openConfinedFolder(folder.at(segment), workspaceRoot))
  }
  return await openConfinedFolder(folder.at(), workspaceRoot)
}

/** The status of whatever has the path, links followed. Needs no permission to read it. */
export async function confinedStatus(filePath: string, workspaceRoot: string): Promise<ConfinedEntry> {
  const { realPath, status } = IS_LINUX ? await locateByDescriptor(filePath) : locate(filePath)
  await confine(realPath, workspaceRoot)
  return { realPath, status }
}

/** Null when nothing has the path, but something in this workspace could have it. */
export async function unlessMissing<Found>(
  found: Promise<Found>,
  filePath: string,
  workspaceRoot: string,
): Promise<Found | null> {
  try {
    return await found
  } catch (error) {
    if (!hasCode(error, 'ENOENT')) throw error
    await assertRealPathInsideWorkspace(filePath, workspaceRoot, { allowMissing: true })
    return null
  }
}

/** Has a failure name what it is about by its own name, in place of the system's path into an open folder. */
export function hideDescriptorPaths(error: unknown): void {
  if (error instanceof Error) error.message = error.message.replaceAll(/\/proc\/self\/fd\/\d+\//g, '')
}

const IS_LINUX = process.platform === 'linux'
/** Opens a place rather than its content, without permission to read it. Node has no name for it. */
const O_PATH = 0o10000000

async function confine(realPath: string, workspaceRoot: string): Promise<void> {
  // Mostly the workspace is registered by its real path, and needs no look at the disk.
  if (isChildPathInside(realPath, workspaceRoot)) return
  if (!isChildPathInside(realPath, await realpath(workspaceRoot))) {
    throw createWorkspaceFilePayloadError(OUTSIDE_WORKSPACE)
  }
}

/** Linux tells, without a look at the disk, under which path it opened a file, whatever was renamed since. */
function pathKnownToSystem(descriptor: number): string {
  const known = readlinkSync(pathOfDescriptor(descriptor))
  // It marks the path of a file that was replaced or removed meanwhile.
  const isGone = known.endsWith(GONE) && statusOfOpened(descriptor).nlink === 0n
  return isGone ? known.slice(0, -GONE.length) : known
}

const GONE = ' (deleted)'

/** Asked in place: to open the file, the system has just looked this up. */
function statusOfOpened(descriptor: number): BigIntStats {
  return fstatSync(descriptor, { bigint: true })
}

function pathOfDescriptor(descriptor: number): string {
  return `/proc/self/fd/${descriptor}`
}

async function locateByDescriptor(filePath: string): Promise<ConfinedEntry> {
  const descriptor = await openDescriptor(filePath, O_PATH)
  try {
    return { status: statusOfOpened(descriptor), realPath: pathKnownToSystem(descriptor) }
  } finally {
    closeSync(descriptor)
  }
}

/**
 * Elsewhere a path can only be asked for once more, and must still lead to what was opened. Asked without a pause, so
 * that nobody can time a swap in between.
 */
function locate(filePath: string, opened?: BigIntStats): ConfinedEntry {
  const realPath = realpathSync(filePath)
  const status = lstatSync(realPath, { bigint: true })
  const isSame = !opened || (status.dev === opened.dev && status.ino === opened.ino)
  if (isSame && realpathSync(filePath) === realPath) return { realPath, status }
  throw createWorkspaceFilePayloadError(OUTSIDE_WORKSPACE)
}

function wrongType(wanted: 'file' | 'folder'): Error {
  return wanted === 'file'
    ? Object.assign(new Error('路径不是普通文件'), { code: 'NOT_A_FILE' })
    : Object.assign(new Error('路径不是目录'), { code: 'NOT_A_DIRECTORY' })
}
