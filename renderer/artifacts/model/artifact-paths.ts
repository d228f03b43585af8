import type { FileEntry } from '@quillstead/types/file-reference'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'

/** The path with "/" between its parts, on every system. */
export function normalizePathSlashes(path: string): string {
  return path.trim().replace(/[\\/]+/g, '/')
}

export function fileNameOfPath(path: string): string {
  return normalizePathSlashes(path).split('/').findLast(Boolean) ?? 'artifact'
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
