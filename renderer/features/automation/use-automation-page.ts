/*
 * Runs the automation page: it loads jobs, folders and conversations, holds the state of the
 * create and edit dialog, and carries out the actions on a job. Loads start on mounting, shortly
 * after a filter changes, and from a clock while the document is visible. In the dialog, openForm
 * sets the starting values, changeForm records what the user touches, and submitTaskForm hands the
 * result to the store. A load may fill blanks in the form, but only untouched ones and only while
 * no task is being edited. Failed saves are told in the dialog, failed actions mostly in a toast.
 */
import { computed, onBeforeUnmount, onMounted, reactive, ref, shallowRef, watch } from 'vue'
import { useRoute } from 'vue-router'
import { clientFeedback } from '../../shell/feedback/client-feedback.ts'
import { trackClientEvent, trackClientFailure } from '../../shell/telemetry/telemetry.ts'
import { formatSchedule, formatTimestamp } from '../../shell/text/schedule-text.ts'
import { translate as t } from '../../shell/text/translate.ts'
import { loadDesktopWorkspaces } from '../../workspace-files/desktop-workspace-client.ts'
import { ownWorkspaces } from '../../agent-runtime/workspaces/own-workspaces.ts'
import { resolveRouteWorkspaceContext } from '../../workspace-files/route-workspace.ts'
import { workspaceName } from '../../workspace-files/workspace-name.ts'
import {
  type AutomationTaskForm,
  blankForm,
  type EditedTask,
  formFromJob,
  inputFromForm,
  validateForm,
  type WorkspaceOption,
} from './automation-form.ts'
import { describeRefusal, refusalReason, resolveJobStatusBadge } from './automation-labels.ts'
import type { AutomationJob, Word } from './automation-records.ts'
import { ALL_AUTOMATIONS, useAutomationTaskStore } from './automation-task-store.ts'
import { useTaskConversations } from './use-task-conversations.ts'

export type AutomationAction = 'edit' | 'toggle' | 'run' | 'delete'

/**
 * The clock ticks every 5 seconds, but a quiet page reloads only once 30 seconds have gone by
 * since the last refresh ended. News or a run under way makes the next tick reload.
 */
const REFRESH_MS = 30_000
const CLOCK_MS = 5000
const FILTER_PAUSE_MS = 260
const source = 'AutomationPage'

