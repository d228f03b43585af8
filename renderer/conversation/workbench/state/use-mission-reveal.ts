/*
 * Watches the approval, the mission, the open surface and the preview flag, and opens the mission
 * graph when something new is due and no surface is active. What has been shown is remembered for
 * as long as this instance lives.
 */
import { type Ref, watch } from 'vue'
import type { useConversationSurfaces } from '../../../workbench-surfaces/surfaces/use-conversation-surfaces.ts'
import { isTerminalActivityStatus, type MissionGraphApproval } from '../../projections/mission-graph.ts'
import type { MissionGraphSummary } from '../../projections/mission-summary.ts'

export interface MissionRevealInputs {
  isPreview: Readonly<Ref<boolean>>
  missionApproval: Readonly<Ref<Pick<MissionGraphApproval, 'id' | 'frameId'> | undefined>>
  missionGraph: Readonly<Ref<Pick<MissionGraphSummary, 'rootId' | 'status'> | undefined>>
  surfaces: Pick<ReturnType<typeof useConversationSurfaces>, 'active' | 'revealSurface'>
}

/** Shows a mission beside the conversation when it begins, and when its plan waits for the user: each once. */
export function useMissionReveal({ isPreview, missionApproval, missionGraph, surfaces }: MissionRevealInputs): void {
  const { active, revealSurface } = surfaces
  const revealed = new Set<string>()

  watch(
    () => [missionApproval.value?.id, rootId(), active.value, isPreview.value] as const,
    ([approvalId, root, shown, isScene]) => {
      const intentId = approvalId ? `approval:${approvalId}` : `mission:${root}`
      // Nothing is marked as revealed on this way out, so what an open surface held back can still
      // come once `active` is empty.
      if (isScene || shown || !root || revealed.has(intentId)) return
      // Showing approval a1 for root r1 also marks mission:r1, so r1 doesn't open again once a1 is
      // gone. The reverse doesn't hold: after mission:r1, approval:a1 still opens.
      revealed.add(intentId).add(`mission:${root}`)
      void revealSurface('mission-graph', root, { intentId, scopeId: `mission:${root}` })
    },
    { immediate: true },
  )

  function rootId(): string | undefined {
    const [approval, graph] = [missionApproval.value, missionGraph.value]
    if (approval) return approval.frameId
    return graph && !isTerminalActivityStatus(graph.status) ? graph.rootId : undefined
  }
}
