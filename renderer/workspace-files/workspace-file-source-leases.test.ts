/*
 * Checks how file panels share one directory watch and how its changes reach the lists. Each test
 * runs on fake timers, with a scripted bridge where a watch is wanted, and reads the outcome from
 * the commands sent and the lists invalidated. The last test goes straight to the watch itself.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { installDesktopBridge } from '../shell/bridge/desktop-bridge.fixture.ts'
import { createFileQueryContext } from './file-query-context.ts'
import type { FileQueryBinding } from './file-query-controller.ts'
import { CONVERSATION, scriptFilePort, WORKSPACE } from './file-port.fixture.ts'
import { watchWorkspaceDirectoryChanges } from './workspace-directory-watch.ts'
import { acquireWorkspaceFileSourceLease } from './workspace-file-source-leases.ts'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

const change = (watcherId: string) => ({ watcherId, changeType: 'modified', path: `${WORKSPACE.path}/a`, name: 'a' })
const targets = [WORKSPACE.runtimeScopeId, 'another'].map((workspace_id) => ({ workspace_id }))
const conversations = [CONVERSATION, 'second', 'third'].map((conversation_id) => ({ conversation_id }))

/** A context that notes which lists each invalidation means. */
function createContext() {
  const context = createFileQueryContext(scriptFilePort().port)
  context.reset('mara')
  const invalidated: string[][] = []
  // Takes the place of the real invalidation. It runs the given matcher over five bindings, two
  // workspaces and three conversations, and notes the ids of those it accepts, so each call adds
  // one array.
  vi.spyOn(context, 'invalidate').mockImplementation((matches) => {
    const bindings = [...targets, ...conversations].map((target): FileQueryBinding => ({
      partition: 'mara',
      target,
      query: { scope: 'project' },
    }))
    invalidated.push(bindings.filter(matches).map(({ target }) => target.workspace_id ?? target.conversation_id))
  })
  return { context, invalidated }
}

test('panels on one folder share a watch, and a change reaches the lists of all of them', async () => {
  const { calls, emit } = installDesktopBridge(({ command }) => (command === 'watch_workspace_directory' ? 'w1' : true))
  const { context, invalidated } = createContext()
  const receive = vi.fn()
  // The third panel has no conversation. It still receives changes, but adds no list of its own to
  // those invalidated.
  const releases = [CONVERSATION, 'second', ''].map((id) =>
    acquireWorkspaceFileSourceLease(context, WORKSPACE, id, receive),
  )
  await vi.runAllTimersAsync()
  // Changes of all watchers come under the same event name, so one with a foreign id must have no
  // effect.
  emit('workspace-file-change', change('somebody else’s'))
  expect(invalidated).toEqual([])
  emit('workspace-file-change', change('w1'))
  // Three leases cause a single invalidation, which covers the workspace and both conversations.
  // 'another' and 'third' belong to no lease and are left out.
  expect(invalidated).toEqual([[WORKSPACE.runtimeScopeId, CONVERSATION, 'second']])
  expect(receive.mock.calls).toEqual(Array(3).fill([change('w1')]))

  // Each lease is released twice. The second time must not count, and the watch is stopped just
  // once.
  for (const release of [...releases, ...releases]) release()
  emit('workspace-file-change', change('w1'))
  await vi.runAllTimersAsync()
  expect(invalidated).toHaveLength(1)
  const scope = { workspacePath: WORKSPACE.path }
  expect(calls).toEqual([
    { command: 'watch_workspace_directory', payload: scope },
    { command: 'stop_watching', payload: { watcherId: 'w1' } },
  ])
})

test('a watch that starts too late is stopped', async () => {
  // Held open, so that the context is reset while the watch is still starting.
  const started = Promise.withResolvers<string>()
  const { calls } = installDesktopBridge(({ command }) => (command === 'stop_watching' ? true : started.promise))
  const { context } = createContext()
  acquireWorkspaceFileSourceLease(context, WORKSPACE, CONVERSATION, () => {})
  context.reset('tom')
  // The id arrives when nobody wants the watch any more. It has to be stopped all the same, or it
  // would go on in the shell.
  started.resolve('w1')
  await vi.runAllTimersAsync()
  expect(calls.map(({ command }) => command)).toEqual(['watch_workspace_directory', 'stop_watching'])
})

// No bridge is installed in this test, so the lists are refreshed by time alone: twice within the
// first minute, and not again after the release.
test('without a watch the lists are read again from time to time', async () => {
  const { context, invalidated } = createContext()
  const release = acquireWorkspaceFileSourceLease(context, WORKSPACE, CONVERSATION, () => {})
  await vi.advanceTimersByTimeAsync(60_000)
  expect(invalidated).toHaveLength(2)
  release()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(invalidated).toHaveLength(2)
  // Without a scope id, acquiring and releasing must still not throw.
  acquireWorkspaceFileSourceLease(context, { ...WORKSPACE, runtimeScopeId: '' }, CONVERSATION, () => {})()
})

test('no change is lost before the id of the watch has arrived', async () => {
  const { emit } = installDesktopBridge(({ command }) => {
    // Sent while the command is being answered, so the change arrives before the caller can know
    // the id 'w1'.
    if (command === 'watch_workspace_directory') emit('workspace-file-change', change('w1'))
    return 'w1'
  })
  const onChange = vi.fn()
  // The spaces around the path are trimmed before it is used; a path of nothing but spaces is
  // rejected, as the last line shows.
  const watch = await watchWorkspaceDirectoryChanges(` ${WORKSPACE.path} `, onChange)
  expect(onChange.mock.calls).toEqual([[change('w1')]])
  await watch.stop()
  // The listener is gone after the stop, so the count stays at one even though the id matches.
  emit('workspace-file-change', change('w1'))
  expect(onChange).toHaveBeenCalledOnce()
  await expect(watchWorkspaceDirectoryChanges(' ', onChange)).rejects.toThrow('工作区路径为空，无法启动监听')
})