/** What the page of automations does. */
export function useAutomationPage() {
  const route = useRoute()
  const tasks = useAutomationTaskStore()
  const workspaceOptions = shallowRef<readonly WorkspaceOption[]>([])
  const filterPopoverOpen = ref(false)
  const formVisible = ref(false)
  const formSubmitting = ref(false)
  const formError = ref('')
  const taskForm = reactive<AutomationTaskForm>(blankForm())
  const edited = shallowRef<EditedTask>()
  const editingJobId = computed(() => edited.value?.job.id ?? '')
  /** What the user has entered in this dialog. Nothing else changes it. */
  const touched = new Set<keyof AutomationTaskForm>()

  // Session target and sorting aren't counted. A query together with "disabled" gives 2.
  const activeFilterCount = computed(() => {
    const { query, enabled, workspaceId } = tasks.filters
    return [query !== '', enabled !== 'all', workspaceId !== 'all'].filter(Boolean).length
  })
  const conversations = useTaskConversations(() => tasks.jobs)
  /** The conversation of the task, else the one that the user comes from. It can be chosen again. */
  const knownSession = ref('')
  const sessionOptions = computed(() => {
    const rows = [...conversations.rows.value.values()]
    const listed = rows.map(({ conversation_id: value, title }) => {
      return { value, label: title || t('desktop.vnext.conversation.history.unnamed') }
    })
    const value = knownSession.value
    // A known conversation missing from the rows gets an option of its own in front, so that the
    // form's value still has a label.
    if (!value || conversations.rows.value.has(value)) return listed
    const label = t(value === comesFrom() ? 'desktop.automation.currentSession' : 'desktop.automation.existingSession')
    return [{ value, label }, ...listed]
  })
  const schedulePrimaryLabel = computed(() => t(PRIMARY_LABELS[taskForm.schedulePreset]))

  function comesFrom(): string {
    // A query value can be a string, null or an array. Flattening and taking the first non-empty
    // one covers them all, with session_id ahead of sessionId.
    const { session_id, sessionId } = route.query
    return [session_id, sessionId].flat().find(Boolean) ?? ''
  }

  /** Folders go by the ids that the agent knows them by. */
  async function resolveContext(): Promise<{ workspaceId: string; sessionId: string }> {
    // A failed folder list counts as empty, while a failed route context rejects the whole call.
    const [context, listed] = await Promise.all([
      resolveRouteWorkspaceContext({ routeQuery: route.query }),
      loadDesktopWorkspaces()
        .then((registered) => ownWorkspaces.of(registered))
        .catch(() => []),
    ])
    const { workspace, sessionId = '' } = context
    // The route's folder is put in front when the list lacks it, so the id returned below has an
    // option even if the list couldn't be read.
    const isListed = listed.some(({ runtimeScopeId }) => runtimeScopeId === workspace.runtimeScopeId)
    workspaceOptions.value = [...(isListed ? [] : [workspace]), ...listed].map((folder) => ({
      id: folder.runtimeScopeId,
      label: workspaceName(folder),
      path: folder.path,
    }))
    return { workspaceId: workspace.runtimeScopeId, sessionId }
  }

  async function load(silent: boolean): Promise<void> {
    try {
      const [context] = await Promise.all([resolveContext(), tasks.refreshData({ silent })])
      // The conversations take their jobs from the store, so this waits until the jobs are loaded.
      await conversations.readOlder()
      // Checked after the awaits, since the dialog may have been opened for a task meanwhile. A
      // blank field there belongs to the task and mustn't get a default.
      if (edited.value) return
      // An empty field alone isn't enough: the user may have emptied it on purpose, which touched
      // remembers.
      if (!taskForm.workspaceId && !touched.has('workspaceId')) taskForm.workspaceId = context.workspaceId
      if (!taskForm.sessionId && !touched.has('sessionId')) taskForm.sessionId = context.sessionId
    } catch (error) {
      // A silent load shows no toast, otherwise a lost connection would bring one with each
      // refresh.
      if (!silent) showFailure(error, 'desktop.automation.loadFailed')
    }
  }

  function showFailure(error: unknown, fallback: Parameters<typeof describeRefusal>[1]): void {
    clientFeedback.toast({ level: 'error', content: describeRefusal(error, fallback), source })
  }

  function openForm(form: AutomationTaskForm, task?: EditedTask): void {
    edited.value = task
    formError.value = ''
    touched.clear()
    Object.assign(taskForm, form)
    // Remembered apart from the form, so the conversation stays on offer after the user picks
    // another.
    knownSession.value = form.sessionId || comesFrom()
    formVisible.value = true
  }

  async function openCreateModal(): Promise<void> {
    // If the context can't be found, the dialog still opens, with both fields blank.
    const context = await resolveContext().catch(() => ({ workspaceId: '', sessionId: '' }))
    openForm(blankForm(context.workspaceId, context.sessionId))
  }

  async function openEditModal(job: AutomationJob): Promise<void> {
    const form = formFromJob(job)
    // It may have been archived a moment ago.
    if (form.sessionTarget === 'main') await conversations.readOlder()
    const isClosed = form.sessionTarget === 'main' && conversations.isClosed(form.sessionId)
    if (isClosed) form.sessionId = ''
    // The copy is made after a closed conversation has been cleared, so it equals what the dialog
    // starts with. Later edits go to taskForm and leave the copy alone.
    openForm(form, { job, form: { ...form } })
    if (!isClosed) return
    // Without another conversation each run gets one.
    if (sessionOptions.value.length === 0) taskForm.sessionTarget = 'isolated'
    // Has to follow openForm, which empties the error.
    formError.value = t('desktop.automation.sessionClosed')
  }

  /** Its single time has passed. */
  async function askForNewTime(job: AutomationJob): Promise<void> {
    await openEditModal(job)
    // Set after the dialog has opened, as openForm would overwrite both fields. The form kept in
    // edited still holds the job's former values.
    Object.assign(taskForm, { enabled: true, scheduleAtLocal: blankForm().scheduleAtLocal })
    formError.value = t('desktop.automation.newTimeNeeded')
  }

  function changeForm(change: Partial<AutomationTaskForm>): void {
    // A field counts as touched even when the change empties it, which keeps load from filling it
    // again.
    for (const field in change) touched.add(field as keyof AutomationTaskForm)
    Object.assign(taskForm, change)
    // Results always go to a conversation that the user can read the name of.
    if (change.sessionTarget === 'main' && !taskForm.sessionId) {
      // Takes the known conversation first, then the first one listed. With neither, the field
      // stays empty.
      taskForm.sessionId = knownSession.value || (sessionOptions.value[0]?.value ?? '')
    }
  }

  function closeFormModal(): void {
    formVisible.value = false
    formError.value = ''
    edited.value = undefined
  }

  async function submitTaskForm(): Promise<void> {
    const missing = validateForm(taskForm)
    formError.value = missing ? t(missing) : ''
    // A second submit while one is under way does nothing, so a double click can't create two
    // tasks.
    if (missing || formSubmitting.value) return
    formSubmitting.value = true
    // Task and form are held for the whole save, because the user can close the dialog or type on
    // while the calls run.
    const task = edited.value
    const form = { ...taskForm }
    try {
      const input = inputFromForm(form, workspaceOptions.value, task)
      const { enabled, workspaceId: workspace_id, sessionTarget: session_target, wakeMode: wake_mode } = input
      if (task) {
        // If the task then can't be switched on, the user goes on from here.
        const updated = await tasks.updateJob(task.job, input, (job) => {
          // Once this part is saved, another submit has to start from the saved job and the form
          // that led to it. The comparison leaves the dialog alone if it has been closed or opened
          // for another task by then.
          if (edited.value === task) edited.value = { job, form }
        })
        const properties = { automation_id: task.job.id, enabled, workspace_id, session_target }
        trackClientEvent('client.automation.updated', properties)
        clientFeedback.success(t('desktop.automation.updateSuccess'), { source })
        closeFormModal()
        // Failures to start are caught inside run and shown there, so they aren't reported as a
        // failed save.
        if (wake_mode === 'now') await run(updated)
        return
      }
      const created = await tasks.createJob(input)
      trackClientEvent('client.automation.created', { enabled, workspace_id, session_target, wake_mode })
      clientFeedback.success(t('desktop.automation.createSuccess'), { source })
      closeFormModal()
      if (wake_mode === 'now') await run(created)
    } catch (error) {
      formError.value = describeRefusal(error, 'desktop.automation.saveFailed')
      trackClientFailure(task ? 'client.automation.update_failed' : 'client.automation.create_failed', error)
    } finally {
      formSubmitting.value = false
    }
  }

  async function toggle(job: AutomationJob): Promise<void> {
    try {
      await tasks.toggleEnabled(job)
      // The store replaces the job and doesn't alter this object, so job.enabled is still the
      // state before the switch: true means that it is now off.
      const event = job.enabled ? 'client.automation.disabled' : 'client.automation.enabled'
      trackClientEvent(event, propertiesOf(job), { success: true })
      const text = job.enabled ? 'desktop.automation.disableSuccess' : 'desktop.automation.enableSuccess'
      clientFeedback.success(t(text), { source })
    } catch (error) {
      trackClientFailure('client.automation.toggle_failed', error, propertiesOf(job))
      // Only switching on leads to the dialog. A job refused because its time is past needs a new
      // time, which a toast couldn't take.
      if (!job.enabled && refusalReason(error) === 'past') await askForNewTime(job)
      else showFailure(error, 'desktop.automation.updateStatusFailed')
    }
  }

  async function run(job: AutomationJob): Promise<void> {
    trackClientEvent('client.automation.run_enqueue_requested', propertiesOf(job))
    try {
      const { occurrenceId: occurrence_id, status: occurrence_status } = await tasks.runNow(job)
      // Makes the next tick load the job again, so the new run shows without waiting for the full
      // interval.
      isOutdated = true
      const properties = { ...propertiesOf(job), occurrence_id, occurrence_status }
      trackClientEvent('client.automation.run_enqueued', properties, { success: true })
      clientFeedback.success(t('desktop.automation.runTriggered'), { source })
    } catch (error) {
      trackClientFailure('client.automation.run_enqueue_failed', error, propertiesOf(job))
      showFailure(error, 'desktop.automation.triggerFailed')
    }
  }

  function remove(job: AutomationJob): void {
    clientFeedback.confirmDelete({
      title: t('desktop.automation.deleteTask'),
      description: t('desktop.automation.deleteConfirm', { name: job.name }),
      async onOk() {
        try {
          await tasks.removeJob(job)
          trackClientEvent('client.automation.deleted', propertiesOf(job))
          clientFeedback.success(t('desktop.automation.deleteSuccess'), { source })
        } catch (error) {
          showFailure(error, 'desktop.automation.updateStatusFailed')
        }
      },
    })
  }

  const actions: Readonly<Record<AutomationAction, (job: AutomationJob) => unknown>> = {
    edit: openEditModal,
    toggle,
    run,
    delete: remove,
  }

  let filterTimer: ReturnType<typeof setTimeout> | undefined
  let clock: ReturnType<typeof setInterval> | undefined
  // Infinity means that a refresh is under way or none has been started. The clock then leaves the
  // page alone, even when there is news.
  let nextRefreshAt = Infinity
  let isMounted = false
  let isOutdated = false
  watch(conversations.listed, () => (isOutdated = true))
  /** One that fails before it has a conversation changes nothing but its own record. */
  const hasRunUnderWay = () => tasks.jobs.some(({ latestOccurrence: run }) => run && UNDER_WAY.has(run.status))

  async function refresh(silent: boolean): Promise<void> {
    nextRefreshAt = Infinity
    // Cleared before the load, not after it, so news that arrives during the load still leads to
    // another one.
    isOutdated = false
    await load(silent)
    // Counted from the end of the load, so slow loads don't pile up. After unmounting, nothing is
    // planned any more.
    if (isMounted) nextRefreshAt = Date.now() + REFRESH_MS
  }

  onMounted(() => {
    isMounted = true
    void refresh(false)
    clock = setInterval(() => {
      const hasNews = isOutdated || hasRunUnderWay()
      // With a run under way and a refresh that ended 3 seconds ago, the first part is false but
      // the second is true, so this tick reloads. Without news it would wait out the 30 seconds.
      const isDue = Date.now() >= nextRefreshAt || (hasNews && nextRefreshAt < Infinity)
      // While the document is hidden the refresh stays due, and the first tick after it is visible
      // again does it.
      if (isDue && document.visibilityState === 'visible') void refresh(true)
    }, CLOCK_MS)
  })
  onBeforeUnmount(() => {
    isMounted = false
    clearInterval(clock)
    clearTimeout(filterTimer)
  })
  watch(
    () => [tasks.filters.query, tasks.filters.enabled, tasks.filters.workspaceId],
    () => {
      clearTimeout(filterTimer)
      // The list itself is filtered at once by the store. Only the reload waits until the filters
      // have rested for 260 ms, so typing a word causes one load and not one for each letter.
      filterTimer = setTimeout(() => void load(true), FILTER_PAUSE_MS)
    },
  )

  return {
    activeFilterCount,
    changeForm,
    closeFormModal,
    editingJobId,
    filterPopoverOpen,
    formError,
    formSubmitting,
    formVisible,
    formatSchedule,
    formatTimestamp,
    handleJobAction: (job: AutomationJob, action: AutomationAction) => void actions[action](job),
    openCreateModal,
    openEditModal,
    // Resets sorting and session target as well, though the filter count leaves them out.
    resetFilters: () => void Object.assign(tasks.filters, ALL_AUTOMATIONS),
    resolveJobStatusBadge: (job: AutomationJob) => resolveJobStatusBadge(job, conversations.waitsForUser),
    resolveResultBindingLabel: ({ resultBinding }: AutomationJob) =>
      resultBinding.mode === 'current-session'
        ? t('desktop.automation.result.currentSessionWriteback')
        : t('desktop.automation.result.newSession'),
    // An id without an option, as before the first load, is shown as it is. The folder path serves
    // only when there is no id.
    resolveWorkspaceLabel: ({ workspaceId, workdir }: AutomationJob) =>
      workspaceId
        ? (workspaceOptions.value.find(({ id }) => id === workspaceId.trim())?.label ?? workspaceId)
        : workdir || t('desktop.automation.noWorkspace'),
    schedulePrimaryLabel,
    sessionOptions,
    submitTaskForm,
    taskForm,
    tasks,
    t,
    workspaceOptions,
  }
}

export type AutomationPageState = ReturnType<typeof useAutomationPage>

/**
 * The type argument has the compiler check each status, while the wider set type lets any string
 * be looked up.
 */
const UNDER_WAY: ReadonlySet<string> = new Set<Word<'occurrenceStatus'>>(['queued', 'claimed', 'running'])

const PRIMARY_LABELS = {
  once: 'desktop.automation.executionTime',
  hourly: 'desktop.automation.firstExecutionTime',
  daily: 'desktop.automation.dailyTime',
  interval: 'desktop.automation.intervalMinutes',
  cron: 'desktop.automation.advancedCron',
} as const

/**
 * Leaves out the name, the folder path and the instruction, which are the user's own texts, so
 * telemetry gets only ids and settings from here.
 */
function propertiesOf({ id, enabled, workspaceId, sessionTarget }: AutomationJob) {
  return { automation_id: id, enabled, workspace_id: workspaceId, session_target: sessionTarget }
}
