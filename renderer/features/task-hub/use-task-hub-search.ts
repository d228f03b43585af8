/*
 * Keeps one list of catalog tasks that follows the filters and grows page by page. `load` checks
 * access and brings the first page with the facets; `loadMore` appends to it, started by
 * `loadNearEnd`, by a retry or by `fill`, which goes on while pages bring something new and the
 * end is in sight. Each `load` replaces `view`, and work begun under an older one drops its
 * answer. The relations of the tasks found go to the user task store.
 */
import { computed, nextTick, ref, shallowRef, watch, type Ref } from 'vue'
import { useTaskHubAccess } from './task-hub-access.ts'
import { buildTaskHubSearchParams, facetParams, filterQuery, type TaskHubFilterState } from './task-hub-filters.ts'
import type { TaskHubCatalogItem, TaskHubFacets, TaskHubPage } from './task-hub-records.ts'
import { useTaskHubServices } from './task-hub-services.ts'
import { useTaskHubUserTaskStore } from './task-hub-user-tasks.ts'

/** Why a screen of the task hub shows no tasks, unless it is "ready". */
export type TaskHubViewState = 'ready' | 'blocked' | 'offline' | 'error'

export interface TaskHubSearchInputs {
  filters: Readonly<Ref<TaskHubFilterState>>
  /** Nothing is loaded while another screen is. */
  isShown: () => boolean
  /** What scrolls. */
  region: Readonly<Ref<HTMLElement | null>>
}

/**
 * With a content height of 2000, scrolled by 900 in a region of 700, 400 pixels remain, and more
 * is loaded.
 */
const NEAR_END_PX = 480

/** Finds the tasks for the filters, and more of them while the user comes near the end of the list. */
export function useTaskHubSearch({ filters, isShown, region }: TaskHubSearchInputs) {
  const { backend } = useTaskHubServices()
  const { accessStore, online, refresh } = useTaskHubAccess()
  const userTasks = useTaskHubUserTaskStore()

  const page = shallowRef<TaskHubPage<TaskHubCatalogItem>>()
  const facets = shallowRef<TaskHubFacets>()
  const loading = ref(true)
  const loadingMore = ref(false)
  const loadMoreFailed = ref(false)
  const viewState = ref<TaskHubViewState>('ready')
  // Both are needed: without a cursor, the next request would be made with the empty one of the
  // first page.
  const hasMore = computed(() => Boolean(page.value?.has_more && page.value.next_cursor))
  /** Stands for the filters. */
  const loadKey = computed(() => new URLSearchParams(filterQuery(filters.value)).toString())

  // The key of the filters that were last loaded with success. It outlives a page that was
  // cleared, so it proves nothing without `page`.
  let loadedKey: string | undefined
  /** The newest first page. What belongs to an older one is dropped. */
  let view = { begunAt: 0 }

  async function load(): Promise<void> {
    // Read before any waiting. Filters that change while the screen is hidden start no new load,
    // and this one must then be remembered under the filters it searched for.
    const key = loadKey.value
    const wanted = filters.value
    // The facets and all further pages get the same `begunAt`, so one list is asked for with one
    // time throughout.
    const current = (view = { begunAt: Date.now() })
    region.value?.scrollTo({ top: 0 })
    loading.value = true
    // An older `loadMore` no longer resets this itself, since it finds another `view` when it
    // ends.
    loadingMore.value = false
    loadMoreFailed.value = false
    viewState.value = 'ready'
    page.value = undefined
    try {
      await refresh(true)
      if (current !== view) return
      if (!accessStore.entry?.allowed || !accessStore.feature('task_hub.catalog.search_full')?.allowed) {
        viewState.value = 'blocked'
        facets.value = undefined
        return
      }
      // If either request fails, neither answer is shown.
      const [found, offered] = await Promise.all([
        backend.search(buildTaskHubSearchParams(wanted, '', current.begunAt)),
        backend.facets(facetParams(wanted, current.begunAt)),
      ])
      if (current !== view) return
      page.value = { ...found, items: withoutRepeats(found.items) }
      facets.value = offered
      loadedKey = key
      await hydrate(found.items)
    } catch {
      if (current !== view) return
      viewState.value = online.value ? 'error' : 'offline'
      page.value = undefined
    } finally {
      // `loading` has to be off before `loadMore` is reached, which turns back while it is on.
      if (current === view) {
        loading.value = false
        void fill()
      }
    }
  }

  async function loadMore(): Promise<void> {
    const extended = page.value
    const isBusy = loading.value || loadingMore.value || loadMoreFailed.value
    if (isBusy || viewState.value !== 'ready' || !extended || !hasMore.value) return
    const current = view
    loadingMore.value = true
    let hasGrown = false
    try {
      const params = buildTaskHubSearchParams(filters.value, extended.next_cursor ?? '', current.begunAt)
      const next = await backend.search(params)
      if (current !== view || page.value !== extended) return
      // Tasks already listed keep their places and new ones follow, so the slice below holds just
      // the new ones: a, b and then b, c give a, b, c, and only c is hydrated.
      const items = withoutRepeats([...extended.items, ...next.items])
      page.value = { ...next, items }
      hasGrown = items.length > extended.items.length
      await hydrate(items.slice(extended.items.length))
    } catch {
      if (current === view) loadMoreFailed.value = true
    } finally {
      if (current === view) {
        loadingMore.value = false
        // A service that keeps answering nothing new would be asked without end.
        if (hasGrown) void fill()
      }
    }
  }

  /** Goes on while the list ends within sight. */
  async function fill(): Promise<void> {
    // The new entries must be in the document before the height is measured.
    await nextTick()
    // A region that isn't displayed has no height. Its end would seem near each time, and page
    // after page would be loaded unseen.
    if (region.value && region.value.clientHeight > 0) loadNearEnd()
  }

  function loadNearEnd(): void {
    if (!region.value) return
    const { scrollHeight, scrollTop, clientHeight } = region.value
    if (scrollHeight - scrollTop - clientHeight < NEAR_END_PX) void loadMore()
  }

  /** Without it the tasks only look as if they weren't kept. */
  async function hydrate(items: readonly TaskHubCatalogItem[]): Promise<void> {
    await userTasks.hydrate(items.map(({ id }) => id)).catch(() => {})
  }

  watch(
    () => (isShown() ? loadKey.value : undefined),
    (key) => {
      if (key === undefined) return
      // All three count: a failed or blocked load leaves no page, and the filters may have changed
      // while the screen was hidden.
      const isLoaded = page.value !== undefined && viewState.value === 'ready' && key === loadedKey
      if (isLoaded) void fill()
      else void load()
    },
    { immediate: true },
  )

  return {
    page,
    facets,
    loading,
    loadingMore,
    loadMoreFailed,
    viewState,
    hasMore,
    reason: computed(() => accessStore.entry?.reason_code ?? ''),
    load,
    loadNearEnd,
    retryMore() {
      // Cleared first, because `loadMore` turns back while it is set.
      loadMoreFailed.value = false
      void loadMore()
    },
  }
}

/**
 * An id that comes again keeps its first place but takes the later version of the task.
 */
function withoutRepeats(items: readonly TaskHubCatalogItem[]): readonly TaskHubCatalogItem[] {
  return [...new Map(items.map((item) => [item.id, item])).values()]
}
