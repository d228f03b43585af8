import { mkdir, mkdtemp, rename, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { WorkspaceCatalogChange, WorkspaceRecord } from '@quillstead/types/workspace-files'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { registerDomainFallbackCommands } from '../commands/domain-fallbacks.ts'
import { createCommandRegistry } from '../registry/command-registry.ts'
import { closeAllStateDbs } from '../state/quillstead-state-db.ts'
import { createQuillsteadWorkspaceDomain } from './quillstead-workspace-domain.ts'
import { commandRequiresWorkspaceRootReconciliation } from './workspace-catalog-coordinator.ts'

let root = ''
const at = (name: string) => path.join(root, name)

beforeEach(async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  root = await mkdtemp(path.join(tmpdir(), 'catalog-'))
  // The default workspace's folder isn't made here, only the two that tests register.
  for (const name of ['a', 'b']) await mkdir(at(name))
})

afterEach(async () => {
  // The database file lies below root, and an open file can't be removed on every platform, so it
  // is closed first.
  await closeAllStateDbs()
  vi.restoreAllMocks()
  await rm(root, { recursive: true })
})

/** The commands over a real catalog, and a device that only counts its restarts. */
function createCatalog() {
  const domain = createQuillsteadWorkspaceDomain({
    defaultWorkspaceDir: () => at('default'),
    stateDbPath: () => at('state.db'),
  })
  const events: WorkspaceCatalogChange[] = []
  // Tests flip these switches between calls to choose how the next restart goes.
  const device = { isRunning: true, isBusy: false, failsToStart: false, restarts: 0 }
  /** Delays the lists that are about to be published. */
  const publishing = { pause: async () => {} }
  const registry = createCommandRegistry()
  registerDomainFallbackCommands(registry, {
    quillsteadWorkspaceDomain: {
      handleCommand: domain.handleCommand,
      async listWorkspaces(options) {
        const workspaces = await domain.listWorkspaces(options)
        // The coordinator's look at the catalog before a change passes ensureDefault: false and is
        // never held up. The pause comes after the read, so a delayed list is already fixed and
        // can grow stale.
        if (options?.ensureDefault !== false) await publishing.pause()
        return workspaces
      },
    },
    agentRuntimeDeviceCommands: {
      async mutateDeviceProcessBootstrap(mutation) {
        // A busy device refuses before the mutation runs, whereas a failing start comes after it,
        // when the change is already stored.
        if (device.isBusy) throw new Error('tasks are running')
        const value = await mutation()
        if (device.failsToStart) throw new Error('the device does not start')
        if (device.isRunning) device.restarts += 1
        return { value, runtimeReloaded: device.isRunning }
      },
    },
    emitToRenderer: (_event, change) => events.push(change as WorkspaceCatalogChange),
  })
  return {
    device,
    publishing,
    call: (command: string, payload?: object) => registry.dispatch(`quillstead_workspace_${command}`, payload),
    // Shortens each event to revision, activation and folder names: root/default and root/a become
    // "default,a".
    published: () =>
      events.map(({ revision, runtimeActivation, workspaces }) => [
        revision,
        runtimeActivation,
        workspaces.map(({ path }) => path.slice(root.length + 1)).join(),
      ]),
  }
}

test('the device hears of a new folder once, and every window gets the catalog', async () => {
  const { call, device, published } = createCatalog()
  await call('default')
  await call('default')
  // The first call creates the default workspace and restarts the device; the second finds it and
  // only publishes.
  expect(device.restarts).toBe(1)
  expect(await call('register', { path: at('a') })).toMatchObject({ path: at('a') })
  await call('list')
  device.isRunning = false
  await call('register', { path: at('b') })
  // Still 2, from the default and "a": a stopped device isn't restarted for "b", so that event
  // says 'next-start'. The list command publishes nothing.
  expect(device.restarts).toBe(2)
  expect(published()).toEqual([
    [1, 'current', 'default'],
    [2, 'current', 'default'],
    [3, 'current', 'default,a'],
    [4, 'next-start', 'default,a,b'],
  ])
})

test('a folder that is no longer at its place is marked, until the user says where it is', async () => {
  const { call, device } = createCatalog()
  const { id } = (await call('register', { path: at('a') })) as WorkspaceRecord
  await rename(at('a'), at('elsewhere'))
  const marks = async () => ((await call('list')) as WorkspaceRecord[]).map(({ isMissing }) => isMissing)
  // The default workspace comes first in the list, the moved folder second.
  expect(await marks()).toEqual([undefined, true])
  await call('relocate', { workspaceId: id, path: at('elsewhere') })
  expect(await marks()).toEqual([undefined, undefined])
  // One restart for registering and one for relocating; listing causes none.
  expect(device.restarts).toBe(2)
})

test('a refused change changes nothing, and a device that fails over it is told with the catalog', async () => {
  const { call, device, published } = createCatalog()
  device.isBusy = true
  await expect(call('register', { path: at('a') })).rejects.toThrow('tasks are running')
  expect(published()).toEqual([])
  device.isBusy = false
  device.failsToStart = true
  await expect(call('register', { path: at('b') })).rejects.toThrow('the device does not start')
  // The refused "a" is absent and used up no revision, while "b" stays registered although its
  // call was rejected.
  expect(published()).toEqual([[1, 'failed', 'default,b']])
})

test('of two changes at once the later event has the later catalog', async () => {
  const { call, publishing, published } = createCatalog()
  let resume = () => {}
  const firstIsRead = new Promise<void>((isRead) => {
    publishing.pause = async () => {
      // Only the first publication waits; the second one finds a pause that does nothing.
      publishing.pause = async () => {}
      isRead()
      await new Promise<void>((resolve) => (resume = resolve))
    }
  })
  const first = call('register', { path: at('a') })
  await firstIsRead
  const second = call('register', { path: at('b') })
  // Gives the second change time to be stored while the first list is held. Without the queue, its
  // newer list would go out first and the stale "default,a" would follow.
  await new Promise((resolve) => setTimeout(resolve, 50))
  resume()
  await Promise.all([first, second])
  expect(published()).toEqual([
    [1, 'current', 'default,a'],
    [2, 'current', 'default,a,b'],
  ])
})

// For resolve, a matching id settles the question even beside an unknown path. Otherwise one
// unknown path of the two is enough for a restart, and without a path there is nothing to
// register. "/known/x/.." counts as known because paths are resolved before they are compared.
test.each([
  ['default', {}, false],
  ['register', { path: '/known' }, true],
  ['resolve', {}, false],
  ['resolve', { workspaceId: 'scope' }, false],
  ['resolve', { workspaceId: 'id', path: '/new' }, false],
  // The domain knows no scope ids, and registers the path.
  ['resolve', { workspaceId: 'scope', path: '/new' }, true],
  ['resolve', { workspace_id: 'unknown', workspace_path: '/known/x/..' }, false],
  ['resolve', { path: '/known', workspacePath: '/new' }, true],
  ['resolve', { path: '/new', workspacePath: '/known' }, true],
])('%s of %j needs a restart: %s', (command, payload, expected) => {
  const known = { id: 'id', runtimeScopeId: 'scope', path: '/known', kind: 'default' } as WorkspaceRecord
  expect(commandRequiresWorkspaceRootReconciliation(`quillstead_workspace_${command}`, payload, [known])).toBe(expected)
})
