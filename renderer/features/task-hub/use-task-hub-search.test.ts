/*
 * Drives `useTaskHubSearch` in a component that renders nothing, with a played service and a
 * region made of plain numbers. That region is exactly as high as its content, so the end of the
 * list stays in sight and a page with something new leads to the next search. By counting searches
 * and reading ids, the tests tell whether this chain goes on, stops, is dropped or waits for the
 * user.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { defineComponent, ref, shallowRef } from 'vue'
import { ALL_TASKS, type TaskHubFilterState } from './task-hub-filters.ts'
import { aTask, playTaskHub } from './task-hub-service.fixture.ts'
import { useTaskHubSearch } from './use-task-hub-search.ts'

const OPEN = { entry: { allowed: true }, features: { 'task_hub.catalog.search_full': { allowed: true } } }

/** `search` answers by the cursor; the list is never as long as its region. */
function openSearch(search: (cursor: string, request: string) => unknown, access: unknown = OPEN) {
  // Requests for access, facets and relations get fixed answers, so that just the searches reach
  // the callback. It gets an empty cursor for the first page.
  const { requests } = playTaskHub((request) => {
    if (request === 'GET /access') return access
    if (request.includes('/facets')) return {}
    if (request.includes('/relations')) return { relations: [] }
    return search(new URLSearchParams(request.split('?')[1]).get('cursor') ?? '', request)
  })
  const filters = shallowRef<TaskHubFilterState>(ALL_TASKS)
  const isShown = ref(true)
  // 900 - 0 - 900 leaves 0 pixels below what is in sight, which is under the limit for loading
  // more.
  const region = shallowRef({ clientHeight: 900, scrollHeight: 900, scrollTop: 0, scrollTo: vi.fn() })
  let view!: ReturnType<typeof useTaskHubSearch>
  const component = defineComponent(() => {
    view = useTaskHubSearch({ filters, isShown: () => isShown.value, region: region as never })
    return () => null
  })
  mount(component)
  const searches = () => requests.filter((request) => request.includes('/search')).length
  const ids = () => view.page.value?.items.map(({ id }) => id)
  return { view, filters, isShown, requests, searches, ids }
}

/**
 * Each letter becomes a task of its own: 'ab' gives a and b. Without a next cursor the page is the
 * last.
 */
const page = (ids: string, next = '') => ({ items: ids.split('').map(aTask), has_more: next !== '', next_cursor: next })

test('a short list goes on by itself, without repeats, until a page brings nothing new', async () => {
  // The second page adds only c, and the third is empty though it names cursor 4. The chain
  // therefore ends after three searches, while an explicit `loadNearEnd` may still ask for a
  // fourth.
  const { view, ids, searches } = openSearch((cursor) => {
    if (cursor === '') return page('ab', '2')
    return cursor === '2' ? page('bc', '3') : page('', String(Number(cursor) + 1))
  })
  await vi.waitFor(() => expect(searches()).toBe(3))
  await flushPromises()
  expect(ids()).toEqual(['a', 'b', 'c'])
  expect(searches()).toBe(3)
  view.loadNearEnd()
  await flushPromises()
  expect(searches()).toBe(4)
})

test('what belongs to the last filters is dropped, and a view that is still loaded costs nothing', async () => {
  // Holds back the second page of the first filters until the list for the new ones is there.
  const held = Promise.withResolvers<unknown>()
  const { view, filters, isShown, ids, searches } = openSearch((cursor, request) => {
    if (request.includes('keyword=')) return page('x')
    return cursor ? held.promise : page('a', '2')
  })
  await vi.waitFor(() => expect(view.loadingMore.value).toBe(true))
  filters.value = { ...ALL_TASKS, keyword: 'x' }
  await vi.waitFor(() => expect(ids()).toEqual(['x']))
  held.resolve(page('b'))
  await flushPromises()
  expect(ids()).toEqual(['x'])

  // Coming back finds the same key loaded and tries to fill the list, but the page for 'x' has no
  // next cursor, so no search follows.
  const before = searches()
  isShown.value = false
  await flushPromises()
  isShown.value = true
  await flushPromises()
  expect([searches(), view.loading.value]).toEqual([before, false])
})

test('nothing is searched where the service offers nothing', async () => {
  const closed = { entry: { allowed: false, reason_code: 'no_source' }, features: {} }
  const { view, requests } = openSearch(() => page('a'), closed)
  await vi.waitFor(() => expect(view.loading.value).toBe(false))
  expect([view.viewState.value, view.reason.value, view.facets.value]).toEqual(['blocked', 'no_source', undefined])
  expect(requests).toEqual(['GET /access'])
})

test('a failed page leaves the list as it is, and waits for the user', async () => {
  let isDown = true
  const { view, ids, searches } = openSearch((cursor) => {
    if (!cursor) return page('a', '2')
    return isDown ? 500 : page('b')
  })
  await vi.waitFor(() => expect(view.loadMoreFailed.value).toBe(true))
  // The end is in sight, yet the failure blocks further searches until `retryMore` clears it.
  view.loadNearEnd()
  expect(searches()).toBe(2)
  isDown = false
  view.retryMore()
  await vi.waitFor(() => expect(ids()).toEqual(['a', 'b']))
})
