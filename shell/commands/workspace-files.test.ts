/*
 * Checks how the workspace file commands find the workspace that a payload names, which commands
 * they serve, and what happens when the registry of workspaces gives no usable answer. Each test
 * case opens its own room from the fixture, so changes to the registered workspaces stay within
 * it.
 */
import { mkdir } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { QUILLSTEAD_MAIN_EXACT_COMMAND_GROUPS } from '../registry/command-families.ts'
import { createWorkspaceRoom } from '../workspace-files/workspace-files.fixture.ts'

const unknown = (field: string) => `${field} must reference a registered workspace`

// Ids are trimmed but keep their case. Paths are normalised, so `/notes/./sub/../` means `/notes`,
// yet a folder inside a workspace does not count as that workspace. When two fields are given,
// both must lead to the same one.
test.each([
  [{ workspace_id: 'notes' }, 'notes'],
  [{ workspaceId: ' notes ' }, 'notes'],
  [{ workspacePath: '/notes/./sub/../' }, 'notes'],
  [{ workspace_root: 'workspace' }, 'default'],
  [{ workspace_path: '/home/Quillstead/workspace' }, 'default'],
  [{ workspace_path: '/data/workspace' }, 'previous'],
  [{ workspace_id: 'notes', workspace_path: '/notes' }, 'notes'],
  [{ workspace_id: 'notes', workspace_path: '/elsewhere' }, unknown('workspace_path')],
  [
    { workspace_id: 'notes', workspace_root: 'workspace' },
    'workspace identity fields must reference the same workspace',
  ],
  [{ workspace_id: 'Notes' }, unknown('workspace_id')],
  [{ workspace_path: '/NOTES' }, unknown('workspace_path')],
  [{ workspace_path: '/notes/sub' }, unknown('workspace_path')],
  [
    { workspace_id: ' ' },
    'workspace_root|workspaceRoot|workspaceId|workspace_id|workspacePath|workspace_path is required',
  ],
])('%j gets to one registered workspace, or nowhere: %s', async (payload, expected) => {
  const { folder, registered, call } = await createWorkspaceRoom()
  const places = { notes: '/notes', default: '/default', previous: '/data/workspace' }
  // Changes the array in place, because the room has to see the new entries; assigning a new array
  // would not reach it.
  registered.splice(0, 1, ...Object.entries(places).map(([id, place]) => ({ id, path: folder + place })))
  for (const workspace of registered) await mkdir(workspace.path, { recursive: true })

  // Moves absolute paths into the room's folder: `/notes/sub` becomes that folder followed by
  // `/notes/sub`, while ids and relative names stay as written.
  const named = Object.entries(payload).map(([field, value]) => [field, value.replace(/^\//, `${folder}/`)])
  // The row is spread last, so its own `workspace_id` replaces the undefined one, and rows that
  // name only a path send no id.
  const answer = await call('workspace_list_directory', { workspace_id: undefined, ...Object.fromEntries(named) })
  // A refusal is plain text without a `workspacePath`, so no workspace is found and the text
  // itself is compared.
  expect(registered.find(({ path }) => path === answer.workspacePath)?.id ?? answer).toBe(expected)
})

test('every known command is served', async () => {
  const { registry } = await createWorkspaceRoom()
  const group = QUILLSTEAD_MAIN_EXACT_COMMAND_GROUPS.find(({ label }) => label === 'workspace-files')
  // Compares the order as well, so the commands must be listed in the order of the group.
  expect(registry.listCommands().exactCommands).toEqual(group?.commands)
})

test('a broken registry of workspaces opens nothing', async () => {
  // The domain claims to have handled the request but gives null in place of workspaces; the
  // command must then answer with a message and not fall back to some folder.
  const { call } = await createWorkspaceRoom({
    quillsteadWorkspaceDomain: { handleCommand: async () => ({ handled: true, value: null }) },
  })
  expect(await call('workspace_list_file_tree')).toBe('工作区注册表不可用')
})
