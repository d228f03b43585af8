/*
 * Joins the store's `save` to messages for the user. A failure is shown and goes no further, so
 * the promise of `save` here doesn't tell callers how it went.
 */
import { clientFeedback } from '../../shell/feedback/client-feedback.ts'
import { translate } from '../../shell/text/translate.ts'
import { useTaskHubUserTaskStore } from './task-hub-user-tasks.ts'
import { source } from './use-open-source.ts'

/** Keeps tasks for the user, and says how that went. */
export function useSaveTask(createdFrom: 'catalog' | 'detail') {
  const userTasks = useTaskHubUserTaskStore()

  function showFailure(): void {
    clientFeedback.toast({ level: 'error', content: translate('desktop.taskHub.myTasks.saveFailed'), source })
  }

  return {
    showFailure,
    relationFor: userTasks.relationFor,

    isSaving(itemId: string): boolean {
      // The name must be the one that the store's `save` uses for the same task: "restore:" with
      // the relation's id when archived, else "add:" with the task's id.
      const relation = userTasks.relationFor(itemId)
      return userTasks.isPending(relation?.status === 'archived' ? `restore:${relation.id}` : `add:${itemId}`)
    },

    async save(itemId: string): Promise<void> {
      try {
        await userTasks.save(itemId, createdFrom)
        clientFeedback.success(translate('desktop.taskHub.myTasks.savedFeedback'), { source })
      } catch {
        showFailure()
      }
    },
  }
}
