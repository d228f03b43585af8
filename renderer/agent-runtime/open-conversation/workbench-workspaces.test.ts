/*
 * Tests WorkbenchWorkspaces against in-memory ports, so that no shell or storage is needed. The
 * setup keeps hidden paths, owned ids and the remembered folder in closures, which the fakes read
 * anew on each call. A change made through one method therefore shows in the next offer. The tests
 * follow that state through selecting, removing, adding, creating and looking up by scope.
 */
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { expect, test, vi } from 'vitest'
import { setInterfaceLocale } from '../../shell/text/i18n.ts'
import type { RememberedWorkspace } from '../../workspace-files/remembered-workspace.ts'
import { WorkbenchWorkspaces } from './workbench-workspaces.ts'

/**
 * A single digit completes a canonical UUID, which forCreation insists on. Two digits would make
 * the last group too long.
 */
const scopeId = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`

function aWorkspace(id: string, digit: number, kind: WorkspaceRecord['kind'] = 'local'): WorkspaceRecord {
  return { id, name: id, path: `/${id}`, runtimeScopeId: scopeId(digit), kind, createdAt: '', updatedAt: '' }
}

const home = aWorkspace('home', 1, 'default')
const [site, notes] = [aWorkspace('site', 2), aWorkspace('notes', 3)]

/**
 * By default notes is registered but hidden, so the first offer holds home and site only. A folder
 * with the id `foreign` starts outside the user's own.
 */
function setUp({ registered = [home, site, notes], hidden = ['/notes'] } = {}) {
  let remembered: RememberedWorkspace | undefined
  const hiddenPaths = new Set(hidden)
  // Plays the user choosing notes: its path is unhidden as part of the choice, since add itself
  // doesn't unhide anything.
  const addWorkspace = vi.fn(async (): Promise<WorkspaceRecord | undefined> => {
    hiddenPaths.delete('/notes')
    return registered.find(({ path }) => path === '/notes')
  })
  const own = new Set(registered.filter(({ id }) => id !== 'foreign').map(({ id }) => id))
  const workspaces = new WorkbenchWorkspaces({
    client: {
      list: async () => registered,
      default: async () => home,
      // An unknown id resolves to home here instead of failing.
      resolve: async ({ workspaceId }) => registered.find(({ id }) => id === workspaceId) ?? home,
    },
    own: { of: async (all) => all.filter(({ id }) => own.has(id)), add: ({ id }) => void own.add(id) },
    addWorkspace,
    hiddenPaths: {
      hide: (path) => [...hiddenPaths.add(path)],
      // The comma expression deletes first and then spreads the set, so the answer is the list
      // without that path.
      unhide: (path) => [...(hiddenPaths.delete(path), hiddenPaths)],
      visible: (all) => all.filter(({ path }) => !hiddenPaths.has(path)),
    },
    remembered: {
      read: () => remembered,
      remember: ({ id, path }) => void (remembered = { workspaceId: id, workspacePath: path }),
    },
  })
  // Each call is a full offer, so it also remembers the folder that it selects.
  const offeredIds = async () => (await workspaces.offer()).workspaces.map(({ id }) => id)
  return { workspaces, addWorkspace, offeredIds }
}

test('offers the folder of the last time, as long as it is there', async () => {
  const { workspaces } = setUp()
  const selected = async (id?: string) => (await workspaces.offer(id)).selected.id
  expect(await selected()).toBe('home')
  expect(await selected(' site ')).toBe('site')
  expect(await selected()).toBe('site')
  // The id matches nothing now, so only the path can find the folder, and `/site/` has to equal
  // `/site` once both are normalized.
  workspaces.remember({ ...site, id: 'older-name', path: '/site/' })
  expect(await selected()).toBe('site')
  // Notes is registered but hidden. The refusal comes before anything is remembered, so site is
  // still the remembered folder afterwards.
  await expect(selected('notes')).rejects.toThrow('所选项目已不可用')
  await workspaces.remove('site')
  expect(await selected()).toBe('home')
})

test('a removed folder comes back when the user chooses it again', async () => {
  const { workspaces, addWorkspace, offeredIds } = setUp()
  // Nothing has been offered yet, so remove reads the list itself. Home is the default and stays.
  await workspaces.remove('home')
  await workspaces.remove('site')
  expect(await offeredIds()).toEqual(['home'])
  expect(await workspaces.add()).toEqual({ id: 'notes', name: 'notes', path: '/notes', removable: true })
  expect(await offeredIds()).toEqual(['home', 'notes'])
  addWorkspace.mockResolvedValueOnce(undefined)
  expect(await workspaces.add()).toBeUndefined()
  // With all three hidden nothing visible is left, and the default is offered in spite of being
  // hidden.
  expect(await setUp({ hidden: ['/home', '/site', '/notes'] }).offeredIds()).toEqual(['home'])
})

test('a removed folder comes back with a conversation that is begun there', async () => {
  const { workspaces, offeredIds } = setUp({ hidden: [] })
  await workspaces.remove('site')
  expect(await offeredIds()).toEqual(['home', 'notes'])
  // After the removal site is no longer among the offered, so this goes through resolve and then
  // unhides the path.
  expect((await workspaces.forCreation('site')).id).toBe('site')
  expect(await offeredIds()).toEqual(['home', 'site', 'notes'])
})

test('offers neither another account’s folder nor a missing one, unless the user asks for it', async () => {
  const registered = [home, { ...site, isMissing: true as const }, aWorkspace('foreign', 4)]
  const { workspaces, offeredIds } = setUp({ registered })
  expect(await offeredIds()).toEqual(['home'])
  // Asking by id makes the folder one of the user's own, which is why the next offer, without an
  // id, still lists it.
  expect((await workspaces.offer('foreign')).selected.id).toBe('foreign')
  expect(await offeredIds()).toEqual(['home', 'foreign'])
})

test('the default folder is called as in the sidebar, unless somebody has named it', async () => {
  await setInterfaceLocale('en-US')
  const { workspaces } = setUp()
  const nameOf = (workspace: WorkspaceRecord) => workspaces.describe(workspace).name
  const named = { ...home, name: 'Mine' }
  expect([home, named, site].map(nameOf)).toEqual(['Default workspace', 'Mine', 'site'])
})

test('finds the folder of a conversation, hidden or not', async () => {
  const { workspaces } = setUp()
  // Notes is hidden, yet found by its scope. The same call learns the default from the list, so
  // removable can be told without an offer.
  expect(workspaces.describe(await workspaces.ofConversation(scopeId(3)))).toMatchObject({
    id: 'notes',
    removable: true,
  })
  expect(workspaces.describe(await workspaces.ofConversation())).toMatchObject({ id: 'home', removable: false })
  const code = 'WORKSPACE_EXECUTION_SCOPE_UNAVAILABLE'
  await expect(workspaces.ofConversation(scopeId(9))).rejects.toMatchObject({ code })
  // The scope `site` is no UUID, so the folder is found but refused.
  const nameless = setUp({ registered: [{ ...site, runtimeScopeId: 'site' }] }).workspaces
  await expect(nameless.forCreation('site')).rejects.toMatchObject({ code: 'WORKSPACE_EXECUTION_SCOPE_INVALID' })
})
