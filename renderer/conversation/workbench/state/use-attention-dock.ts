import { computed } from 'vue'
import type { ConversationEntry } from '../../domain/entry.ts'
import type { ConversationAttention } from '../../projections/attention.ts'
import type { MissionGraphApproval } from '../../projections/mission-graph.ts'

export interface AttentionDockInputs {
  attention: () => ConversationAttention | undefined
  /** Among these are the questions. */
  attentionEntries: () => readonly ConversationEntry[]
  /** Shown while nothing else waits. */
  fallbackMissionApproval: () => MissionGraphApproval | undefined
}

/** The one question that takes the composer's place. */
export function useConversationAttentionDock(inputs: AttentionDockInputs) {
  const active = computed(() => inputs.attention()?.active)

  const entry = computed(() => {
    const item = active.value
    if (!item) return undefined
    const questions = inputs.attentionEntries().flatMap((each) => each.blocks ?? [each])
    return (
      questions.find(({ id }) => id === item.timelineItemId) ??
      questions.find(({ approvalId, interaction }) => approvalId === item.id || interaction?.id === item.id)
    )
  })
  const entryOf = (type: 'approval' | 'interaction') =>
    computed(() => (active.value?.source.type === type ? entry.value : undefined))

  return {
    active,
    activeApproval: entryOf('approval'),
    activeInteraction: entryOf('interaction'),
    activeMissionApproval: computed(() => {
      if (!active.value) return inputs.fallbackMissionApproval()
      const { source } = active.value
      return source.type === 'mission_plan' ? source.approval : undefined
    }),
    pendingCount: computed(() => inputs.attention()?.pendingCount ?? 0),
    /** Of the active question's kind. */
    activeSurfacePendingCount: computed(() => {
      const type = active.value?.source.type
      return inputs.attention()?.pending.filter(({ source }) => source.type === type).length ?? 0
    }),
  }
}
