/*
 * Decides which folders a new conversation can be begun in, and finds the folder that an existing
 * one belongs to. An offer reads the registered folders, narrows them to the user's own that are
 * neither hidden nor missing, and keeps the result together with the default. Later lookups by id
 * use that kept list, while lookups by scope read the registered folders again and pay no heed to
 * hiding. Adding or removing a folder empties the kept list, so an offer has to follow before
 * lookups find anything in it again.
 */
import { isCanonicalUuid } from '@quillstead/types/uuid'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { translate } from '../../shell/text/translate.ts'
import type { desktopWorkspaceClient } from '../../workspace-files/desktop-workspace-client.ts'
import { type hiddenWorkspacePaths, normalizeWorkspacePath } from '../../workspace-files/hidden-workspace-paths.ts'
import type { ownWorkspaces } from '../workspaces/own-workspaces.ts'
import type { rememberedWorkspace } from '../../workspace-files/remembered-workspace.ts'
import { workspaceName } from '../../workspace-files/workspace-name.ts'
import { codedError } from './coded-error.ts'

/** A folder in which conversations work, as their screens show it. */
export interface WorkbenchWorkspace {
  readonly id: string
  readonly name: string
  readonly path: string
  /**
   * Ties a conversation to its folder: ofConversation looks the folder up by this value, not by id
   * or path.
   */
  readonly runtimeScopeId: string
  /** The default workspace always stays. */
  readonly removable: boolean
}

export interface WorkspacePorts {
  client: Pick<typeof desktopWorkspaceClient, 'list' | 'default' | 'resolve'>
  own: Pick<typeof ownWorkspaces, 'of' | 'add'>
  /** Has the user choose a folder. */
  addWorkspace(): Promise<WorkspaceRecord | undefined>
  hiddenPaths: Pick<typeof hiddenWorkspacePaths, 'hide' | 'unhide' | 'visible'>
  remembered: Pick<typeof rememberedWorkspace, 'read' | 'remember'>
}

/** The folders among which the user chooses for a new conversation. */
export class WorkbenchWorkspaces {
  readonly #ports: WorkspacePorts
  /** Empty until they are read, and after each change. */
  #offered: readonly WorkspaceRecord[] = []
  /**
   * Known once an offer or a lookup by scope has read it. describe needs it to tell which folder
   * can't be removed.
   */
  #default: WorkspaceRecord | undefined

  constructor(ports: WorkspacePorts) {
    this.#ports = ports
  }

