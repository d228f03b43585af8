import { type BigIntStats, realpathSync, statSync } from 'node:fs'
import { constants, open, readlink, realpath } from 'node:fs/promises'
import type { FileHandle } from 'node:fs/promises'
import { isChildPathInside } from '../environment/shared-helpers.ts'
import { OUTSIDE_WORKSPACE, createWorkspaceFilePayloadError } from './workspace-paths.ts'

/** An open file that lies in its workspace. Read it by the handle only: its path may lead elsewhere by now. */
export interface ConfinedFile extends AsyncDisposable {
  handle: FileHandle
  realPath: string
  status: BigIntStats
}

/**
 * Opens a regular file for reading, and proves afterwards that what was opened lies in the workspace: a link may be
 * swapped in between any earlier test and the opening.
 */
export async function openConfinedFile(filePath: string, workspaceRoot: string): Promise<ConfinedFile> {
  // Opening a named pipe would otherwise wait for a writer, and hold one of the few threads for files.
  const handle = await open(filePath, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
  try {
    const status = await handle.stat({ bigint: true })
    if (!status.isFile()) throw Object.assign(new Error(`${filePath} is not a regular file`), { code: 'NOT_A_FILE' })
    const realPath = (await pathKnownToSystem(handle)) ?? pathOfSameFile(filePath, status)
    if (!realPath || !isChildPathInside(realPath, await realpath(workspaceRoot))) {
      throw createWorkspaceFilePayloadError(OUTSIDE_WORKSPACE)
    }
    return { handle, realPath, status, [Symbol.asyncDispose]: () => handle.close() }
  } catch (error) {
    await handle.close()
    throw error
  }
}

/** Linux tells under which path it opened a file, whatever was renamed since. */
async function pathKnownToSystem(handle: FileHandle): Promise<string | undefined> {
  if (process.platform !== 'linux') return undefined
  const known = await readlink(`/proc/self/fd/${handle.fd}`).catch(() => undefined)
  // The system marks the path of a file that was replaced or removed meanwhile.
  const isGone = known?.endsWith(GONE) && (await handle.stat()).nlink === 0
  return isGone ? known?.slice(0, -GONE.length) : known
}

const GONE = ' (deleted)'

/**
 * Elsewhere the path can only be asked for again, and must lead to the same file. Asked without a pause, so that nobody
 * can time a swap in between.
 */
function pathOfSameFile(filePath: string, { dev, ino }: BigIntStats): string | undefined {
  const before = realpathSync(filePath)
  const found = statSync(before, { bigint: true })
  const isSame = found.dev === dev && found.ino === ino && realpathSync(filePath) === before
  return isSame ? before : undefined
}
