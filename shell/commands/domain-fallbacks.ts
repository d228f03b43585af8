/*
 * Connects the command families in the shared table to the handlers that serve them by prefix. The
 * workspace coordinator is created first, its handler is filed under its owner's name, and the
 * loop then looks up each family's owner.
 */
import { QUILLSTEAD_DOMAIN_FALLBACK_COMMAND_FAMILIES } from '../registry/command-families.ts'
import type { CommandFamilyHandler, CommandRegistration } from '../registry/command-registry.ts'
import {
  type MutateDeviceProcessBootstrap,
  type WorkspaceCatalogCoordinatorDependencies,
  createWorkspaceCatalogCoordinator,
} from '../workspaces/workspace-catalog-coordinator.ts'

export { registerDomainFallbackCommands as register }

export interface DomainFallbackDependencies {
  quillsteadWorkspaceDomain: WorkspaceCatalogCoordinatorDependencies['workspaceDomain']
  /**
   * The object, or just its method, may be absent; the coordinator then receives undefined.
   */
  agentRuntimeDeviceCommands?: { mutateDeviceProcessBootstrap?: MutateDeviceProcessBootstrap } | null
  emitToRenderer?(event: string, payload: unknown): unknown
}

/** Registers the families of commands that are served by prefix. */
export function registerDomainFallbackCommands(
  registry: Pick<CommandRegistration, 'registerFallback'>,
  { quillsteadWorkspaceDomain, agentRuntimeDeviceCommands, emitToRenderer }: DomainFallbackDependencies,
): void {
  // The bootstrap method is handed over as a bare function, so it is bound to its object to keep
  // `this` intact.
  const workspaces = createWorkspaceCatalogCoordinator({
    workspaceDomain: quillsteadWorkspaceDomain,
    mutateDeviceProcessBootstrap:
      agentRuntimeDeviceCommands?.mutateDeviceProcessBootstrap?.bind(agentRuntimeDeviceCommands),
    // Without a renderer to tell, events are dropped silently.
    emit: (event, payload) => emitToRenderer?.(event, payload),
  })
  // Keys must match the `owner` values in the family table.
  const handlers = new Map<string, CommandFamilyHandler>([['workspace', workspaces.handleCommand]])

  for (const { owner, prefix, commands } of QUILLSTEAD_DOMAIN_FALLBACK_COMMAND_FAMILIES) {
    const handler = handlers.get(owner)
    // A family with an unknown owner stops registration here, and so doesn't leave a prefix that
    // nobody answers.
    if (!handler) throw new Error(`No domain fallback handler registered for ${owner}`)
    registry.registerFallback(prefix, handler, { commandNames: commands })
  }
}
