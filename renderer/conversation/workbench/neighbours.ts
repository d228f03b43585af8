import { browserUseScopeId } from '@quillstead/types/device-surfaces'
import { defineAsyncComponent, shallowRef } from 'vue'
import type { PublicCase } from '../../features/case-showcase/index.ts'
import type { useDeviceCapabilityContributions } from '../../features/plugins/index.ts'
import { NEW_CONVERSATION } from '../../workbench-surfaces/surfaces/use-conversation-surfaces.ts'
import type { SkillSources } from './state/skill-options.ts'

/** What other features bring into the screen of a conversation. What isn't built yet is null, and nothing speaks of it. */

/** Folders of this device that several people work on. */
export {
  ProjectSharingDialog,
  readSharingStatus,
  type SharingStatus,
  useLocalOwnerProjectNavigation,
} from '../../features/shared-projects/index.ts'

/** The skills and plug-ins that a message can ask for. */
export const skillSources: SkillSources = {
  listPlugins: async () => (await loadPlugins()).pluginManager.listPlugins(),
  listSkills: async () => (await loadPlugins()).runtimeSkillCatalog.listSelectableRuntimeSkills(),
  follow(listener) {
    const following = loadPlugins().then(({ skillChanges }) => skillChanges.follow(listener))
    return () => void following.then((stop) => stop())
  },
}

/** The first picture has no use for them. */
async function loadPlugins() {
  await new Promise((goOn) => requestIdleCallback(goOn, { timeout: 1000 }))
  return import('../../features/plugins/index.ts')
}

/** Tells whether the agent can use the browser and the computer here. Nobody knows at first. */
export function useDeviceCapabilities() {
  const contributions = shallowRef<ReturnType<typeof useDeviceCapabilityContributions>>()
  void loadPlugins().then((plugins) => (contributions.value = plugins.useDeviceCapabilityContributions()))
  return (id: 'browser' | 'computer'): boolean | undefined => {
    const contribution = contributions.value?.[id].value
    return contribution?.status ? contribution.enabled : undefined
  }
}

/** What the agent has open in the browser for a conversation, also when nobody was there. Private visits stay out. */
export async function listBrowserSessionsOf(conversationId: string) {
  await new Promise((goOn) => requestIdleCallback(goOn))
  const { listBrowserUseSessions } = await import('../../features/browser-use/index.ts')
  const { sessions } = await listBrowserUseSessions()
  const ownId = browserUseScopeId(conversationId)
  return sessions.filter(
    ({ browserSessionId, ownerSessionKey, persistentProfile }) =>
      persistentProfile && (browserSessionId === ownId || ownerSessionKey === conversationId),
  )
}

/** Brings a tab of the built-in browser to the front. */
export async function showBrowserTab({ browserSessionId, tabId }: { browserSessionId: string; tabId: string }) {
  const { browserUseClient } = await import('../../features/browser-use/index.ts')
  await browserUseClient.activateBrowserUseTab({ browserSessionId, tabId })
}

/** What was opened in the browser beside a new conversation stays with it, now that it has an id. */
export async function carryBrowserTo(conversationId: string): Promise<void> {
  const { browserUseClient } = await import('../../features/browser-use/index.ts')
  const formerSessionId = browserUseScopeId(NEW_CONVERSATION)
  const { sessions } = await browserUseClient.listBrowserUseSessions()
  const former = sessions.find(({ browserSessionId }) => browserSessionId === formerSessionId)
  if (!former) return
  const { profileId, persistentProfile, engineCapabilities } = former
  await browserUseClient.createBrowserUseSession({
    browserSessionId: browserUseScopeId(conversationId),
    ownerSessionKey: conversationId,
    profileId,
    persistentProfile,
    engine: engineCapabilities.engine,
    formerSessionId,
  })
}

/** Shows where a task of the task hub comes from: in the browser of that scope, else in that of the system. */
export async function openTaskHubSource(catalogItemId: string, browserSessionId?: string): Promise<void> {
  const { openTaskHubExternalDecision } = await import('../../features/task-hub/index.ts')
  const options = browserSessionId === undefined ? {} : { browserSessionId }
  await openTaskHubExternalDecision(`conversation:${catalogItemId}`, catalogItemId, 'conversation', options)
}

/** Published examples of work with the agent, which can be replayed. */
export async function listPublicCases(request: { limit: number }): Promise<readonly PublicCase[]> {
  const showcase = await import('../../features/case-showcase/index.ts')
  return showcase.listPublicCases(request)
}

/** How the agent has grown. It comes after the first picture: whoever opens the application wants to write. */
export const GrowthHome = defineAsyncComponent(async () => {
  await new Promise((goOn) => requestIdleCallback(goOn))
  return (await import('../../features/learning/index.ts')).GrowthHome
})
