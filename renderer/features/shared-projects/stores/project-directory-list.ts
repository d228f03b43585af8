/*
 * Holds the list of shared projects for one identity and loads it by pages. Refreshing and loading
 * more both go through `begin`, which aborts the work before it, and then through `load`, which
 * writes to the shared refs unless it was aborted itself. A change of identity resets everything
 * and starts anew, and a poller calls for refreshes in between. After a failure the entries stay,
 * and the error is shown beside them.
 */
import { onScopeDispose, ref, shallowRef, watch } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import type { ProjectDirectoryEntry, RecordPage } from '../hosted/cloud/collaboration-service-client.ts'
import { CollaborationServiceError } from '../hosted/cloud/collaboration-service-error.ts'
import { createFreshnessPoller } from './freshness-poller.ts'

export interface ProjectDirectoryListOptions {
  /** Another text for each login and user. Nothing while nobody is signed in. */
  identity(): string | undefined
  prepare(signal: AbortSignal): Promise<void>
  projects(after: string | undefined, signal: AbortSignal): Promise<RecordPage<ProjectDirectoryEntry>>
}

/** The shared projects of whoever is signed in, as the collaboration service lists them. */
export function createProjectDirectoryList({ identity, prepare, projects }: ProjectDirectoryListOptions) {
  const entries = shallowRef<readonly ProjectDirectoryEntry[]>([])
  const nextAfter = ref<string | null>(null)
  const loading = ref(false)
  const refreshing = ref(false)
  const error = ref('')
  const authenticationRequired = ref(false)
  /** Whether the service has answered for this user. */
  const hasLoaded = ref(false)
  // Set as long as a load is under way. Both the poller and `loadMore` look here before they begin
  // another.
  let running: { work: AbortController; done: Promise<void> } | undefined

  /** Reads on until nothing is missing that was there before, or until there is something new. */
  async function gather(isMore: boolean, signal: AbortSignal) {
    await prepare(signal)
    const found: ProjectDirectoryEntry[] = []
    // Further pages must not repeat what is listed. A refresh replaces the list, so there the
    // known ids are expected and only repeats within the new pages count.
    const known = new Set(isMore ? entries.value.map(({ id }) => id) : [])
    const cursors = new Set<string>()
    // With 4 entries listed and pages of 2, a refresh reads two pages. Loading more is content
    // with one new entry, but reads on past an empty page.
    const wanted = isMore ? 1 : Math.max(1, entries.value.length)
    let after = (isMore && nextAfter.value) || undefined
    do {
      signal.throwIfAborted()
      if (after) cursors.add(after)
      const page = await projects(after, signal)
      for (const entry of page.items) {
        if (known.has(entry.id)) throw unavailable()
        known.add(entry.id)
        found.push(entry)
      }
      after = page.nextAfter
      // A cursor that was used before would make the loop endless, so the whole load fails and
      // nothing of it is kept.
      if (after && cursors.has(after)) throw unavailable()
    } while (after && found.length < wanted)
    return { found, after }
  }

  async function load(isMore: boolean, { signal }: AbortController): Promise<void> {
    // Only the time before the first answer counts as loading. Later loads show as refreshing,
    // while the list stays in view.
    loading.value = !hasLoaded.value
    refreshing.value = true
    error.value = ''
    authenticationRequired.value = false
    try {
      const { found, after } = await gather(isMore, signal)
      // The abort may come while the last page is on its way, and another load or user then owns
      // the refs.
      if (signal.aborted) return
      entries.value = isMore ? [...entries.value, ...found] : found
      nextAfter.value = after ?? null
      hasLoaded.value = true
      poller.markFresh()
    } catch (failure) {
      if (signal.aborted) return
      authenticationRequired.value = failure instanceof CollaborationServiceError && failure.status === 401
      error.value = (failure instanceof Error && failure.message) || unavailable().message
    } finally {
      // An aborted load leaves the flags alone, since they belong to whoever aborted it.
      if (!signal.aborted) end()
    }
  }

  function end(): void {
    running = undefined
    loading.value = false
    refreshing.value = false
  }

  function begin(isMore: boolean): Promise<void> {
    running?.work.abort()
    const work = new AbortController()
    // `load` runs up to its first wait before `running` is set. It can't end sooner than that, so
    // `end` doesn't clear the wrong work.
    running = { work, done: load(isMore, work) }
    return running.done
  }

  const refresh = () => begin(false)

  const poller = createFreshnessPoller({
    enabled: () => identity() !== undefined,
    busy: () => running !== undefined,
    refresh,
  })

  function reset(): void {
    running?.work.abort()
    end()
    entries.value = []
    nextAfter.value = null
    error.value = ''
    authenticationRequired.value = false
    hasLoaded.value = false
    poller.reset()
  }

  // Has to stand below the poller: the immediate first run calls `reset`, which already uses it.
  // With `sync`, nobody sees the entries of the user before.
  watch(
    identity,
    (current) => {
      reset()
      if (current !== undefined) void refresh()
    },
    { immediate: true, flush: 'sync' },
  )
  onScopeDispose(() => running?.work.abort())

  return {
    entries,
    nextAfter,
    loading,
    refreshing,
    error,
    authenticationRequired,
    hasLoaded,
    refresh,
    // Joins a load that is under way, even a refresh, and then doesn't add a page of its own.
    loadMore: async () => running?.done ?? (nextAfter.value ? begin(true) : undefined),
  }
}

function unavailable(): Error {
  return new Error(translate('sharedProject.catalogUnavailable'))
}
