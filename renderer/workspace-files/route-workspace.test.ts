/*
 * Checks which workspace a route leads to, with a scripted shell that knows just two of them. The
 * tests share the browser's local storage, in which the remembered workspace and the hidden paths
 * are kept, so it is emptied before each one. A route counts first, then the remembered workspace,
 * then the default one, and a folder that the shell doesn't list is passed over.
 */
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { beforeEach, expect, test, vi } from 'vitest'
import { installDesktopBridge } from '../shell/bridge/desktop-bridge.fixture.ts'
import { WORKSPACE } from './file-port.fixture.ts'
import { hiddenWorkspacePaths, subscribeHiddenWorkspacePaths } from './hidden-workspace-paths.ts'
import { rememberedWorkspace } from './remembered-workspace.ts'
import { resolveRouteWorkspaceContext } from './route-workspace.ts'

const home: WorkspaceRecord = { ...WORKSPACE, id: 'home', path: '/home/mara/workspace', kind: 'default' }
const garden: WorkspaceRecord = { ...WORKSPACE, id: 'garden', path: '/home/mara/garden' }

beforeEach(() => localStorage.clear())

/** A shell that knows the default workspace and the garden. */
function installShell() {
  const answers: Record<string, unknown> = {
    quillstead_workspace_list: [home, garden],
    quillstead_workspace_default: home,
  }
  return installDesktopBridge(({ command }) => answers[command])
}

// In the second row the blank id is trimmed to nothing, and of the two paths the first counts;
// without its last slash it equals the garden's. In the third row no workspace lies at /home, so
// the default one steps in, yet the source stays 'route'.
test.each([
  [{ workspaceId: 'garden', session_id: 'c1' }, garden, { sessionId: 'c1' }],
  [{ workspace_id: ' ', workspace_path: ['/home/mara/garden/', '/b'] }, garden, {}],
  [{ workspace_path: '/home' }, home, {}],
])(
  'the route %j names one of the known workspaces, or leads to the default one',
  async (routeQuery, workspace, context) => {
    const { calls } = installShell()
    // Something is remembered as well, so that the source shows that the route goes first.
    rememberedWorkspace.remember(WORKSPACE)
    expect(await resolveRouteWorkspaceContext({ routeQuery })).toEqual({ ...context, workspace, source: 'route' })
    expect(calls.map(({ command }) => command)).not.toContain('quillstead_workspace_resolve')
  },
)

test('without one it is where the user was last, but a folder that was taken away doesn’t come back', async () => {
  const { calls } = installShell()
  expect(await resolveRouteWorkspaceContext()).toEqual({ workspace: home, source: 'default-workspace' })
  // No workspace has this id, so the garden is found by its path, once the slash at the end is
  // dropped.
  rememberedWorkspace.remember({ id: 'older id', path: '/home/mara/garden/' })
  expect(await resolveRouteWorkspaceContext()).toEqual({ workspace: garden, source: 'remembered-workspace' })
  hiddenWorkspacePaths.hide(garden.path)
  expect(rememberedWorkspace.read()).toBeUndefined()
  hiddenWorkspacePaths.unhide(garden.path)
  // The shell doesn't list this one, so the lookup finds nothing and the default follows.
  rememberedWorkspace.remember(WORKSPACE)
  expect(await resolveRouteWorkspaceContext()).toMatchObject({ source: 'default-workspace' })
  expect(calls.map(({ command }) => command)).not.toContain('quillstead_workspace_resolve')
})

test('workspaces are hidden in every window, all but the default one', () => {
  const listener = vi.fn()
  const stop = subscribeHiddenWorkspacePaths(listener)
  // Spaces around the path go, backslashes become slashes, doubled ones shrink to one and the last
  // is dropped: C:/mara/garden.
  hiddenWorkspacePaths.hide(' C:\\mara\\\\garden\\ ')
  hiddenWorkspacePaths.hide(home.path)
  expect(listener).toHaveBeenLastCalledWith({ hiddenPaths: ['C:/mara/garden', home.path] })
  // The default workspace still shows although its path is in the hidden list.
  expect(hiddenWorkspacePaths.visible([home, { ...garden, path: 'C:/mara/garden' }, garden])).toEqual([home, garden])

  const [key = ''] = Object.keys(localStorage)
  // A window gets no storage event for its own writes, so the test sends those that a write in
  // another window would cause. Of the stored list, '/x/' becomes '/x' and the number is dropped.
  localStorage.setItem(key, JSON.stringify({ hiddenPaths: ['/x/', 7] }))
  window.dispatchEvent(new StorageEvent('storage', { key: 'another' }))
  // Both calls come from hiding; the event for another key adds none.
  expect(listener).toHaveBeenCalledTimes(2)
  window.dispatchEvent(new StorageEvent('storage', { key }))
  expect(listener).toHaveBeenLastCalledWith({ hiddenPaths: ['/x'] })
  stop()
  expect(hiddenWorkspacePaths.unhide('/x')).toEqual([])
  expect(listener).toHaveBeenCalledTimes(3)
})
