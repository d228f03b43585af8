import { constants, open, realpath, stat } from 'node:fs/promises'
import type { FileHandle } from 'node:fs/promises'
import type { BigIntStats } from 'node:fs'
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
    const realPath = await realpath(filePath)
    const found = await stat(realPath, { bigint: true })
    const isInside = isChildPathInside(realPath, await realpath(workspaceRoot))
    if (!isInside || found.dev !== status.dev || found.ino !== status.ino) {
      throw createWorkspaceFilePayloadError(OUTSIDE_WORKSPACE)
    }
    return { handle, realPath, status, [Symbol.asyncDispose]: () => handle.close() }
  } catch (error) {
    await handle.close()
    throw error
  }
}
