import { ref, type Component, type Ref } from 'vue'

/**
 * What the frame takes from the rest of the page, each by a lazy import of its own. What isn't built yet is null, and
 * neither it nor the way to it shows.
 */

/** The conversations by workspace, below the navigation. Floating layers go into its `overlayTarget`. */
export const ConversationCatalogNavigation: Component | null = null

/** With `dialog` it lies over the current screen, while the query has a value for "settings". */
export const SettingsPage: Component | null = null

/** Asks whoever follows an invitation to a shared project. */
export const ProjectJoinDialogHost: Component | null = null

export { emptyModelCatalogWithUser, modelCatalog } from '../../model-connections/app-model-catalog.ts'
export { createModelConnectionPort } from '../../model-connections/model-connection-port.ts'
export { readRememberedWorkspace } from '../../workspace-files/remembered-workspace.ts'

export interface AgentRuntimeReadiness {
  state: 'signed_out' | 'auth_validating' | 'runtime_starting' | 'ready' | 'degraded' | 'fatal' | 'expired'
  /** Since when it has been busy getting ready, in milliseconds. */
  startedAt?: number
}

/** Keeps the agent's process in step with the sign-in. Its failures carry codes. */
export interface AgentRuntimeOwner {
  readiness: Readonly<Ref<AgentRuntimeReadiness>>
  ensureReadyForColdBoot(trigger: string): Promise<unknown>
  ensureReadyForRouteAccess(trigger: string): Promise<unknown>
  retryReadiness(): Promise<unknown>
  markSignedOut(reason: string): void
  stopForSignOut(): Promise<void>
  detachForAuthExpiry(): Promise<void>
}

const ready = async () => ({ state: 'ready', status: null })

/** As long as no screen speaks with the agent, nobody has to wait for it. */
export const agentRuntime: AgentRuntimeOwner = {
  readiness: ref({ state: 'ready' }),
  ensureReadyForColdBoot: ready,
  ensureReadyForRouteAccess: ready,
  retryReadiness: ready,
  markSignedOut() {},
  async stopForSignOut() {},
  async detachForAuthExpiry() {},
}
