import { createHash, randomUUID } from 'node:crypto'
import { realpath, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { type CleanupFailure, writeNewFile } from '@quillstead/desktop-host-storage/durable-files'
import { isChildPathInside, nowIso } from '../environment/shared-helpers.ts'
import { openOrMakeFolder } from './confined-file.ts'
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
  using folder = await openOrMakeFolder(workspaceRoot, segments, workspaceRoot, { mode: 0o700 })
  await writeNewFile(folder.at(fileName), bytes, { mode: 0o600, flushesName: true, onCleanupFailure })
  return path.join(workspaceRoot, ...segments, fileName)
}

const HISTORY_FOLDER = ['.quillstead', 'document-history']

/** Or a secret that was just removed from a file would be offered to be committed. */
async function keepOutOfGit(workspaceRoot: string): Promise<void> {
  using history = await openOrMakeFolder(workspaceRoot, HISTORY_FOLDER, workspaceRoot, { mode: 0o700 })
  await writeFile(history.at('.gitignore'), '*\n', { flag: 'wx' }).catch((error: unknown) => {
    if (!hasCode(error, 'EEXIST')) throw error
  })
}

/** What follows the last dot of a long name may be no extension at all, and too long for the name of the copy. */
function extensionOf(filePath: string): string {
  const extension = path.extname(filePath)
  return extension && Buffer.byteLength(extension) <= 100 ? extension : '.txt'
}
