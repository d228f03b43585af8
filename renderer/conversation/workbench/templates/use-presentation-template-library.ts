/*
 * Keeps two lists, templates and import jobs, in step with the service while the library is
 * active. Becoming active or changing reader, service, scope or query first shows what the cache
 * holds, then refreshes once that is due. Each refresh reads both lists together, shows and caches
 * them, and sets the one timer for the next. Cancelling or retrying drops the cache and the
 * running load, shows the answer at once and refreshes. An abort signal guards each step after a
 * wait, so a superseded request changes nothing.
 */
import { onScopeDispose, ref, shallowRef, watch } from 'vue'
import type { TemplateReply } from '../../../agent-runtime/port/presentation-template-api.ts'
import { isCompiling, isPresentationTemplateJobPending, type TemplateScope } from './template-cards.ts'
import { presentationTemplateReadCache as cache } from './template-read-cache.ts'
import {
  parseCompilation,
  parseTemplate,
  parseTemplateJob,
  parseTemplateList,
  type PresentationTemplate,
  type PresentationTemplateCatalog,
  type TemplateJob,
  type TemplateList,
} from './template-records.ts'

export interface TemplateLibraryInputs {
  /** Nothing is read while the library doesn't show. */
  active: () => boolean
  /** For whom the templates are read. */
  identity: () => string
  catalog: () => PresentationTemplateCatalog
  scope: () => TemplateScope
  query: () => string
  disabled: () => boolean
  /** What the user reads of a failure. */
  failure: (error: unknown) => string
}

/** How long to wait for news while a template is made, while none is, and after a failure. */
const BUSY_POLL_MS = 2500
const POLL_MS = 15_000
const RETRY_MS = 5000
/** Typing in the search field asks once. */
const SEARCH_DELAY_MS = 220

