import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { beforeEach, expect, test } from 'vitest'
import { writeStoredSignIn } from '../../shell/session/stored-sign-in.ts'
import { WORKSPACE } from '../../workspace-files/file-port.fixture.ts'
import { hiddenWorkspacePaths } from '../../workspace-files/hidden-workspace-paths.ts'
import { ownWorkspaces } from './own-workspaces.ts'
import { rememberedWorkspace } from '../../workspace-files/remembered-workspace.ts'

const folder = (id: string, kind: WorkspaceRecord['kind'] = 'local'): WorkspaceRecord => {
  return { ...WORKSPACE, id, path: `/home/${id}`, runtimeScopeId: `scope of ${id}`, kind }
}
const [standard, house, garden, studio] = [
  folder('standard', 'default'),
  ...['house', 'garden', 'studio'].map((id) => folder(id)),
]
const registered = [standard, house!, garden!]

beforeEach(() => localStorage.clear())

const signIn = (id: string) => writeStoredSignIn({ user: { id } })
const offered = async (all: WorkspaceRecord[], worksIn = '') => {
  const own = await ownWorkspaces.of(all, async (scope) => scope === `scope of ${worksIn}`)
  return own.map(({ id }) => id)
}

test('the first account has what is there, and another what it adds and works in', async () => {
  localStorage.setItem('quillstead-remembered-workspace', JSON.stringify({ workspaceId: 'garden' }))
  signIn('ann')
  expect(rememberedWorkspace.read()?.workspaceId).toBe('garden')
  expect(await offered(registered)).toEqual(['standard', 'house', 'garden'])

  signIn('ben')
  expect(rememberedWorkspace.read()).toBeUndefined()
  expect(await offered(registered, 'house')).toEqual(['standard', 'house'])
  expect(await offered([...registered, studio!])).toEqual(['standard', 'house', 'studio'])
  rememberedWorkspace.remember(studio!)
  hiddenWorkspacePaths.hide(house!.path)

  signIn('ann')
  expect(await offered([...registered, studio!])).toEqual(['standard', 'house', 'garden'])
  expect(hiddenWorkspacePaths.read()).toEqual([])
  ownWorkspaces.add(studio!)
  expect(await offered([...registered, studio!])).toEqual(['standard', 'house', 'garden', 'studio'])
})

test('an account whose conversations can’t be asked for is asked about them again', async () => {
  signIn('ann')
  await offered(registered)
  signIn('ben')
  const unreachable = () => Promise.reject(new Error('The agent is not there'))
  expect(await ownWorkspaces.of(registered, unreachable)).toEqual([standard])
  expect(await offered(registered, 'garden')).toEqual(['standard', 'garden'])
})

test('what is found out slowly goes to whoever has asked, and takes nothing back that they add meanwhile', async () => {
  signIn('ann')
  await offered([...registered, studio!])

  async function askWhile(act: () => void): Promise<void> {
    const answer = Promise.withResolvers<boolean>()
    const asked = ownWorkspaces.of(registered, () => answer.promise)
    act()
    answer.resolve(true)
    await asked
  }
  signIn('ben')
  await askWhile(() => signIn('eve'))
  expect(await offered(registered)).toEqual(['standard'])

  signIn('ben')
  await askWhile(() => ownWorkspaces.add(studio!))
  expect(await offered([...registered, studio!])).toEqual(['standard', 'house', 'garden', 'studio'])
})

test('two entries for one folder are one', async () => {
  signIn('ann')
  expect(await offered([standard, house!, { ...garden!, path: `${house!.path}/` }])).toEqual(['standard', 'house'])
})
