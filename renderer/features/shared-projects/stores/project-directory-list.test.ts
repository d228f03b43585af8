/*
 * Runs the directory list against a small paged service and watches what stays in it through
 * refreshes, bad pages and a change of user. `openList` numbers its projects from 1 and uses the
 * count already delivered as the cursor. The list starts to load as soon as it is made, so the
 * tests wait for that first page before they go on.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import type { ProjectDirectoryEntry, RecordPage } from '../hosted/cloud/collaboration-service-client.ts'
import { CollaborationServiceError } from '../hosted/cloud/collaboration-service-error.ts'
import { projectEntry } from '../project-entry.fixture.ts'
import { createProjectDirectoryList } from './project-directory-list.ts'

const PAGE = 2
/**
 * Takes the number out of the project's name, the part behind the first space.
 */
const idsOf = (entries: readonly ProjectDirectoryEntry[]) => entries.map(({ name }) => Number(name.split(' ')[1]))

function openList(count = 5) {
  const identity = ref<string | undefined>('ann')
  const projects = vi.fn(async (after: string | undefined): Promise<RecordPage<ProjectDirectoryEntry>> => {
    // With five projects, no cursor gives 1 and 2 and leads to '2', that gives 3 and 4 and leads
    // to '4', and the last page holds 5 without a cursor.
    const start = Number(after ?? 0)
    const items = Array.from({ length: Math.min(PAGE, count - start) }, (_, index) => projectEntry(start + index + 1))
    return { items, ...(start + PAGE < count && { nextAfter: String(start + PAGE) }) }
  })
  // The list registers a watcher and a cleanup, which need a scope to belong to outside a
  // component.
  const list = effectScope(true).run(() =>
    createProjectDirectoryList({ identity: () => identity.value, prepare: async () => {}, projects }),
  )!
  return { list, projects, identity }
}

test('a refresh never shortens the list', async () => {
  const { list, projects } = openList()
  expect(list.loading.value).toBe(true)
  await vi.waitFor(() => expect(idsOf(list.entries.value)).toEqual([1, 2]))
  await list.loadMore()
  expect(idsOf(list.entries.value)).toEqual([1, 2, 3, 4])
  // From here on the calls of the refresh alone are counted: four entries in pages of two take two
  // calls.
  projects.mockClear()
  await list.refresh()
  expect(idsOf(list.entries.value)).toEqual([1, 2, 3, 4])
  expect(projects).toHaveBeenCalledTimes(2)
  await list.loadMore()
  expect(list.nextAfter.value).toBeNull()
  await list.loadMore()
  expect(idsOf(list.entries.value)).toEqual([1, 2, 3, 4, 5])
})

test('pages that go round in circles are refused, and the list stays', async () => {
  const { list, projects } = openList()
  await vi.waitFor(() => expect(list.refreshing.value).toBe(false))
  // The page leads back to the cursor it was asked with. The list would otherwise ask for '2'
  // forever.
  projects.mockResolvedValueOnce({ items: [], nextAfter: '2' })
  await list.loadMore()
  expect(list.error.value).toBe('sharedProject.catalogUnavailable')
  // Project 1 is listed already, so a further page that brings it again is refused as a whole.
  projects.mockResolvedValueOnce({ items: [projectEntry(1)] })
  await list.loadMore()
  expect(list.error.value).toBe('sharedProject.catalogUnavailable')
  expect(idsOf(list.entries.value)).toEqual([1, 2])
})

test('somebody else sees nothing of the list, nor of a page that comes late', async () => {
  const { list, projects, identity } = openList(1)
  await vi.waitFor(() => expect(idsOf(list.entries.value)).toEqual([1]))
  const late = Promise.withResolvers<RecordPage<ProjectDirectoryEntry>>()
  projects.mockReturnValueOnce(late.promise)
  const refreshing = list.refresh()
  // The late request has to be out before the user changes, or the rejection set up next would go
  // to it instead of to the new user's request.
  await vi.waitFor(() => expect(projects).toHaveBeenCalledTimes(2))
  projects.mockRejectedValueOnce(new CollaborationServiceError('loginOver', { status: 401 }))
  identity.value = 'bea'
  // No wait in between: the list is emptied in the same step as the change of user.
  expect(list.entries.value).toEqual([])
  late.resolve({ items: [projectEntry(9)] })
  await refreshing
  await vi.waitFor(() => expect(list.authenticationRequired.value).toBe(true))
  expect(list.entries.value).toEqual([])
  identity.value = undefined
  expect(list).toMatchObject({ error: { value: '' }, refreshing: { value: false } })
})
