import path from 'node:path'
import {
  WORKSPACE_CATALOG_VERSION,
  type WorkspaceCatalogChange,
  type WorkspaceRecord,
} from '@quillstead/types/workspace-files'
import { text } from '../environment/shared-helpers.ts'
import type { CommandPayload } from '../registry/command-registry.ts'
import type { HandledEnvelope } from '../registry/command-results.ts'
import { markMissingFolders } from './missing-folders.ts'
import type { QuillsteadWorkspaceDomain } from './quillstead-workspace-domain.ts'

export const QUILLSTEAD_WORKSPACE_CATALOG_CHANGED_EVENT = 'workspace-catalog-changed'

export interface WorkspaceCatalogCoordinatorDependencies {
  workspaceDomain: Pick<QuillsteadWorkspaceDomain, 'handleCommand' | 'listWorkspaces'>
  /** Runs the mutation, then has the running agent device read the catalog again. */
  mutateDeviceProcessBootstrap?: MutateDeviceProcessBootstrap | undefined
  emit(event: string, payload: WorkspaceCatalogChange): unknown
}

export type MutateDeviceProcessBootstrap = <Value>(
  mutation: () => Promise<Value>,
  options: { reason: string },
) => Promise<{ value: Value; runtimeReloaded: boolean }>

export interface WorkspaceCatalogCoordinator {
  handleCommand(command: string, payload?: CommandPayload): Promise<HandledEnvelope>
}

/**
 * Keeps three views of the registered workspaces in step: the stored catalog, the pages' copies, and the folders that
 * the running agent device may work in.
 */
export function createWorkspaceCatalogCoordinator({
  workspaceDomain,
  mutateDeviceProcessBootstrap,
  emit,
}: WorkspaceCatalogCoordinatorDependencies): WorkspaceCatalogCoordinator {
  let revision = 0
  let lastPublication: Promise<unknown> = Promise.resolve()

  /** One after the other: a list that was read earlier must not reach pages as the newer one. */
  function publish(runtimeActivation: RuntimeActivation): Promise<void> {
    const publication = lastPublication.then(async () => {
      const workspaces = await markMissingFolders(await workspaceDomain.listWorkspaces())
      revision += 1
      emit(QUILLSTEAD_WORKSPACE_CATALOG_CHANGED_EVENT, {
        schemaVersion: WORKSPACE_CATALOG_VERSION,
        revision,
        runtimeActivation,
        workspaces,
      })
    })
    lastPublication = publication.catch(() => {})
    return publication
  }

  return Object.freeze({
    async handleCommand(command: string, payload: CommandPayload = {}) {
      if (command === 'quillstead_workspace_list') {
        return { handled: true, value: await markMissingFolders(await workspaceDomain.listWorkspaces()) }
      }
      if (!MUTATING_COMMANDS.has(command)) return workspaceDomain.handleCommand(command, payload)

      // Asked without creating the default workspace, which would hide that the command is about to do so.
      const before = await workspaceDomain.listWorkspaces({ ensureDefault: false })
      let isCommitted = false
      async function mutate(): Promise<HandledEnvelope> {
        const envelope = await workspaceDomain.handleCommand(command, payload)
        isCommitted = envelope.handled
        return envelope
      }

      try {
        let envelope: HandledEnvelope
        let runtimeActivation: RuntimeActivation = 'current'
        if (mutateDeviceProcessBootstrap && commandRequiresWorkspaceRootReconciliation(command, payload, before)) {
          const { value, runtimeReloaded } = await mutateDeviceProcessBootstrap(mutate, {
            reason: 'workspace_catalog_changed',
          })
          envelope = value
          runtimeActivation = runtimeReloaded ? 'current' : 'next-start'
        } else {
          envelope = await mutate()
        }
        if (isCommitted) await publish(runtimeActivation)
        return envelope
      } catch (error) {
        // The first failure is the one to tell.
        if (isCommitted) await publish('failed').catch(() => {})
        throw error
      }
    },
  })
}

/** Whether the command may name a folder that the running agent device doesn't know. */
export function commandRequiresWorkspaceRootReconciliation(
  command: string,
  payload: CommandPayload,
  workspaces: readonly WorkspaceRecord[],
): boolean {
  if (command === 'quillstead_workspace_default') return !workspaces.some(({ kind }) => kind === 'default')
  // Also for a known folder: registering it again brings it into a device that was started without it.
  if (command === 'quillstead_workspace_register' || command === 'quillstead_workspace_relocate') return true

  const id = text(payload.workspaceId) || text(payload.workspace_id)
  if (id && workspaces.some((workspace) => workspace.id === id)) return false
  const ownPath = text(payload.path)
  const workspacePath = text(payload.workspacePath) || text(payload.workspace_path)
  // Of two paths either may be the one that gets registered.
  const wantedPaths = [ownPath || workspacePath, workspacePath || ownPath].filter(Boolean)
  return wantedPaths.some((wanted) => !workspaces.some((workspace) => isSamePath(workspace.path, wanted)))
}

type RuntimeActivation = WorkspaceCatalogChange['runtimeActivation']

const MUTATING_COMMANDS: ReadonlySet<string> = new Set([
  'quillstead_workspace_default',
  'quillstead_workspace_register',
  'quillstead_workspace_relocate',
  'quillstead_workspace_resolve',
])

function isSamePath(one: string, other: string): boolean {
  return path.resolve(one) === path.resolve(other)
}
