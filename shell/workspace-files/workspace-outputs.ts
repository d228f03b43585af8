/** The folder "output" of a workspace, into which the agent delivers its results. */
import { lstat, mkdir, readdir, realpath, rmdir, unlink } from 'node:fs/promises'
import path from 'node:path'
import type { WorkspaceOutputListing, WorkspaceOutputType } from '@quillstead/types/workspace-files'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { copyIntoPlace } from '@quillstead/desktop-host-storage/durable-files'
import { mapAtOnce } from '../disk/at-once.ts'
import {
  type ConfinedFolder,
  confinedStatus,
  openConfinedFile,
  openConfinedFolder,
  unlessMissing,
} from './confined-file.ts'

/** The files directly in it, in the order of the system. A missing folder holds none. */
export async function listWorkspaceOutputFiles(
  workspacePath: string,
  guessMime: (filePath: string) => string,
): Promise<WorkspaceOutputListing> {
  // by_type holds only the kinds that occur, so an empty folder leaves it empty.
  const listing: WorkspaceOutputListing = { files: [], stats: { total_files: 0, total_size: 0, by_type: {} } }
  using folder = await openOutputs(workspacePath)
  if (!folder) return listing
  const described = await mapAtOnce(await readFiles(folder), 64, async ({ name }) => {
    // It may be gone by now.
    const status = await lstat(folder.at(name)).catch(() => null)
    // An entry replaced by a link or folder since readFiles is left out too, as lstat doesn't
    // follow links.
    if (!status?.isFile()) return []
    return {
      name,
      path: path.join(workspacePath, OUTPUTS, name),
      media_type: outputTypeOf(name, guessMime),
      size: status.size,
      created_at: status.birthtime.toISOString(),
    }
  })
  // Skipped entries gave an empty array, which flat removes.
  listing.files = described.flat()
  const { files, stats } = listing
  for (const { media_type, size } of files) {
    const ofType = (stats.by_type[media_type] ??= { count: 0, size: 0 })
    ofType.count += 1
    ofType.size += size
    stats.total_size += size
  }
  stats.total_files = files.length
  return listing
}

/** Refuses names that would lead out of the folder. */
export function workspaceOutputPath(workspacePath: string, fileName: string): string {
  const name = fileName.trim()
  // basename shortens "x/y.txt" to "y.txt", so names with a separator differ and are refused. "."
  // and ".." equal their own basename and need tests of their own.
  if (!name || name === '.' || name === '..' || path.basename(name) !== name) throw new Error('输出文件名无效')
  return path.join(workspacePath, OUTPUTS, name)
}

/** Copies the files to a folder of the user's choice, beside what has their names there. */
export async function exportWorkspaceOutputs(workspacePath: string, targetPath: string): Promise<true> {
  if (!targetPath) throw new Error('导出目录不能为空')
  // Comes before realpath, which fails on a missing folder. The target therefore exists afterwards
  // even when there is nothing to export.
  await mkdir(targetPath, { recursive: true })
  using folder = await openOutputs(workspacePath)
  // Comparing real paths also recognises a target that is a link to the output folder. Without
  // this, the files would be copied beside themselves.
  if (!folder || (await realpath(targetPath)) === folder.realPath) return true
  for (const { name } of await readFiles(folder)) {
    // Each file is closed at the end of its round, after its copy is done.
    await using file = await openConfinedFile(folder.at(name), workspacePath)
    await copyBesideOthers(file.openPath, path.join(targetPath, name))
  }
  return true
}

/** Removes the folder with everything in it. */
export async function clearWorkspaceOutputs(workspacePath: string): Promise<true> {
  const outputs = path.join(workspacePath, OUTPUTS)
  // A missing folder counts as cleared, while one that leads out of the workspace is refused
  // before anything is removed.
  if (!(await unlessMissing(confinedStatus(outputs, workspacePath), outputs, workspacePath))) return true
  using workspace = await openConfinedFolder(workspacePath, workspacePath)
  await removeEntry(workspace, OUTPUTS, workspacePath)
  return true
}

