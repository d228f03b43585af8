/*
 * Passes a decision on a plan to the `resolve` function it is given, and keeps the approval's id
 * in `resolvingIds` until that call settles. A second decision on the same id is dropped
 * meanwhile, while other approvals can run side by side.
 */
import { type Ref, shallowRef } from 'vue'
import { describeError } from '../../../shell/diagnostics/ui-error.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { MissionGraphApproval } from '../../projections/mission-graph.ts'

export interface MissionPlanResolution {
  missionId: string
  taskId?: string
  decision: 'approve' | 'reject'
}

export interface MissionPlanInputs {
  errorMessage: Ref<string>
  resolve: (resolution: MissionPlanResolution) => Promise<void>
}

/** Takes what the user thinks of a team's plan to the agent, once at a time. */
export function useConversationMissionPlanResolution({ errorMessage, resolve: send }: MissionPlanInputs) {
  const resolvingIds = shallowRef<readonly string[]>([])

  async function resolve(
    { id, missionId, taskId }: Pick<MissionGraphApproval, 'id' | 'missionId' | 'taskId'>,
    decision: MissionPlanResolution['decision'],
  ): Promise<void> {
    if (resolvingIds.value.includes(id)) return
    resolvingIds.value = [...resolvingIds.value, id]
    errorMessage.value = ''
    try {
      // The key `taskId` is left out when there is none, not sent as undefined.
      await send({ missionId, ...(taskId && { taskId }), decision })
    } catch (error) {
      errorMessage.value = describeError(error, translate('desktop.vnext.conversation.approvalFailed'))
    } finally {
      // Runs after a failure as well, so the user can decide again.
      resolvingIds.value = resolvingIds.value.filter((each) => each !== id)
    }
  }

  return { resolvingIds, resolve }
}
