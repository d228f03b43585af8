/*
 * Checks the paging, filtering and refusals of the local project directory with workspaces made up
 * from numbers. The number sets the id, name and scope together, so expected results can be read
 * off it. One changed field is enough to make a workspace invalid.
 */
import { uuid } from '@quillstead/agent-runtime-product-client/messages.fixture'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { expect, test } from 'vitest'
import { PRODUCT_CONTEXT } from '../../agent-runtime-device/product-port/port.fixture.ts'
import { localProjectDirectory } from './project-directory.ts'

/**
 * The path is there to be left out: the exact comparison below would fail if it came through.
 */
function workspace(number: number, change: object = {}): WorkspaceRecord {
  const record = { id: `w${number}`, name: `Work ${number}`, runtimeScopeId: uuid(number), path: '/secret' }
  return { ...record, ...change } as WorkspaceRecord
}

const list = (workspaces: WorkspaceRecord[], asked: object = {}, current = PRODUCT_CONTEXT) =>
  localProjectDirectory({
    context: PRODUCT_CONTEXT,
    // The same account as at the start, unless a test passes another.
    currentContext: () => current,
    listWorkspaces: async () => workspaces,
    ...asked,
  })

test('workspaces come in pages, without their paths', async () => {
  // Numbers 151 down to 101, so the list has to be sorted. The first page holds 101 to 150, and
  // only 151 remains for the second.
  const workspaces = Array.from({ length: 51 }, (_, index) => workspace(151 - index))
  const page = await list(workspaces)
  expect(page.items).toHaveLength(50)
  expect(page.nextAfter).toBe(uuid(150))
  expect(await list(workspaces, { after: page.nextAfter })).toEqual({
    items: [
      {
        ref: {
          kind: 'local',
          tenantId: PRODUCT_CONTEXT.actor.tenantId,
          workspaceId: uuid(151),
          deviceId: PRODUCT_CONTEXT.deviceId,
        },
        name: 'Work 151',
        selectionId: 'w151',
      },
    ],
    nextAfter: null,
  })
  expect((await list(workspaces, { workspaceId: uuid(120) })).items).toMatchObject([{ selectionId: 'w120' }])
  // An id that no workspace has gives an empty page, not an error.
  expect(await list(workspaces, { workspaceId: uuid(1) })).toEqual({ items: [], nextAfter: null })
})

test('a folder whose name has a tab in it stands among the others', async () => {
  const { items } = await list([workspace(1), workspace(2, { name: 'Offers\t2026\n' })])
  // The tab and the line break each become a space, and the one at the end isn't trimmed.
  expect(items.map(({ name }) => name)).toEqual(['Work 1', 'Offers 2026 '])
})

// A null position counts as given and is refused; only undefined means the start.
test.each([
  ['a bad position', [], { after: null }],
  ['a nameless workspace', [workspace(1, { name: ' ' })], {}],
  ['a name that is too long', [workspace(1, { name: 'x'.repeat(301) })], {}],
  ['a path as id', [workspace(1, { id: '../x' })], {}],
  ['a workspace twice', [workspace(1), workspace(1)], {}],
])('%s fails the whole directory', async (_, workspaces, asked) => {
  await expect(list(workspaces, asked)).rejects.toThrow('PROJECT_DIRECTORY_UNAVAILABLE')
})

test('nobody gets the directory of an account that has signed out meanwhile', async () => {
  const other = { ...PRODUCT_CONTEXT, deviceId: uuid(99) }
  await expect(list([workspace(1)], {}, other)).rejects.toThrow('PROJECT_DIRECTORY_IDENTITY_CHANGED')
})
