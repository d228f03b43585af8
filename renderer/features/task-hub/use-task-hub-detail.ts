/*
 * Loads a task in steps: access first, then the task itself, then the user's reports and relation.
 * A new `taskId` starts a load, and callers can start one again. Failing at access or at the task
 * decides `viewState`, while the later steps may fail without hiding the task. Reports are sent
 * separately, and the answer takes the place of the one shown.
 */
import { computed, ref, shallowRef, watch, type Ref } from 'vue'
import { clientFeedback } from '../../shell/feedback/client-feedback.ts'
import { translate } from '../../shell/text/translate.ts'
import { useTaskHubAccess } from './task-hub-access.ts'
import type { TaskHubDetail, TaskHubReport, TaskHubReportType } from './task-hub-records.ts'
import { useTaskHubServices } from './task-hub-services.ts'
import { useTaskHubUserTaskStore } from './task-hub-user-tasks.ts'
import { source } from './use-open-source.ts'
import type { TaskHubViewState } from './use-task-hub-search.ts'

/** One task in full, and what the user has reported about it. */
export function useTaskHubDetail(taskId: Readonly<Ref<string>>) {
  const { backend } = useTaskHubServices()
  const { accessStore, online, refresh } = useTaskHubAccess()
  const userTasks = useTaskHubUserTaskStore()

  const detail = shallowRef<TaskHubDetail>()
  const loading = ref(true)
  const viewState = ref<TaskHubViewState>('ready')
  const report = shallowRef<TaskHubReport>()
  const isReportOpen = ref(false)
  const isReporting = ref(false)
  let latest = {}

  async function load(): Promise<void> {
    // An empty object serves as a token by its identity alone. If A is still loading when B
    // begins, A finds another object in `latest` after its wait and stops. The same check in
    // `finally` keeps A from ending B's loading mark.
    const current = (latest = {})
    loading.value = true
    viewState.value = 'ready'
    try {
      await refresh(true)
      if (current !== latest) return
      // Both the entry and the feature have to be allowed, and the task isn't asked for otherwise.
      if (!accessStore.entry?.allowed || !accessStore.feature('task_hub.detail.full')?.allowed) {
        viewState.value = 'blocked'
        detail.value = undefined
        return
      }
      const answer = await backend.detail(taskId.value)
      if (current !== latest) return
      detail.value = answer
      // Failed reports count as none, so the task stays on show.
      const reports = await backend.reports(50).catch(() => [])
      if (current !== latest) return
      report.value = reports.find(({ catalog_item_id: id }) => id === answer.id)
      // Without it the task only looks as if it weren't kept.
      await userTasks.hydrate([answer.id]).catch(() => {})
    } catch {
      if (current !== latest) return
      viewState.value = online.value ? 'error' : 'offline'
      detail.value = undefined
    } finally {
      if (current === latest) loading.value = false
    }
  }

  async function submitReport(type: TaskHubReportType, description: string): Promise<void> {
    // Kept because the user may move on to another task while the report is being sent. Its answer
    // is then not shown with that task, though the message of success still appears.
    const reported = detail.value
    if (!reported) return
    isReporting.value = true
    try {
      const sent = await backend.createReport(reported.id, type, description)
      if (detail.value?.id === reported.id) report.value = sent
      isReportOpen.value = false
      clientFeedback.success(translate('desktop.taskHub.report.submitted'), { source })
    } catch {
      clientFeedback.toast({ level: 'error', content: translate('desktop.taskHub.report.failed'), source })
    } finally {
      isReporting.value = false
    }
  }

  watch(
    taskId,
    (id) => {
      // The address names another screen before this one has gone.
      if (id) void load()
    },
    { immediate: true },
  )

  return {
    detail,
    loading,
    viewState,
    report,
    isReportOpen,
    isReporting,
    canReport: computed(() => accessStore.feature('task_hub.report.create')?.allowed === true),
    canSave: computed(() => accessStore.feature('task_hub.user_tasks.add')?.allowed === true),
    load,
    submitReport,
  }
}
