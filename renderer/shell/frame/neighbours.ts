import { defineAsyncComponent, type Component, type Ref } from 'vue'
import {
  desktopRuntimeReadiness,
  needsVaultAuthorization,
  vaultAuthorizationProgress,
  type DesktopRuntimeReadiness,
  type PublishedState,
} from '../../agent-runtime/readiness/published-state.ts'
import type { DesktopSessionRuntime } from '../../agent-runtime/readiness/session-runtime.ts'
import type { PresentationTemplateApi } from '../../agent-runtime/port/presentation-template-api.ts'
import { getLogger } from '../diagnostics/logger.ts'

/**
 * What the frame takes from the rest of the page, each by a lazy import of its own. What isn't built yet is null, and
 * neither it nor the way to it shows.
 */

/** The conversations by workspace, below the navigation. Floating layers go into its `overlayTarget`. */
export const ConversationCatalogNavigation: Component | null = defineAsyncComponent(
  () => import('../../conversation/catalog/ConversationCatalogNavigation.vue'),
)

/** With `dialog` it lies over the current screen, while the query has a value for "settings". */
export const SettingsPage: Component | null = defineAsyncComponent(
  async () => (await import('../../features/settings/index.ts')).SettingsPage,
)

/** Asks whoever follows an invitation to a shared project. */
export const ProjectJoinDialogHost: Component | null = defineAsyncComponent(
  async () => (await import('../../features/shared-projects/index.ts')).DesktopSharedProjectJoinHost,
)

export { installDesktopFileQueryAuthority } from '../../agent-runtime/open-conversation/desktop-file-queries.ts'
export {
  completeModelCatalogWithAgent,
  emptyModelCatalogWithUser,
  modelCatalog,
} from '../../model-connections/app-model-catalog.ts'
export { createModelConnectionPort } from '../../model-connections/model-connection-port.ts'
export { readRememberedWorkspace } from '../../workspace-files/remembered-workspace.ts'

export { resetChatStateForAuthExpiry } from '../../agent-runtime/cloud-chat/chat-reset.ts'
export { isTransientFailure } from '../../agent-runtime/readiness/published-state.ts'

/** Has the agent's device know which model the user has chosen for new conversations. */
export async function tellStoredDefaultModel(): Promise<void> {
  const [{ getModelPreferenceStore }, { tellDefaultModel }] = await Promise.all([
    import('../../model-connections/model-preferences.ts'),
    import('../../model-connections/told-default-model.ts'),
  ])
  tellDefaultModel(getModelPreferenceStore().default().preference?.modelSelection)
}

/** Names the templates for presentations that messages speak of. */
export const presentationTemplates: Pick<PresentationTemplateApi, 'resolveDisplay'> = {
  async resolveDisplay(reference, signal) {
    const { presentationTemplateApi } = await import('../../agent-runtime/port/presentation-template-api.ts')
    return presentationTemplateApi.resolveDisplay(reference, signal)
  },
}

/** The tasks that the user keeps, for those that the agent proposes. */
export const taskHub = {
  /** Whether there are tasks at all. Fails when the service can't be reached. */
  async hasSource(): Promise<boolean> {
    return (await import('../../features/task-hub/index.ts')).hasTaskSource()
  },
  /** Answers those that the user has saved, in the order given. */
  async hydrate(taskIds: readonly string[]): Promise<string[]> {
    const tasks = await keptTasks()
    await tasks.hydrate(taskIds)
    return taskIds.filter((id) => tasks.relationFor(id)?.status === 'saved')
  },
  async confirmProposal(proposalId: string, taskIds: readonly string[]): Promise<void> {
    await (await keptTasks()).confirmAssistantProposal(proposalId, taskIds)
  },
}

async function keptTasks() {
  return (await import('../../features/task-hub/index.ts')).useTaskHubUserTaskStore()
}

export type AgentRuntimeReadiness = Pick<DesktopRuntimeReadiness, 'state'> & Partial<DesktopRuntimeReadiness>

/** Keeps the agent's process in step with the sign-in. Its failures carry codes. */
export interface AgentRuntimeOwner extends Pick<
  PublishedState,
  'needsVaultAuthorization' | 'vaultAuthorizationProgress'
> {
  readiness: Readonly<Ref<AgentRuntimeReadiness>>
  ensureReadyForColdBoot(trigger: string): Promise<unknown>
  ensureReadyForRouteAccess(trigger: string): Promise<unknown>
  retryReadiness(): Promise<unknown>
  authorizeVaultAccess(): Promise<unknown>
  cancelVaultAccess(): Promise<void>
  markSignedOut(reason: string): void
  stopForSignOut(): Promise<void>
  detachForAuthExpiry(): Promise<void>
}

/** Its operations begin in the order of their calls, and none waits for another. */
export const agentRuntime: AgentRuntimeOwner = {
  readiness: desktopRuntimeReadiness,
  needsVaultAuthorization,
  vaultAuthorizationProgress,
  ensureReadyForColdBoot: (trigger) => withRuntime((runtime) => runtime.ensureReadyForColdBoot(trigger)),
  ensureReadyForRouteAccess: (trigger) => withRuntime((runtime) => runtime.ensureReadyForRouteAccess(trigger)),
  retryReadiness: () => withRuntime((runtime) => runtime.retryReadiness()),
  authorizeVaultAccess: () => withRuntime((runtime) => runtime.authorizeVaultAccess()),
  cancelVaultAccess: () => withRuntime((runtime) => runtime.cancelVaultAccess()),
  markSignedOut(reason) {
    withRuntime((runtime) => runtime.markSignedOut(reason)).catch((error: unknown) =>
      getLogger('AgentRuntime').error('The agent has not heard of the end of the sign-in', error),
    )
  },
  stopForSignOut: () => withRuntime((runtime) => runtime.stopForSignOut()),
  detachForAuthExpiry: () => withRuntime((runtime) => runtime.detachForAuthExpiry()),
}

let opening: Promise<DesktopSessionRuntime> | undefined

function withRuntime<Result>(operate: (runtime: DesktopSessionRuntime) => Result): Promise<Awaited<Result>> {
  opening ??= import('../../agent-runtime/runtime.ts').then((module) => module.desktopSessionRuntime)
  // The next operation tries again.
  opening.catch(() => (opening = undefined))
  return opening.then(operate) as Promise<Awaited<Result>>
}

/** Those that a message can ask for. */
export const skills = {
  list: async () => (await import('../../conversation/workbench/neighbours.ts')).skillSources.listSkills(),
}
