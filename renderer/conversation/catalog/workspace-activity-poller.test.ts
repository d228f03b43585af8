import type { WorkspaceActivityPage } from '@quillstead/types/workspace-activity'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { idOf } from './catalog.fixture.ts'
import { useWorkspaceActivity } from './use-workspace-activity.ts'
import { WorkspaceActivityPoller, type WorkspaceActivityPort } from './workspace-activity-poller.ts'

const workspaceActivity = vi.fn<WorkspaceActivityPort['workspaceActivity']>()
const pageOf = (ids: readonly string[], unread = '1'): WorkspaceActivityPage => ({
  snapshot_position: '1',
  workspaces: ids.map((workspace_id) => ({
    workspace_id,
    active_executions: '0',
    action_required: '0',
    unread,
    pending_projections: '0',
    latest_unread_outcome: null,
  })),
})
const ids = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => idOf(from + index))

beforeEach(() => {
  vi.useFakeTimers()
  workspaceActivity.mockReset().mockImplementation(async (asked) => pageOf(asked))
})
afterEach(() => vi.useRealTimers())

const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)

test('asks for a hundred workspaces at a time, every 15 seconds and soon after changes', async () => {
  const poller = new WorkspaceActivityPoller({ workspaceActivity })
  const published = vi.fn()
  poller.subscribe(() => published(poller.getSnapshot().rows.size))
  poller.setScope('mara', ids(0, 250))
  await pass(0)
  expect(workspaceActivity.mock.calls.map(([asked]) => asked.length)).toEqual([100, 100, 50])
  expect(new Set(published.mock.calls.flat())).toEqual(new Set([0, 250]))
  expect(poller.getSnapshot()).toMatchObject({ connection: 'fresh', running: false, refreshedAt: Date.now() })

  for (let call = 0; call < 10; call++) poller.invalidate()
  await pass(100)
  expect(workspaceActivity).toHaveBeenCalledTimes(6)
  await pass(15_000)
  expect(workspaceActivity).toHaveBeenCalledTimes(9)
  poller.dispose()
  await pass(60_000)
  expect(workspaceActivity).toHaveBeenCalledTimes(9)
})

test('what changes during a fetch is asked for right after it', async () => {
  const answer = Promise.withResolvers<WorkspaceActivityPage>()
  workspaceActivity.mockReturnValueOnce(answer.promise)
  const poller = new WorkspaceActivityPoller({ workspaceActivity })
  poller.setScope('mara', [idOf(1)])
  poller.invalidate()
  void poller.refresh()
  answer.resolve(pageOf([idOf(1)], '2'))
  await pass(99)
  expect(workspaceActivity).toHaveBeenCalledOnce()
  await pass(1000)
  expect(workspaceActivity).toHaveBeenCalledTimes(2)
})

test('keeps what is known of a workspace for the same user only', async () => {
  const poller = new WorkspaceActivityPoller({ workspaceActivity })
  const known = () => [...poller.getSnapshot().rows.keys()]
  poller.setScope('mara', ids(1, 3))
  await pass(0)
  const late = Promise.withResolvers<WorkspaceActivityPage>()
  workspaceActivity.mockReturnValue(late.promise)
  poller.setScope('mara', ids(2, 4))
  expect([known(), poller.getSnapshot().connection]).toEqual([[idOf(2)], 'stale'])
  poller.setScope('lin', ids(2, 4))
  late.resolve(pageOf(ids(2, 4)))
  expect(known()).toEqual([])
  poller.setScope('lin', [])
  expect(poller.getSnapshot()).toMatchObject({ connection: 'fresh', running: false })
  await pass(60_000)
  expect([known(), workspaceActivity.mock.calls.length]).toEqual([[], 3])
})

test('a broken answer empties the rows', async () => {
  const poller = new WorkspaceActivityPoller({ workspaceActivity })
  poller.setScope('mara', ids(1, 3))
  await pass(0)
  workspaceActivity.mockResolvedValueOnce(pageOf(ids(1, 3).toReversed()))
  await poller.refresh()
  expect(poller.getSnapshot()).toMatchObject({ connection: 'degraded', refreshedAt: null, rows: new Map() })
})

test('follows changes, and does so anew after their stream has ended', async () => {
  let tell = Promise.withResolvers<void>()
  const changes = vi.fn(async function* () {
    await tell.promise
    yield undefined
  })
  const poller = new WorkspaceActivityPoller({ workspaceActivity }, { changes })
  poller.setScope('mara', [idOf(1)])
  await pass(0)
  tell.resolve()
  tell = Promise.withResolvers()
  await pass(100)
  expect([workspaceActivity.mock.calls.length, changes.mock.calls.length]).toEqual([2, 2])
  tell.reject(new Error('Gone'))
  await pass(0)
  expect(poller.getSnapshot()).toMatchObject({ connection: 'degraded', rows: new Map([[idOf(1), expect.anything()]]) })
  poller.dispose()
})

test('whoever comes back to the window sees what is new', async () => {
  const identity = ref<string>()
  const scope = effectScope()
  const activity = scope.run(() =>
    useWorkspaceActivity({
      port: { workspaceActivity },
      identity: () => identity.value,
      ids: () => [idOf(1)],
      intervalMs: 60_000,
    }),
  )!
  window.dispatchEvent(new Event('focus'))
  await pass(0)
  expect(workspaceActivity).not.toHaveBeenCalled()
  identity.value = 'mara'
  await pass(0)
  expect([activity.rows.value.size, activity.connection.value]).toEqual([1, 'fresh'])

  window.dispatchEvent(new Event('focus'))
  await pass(59_000)
  expect(workspaceActivity).toHaveBeenCalledOnce()
  window.dispatchEvent(new Event('online'))
  window.dispatchEvent(new Event('online'))
  await pass(0)
  expect(workspaceActivity).toHaveBeenCalledTimes(2)
  scope.stop()
  window.dispatchEvent(new Event('online'))
  await pass(60_000)
  expect(workspaceActivity).toHaveBeenCalledTimes(2)
})
