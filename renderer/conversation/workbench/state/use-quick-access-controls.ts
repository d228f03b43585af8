import { computed, onScopeDispose, type Ref } from 'vue'
import {
  createRecentWebsites,
  dedupeRecentWebsitesByLabel,
  type RecentWebsite,
} from '../../../workbench-surfaces/browsing/recent-websites.ts'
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
  openUrl: (url: string) => Promise<void>
}

/** Abilities of the product that the user gives to the agent, and takes back, beside the conversation. */
export type OperatedCapability = 'browser' | 'computer'

const MAX_RECENT_WEBSITES = 5

/** What stands in the margin of a conversation. */
export function useConversationWorkbenchQuickAccessControls(inputs: QuickAccessInputs) {
  const { conversationId, isShown, entries, missionGraph, surfaces, capabilities, openUrl } = inputs
  const websites = createRecentWebsites()
  websites.merge(takeFormerWebsites())
  onScopeDispose(websites.dispose)

  function putAway(kind: SurfaceKind): void {
    if (surfaces.active.value?.kind === kind) putAwaySurface(surfaces.runtime)
  }

  return {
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
    selectSurface: ({ url }: RecentWebsite) => openUrl(url),

    async toggleSurface(kind: SurfaceKind, resourceId?: string): Promise<void> {
      if (surfaces.active.value?.kind === kind) putAway(kind)
      else await surfaces.openSurface(kind, resourceId)
    },
    /** Rejects when the agent can't be told, which the selection has said by then. */
    async toggleCapability(kind: OperatedCapability): Promise<void> {
      if (capabilities.isSelected(kind)) {
        putAway(kind)
        return capabilities.deselect(kind)
      }
      if (kind === 'browser') await surfaces.openSurface(kind)
      await capabilities.select(kind)
    },
  }
}
