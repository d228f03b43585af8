import type { Ref } from 'vue'
import { describeError } from '../../shell/diagnostics/ui-error.ts'
import { translate } from '../../shell/text/translate.ts'
import type { SurfaceAction, SurfaceRuntime } from './surface-types.ts'

/** What panels can ask of an open conversation. */
export interface SurfaceCommands {
  openSurface(surface: string, resourceId?: string): Promise<void>
  send(message: { text: string; attachments: readonly never[]; requestedSkillRefs: readonly string[] }): Promise<void>
  stop(): Promise<void>
  stopRun(runId: string): Promise<void>
  cancelActivity(activityId: string): Promise<void>
  interruptSubagent(subagentId: string, runtimeScopeKey?: string): Promise<void>
  cancelMission(missionId: string, reason?: string): Promise<void>
}

/** Carries out what panels ask for. Never rejects: the user reads what went wrong. */
export function createSurfaceActionHandler(
  controller: Readonly<Ref<SurfaceCommands | undefined>>,
  errorMessage: Ref<string>,
  runtime: Pick<SurfaceRuntime, 'close'>,
): (action: SurfaceAction) => Promise<void> {
  return async (action) => {
    if (!controller.value) {
      errorMessage.value = translate('desktop.vnext.surface.commandUnavailable')
      return
    }
    try {
      await carryOut(controller.value, action, runtime)
    } catch (error) {
      errorMessage.value = describeError(error, translate('desktop.vnext.surface.commandFailed'))
    }
  }
}

async function carryOut(
  controller: SurfaceCommands,
  action: SurfaceAction,
  runtime: Pick<SurfaceRuntime, 'close'>,
): Promise<void> {
  switch (action.type) {
    case 'diff.revert.request': {
      const { changeSetId } = action
      const paths = action.files.join(', ')
      const files = paths && translate('desktop.vnext.surface.affectedFiles', { files: paths })
      const text = translate('desktop.vnext.surface.revertPrompt', { changeSetId, files })
      return controller.send({ text, attachments: [], requestedSkillRefs: [] })
    }
    case 'computer.stop':
      await controller.stop()
      runtime.close({ discardDirty: true })
      return
    case 'activity.cancel':
      return controller.cancelActivity(action.activityId)
    case 'run.stop':
      return controller.stopRun(action.runId)
    case 'subagent.interrupt':
      return controller.interruptSubagent(action.subagentId, action.runtimeScopeKey)
    case 'mission.cancel':
      return controller.cancelMission(action.missionId, 'mission_cancelled_by_user')
  }
}
