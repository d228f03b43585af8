import { computed, onScopeDispose, type Ref, watch } from 'vue'
import {
  type BrowserSessionTabs,
  createRecentWebsites,
  dedupeRecentWebsitesByLabel,
  parseRecentWebsiteUrl,
  type RecentWebsite,
  recentWebsiteId,
} from '../../../workbench-surfaces/browsing/recent-websites.ts'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { putAwaySurface } from '../../../workbench-surfaces/surfaces/put-away.ts'
import type { SurfaceKind } from '../../../workbench-surfaces/surfaces/surface-types.ts'
import type { useConversationSurfaces } from '../../../workbench-surfaces/surfaces/use-conversation-surfaces.ts'
import type { ConversationEntry } from '../../domain/entry.ts'
import type { MissionGraphSummary } from '../../projections/mission-summary.ts'
import { takeFormerWebsites } from '../services/recent-surfaces.ts'
import { missionProgressOf, planProgressOf } from './task-progress.ts'
import type { useConversationCapabilitySelection } from './use-capability-selection.ts'

export interface QuickAccessInputs {
  /** Empty while the conversation isn't there yet. */
  conversationId: () => string
  /** Whether there is a conversation to speak of. */
  isShown: () => boolean
  entries: Readonly<Ref<readonly ConversationEntry[]>>
  missionGraph: Readonly<Ref<MissionGraphSummary | undefined>>
  surfaces: Pick<ReturnType<typeof useConversationSurfaces>, 'active' | 'openSurface' | 'runtime'>
  capabilities: Pick<ReturnType<typeof useConversationCapabilitySelection>, 'isSelected' | 'select' | 'deselect'>
  /** Whether the agent can use it on this device. Nobody knows at first. */
  isAvailable: (kind: OperatedCapability) => boolean | undefined
  openUrl: (url: string) => Promise<void>
  /** Brings a tab of the browser to the front. */
  showTab: (tab: OpenTab) => Promise<void>
  /** What the agent has open in the browser for a conversation. */
  listBrowserSessions: (conversationId: string) => Promise<readonly BrowserSessionTabs[]>
}

export interface OpenTab {
  browserSessionId: string
  tabId: string
}

/** Abilities of the product that the user gives to the agent, and takes back, beside the conversation. */
export type OperatedCapability = 'browser' | 'computer'

const MAX_RECENT_WEBSITES = 5

/** What stands in the margin of a conversation. */
export function useConversationWorkbenchQuickAccessControls(inputs: QuickAccessInputs) {
  const { conversationId, isShown, entries, missionGraph, surfaces, capabilities, isAvailable, openUrl } = inputs
  const websites = createRecentWebsites()
  websites.merge(takeFormerWebsites())
  onScopeDispose(websites.dispose)

  // The agent may have been there while the user was elsewhere.
  watch(conversationId, (id) => void (id && rememberWebsitesOf(id)), { immediate: true })
  for (const kind of ['browser', 'computer'] as const) {
    watch(
      () => isAvailable(kind) === false && capabilities.isSelected(kind),
      // What fails there has been said by then.
      (isLeftOver) => void (isLeftOver && withdraw(kind).catch(() => {})),
    )
  }

  async function rememberWebsitesOf(id: string): Promise<void> {
    try {
      for (const session of await inputs.listBrowserSessions(id)) websites.rememberBrowserSession(session, id)
    } catch (error) {
      getLogger('Quillstead').warn('The websites of a conversation are unknown', error)
    }
  }

  /** The one that shows rather than any other of the site, and else the one that was seen there last. */
  async function findOpenTab({ id, sessionKey, tabId: knownId }: RecentWebsite): Promise<OpenTab | undefined> {
    const sessions = await inputs.listBrowserSessions(sessionKey)
    const open = sessions.flatMap(({ browserSessionId, activeTabId, tabs }) =>
      tabs.flatMap(({ tabId, url }) => {
        const address = parseRecentWebsiteUrl(url)
        const isOfSite = address && recentWebsiteId(sessionKey, address) === id
        return isOfSite && browserSessionId && tabId
          ? [{ browserSessionId, tabId, isActive: tabId === activeTabId }]
          : []
      }),
    )
    return open.find(({ isActive }) => isActive) ?? open.find(({ tabId }) => tabId === knownId) ?? open[0]
  }

  // Whoever closes the browser takes it back, too.
  const stop = surfaces.runtime.subscribeEvents(({ reason, instance }) => {
    if (reason === 'user' && instance.kind === 'browser') capabilities.deselect('browser').catch(() => {})
  })
  onScopeDispose(stop)

  function putAway(kind: SurfaceKind): void {
    if (surfaces.active.value?.kind === kind) putAwaySurface(surfaces.runtime)
  }

  async function withdraw(kind: OperatedCapability): Promise<void> {
    const telling = capabilities.deselect(kind)
    putAway(kind)
    await telling
  }

  return {
    isAvailable,
    visible: computed(() => conversationId() !== '' && isShown()),
    taskProgress: computed(() =>
      missionGraph.value ? missionProgressOf(missionGraph.value) : planProgressOf(entries.value),
    ),

    /** Where the agent's browser was for this conversation. */
    recentSurfaces: computed(() => {
      const own = websites.list.value.filter(({ sessionKey }) => sessionKey === conversationId())
      return dedupeRecentWebsitesByLabel(own).slice(0, MAX_RECENT_WEBSITES)
    }),
    removeSurface: ({ id }: RecentWebsite) => void websites.remove(id),
    /** The user shows the agent where to go on. */
    async selectSurface(website: RecentWebsite): Promise<void> {
      const tab = await findOpenTab(website).catch(() => undefined)
      if (tab) {
        await inputs.showTab(tab)
        if (surfaces.active.value?.kind !== 'browser') await surfaces.openSurface('browser')
      } else await openUrl(website.url)
      if (isAvailable('browser') !== false) await capabilities.select('browser')
    },

    async toggleSurface(kind: SurfaceKind, resourceId?: string): Promise<void> {
      if (surfaces.active.value?.kind === kind) putAway(kind)
      else await surfaces.openSurface(kind, resourceId)
    },
    /** Rejects when the agent can't be told, which the selection has said by then. */
    async toggleCapability(kind: OperatedCapability): Promise<void> {
      // The browser may have given way to another panel.
      const isThere = kind === 'computer' || surfaces.active.value?.kind === kind
      if (isThere && capabilities.isSelected(kind)) return withdraw(kind)
      if (kind === 'browser') await surfaces.openSurface(kind)
      // The panel lets the user switch it on.
      if (isAvailable(kind) !== false) await capabilities.select(kind)
    },
  }
}
