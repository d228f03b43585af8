/*
 * Holds the list of jobs for the signed-in user and passes each change on to the client. An action
 * calls the client first and alters the list only with what comes back, so a refused change leaves
 * the list as it was. Every write after an await goes through forThisUser, because a change of
 * user empties the state at once while older calls may still be under way. The visible list is
 * computed from the jobs and the filters.
 */
import { defineStore } from 'pinia'
import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { invokeAgentCommand, desktopSessionRuntime } from '../../agent-runtime/runtime.ts'
import { messageOf } from '../../shell/diagnostics/thrown-values.ts'
import { useAuthStore } from '../../shell/session/auth-store.ts'
import { translate } from '../../shell/text/translate.ts'
import { type AutomationClient, createAutomationClient } from './automation-client.ts'
import {
  type AutomationJob,
  type AutomationJobInput,
  type AutomationOccurrence,
  instructionOf,
} from './automation-records.ts'

export interface AutomationFilters {
  query: string
  enabled: 'all' | 'enabled' | 'disabled'
  sessionTarget: 'all' | AutomationJob['sessionTarget']
  /** "all", or the id of a workspace. */
  workspaceId: string
  sortBy: 'createdAtMs' | 'name'
  sortDir: 'asc' | 'desc'
}

export const ALL_AUTOMATIONS: Readonly<AutomationFilters> = {
  query: '',
  enabled: 'all',
  sessionTarget: 'all',
  workspaceId: 'all',
  sortBy: 'createdAtMs',
  sortDir: 'desc',
}

/** The automations of whoever is signed in. The device alone keeps them, and each load brings them anew. */
export const useAutomationTaskStore = defineStore('automation-tasks', () => {
  const client = createAutomationClient({ invoke: invokeAgentCommand, runtime: desktopSessionRuntime })
  const loading = ref(false)
  const error = ref('')
  // Shallow, so only replacing the whole array is noticed. Each write here assigns a new one and
  // changes no job in place.
  const jobs = shallowRef<readonly AutomationJob[]>([])
  const filters = reactive<AutomationFilters>({ ...ALL_AUTOMATIONS })
  const filteredJobs = computed(() => jobs.value.filter(matches(filters)).toSorted(compare(filters)))

  const auth = useAuthStore()
  // Runs synchronously, so no code after the sign-in can still read the former user's jobs. A new
  // user object with the same id clears nothing.
  watch(
    () => auth.user?.id,
    () => {
      jobs.value = []
      error.value = ''
      loading.value = false
      Object.assign(filters, ALL_AUTOMATIONS)
    },
    { flush: 'sync' },
  )

  /** Does nothing once somebody else has signed in. */
  function forThisUser(): (change: () => void) => void {
    // Taken at the time of the call, so forThisUser has to be called before the first await.
    // Called later, it would remember whoever is signed in by then.
    const user = auth.user?.id
    return (change) => {
      if (auth.user?.id === user) change()
    }
  }

  async function refreshData({ silent = false }: { silent?: boolean } = {}): Promise<void> {
    // A second visible load returns at once without waiting for the first. A silent one goes ahead
    // regardless and leaves the loading flag off at its start.
    if (loading.value && !silent) return
    const ifSameUser = forThisUser()
    if (!silent) loading.value = true
    error.value = ''
    try {
      const loaded = await client.listAutomationJobs()
      ifSameUser(() => (jobs.value = loaded))
    } catch (failure) {
      // The failure is both kept for display and thrown again, so callers have to catch it. The
      // jobs of the last good load stay.
      ifSameUser(() => (error.value = messageOf(failure) || translate('desktop.automation.loadFailed')))
      throw failure
    } finally {
      ifSameUser(() => (loading.value = false))
    }
  }

  // Refuses a job that the list no longer has, before the client is asked. It returns the list's
  // own object, which may be newer than the one passed in.
  function requirePresent({ id }: AutomationJob): AutomationJob {
    const present = jobs.value.find((job) => job.id === id)
    if (!present) throw new Error(translate('desktop.automation.refusals.gone'))
    return present
  }

  // Keeps the job's place in the list. One that a load has removed meanwhile isn't brought back.
  function put(changed: AutomationJob): void {
    jobs.value = jobs.value.map((job) => (job.id === changed.id ? changed : job))
  }

  return {
    loading,
    error,
    jobs,
    filters,
    filteredJobs,
    jobStateKey: (id?: string): string => id?.trim() ?? '',
    refreshData,

    async createJob(input: AutomationJobInput): Promise<AutomationJob> {
      const ifSameUser = forThisUser()
      const created = await client.createAutomationJob(input)
      // A load during the call may already have brought the new job, so that entry is dropped to
      // avoid listing it twice.
      ifSameUser(() => (jobs.value = [created, ...jobs.value.filter(({ id }) => id !== created.id)]))
      return created
    },

    /** Takes the job as it was when editing began. */
    async updateJob(...[job, input, onSaved]: Parameters<AutomationClient['replaceAutomationJob']>) {
      requirePresent(job)
      const ifSameUser = forThisUser()
      const updated = await client.replaceAutomationJob(job, input, onSaved)
      ifSameUser(() => put(updated))
      return updated
    },

    async toggleEnabled(job: AutomationJob): Promise<void> {
      requirePresent(job)
      const ifSameUser = forThisUser()
      const toggled = await client.changeAutomationJobStatus(job, !job.enabled)
      ifSameUser(() => put(toggled))
    },

    // Sends the list's present job and not the caller's. As the function is async, a missing job
    // gives a rejected promise and not a synchronous throw.
    runNow: async (job: AutomationJob): Promise<AutomationOccurrence> =>
      client.enqueueAutomationJobNow(requirePresent(job)),

    async removeJob(job: AutomationJob): Promise<void> {
      requirePresent(job)
      const ifSameUser = forThisUser()
      await client.deleteAutomationJob(job)
      ifSameUser(() => (jobs.value = jobs.value.filter(({ id }) => id !== job.id)))
    },
  }
})

function matches({ query, enabled, sessionTarget, workspaceId }: AutomationFilters): (job: AutomationJob) => boolean {
  // With an empty query every job passes, since each name includes the empty string. Absent texts
  // simply don't match.
  const wanted = query.trim().toLowerCase()
  return (job) =>
    (enabled === 'all' || job.enabled === (enabled === 'enabled')) &&
    (sessionTarget === 'all' || job.sessionTarget === sessionTarget) &&
    (workspaceId === 'all' || job.workspaceId === workspaceId) &&
    [job.name, job.description, job.workdir, instructionOf(job.payload)].some((text) =>
      text?.toLowerCase().includes(wanted),
    )
}

function compare({ sortBy, sortDir }: AutomationFilters): (one: AutomationJob, other: AutomationJob) => number {
  // Descending order flips the sign: for times 1 and 2 the difference -1 becomes 1, which puts the
  // later job first. Equal jobs keep the order they were loaded in, in both directions.
  const direction = sortDir === 'asc' ? 1 : -1
  return (one, other) =>
    direction * (sortBy === 'name' ? one.name.localeCompare(other.name) : one.createdAtMs - other.createdAtMs)
}
