import { defineStore } from 'pinia'
import { onScopeDispose, readonly, ref, shallowRef, watch, type Ref } from 'vue'
import { networkStatusMonitor } from '../../shell/http/network-status.ts'
import { useAuthStore } from '../../shell/session/auth-store.ts'
import { taskHubApi } from './task-hub-api.ts'
import type { TaskHubAccessRecord } from './task-hub-records.ts'

/** What whoever is signed in may do in the task hub, as the service last said. */
const useTaskHubAccessStore = defineStore('task-hub-access', () => {
  const record = shallowRef<TaskHubAccessRecord>()
  const auth = useAuthStore()
  // An answer meant for the last user never arrives: the HTTP client sees to it.
  watch(
    () => auth.user?.id,
    () => (record.value = undefined),
    { flush: 'sync' },
  )

  return {
    record,
    async refresh(force: boolean): Promise<void> {
      if (record.value && !force) return
      record.value = await taskHubApi.access()
    },
  }
})

export interface TaskHubAccess {
  accessStore: {
    readonly entry: TaskHubAccessRecord['entry'] | undefined
    feature(id: TaskHubFeature): { readonly allowed: boolean } | undefined
  }
  /** Whether the service can be reached, as far as the page knows. */
  online: Readonly<Ref<boolean>>
  /** Without `force` it asks the service only when nothing is known yet. */
  refresh(force: boolean): Promise<void>
}

export type TaskHubFeature =
  | 'task_hub.catalog.search_full'
  | 'task_hub.detail.full'
  | 'task_hub.user_tasks.add'
  | 'task_hub.report.create'

/** Whether the service knows any tasks. Fails when it can't be reached. */
export async function hasTaskSource(): Promise<boolean> {
  const store = useTaskHubAccessStore()
  await store.refresh(false)
  return store.record?.entry.reason_code !== 'no_source'
}

/** Call it while a component is set up. */
export function useTaskHubAccess(): TaskHubAccess {
  const store = useTaskHubAccessStore()
  const online = ref(true)
  onScopeDispose(networkStatusMonitor.subscribe(({ status }) => (online.value = status !== 'offline')))
  return {
    accessStore: {
      get entry() {
        return store.record?.entry
      },
      feature: (id) => store.record?.features[id],
    },
    online: readonly(online),
    refresh: store.refresh,
  }
}
