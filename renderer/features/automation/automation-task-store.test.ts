/*
 * Tests the automation store against a fake client, so that its own handling of state is what
 * counts: clearing on a change of user, filtering and sorting, and what a failed or an empty load
 * leaves behind. Each test gets a new Pinia and a list call that resolves to the same three jobs.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test, vi } from 'vitest'
import { useAuthStore } from '../../shell/session/auth-store.ts'
import type { AutomationClient } from './automation-client.ts'
import type { AutomationJob } from './automation-records.ts'
import { useAutomationTaskStore } from './automation-task-store.ts'

const client = vi.hoisted(() => ({ listAutomationJobs: vi.fn(), enqueueAutomationJobNow: vi.fn() }))
vi.mock('./automation-client.ts', () => ({ createAutomationClient: () => client as Partial<AutomationClient> }))

/**
 * Creation times run 0, 1, 2 for b, a, c, so the order by time differs from the order by name.
 */
const jobs = ['b', 'a', 'c'].map(
  (name, index) =>
    ({
      id: name,
      name,
      enabled: name !== 'c',
      createdAtMs: index,
      payload: { kind: 'agentTask', prompt: 'Sort the post' },
    }) as AutomationJob,
)

beforeEach(() => {
  setActivePinia(createPinia())
  client.listAutomationJobs.mockReset().mockResolvedValue(jobs)
})

test('whoever signs in next sees nothing of the former user, not even what was still under way', async () => {
  const auth = useAuthStore()
  const signIn = (id: string) => auth.setAuth('access', { id, email: `${id}@x.test`, has_password: true }, 'refresh')
  signIn('mara')
  const tasks = useAutomationTaskStore()
  await tasks.refreshData()
  expect(tasks.jobs).toHaveLength(3)
  // Not awaited, so that the user changes while this load is still pending.
  const loading = tasks.refreshData()
  signIn('jonas')
  expect(tasks.jobs).toEqual([])
  await loading
  expect(tasks.jobs).toEqual([])
})

test('the list shows what the filters leave, in their order', async () => {
  const tasks = useAutomationTaskStore()
  await tasks.refreshData()
  const shown = (filters: object) => {
    Object.assign(tasks.filters, filters)
    return tasks.filteredJobs.map(({ name }) => name).join('')
  }
  expect(shown({})).toBe('cab')
  expect(shown({ sortBy: 'name', sortDir: 'asc' })).toBe('abc')
  // Filters add up from call to call. All three prompts match the trimmed, lower-cased query, and
  // only c is disabled.
  expect(shown({ enabled: 'disabled', query: ' SORT the ' })).toBe('c')
  expect(shown({ query: 'nothing like it' })).toBe('')
})

test('what a load has taken away isn’t asked for any more, and a failed load takes nothing away', async () => {
  const tasks = useAutomationTaskStore()
  await tasks.refreshData()
  client.listAutomationJobs.mockRejectedValueOnce(new Error('Gone'))
  await expect(tasks.refreshData()).rejects.toThrow('Gone')
  expect(tasks).toMatchObject({ error: 'Gone', loading: false })
  expect(tasks.jobs).toHaveLength(3)
  client.listAutomationJobs.mockResolvedValueOnce([])
  await tasks.refreshData({ silent: true })
  // The empty load removed the job, so runNow rejects before it reaches the client.
  await expect(tasks.runNow(jobs[0]!)).rejects.toThrow()
  expect(client.enqueueAutomationJobNow).not.toHaveBeenCalled()
})
