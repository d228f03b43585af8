import { randomUUID } from 'node:crypto'
import { lstat, mkdir, realpath, rename, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { WorkspaceFileRemovalAnswer, WorkspaceFileRemovalRequest } from '../../wire/workspace-file-removal.ts'
import { fileRevision, hasSameContent } from './file-revision.ts'

const CHANGED = { status: 'rejected', code: 'WORKSPACE_FILE_CHANGED' } as const
const BUSY = { status: 'rejected', code: 'WORKSPACE_FILE_BUSY' } as const

/**
 * Takes one version of a file out of a workspace, and keeps its content there. The file moves in a single step, so
 * whatever happens it is at one of the two places.
 */
export async function removeWorkspaceFile(request: WorkspaceFileRemovalRequest): Promise<WorkspaceFileRemovalAnswer> {
  const root = await realpath(request.workspace_root)
  const file = await fileInside(root, request.path)
  const before = await lstat(file, { bigint: true }).catch(nothingWhenMissing)
  if (!before?.isFile() || fileRevision(before) !== request.expected_revision) return CHANGED

  const kept = await placeForRemovedFile(root)
  try {
    await rename(file, kept)
  } catch (error) {
    await rm(path.dirname(kept), { recursive: true })
    if (isMissing(error)) return CHANGED
    if (isHeld(error)) return BUSY
    throw error
  }
  const after = await lstat(kept, { bigint: true })
  const recovery_path = path.relative(root, kept).replaceAll(path.sep, '/')
  return { status: hasSameContent(before, after) ? 'removed' : 'recovery_required', recovery_path }
}

/** Where a workspace keeps the content of one more file that leaves its place. */
export async function placeForRemovedFile(root: string): Promise<string> {
  const folder = await makeFolderInside(root, ['.quillstead', 'removed-files'])
  // Or Git would offer them to be committed.
  await writeFile(path.join(folder, '.gitignore'), '*\n', { flag: 'wx' }).catch(nothingWhenThere)
  return path.join(await makeFolderInside(folder, [randomUUID()]), 'content')
}

/** Links on the way may lead out of the workspace; the file itself is never followed. */
async function fileInside(root: string, relative: string): Promise<string> {
  const file = path.resolve(root, relative)
  if (file === root) throw outside()
  return path.join(await insideOf(root, path.dirname(file)), path.basename(file))
}

async function insideOf(root: string, folder: string): Promise<string> {
  const real = await realpath(folder)
  if (real !== root && !real.startsWith(root.endsWith(path.sep) ? root : root + path.sep)) throw outside()
  return real
}

function outside(): Error {
  return new Error('The file lies outside its workspace')
}

/** Step by step, since any of them may be a link that leads out. */
async function makeFolderInside(root: string, names: string[]): Promise<string> {
  let folder = root
  for (const name of names) {
    folder = path.join(folder, name)
    await mkdir(folder, { recursive: true })
    folder = await insideOf(root, folder)
  }
  return folder
}

function nothingWhenMissing(error: unknown): null {
  if (isMissing(error)) return null
  throw error
}

function nothingWhenThere(error: unknown): void {
  if (codeOf(error) !== 'EEXIST') throw error
}

function isMissing(error: unknown): boolean {
  return codeOf(error) === 'ENOENT'
}

/** Windows doesn't move files that a program has open. */
function isHeld(error: unknown): boolean {
  return codeOf(error) === 'EBUSY' || (process.platform === 'win32' && ['EPERM', 'EACCES'].includes(codeOf(error)))
}

function codeOf(error: unknown): string {
  return String((error as { code?: unknown } | null)?.code)
}
