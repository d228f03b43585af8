/**
 * Turns the paths that pages name into absolute paths inside one workspace. `assertRealPathInsideWorkspace` proves that
 * links don't lead out of it; whatever opens a file goes on with `openConfinedFile`.
 */
import { realpath } from 'node:fs/promises'
import path from 'node:path'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { isChildPathInside } from '../environment/shared-helpers.ts'
import type { CommandPayload } from '../registry/command-registry.ts'

export const OUTSIDE_WORKSPACE = '路径必须位于已授权工作区内'

/** A payload whose six workspace fields all name one registered workspace. Handlers of file commands get no other. */
export type AuthorizedPayload = CommandPayload & {
  readonly [AUTHORIZED_ROOT]: string
  workspace_root: string
  workspaceRoot: string
  workspace_path: string
  workspacePath: string
  workspace_id: string
  workspaceId: string
}

export interface WorkspacePaths {
  defaultQuillsteadWorkspaceDir(): string
  /** The workspace root that a text names; the default one for an empty text. */
  resolveWorkspaceDir(raw: string): string
  /** The root of the payload's workspace. */
  workspaceRootOf(payload: CommandPayload): string
  /** The absolute path that a text names in the payload's workspace. It may lie outside: test it. */
  resolvePathIn(payload: CommandPayload, raw: string): string
  /** The path in the first of the fields that holds one, or the empty text. Refuses a path outside the workspace. */
  resolveScopedWorkspacePath(payload: CommandPayload, ...fields: string[]): string
}

export interface WorkspacePathDependencies {
  runtimeEnv: { workspaceRoot: string; userDataRoot: string }
  homeDirectory: string
}

export function createWorkspacePaths({ runtimeEnv, homeDirectory }: WorkspacePathDependencies): WorkspacePaths {
  return {
    defaultQuillsteadWorkspaceDir: () => runtimeEnv.workspaceRoot,
    resolveWorkspaceDir,
    workspaceRootOf: (payload) =>
      authorizedRoot(payload) ??
      resolveWorkspaceDir(payloadPath(payload, 'workspacePath', 'workspace_path', 'workspaceRoot', 'workspace_root')),
    resolvePathIn: (payload, raw) => resolveAgainst(scopedRootOf(payload), payload, raw),
    resolveScopedWorkspacePath(payload, ...fields) {
      const raw = payloadPath(payload, ...fields)
      if (!raw) return ''
      const root = scopedRootOf(payload)
      const resolved = resolveAgainst(root, payload, raw)
      if (!isChildPathInside(resolved, root)) throw createWorkspaceFilePayloadError(OUTSIDE_WORKSPACE)
      return resolved
    },
  }

  function resolveWorkspaceDir(raw: string): string {
    return raw.trim() ? rewriteLegacyWorkspacePath(path.resolve(raw)) : runtimeEnv.workspaceRoot
  }

  function scopedRootOf(payload: CommandPayload): string {
    const authorized = authorizedRoot(payload)
    if (authorized !== undefined) return authorized
    const text = payloadPath(payload, 'workspace_root', 'workspaceRoot')
    return text === 'workspace' ? runtimeEnv.workspaceRoot : resolveWorkspaceDir(text)
  }

  function resolveAgainst(root: string, payload: CommandPayload, raw: string): string {
    const resolved = path.resolve(root, raw)
    const authorized = authorizedRoot(payload)
    // A registered workspace may stand in a place that the default one once had.
    if (authorized !== undefined && isChildPathInside(resolved, authorized)) return resolved
    return rewriteLegacyWorkspacePath(resolved)
  }

  /** Earlier releases kept the default workspace elsewhere, and stored texts still name files there. */
  function rewriteLegacyWorkspacePath(absolute: string): string {
    if (!runtimeEnv.userDataRoot) return absolute
    const current = runtimeEnv.workspaceRoot
    const legacyRoot = [
      path.join(runtimeEnv.userDataRoot, 'workspace'),
      path.join(homeDirectory, 'Quillstead', 'workspace'),
    ].find((root) => root !== current && isChildPathInside(absolute, root))
    return legacyRoot === undefined ? absolute : path.join(current, path.relative(legacyRoot, absolute))
  }
}

/** The payload with every workspace field naming this workspace, whatever it held there. */
export function authorizePayload(
  payload: CommandPayload,
  { id, path: root }: Pick<WorkspaceRecord, 'id' | 'path'>,
): AuthorizedPayload {
  return {
    ...payload,
    [AUTHORIZED_ROOT]: root,
    workspace_root: root,
    workspaceRoot: root,
    workspace_path: root,
    workspacePath: root,
    workspace_id: id,
    workspaceId: id,
  }
}

/** The first of the fields that holds a text with more than white space; else the empty text. Names may end with a blank. */
export function payloadPath(payload: CommandPayload, ...fields: string[]): string {
  const paths = fields.map((field) => payload[field])
  return paths.find((value): value is string => typeof value === 'string' && value.trim() !== '') ?? ''
}

/** The same for whatever is no path. */
export function payloadText(payload: CommandPayload, ...fields: string[]): string {
  return payloadPath(payload, ...fields).trim()
}

/**
 * The real path of an existing target, which must lie in the workspace. A missing one gives the empty text; with
 * `allowMissing`, for targets to be created, the folder that would hold it is tested too.
 */
export async function assertRealPathInsideWorkspace(
  filePath: string,
  workspaceRoot: string,
  { allowMissing = false }: { allowMissing?: boolean } = {},
): Promise<string> {
  const [realRoot, target] = await Promise.all([realpath(workspaceRoot), existingRealpath(filePath)])
  const tested = target || (allowMissing ? await nearestExistingRealpath(path.dirname(filePath)) : '')
  if (tested && !isChildPathInside(tested, realRoot)) throw createWorkspaceFilePayloadError(OUTSIDE_WORKSPACE)
  return target
}

/** Of the path or the nearest folder above it that exists; empty when there is none. */
export async function nearestExistingRealpath(filePath: string): Promise<string> {
  const found = await existingRealpath(filePath)
  const parent = path.dirname(filePath)
  return found || parent === filePath ? found : nearestExistingRealpath(parent)
}

/** A failure that blames the payload: the page gets it as a value, not as a failed command. */
export function createWorkspaceFilePayloadError(message: string): Error {
  return Object.assign(new Error(message), { code: PAYLOAD_ERROR_CODE })
}

export function isWorkspaceFilePayloadError(error: unknown): error is Error {
  return error instanceof Error && 'code' in error && error.code === PAYLOAD_ERROR_CODE
}

/** The file isn't as the caller knows it. The details tell how it is. */
export function createWorkspaceFileConflict(message: string, details: Record<string, unknown> = {}): Error {
  return Object.assign(new Error(message), { code: 'WORKSPACE_FILE_CONFLICT', details })
}

const PAYLOAD_ERROR_CODE = 'INVALID_COMMAND_PAYLOAD'

/** A page can't set this: its payloads come as plain data. */
const AUTHORIZED_ROOT: unique symbol = Symbol('authorized workspace root')

function authorizedRoot(payload: CommandPayload): string | undefined {
  return (payload as Partial<AuthorizedPayload>)[AUTHORIZED_ROOT]
}

async function existingRealpath(filePath: string): Promise<string> {
  try {
    return await realpath(filePath)
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return ''
    throw error
  }
}
