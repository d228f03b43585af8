import { computed, type Ref } from 'vue'
import type { ConversationEntry } from '../../domain/entry.ts'
import type { MissionGraphSummary } from '../../projections/mission-summary.ts'
import { missionProgressOf, planProgressOf } from './task-progress.ts'

export interface QuickAccessInputs {
  isNew: Readonly<Ref<boolean>>
  /** Whether there is a conversation to speak of. */
  isShown: () => boolean
  entries: Readonly<Ref<readonly ConversationEntry[]>>
  missionGraph: Readonly<Ref<MissionGraphSummary | undefined>>
}

/** What stands in the margin of a conversation. */
export function useConversationWorkbenchQuickAccessControls({
  isNew,
  isShown,
  entries,
  missionGraph,
}: QuickAccessInputs) {
  return {
    visible: computed(() => !isNew.value && isShown()),
    taskProgress: computed(() =>
      missionGraph.value ? missionProgressOf(missionGraph.value) : planProgressOf(entries.value),
    ),
  }
}