/** Removes one file. A missing one is no failure, a folder is. */
export async function deleteWorkspaceOutput(workspacePath: string, fileName: string): Promise<true> {
  const filePath = workspaceOutputPath(workspacePath, fileName)
  // Called only for its refusal; the result isn't used. A missing file passes, and unlinkIfPresent
  // tolerates it later.
  await unlessMissing(confinedStatus(filePath, workspacePath), filePath, workspacePath)
  using folder = await openOutputs(workspacePath)
  // Unlinks by name inside the opened folder. The basename is the trimmed name that
  // workspaceOutputPath accepted.
  if (folder) await unlinkIfPresent(folder.at(path.basename(filePath)))
  return true
}

const OUTPUTS = 'output'
const DOCUMENTS = new Set(['.pdf', '.doc', '.docx', '.md', '.txt'])

function outputTypeOf(name: string, guessMime: (filePath: string) => string): WorkspaceOutputType {
  // Keeps the part before the slash: "image/png" gives "image". Media kinds win over the
  // extension, which is looked at only for the rest.
  const [kind = ''] = guessMime(name).split('/')
  if (kind === 'image' || kind === 'video' || kind === 'audio') return kind
  return DOCUMENTS.has(path.extname(name).toLowerCase()) ? 'document' : 'other'
}

/**
 * Gives null only for a missing folder; other failures reject. The caller owns the opened folder
 * and closes it with using.
 */
function openOutputs(workspacePath: string): Promise<ConfinedFolder | null> {
  const outputs = path.join(workspacePath, OUTPUTS)
  return unlessMissing(openConfinedFolder(outputs, workspacePath), outputs, workspacePath)
}

async function readFiles(folder: ConfinedFolder) {
  // These entries describe a link itself and not its target, so links are left out along with
  // folders.
  return (await readdir(folder.at(), { withFileTypes: true })).filter((entry) => entry.isFile())
}

/**
 * Tries "a.png", then "a (2).png", "a (3).png" and so on until a name is free. Only the last
 * extension moves behind the number: "a.tar.gz" becomes "a.tar (2).gz".
 */
async function copyBesideOthers(source: string, target: string): Promise<void> {
  const { dir, name, ext } = path.parse(target)
  for (let copy = 1; ; copy += 1) {
    const free = copy === 1 ? target : path.join(dir, `${name} (${copy})${ext}`)
    // lstat also sees a link whose target is gone, so that name counts as taken.
    if (await lstat(free).catch(() => null)) continue
    try {
      // The await lets the catch see EEXIST, after which the loop goes on with the next number.
      return await copyIntoPlace(source, free)
    } catch (error) {
      // Somebody else took the name meanwhile.
      if (!hasCode(error, 'EEXIST')) throw error
    }
  }
}

/** Never follows a link, also none that is swapped in while it works. */
async function removeEntry(parent: ConfinedFolder, name: string, workspacePath: string): Promise<void> {
  const status = await lstat(parent.at(name)).catch(() => null)
  // Files and links are unlinked. So is a name without a status, where an entry already gone is no
  // failure.
  if (!status?.isDirectory()) return unlinkIfPresent(parent.at(name))
  using folder = await openConfinedFolder(parent.at(name), workspacePath)
  // The real path differs when the name became a link after lstat. Then only that name is
  // unlinked, and nothing is removed from the folder it led to.
  if (folder.realPath !== path.join(parent.realPath, name)) return await unlinkIfPresent(parent.at(name))
  // The children go first, since rmdir refuses a folder that still holds something. Each is
  // reached through the opened folder, which stays open until they are done.
  await mapAtOnce(await readdir(folder.at()), 16, (entry) => removeEntry(folder, entry, workspacePath))
  await rmdir(parent.at(name))
}

async function unlinkIfPresent(filePath: string): Promise<void> {
  await unlink(filePath).catch((error: unknown) => {
    // Other failures pass on; deleteWorkspaceOutput relies on this to fail for a folder.
    if (!hasCode(error, 'ENOENT')) throw error
  })
}