  /** Reads them, and answers the one for the next conversation. */
  async offer(requestedId = ''): Promise<{ workspaces: WorkbenchWorkspace[]; selected: WorkspaceRecord }> {
    const { client, own, hiddenPaths } = this.#ports
    // Neither answer depends on the other. If either fails, the kept list and the default stay as
    // they were.
    const [registered, standard] = await Promise.all([client.list(), client.default()])
    const requested = registered.find(({ id }) => id === requestedId.trim())
    // Must come before `own.of`, so that a folder asked for by id passes that filter in this same
    // call. Hiding and missing still count against it.
    if (requested) own.add(requested)
    const visible = hiddenPaths.visible(await own.of(registered)).filter(({ isMissing }) => !isMissing)
    // Never left empty: the default steps in even if it is hidden or missing itself. An empty list
    // can therefore mean "not read".
    this.#offered = visible.length > 0 ? visible : [standard]
    this.#default = standard
    // Throws for a requested id that isn't offered. By then the list is renewed, but nothing has
    // been remembered.
    const selected = this.#select(requestedId.trim(), standard)
    this.remember(selected)
    return { workspaces: this.#offered.map((workspace) => this.describe(workspace)), selected }
  }

  remember(workspace: WorkspaceRecord): void {
    this.#ports.remembered.remember(workspace)
  }

  offered(id: string): WorkspaceRecord | undefined {
    return this.#offered.find((workspace) => workspace.id === id.trim())
  }

  /** The one that a new conversation is made in. Had it been taken off the page, so would be the conversation. */
  async forCreation(id: string): Promise<WorkspaceRecord> {
    const { client, hiddenPaths } = this.#ports
    const workspaceId = id.trim()
    // A folder that isn't in the kept list is resolved by the client. The scope is checked before
    // unhiding, so a refused folder stays hidden.
    const workspace = requireScope(this.offered(workspaceId) ?? (await client.resolve({ workspaceId })))
    hiddenPaths.unhide(workspace.path)
    return workspace
  }

  /** The one that a conversation was made in, hidden or not. */
  async ofConversation(runtimeScopeId = ''): Promise<WorkspaceRecord> {
    const { client } = this.#ports
    // Without a scope the default is read afresh, and its scope has to be a canonical UUID.
    if (!runtimeScopeId) return requireScope((this.#default = await client.default()))
    const workspaces = await client.list()
    this.#default ??= workspaces.find(({ kind }) => kind === 'default')
    const workspace = workspaces.find((each) => each.runtimeScopeId === runtimeScopeId)
    if (workspace) return workspace
    const message = 'The Workspace bound to this conversation is no longer available'
    throw codedError('WORKSPACE_EXECUTION_SCOPE_UNAVAILABLE', message)
  }

  /** Has the user choose a folder. Nothing when they change their mind. */
  async add(): Promise<Omit<WorkbenchWorkspace, 'runtimeScopeId'> | undefined> {
    const workspace = await this.#ports.addWorkspace()
    if (!workspace) return undefined
    // The kept list was read before this folder was added, so the next offer has to read again.
    this.#offered = []
    const { runtimeScopeId, ...added } = this.describe(workspace)
    return added
  }

  /** It stays registered, and so do its conversations. */
  async remove(id: string): Promise<void> {
    const { client, hiddenPaths } = this.#ports
    // Removal works on the kept list, so it is read first if need be. That offer also remembers
    // its selection.
    if (this.#offered.length === 0) await this.offer()
    const workspace = this.offered(id)
    this.#default ??= await client.default()
    // An id that isn't offered, such as one already hidden, is passed over silently, and so is the
    // default.
    if (!workspace || workspace.id === this.#default.id) return
    hiddenPaths.hide(workspace.path)
    this.#offered = []
  }

  describe(workspace: WorkspaceRecord): WorkbenchWorkspace {
    const { id, path, runtimeScopeId } = workspace
    return { id, name: workspaceName(workspace), path, runtimeScopeId, removable: id !== this.#default?.id }
  }

  /**
   * The order is the requested folder, the remembered one, the default, then the first offered. A
   * requested id never falls through to the others.
   */
  #select(requestedId: string, standard: WorkspaceRecord): WorkspaceRecord {
    if (requestedId) return this.offered(requestedId) ?? refuseMissing()
    const remembered = this.#ports.remembered.read()
    // Becomes the empty path when nothing is remembered, which the comparison below leaves out.
    const path = normalizeWorkspacePath(remembered?.workspacePath ?? '')
    const isRemembered = (workspace: WorkspaceRecord) =>
      workspace.id === remembered?.workspaceId || (path !== '' && normalizeWorkspacePath(workspace.path) === path)
    // The default may be hidden while others are visible, hence the last step. The list has at
    // least one entry, as offer sees to that beforehand.
    return this.#offered.find(isRemembered) ?? this.offered(standard.id) ?? this.#offered[0]!
  }
}

function requireScope(workspace: WorkspaceRecord): WorkspaceRecord {
  if (isCanonicalUuid(workspace.runtimeScopeId)) return workspace
  throw codedError('WORKSPACE_EXECUTION_SCOPE_INVALID', 'The Workspace has no canonical execution scope')
}

/**
 * Returns `never`, so it can stand behind `??` in #select without widening the type.
 */
function refuseMissing(): never {
  const text = '所选项目已不可用，请重新选择项目'
  const message = translate('desktop.vnext.conversation.failures.workspaceUnavailable', {}, text)
  throw codedError('WORKSPACE_NOT_OFFERED', message)
}
