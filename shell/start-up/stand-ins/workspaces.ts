/*
 * Presents a workspace domain with no workspaces in it. Commands reach it through the fallback
 * that registerDomainFallbackCommands sets up for the workspace family, and handleCommand then
 * answers the list, refuses the rest of the family and passes on anything else. Migration reports
 * that nothing was moved, and presentation previews refuse.
 */
import { capabilityUnavailable, unavailable } from '@quillstead/native-device-host/errors'
import type { MainCommandDependencies } from '../../commands/main-command-dependencies.ts'
import type { QuillsteadRuntimeEnvironment } from '../../environment/runtime-environment.ts'
import { QUILLSTEAD_DOMAIN_FALLBACK_COMMAND_FAMILIES } from '../../registry/command-families.ts'
import type { CommandPayload, CommandRegistration } from '../../registry/command-registry.ts'
import type { HandledEnvelope } from '../../registry/command-results.ts'

export interface WorkspaceRecord {
  id: string
  name: string
  path: string
  runtimeScopeId: string
}

export interface QuillsteadWorkspaceDomain {
  listWorkspaces(): Promise<readonly WorkspaceRecord[]>
  handleCommand(command: string, payload: CommandPayload): Promise<HandledEnvelope>
}

/** No folder is registered, and none can be. */
export function createQuillsteadWorkspaceDomain(_options: {
  defaultWorkspaceDir(): string
  readLegacyWorkspaceStore(): Promise<unknown>
  stateDbPath: string
}): QuillsteadWorkspaceDomain {
  return {
    listWorkspaces: async () => [],
    async handleCommand(command) {
      // Comes before the family check, because the list is a member that can be answered: an empty
      // list is true here.
      if (command === 'quillstead_workspace_list') return { handled: true, value: [] }
      // Leaves commands of other families to someone else. Had no family been found, this would
      // also apply to every command but the list.
      if (!workspaceFamily?.commands.includes(command)) return { handled: false }
      // Inside an async method this becomes a rejected promise, not an exception in the caller.
      throw capabilityUnavailable('Registering workspaces')
    },
  }
}

export async function migrateDefaultWorkspaceForStartup(_options: {
  quillsteadWorkspaceDomain: QuillsteadWorkspaceDomain
  logger: Pick<Console, 'info' | 'warn'>
  runtimeEnv: QuillsteadRuntimeEnvironment
}): Promise<{ workspaceMigrationResult: object }> {
  return { workspaceMigrationResult: { migrated: false } }
}

export function registerDomainFallbackCommands(registry: CommandRegistration, deps: MainCommandDependencies): void {
  if (!workspaceFamily) return
  const { prefix, commands } = workspaceFamily
  // The method is handed over without its object, so an implementation of handleCommand must not
  // depend on this.
  registry.registerFallback(prefix, deps.quillsteadWorkspaceDomain.handleCommand, { commandNames: commands })
}

export function createQuillsteadPresentationWorkspaceService(_options: {
  createLocalPreviewUrl(filePath: string): string
  previewPresentation(request: { source_pptx: string; workspace_root: string }): Promise<object>
}): { readPresentation(payload: CommandPayload): Promise<object> } {
  return { readPresentation: unavailable('Presentation preview') }
}

/**
 * Looked up once, when the module loads. It may stand below the functions that use it because they
 * read it only when called; reading it at module level further up would throw.
 */
const workspaceFamily = QUILLSTEAD_DOMAIN_FALLBACK_COMMAND_FAMILIES.find(({ owner }) => owner === 'workspace')
