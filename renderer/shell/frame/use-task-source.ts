import { readonly, ref, watch, type Ref } from 'vue'
import { getLogger } from '../diagnostics/logger.ts'
import { useAuthStore } from '../session/auth-store.ts'
import { readStoredRecord, writeStoredRecord } from '../state/stored-record.ts'
import { taskHub } from './neighbours.ts'

const STORAGE_KEY = 'quillstead-task-source'

/**
 * Whether the service knows any tasks: without them the task hub has no place in the navigation. The last answer is
 * remembered, so that nothing there moves while the service is asked anew.
 */
export function useTaskSource(): Readonly<Ref<boolean>> {
  const hasSource = ref(readStoredRecord(localStorage, STORAGE_KEY)?.['hasSource'] === true)
  const auth = useAuthStore()

  async function ask(): Promise<void> {
    try {
      hasSource.value = await taskHub.hasSource()
      writeStoredRecord(localStorage, STORAGE_KEY, { hasSource: hasSource.value })
    } catch (error) {
      getLogger('TaskHub').info('The service did not say whether it knows tasks', error)
    }
  }
  watch(
    () => auth.isSessionVerified && auth.user?.id,
    (isSignedIn) => isSignedIn && requestIdleCallback(() => void ask()),
    { immediate: true },
  )
  return readonly(hasSource)
}
