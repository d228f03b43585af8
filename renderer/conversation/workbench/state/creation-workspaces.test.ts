/*
 * Takes the workspace mutations of a new task through adding, removing and a failed removal. A
 * fake runtime keeps the folders in one list that its methods change, and answers fresh options
 * from it, so each step builds on the one before.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, ref, shallowRef } from 'vue'
import type { ConversationCreationOptions } from '../../../agent-runtime/open-conversation/creation-options.ts'
import { useConversationCreationWorkspaceMutations } from './use-creation-selection.ts'

const folder = (id: string) => ({ id, name: id, path: `/${id}`, runtimeScopeId: id, removable: id !== 'home' })

test('folders come and go for a new task, and what else was chosen stays', async () => {
  let listed = ['home', 'roof']
  const optionsFor = (workspaceId = '') =>
    ({
      workspaces: listed.map(folder),
      workspaceId: listed.includes(workspaceId) ? workspaceId : 'home',
      permission: 'ask',
    }) as Partial<ConversationCreationOptions> as ConversationCreationOptions
  // Starts with "full" where the runtime answers "ask", so the last check shows that fresh options
  // don't replace the permission.
  const creation = shallowRef<ConversationCreationOptions | undefined>({ ...optionsFor('roof'), permission: 'full' })
  const runtime = {
    addWorkspace: async () => (listed.push('site'), folder('site')),
    removeWorkspace: async (id: string) => void (listed = listed.filter((each) => each !== id)),
    creationOptions: async ({ workspaceId }: { workspaceId?: string } = {}) => optionsFor(workspaceId),
    rememberWorkspace: vi.fn(),
  }
  const errorMessage = ref('')
  const mutations = effectScope().run(() =>
    useConversationCreationWorkspaceMutations({ creation, runtime, errorMessage }),
  )!
  const state = () => [creation.value!.workspaces.map(({ id }) => id).join(), creation.value!.workspaceId]

  await mutations.add()
  expect(state()).toEqual(['home,roof,site', 'site'])
  await mutations.remove('roof')
  expect(state()).toEqual(['home,site', 'site'])
  // Removing roof left the choice alone. Site is the chosen one, so the choice moves to home and
  // is remembered.
  await mutations.remove('site')
  expect([...state(), creation.value!.permission]).toEqual(['home', 'home', 'full'])
  expect(runtime.rememberWorkspace).toHaveBeenLastCalledWith('home')

  runtime.removeWorkspace = () => Promise.reject(new Error('The disk is full'))
  // The failure ends up in the message and isn't thrown, and pending is released.
  await mutations.remove('home')
  expect([errorMessage.value, mutations.pending.value]).toEqual(['The disk is full', false])
})
