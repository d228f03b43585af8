import { ref } from 'vue'
import { clientFeedback } from '../../shell/feedback/client-feedback.ts'
import { translate } from '../../shell/text/translate.ts'
import type { TaskHubEntryPoint } from './task-hub-records.ts'
import { useTaskHubServices } from './task-hub-services.ts'

/** Who tells the user what has happened, as `clientFeedback` knows it. */
export const source = 'TaskHub'

/** Leads the user from a screen to where a task comes from, and says how that went. */
export function useOpenSource(entryPoint: TaskHubEntryPoint) {
  const { externalSource } = useTaskHubServices()
  /** The task whose source is being opened. */
  const openingId = ref('')

  async function openSource(itemId: string): Promise<void> {
    openingId.value = itemId
    try {
      await externalSource.open(itemId, entryPoint)
      clientFeedback.success(translate('desktop.taskHub.external.dispatched'), { source })
    } catch {
      clientFeedback.toast({ level: 'error', content: translate('desktop.taskHub.external.failed'), source })
    } finally {
      if (openingId.value === itemId) openingId.value = ''
    }
  }

  return { openingId, openSource }
}
