import type { FileEntry } from '@quillstead/types/file-reference'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'

/** The path with "/" between its parts, on every system. */
export function normalizePathSlashes(path: string): string {
  return path.trim().replace(/[\\/]+/g, '/')
}

export function fileNameOfPath(path: string): string {
  return normalizePathSlashes(path).split('/').findLast(Boolean) ?? 'artifact'
}

/** How an artifact is called in the interface. */
export function displayTitleOfArtifact({ title, path }: { title: string; path: string }): string {
  return title.trim() || fileNameOfPath(path)
}

/** In lower case and without its dot; empty when neither the title nor the path has one. Some names say as much. */
export function extensionOfArtifact({ title, path }: { title: string; path: string }): string {
  const names = [title.trim(), fileNameOfPath(path)]
  return (
    names
      .map((name) => /\.([a-z0-9]+)$/i.exec(name)?.[1] ?? '')
      .concat(names.filter((name) => /^(makefile|dockerfile)$/i.test(name)))
      .find(Boolean)
      ?.toLowerCase() ?? ''
  )
}

/** Seen from the workspace, for files in it. All others keep their path. */
export function relativePathOfArtifact(
  { relativePath, path }: { relativePath?: string; path: string },
  { path: workspacePath }: Pick<WorkspaceRecord, 'path'>,
): string {
  if (relativePath) return normalizePathSlashes(relativePath)
  const root = `${normalizePathSlashes(workspacePath).replace(/\/+$/, '')}/`
  const normalized = normalizePathSlashes(path)
  return normalized.startsWith(root) ? normalized.slice(root.length) : normalized
}

/** Where a listed file lies on this computer, if it lies in the folder of this workspace. */
export function localPathOfQueryFile(
  { file_ref: { source }, native_workspace_id }: Pick<FileEntry, 'file_ref' | 'native_workspace_id'>,
  { path, runtimeScopeId }: Pick<WorkspaceRecord, 'path' | 'runtimeScopeId'>,
): string | undefined {
  const isNative = source.kind === 'native' || source.kind === 'native_creation'
  if (!isNative || !native_workspace_id || native_workspace_id !== runtimeScopeId || !path) return undefined
  const isPlain = !UNSAFE_CHARACTERS.test(source.path)
  const staysInside = source.path.split('/').every((part) => part !== '' && part !== '.' && part !== '..')
  return isPlain && staysInside ? `${path.replace(/[\\/]+$/, '')}/${source.path}` : undefined
}

// oxlint-disable-next-line no-control-regex
const UNSAFE_CHARACTERS = /[\\\u0000-\u001f]/