/** The templates and the files that become templates, kept up to date while the library shows. */
export function usePresentationTemplateLibrary(inputs: TemplateLibraryInputs) {
  const { active, identity, catalog, scope, query, disabled, failure } = inputs
  const items = shallowRef<readonly PresentationTemplate[]>([])
  const jobs = shallowRef<readonly TemplateJob[]>([])
  const cursor = ref<string>()
  const jobsCursor = ref<string>()
  const loading = ref(false)
  const error = ref('')
  /** The id of the job, or "template:" and the id of the template, that is being seen to. */
  const busyJob = ref('')
  let pageCount = 1
  let jobPageCount = 1
  let load: AbortController | undefined
  let operation: AbortController | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  // The page count is part of the key because an entry holds all pages read so far as one list.
  const catalogKey = () => JSON.stringify([scope(), query().trim(), pageCount])
  const jobsKey = () => String(jobPageCount)

  /** What was read a moment ago shows at once. */
  function hydrate(): void {
    const kept = cache.read(catalog(), identity(), 'catalog', catalogKey())
    const keptJobs = cache.read(catalog(), identity(), 'jobs', jobsKey())
    showTemplates(kept?.value)
    showJobs(keptJobs?.value)
    // The older of the two decides, and a missing one counts as 0, which makes the refresh
    // immediate. With both kept and the older read 10 seconds ago, an idle library refreshes in 5
    // seconds.
    const readAt = Math.min(kept?.storedAt ?? 0, keptJobs?.storedAt ?? 0)
    refreshAfter(readAt + pollInterval() - Date.now())
  }

  async function refresh(): Promise<void> {
    // Aborts the load before it, so that at most one can write its results.
    forgetLoad()
    if (!active()) return
    const { signal } = (load = new AbortController())
    loading.value = true
    const service = catalog()
    // Taken before the first wait, so that the answer is stored under what was asked for, even if
    // the inputs change meanwhile.
    const [reader, key, keyOfJobs] = [identity(), catalogKey(), jobsKey()]
    const asked = { scope: scope(), q: query().trim() }
    const templates = async () => {
      const read = (from: object) => service.list({ ...asked, ...from }, signal)
      const list = await collect(read, pageCount, parseTemplate, (item) => item.template_ref.template_id, signal)
      if (signal.aborted) return
      showTemplates(list)
      cache.write(service, reader, 'catalog', key, list)
    }
    const files = async () => {
      const read = (from: object) => service.imports({ ...from, current_only: true }, signal)
      const list = await collect(read, jobPageCount, parseTemplateJob, (job) => job.job_id, signal)
      if (signal.aborted) return
      showJobs(list)
      cache.write(service, reader, 'jobs', keyOfJobs, list)
    }
    // Waits for both even if one fails: the list that was read still shows, and the other keeps
    // what it had.
    const results = await Promise.allSettled([templates(), files()])
    if (signal.aborted) return
    const failures = results.flatMap((result) => (result.status === 'rejected' ? [result.reason as unknown] : []))
    if (failures.some(cache.isAccessFailure)) {
      // Has to come after both have settled, since the list that succeeded has just been shown and
      // cached and must go too.
      cache.invalidate(service, reader)
      showTemplates()
      showJobs()
    }
    // Only one failure is told; that of the templates comes first.
    error.value = failures.length > 0 ? failure(failures[0]) : ''
    loading.value = false
    // The interval is worked out from the lists just shown, so a job that has finished slows the
    // polling down.
    refreshAfter(failures.length > 0 ? RETRY_MS : pollInterval())
  }

  function refreshAfter(milliseconds: number): void {
    // There is one timer for all waits; setting a new one replaces the last.
    clearTimeout(timer)
    if (milliseconds <= 0) void refresh()
    else timer = setTimeout(refresh, milliseconds)
  }

  function pollInterval(): number {
    const isBusy =
      jobs.value.some(isPresentationTemplateJobPending) ||
      items.value.some(({ compilation }) => compilation && isCompiling(compilation))
    return isBusy ? BUSY_POLL_MS : POLL_MS
  }

  function showTemplates(list: TemplateList<PresentationTemplate> = { items: [] }): void {
    items.value = list.items
    cursor.value = list.cursor
  }

  function showJobs(list: TemplateList<TemplateJob> = { items: [] }): void {
    jobs.value = list.items
    jobsCursor.value = list.cursor
  }

  function forgetLoad(): void {
    clearTimeout(timer)
    // Whoever is aborted returns without touching loading, so it is reset here.
    load?.abort()
    loading.value = false
  }

  function stop(): void {
    // The aborted operation doesn't clear busyJob itself; without the reset below, no later
    // operation could start.
    forgetLoad()
    operation?.abort()
    busyJob.value = ''
  }

  /** What was read isn't so any more. */
  function invalidate(): void {
    cache.invalidate(catalog(), identity())
    // This also ends the polling, so a caller has to start a refresh afterwards.
    forgetLoad()
  }

  /** One at a time. */
  async function operateOn(
    id: string,
    retryMs: number,
    ask: (signal: AbortSignal) => Promise<TemplateReply>,
    show: (answer: TemplateReply) => void,
  ): Promise<void> {
    if (disabled() || busyJob.value) return
    // A load already under way could bring back the state from before the operation, so it is
    // dropped first.
    invalidate()
    busyJob.value = id
    error.value = ''
    const { signal } = (operation = new AbortController())
    try {
      const answer = await ask(signal)
      if (signal.aborted) return
      show(answer)
      // The answer shown may be partial; the refresh brings the full record and starts the polling
      // again.
      void refresh()
    } catch (reason) {
      if (signal.aborted) return
      error.value = failure(reason)
      // The timer was cleared at the start, so a failure must set it again or the list would go
      // stale.
      refreshAfter(retryMs)
    }
    busyJob.value = ''
  }

  watch(
    [active, identity, catalog],
    ([isActive, reader, service], [, formerReader, formerService]) => {
      // Runs on every change, also when the library is hidden; then the lists stay but nothing is
      // polled.
      stop()
      // Another reader or service must not see the former one's lists, not even until the next
      // answer. On the first run there are no former values, so this branch is taken as well.
      if (reader !== formerReader || service !== formerService) {
        showTemplates()
        showJobs()
        pageCount = jobPageCount = 1
        error.value = ''
      }
      if (isActive) hydrate()
    },
    { immediate: true },
  )
  // Jobs depend on neither scope nor query, so they and their page count stay.
  watch([scope, query], () => {
    stop()
    showTemplates()
    pageCount = 1
    // Shares the timer with the polling, so the next key press cancels it through stop.
    if (active()) timer = setTimeout(hydrate, SEARCH_DELAY_MS)
  })
  onScopeDispose(stop)

  return {
    items,
    jobs,
    cursor,
    jobsCursor,
    loading,
    error,
    busyJob,
    refresh,
    invalidate,

    operate(job: TemplateJob, name: 'cancelImport' | 'retryImport'): Promise<void> {
      const show = (answer: TemplateReply) => {
        // The answer is laid over the job as it stands now, not as it was when clicked. If the
        // result can't be parsed, the job stays.
        jobs.value = jobs.value.map((each) =>
          each.job_id === job.job_id ? (parseTemplateJob({ ...each, ...answer }) ?? each) : each,
        )
      }
      return operateOn(job.job_id, RETRY_MS, (signal) => catalog()[name](job.job_id, signal), show)
    },

    async retryCompilation({ template_ref, compilation }: PresentationTemplate): Promise<void> {
      const service = catalog()
      // The service must be able to do it and offer it, and the generation has to be known to say
      // which attempt is meant.
      if (!service.retryCompilation || !compilation?.retry_available || compilation.generation === undefined) return
      const { generation } = compilation
      const show = (answer: TemplateReply) => {
        // The whole compilation is replaced. An answer of only a pending status leaves
        // retry_available false until the refresh.
        items.value = items.value.map((each) =>
          each.template_ref.template_id === template_ref.template_id
            ? { ...each, compilation: parseCompilation(answer) }
            : each,
        )
      }
      await operateOn(
        `template:${template_ref.template_id}`,
        BUSY_POLL_MS,
        (signal) => service.retryCompilation!(template_ref, generation, signal),
        show,
      )
    },

    loadMore(): Promise<void> {
      // Reads all pages again from the first, so that the list stays consistent, and stores them
      // under the new count.
      pageCount++
      return refresh()
    },
    loadMoreJobs(): Promise<void> {
      jobPageCount++
      return refresh()
    },
  }
}

/** The first pages as one list. Of what stands on two of them, the newer holds. */
async function collect<Item>(
  read: (from: { cursor?: string }) => Promise<TemplateReply>,
  pageCount: number,
  parse: (item: TemplateReply) => Item | undefined,
  idOf: (item: Item) => string,
  signal: AbortSignal,
): Promise<TemplateList<Item>> {
  // A Map keeps the place where an id first stood but takes the later value: A and B, then a newer
  // B and C, give A, B, C.
  const found = new Map<string, Item>()
  let cursor: string | undefined
  // The first page needs no cursor; after that a missing one ends the loop early, even if more
  // pages were asked for.
  for (let page = 0; page < pageCount && (page === 0 || cursor) && !signal.aborted; page++) {
    const list = parseTemplateList(await read(cursor ? { cursor } : {}), parse)
    for (const item of list.items) found.set(idOf(item), item)
    cursor = list.cursor
  }
  return { items: [...found.values()], ...(cursor && { cursor }) }
}
