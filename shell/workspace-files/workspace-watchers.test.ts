/*
 * Tests watching on two levels. Some tests edit real files and wait for the changes that the room
 * collects; the others pass in their own watch functions, to bring about a slow set-up, a system
 * without free watches and an edit during set-up. Changes arrive at no fixed time, so most checks
 * retry until they hold.
 */
import { type FSWatcher, writeFileSync } from 'node:fs'
import { EventEmitter } from 'node:events'
import { appendFile, rename, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { watchDirectoryTree } from './directory-watch.ts'
import { createWorkspaceRoom } from './workspace-files.fixture.ts'
import { createWorkspaceWatchers } from './workspace-watchers.ts'

test('changes reach the windows as they come, in new and renamed folders too', async () => {
  const { at, write, call, changes } = await createWorkspaceRoom()
  await write({ 'docs/a.md': '', 'docs/docs': '' })
  const watcherId = await call('watch_workspace_directory')
  // Empties the list before acting, so an earlier change of the same name can't satisfy the wait.
  // Other names may come along with the expected one.
  const seen = async (name: string, action: () => Promise<unknown>) => {
    changes.length = 0
    await action()
    await vi.waitFor(() => expect(changes.map((change) => change.name)).toContain(name), { interval: 5 })
  }
  await seen('docs/a.md', () => appendFile(at('docs/a.md'), 'x'))
  expect(changes[0]).toEqual({
    watcherId,
    changeType: 'modified',
    path: at('docs/a.md'),
    name: 'docs/a.md',
    timestamp: expect.stringMatching(/Z$/),
  })
  // Saves by replacing the file, as many editors do. It is repeated because a watch tied to the
  // replaced file would fall silent after the first round.
  for (let save = 0; save < 3; save += 1) {
    await seen('docs/a.md', async () => {
      await writeFile(at('docs/a.tmp'), 'y')
      await rename(at('docs/a.tmp'), at('docs/a.md'))
    })
  }
  // A file with the same name as its folder must still be reported under its full path.
  await seen('docs/docs', () => rm(at('docs/docs')))
  await seen('new/deep/er/b.md', () => write({ 'new/deep/er/b.md': '' }))
  // Only the top folder moves, yet the file deep inside must be reported under its new path, and
  // the next step shows that it is still watched there.
  await seen('other/deep/er/b.md', () => rename(at('new'), at('other')))
  await seen('other/deep/er/b.md', () => appendFile(at('other/deep/er/b.md'), 'x'))
  await seen('other', () => rm(at('other'), { recursive: true }))
  // A removed folder may report its own name through its own watch; joined to its path, that would
  // give a file that never existed.
  expect(changes.map((change) => change.name)).not.toContain('other/other')

  expect(await call('stop_watching', { watcherId })).toBe(true)
  // The watcher is gone after the first stop, so its id is unknown now.
  expect(await call('stop_watching', { watcher_id: watcherId })).toBe(false)
  changes.length = 0
  await appendFile(at('docs/a.md'), 'x')
  // The absence of a change can't be waited for, so this gives a stray one some time to arrive.
  await sleep(50)
  expect(changes).toEqual([])
})

test('an edit deep in the workspace is reported when it comes right after the answer', async () => {
  const { at, write, call, changes } = await createWorkspaceRoom()
  await write({ 'a/b/c/d.md': '' })
  await call('watch_workspace_directory')
  // Written synchronously, so nothing else can run between the answer and the edit: the watch must
  // stand already.
  writeFileSync(at('a/b/c/d.md'), 'x')
  await vi.waitFor(() => expect(changes.map((change) => change.name)).toContain('a/b/c/d.md'))
})

test('a watch that takes long to set up answers early, and assumes a change once it stands', async () => {
  // Stays pending until the test resolves it, so both waits below end by the limit of 5 ms.
  const setUp = Promise.withResolvers<void>()
  const names: string[] = []
  const watchers = createWorkspaceWatchers({
    workspaceRootOf: () => path.resolve('/project'),
    emitToRenderer: (_event, change) => names.push((change as { name: string }).name),
    now: () => '',
    watchDirectory: () => ({ ready: setUp.promise, close: () => {} }),
    longestWaitMs: 5,
  })
  const [open, closed] = [watchers.watchWorkspaceDirectory({}), watchers.watchWorkspaceDirectory({})]
  await Promise.all([watchers.whenWatching(open), watchers.whenWatching(closed)])
  // Closed before its set-up ends, so this watcher must not report the assumed change.
  watchers.closeWorkspaceWatcher(closed)
  expect(names).toEqual([])
  setUp.resolve()
  // The watcher hooked onto this same promise earlier, so its callback has run by the time the
  // test goes on.
  await setUp.promise
  // One change, from the open watcher; the empty name stands for the root and is shown as its base
  // name.
  expect(names).toEqual(['project'])
})

test('a missing workspace can not be watched', async () => {
  const { at, call } = await createWorkspaceRoom()
  await rm(at(), { recursive: true })
  await expect(call('watch_workspace_directory')).rejects.toMatchObject({ code: 'ENOENT' })
})

test('when the system has no more watches, changes are assumed now and then', async () => {
  const { at, write } = await createWorkspaceRoom()
  await write({ 'a/x': '', 'b/x': '', 'c/x': '' })
  const open = new Set<string>()
  const watchFolder = (folderPath: string) => {
    // The root and its three folders need four watches, so the last one fails.
    if (open.size === 3) throw Object.assign(new Error('no more watches'), { code: 'ENOSPC' })
    open.add(folderPath)
    return Object.assign(new EventEmitter(), { close: () => open.delete(folderPath) }) as unknown as FSWatcher
  }
  const listener = { onChange: vi.fn<(name: string) => void>(), onError: vi.fn<(error: Error) => void>() }
  // The platform is fixed so that folders are watched one by one wherever the test runs.
  const watch = watchDirectoryTree(at(), listener, { platform: 'linux', watchFolder, assumeChangeEveryMs: 20 })
  await vi.waitFor(() => expect(listener.onError).toHaveBeenCalledOnce())
  // Forgets the calls made up to the error, so the two expected below are assumed changes.
  listener.onChange.mockClear()
  await vi.waitFor(() => expect(listener.onChange.mock.calls.slice(0, 2)).toEqual([[''], ['']]))
  // The folders' watches have been given back, and only the root's is left.
  expect([...open]).toEqual([path.join(at(), '')])
  watch.close()
  expect([...open]).toEqual([])
})

test('a folder that changes before it gets its own watch is reported', async () => {
  const { at, write } = await createWorkspaceRoom()
  await write({ 'docs/a.md': '', 'other/a.md': '' })
  // Sets the files made above apart in time from the start of the watch, since "other" must stay
  // unreported.
  await sleep(50)
  const names: string[] = []
  const watchFolder = (folderPath: string) => {
    // As if another program had been faster.
    if (folderPath === at('docs')) writeFileSync(at('docs/new.md'), '')
    // This watch never emits anything, so the report can't come from an event.
    return Object.assign(new EventEmitter(), { close: () => undefined }) as unknown as FSWatcher
  }
  const listener = { onChange: (name: string) => names.push(name), onError: vi.fn<() => void>() }
  const watch = watchDirectoryTree(at(), listener, { platform: 'linux', watchFolder })
  await watch.ready
  watch.close()
  // The folder is named, not the new file in it.
  expect(names).toEqual(['docs'])
})
