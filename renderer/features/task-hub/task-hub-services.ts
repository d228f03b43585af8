import { openTaskHubExternalDecision } from './open-external-decision.ts'
import { taskHubApi, type TaskHubApi } from './task-hub-api.ts'
import type { TaskHubEntryPoint } from './task-hub-records.ts'

export interface TaskHubServices {
  backend: TaskHubApi
  externalSource: {
    /** Opens the page that a task comes from, and fails when that isn't possible safely. */
    open(itemId: string, entryPoint: TaskHubEntryPoint): Promise<unknown>
  }
}

/** What the screens of the task hub share. */
export function useTaskHubServices(): TaskHubServices {
  return {
    backend: taskHubApi,
    externalSource: {
      open: (itemId, entryPoint) => openTaskHubExternalDecision(`${entryPoint}:${itemId}`, itemId, entryPoint),
    },
  }
}
