import { createHash, randomUUID } from 'node:crypto'
import { mkdir, realpath, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { type CleanupFailure, syncDirectory, writeNewFile } from '@quillstead/desktop-host-storage/durable-files'
import { isChildPathInside, nowIso } from '../environment/shared-helpers.ts'
import { type ConfinedFolder, openConfinedFolder } from './confined-file.ts'
import { normalizeWorkspaceRelativePath } from './workspace-entries.ts'

/** Stores what a save is about to replace, below the workspace's hidden folder. Answers where. */
export async function keepPreviousVersion(
  workspaceRoot: string,
  { realPath, bytes, sha256 }: { realPath: string; bytes: Uint8Array; sha256: string },
  onCleanupFailure: CleanupFailure,
): Promise<string> {
  // What stands above a real path is one too.
  const realRoot = isChildPathInside(realPath, workspaceRoot) ? workspaceRoot : await realpath(workspaceRoot)
  const relativePath = normalizeWorkspaceRelativePath(realPath, realRoot)
  const documentKey = createHash('sha256').update(relativePath).digest('hex')
  const segments = [...HISTORY_FOLDER, documentKey]
  const fileName = `${nowIso().replace(/[:.]/g, '-')}-${sha256}-${randomUUID()}${extensionOf(realPath)}`

  await keepOutOfGit(workspaceRoot)
  using folder = await openOrMakeFolder(workspaceRoot, segments)
  await writeNewFile(folder.at(fileName), bytes, { mode: 0o600, flushesName: true, onCleanupFailure })
  return path.join(workspaceRoot, ...segments, fileName)
}

const HISTORY_FOLDER = ['.quillstead', 'document-history']

/** Or a secret that was just removed from a file would be offered to be committed. */
async function keepOutOfGit(workspaceRoot: string): Promise<void> {
  using history = await openOrMakeFolder(workspaceRoot, HISTORY_FOLDER)
  await writeFile(history.at('.gitignore'), '*\n', { flag: 'wx' }).catch((error: unknown) => {
    if (!hasCode(error, 'EEXIST')) throw error
  })
}

/** What follows the last dot of a long name may be no extension at all, and too long for the name of the copy. */
function extensionOf(filePath: string): string {
  const extension = path.extname(filePath)
  return extension && Buffer.byteLength(extension) <= 100 ? extension : '.txt'
}

async function openOrMakeFolder(workspaceRoot: string, segments: readonly string[]): Promise<ConfinedFolder> {
  const folderPath = path.join(workspaceRoot, ...segments)
  try {
    return await openConfinedFolder(folderPath, workspaceRoot)
  } catch (error) {
    if (!hasCode(error, 'ENOENT')) throw error
  }
  // One after the other, each in the one before: a link on the way would have folders made outside.
  using opened = new DisposableStack()
  let folder = opened.use(await openConfinedFolder(workspaceRoot, workspaceRoot))
  for (const segment of segments) {
    await mkdir(folder.at(segment), { mode: 0o700 }).catch((error: unknown) => {
      if (!hasCode(error, 'EEXIST')) throw error
    })
    await syncDirectory(folder.at())
    folder = opened.use(await openConfinedFolder(folder.at(segment), workspaceRoot))
  }
  return await openConfinedFolder(folder.at(), workspaceRoot)
}
