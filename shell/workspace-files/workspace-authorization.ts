/** Ties every command for workspace files to one registered workspace, before anything touches the disk. */
import path from 'node:path'
import type { CommandPayload } from '../registry/command-registry.ts'
import {
  type CommandErrorResult,
  type HandledEnvelope,
  createInvalidCommandPayloadResult,
} from '../registry/command-results.ts'
import { hideDescriptorPaths } from './confined-file.ts'
import {
  type AuthorizedPayload,
  type WorkspacePaths,
  authorizePayload,
  createWorkspaceFilePayloadError,
  isWorkspaceFilePayloadError,
} from './workspace-paths.ts'

export interface WorkspaceAuthorization {
  /** Fails with a payload error unless all workspace fields that are given name the same registered workspace. */
  authorizeWorkspacePayload(payload: CommandPayload): Promise<AuthorizedPayload>
  /** Runs the body with the authorised payload. Payload errors become the command's result. */
  withAuthorizedWorkspacePayload<Reply>(
    command: string,
    payload: CommandPayload,
    body: (payload: AuthorizedPayload) => Reply | Promise<Reply>,
  ): Promise<Reply | CommandErrorResult>
}

export interface WorkspaceAuthorizationDependencies extends Pick<
  WorkspacePaths,
  'defaultQuillsteadWorkspaceDir' | 'resolveWorkspaceDir'
> {
  quillsteadWorkspaceDomain: {
    handleCommand(command: string, payload: CommandPayload): Promise<HandledEnvelope>
  }
}

export function createWorkspaceAuthorization({
  quillsteadWorkspaceDomain,
  defaultQuillsteadWorkspaceDir,
  resolveWorkspaceDir,
}: WorkspaceAuthorizationDependencies): WorkspaceAuthorization {
  return {
    authorizeWorkspacePayload,
    withAuthorizedWorkspacePayload: (command, payload, body) =>
      withWorkspaceFilePayloadErrors(command, async () => body(await authorizeWorkspacePayload(payload))),
  }

  async function authorizeWorkspacePayload(payload: CommandPayload): Promise<AuthorizedPayload> {
    const named = WORKSPACE_SCOPE_ALIASES.flatMap((field) => {
      const value = payload[field]
      return typeof value === 'string' && value.trim() ? [{ field, value }] : []
    })
    if (named.length === 0) throw createWorkspaceFilePayloadError('workspace identity is required')

    const registered = await listRegistered()
    let authorized: RegisteredWorkspace | undefined
    for (const { field, value } of named) {
      const workspace = isIdField(field)
        ? registered.find(({ id }) => id === value.trim())
        : findByPath(registered, value)
      if (!workspace) throw createWorkspaceFilePayloadError(`${field} must reference a registered workspace`)
      if (authorized && authorized.path !== workspace.path) {
        throw createWorkspaceFilePayloadError('workspace identity fields must reference the same workspace')
      }
      authorized = workspace
    }
    return authorizePayload(payload, authorized as RegisteredWorkspace)
  }

  async function listRegistered(): Promise<RegisteredWorkspace[]> {
    const { handled, value } = await quillsteadWorkspaceDomain.handleCommand('quillstead_workspace_list', {})
    if (!handled || !Array.isArray(value)) throw createWorkspaceFilePayloadError('工作区注册表不可用')
    return value.flatMap((record: { id?: unknown; path?: unknown } | null) => {
      const [id, directory] = [String(record?.id ?? '').trim(), String(record?.path ?? '')]
      return id && directory ? [{ id, path: path.resolve(directory) }] : []
    })
  }

  function findByPath(registered: RegisteredWorkspace[], value: string): RegisteredWorkspace | undefined {
    const at = (directory: string) => registered.find((workspace) => workspace.path === path.resolve(directory))
    // A folder may be registered where the default workspace once was; then it is meant itself.
    return value.trim() === 'workspace'
      ? at(defaultQuillsteadWorkspaceDir())
      : (at(value) ?? at(resolveWorkspaceDir(value)))
  }
}

/** Runs the body. A payload error becomes the command's result, everything else passes through. */
export async function withWorkspaceFilePayloadErrors<Reply>(
  command: string,
  body: () => Reply | Promise<Reply>,
): Promise<Reply | CommandErrorResult> {
  try {
    return await body()
  } catch (error) {
    if (isWorkspaceFilePayloadError(error)) return createInvalidCommandPayloadResult(command, [error.message])
    hideDescriptorPaths(error)
    throw error
  }
}

interface RegisteredWorkspace {
  id: string
  path: string
}

/** In the order in which they are examined. */
const WORKSPACE_SCOPE_ALIASES = [
  'workspace_root',
  'workspaceRoot',
  'workspaceId',
  'workspace_id',
  'workspacePath',
  'workspace_path',
] as const

function isIdField(field: string): boolean {
  return field === 'workspaceId' || field === 'workspace_id'
}
