import { expect, test } from 'vitest'
import { nextTick, ref } from 'vue'
import { catalogRow, idOf, workspaceRecord } from './catalog.fixture.ts'
import { buildWorkspaceGroups, useWorkspaceGroups } from './workspace-groups.ts'

const house = workspaceRecord(1, 'House')
const studio = workspaceRecord(2, 'Studio')
const standard = workspaceRecord(0, 'workspace', 'default')
const inside = ({ runtimeScopeId }: typeof house) => ({ workspace_id: runtimeScopeId })

const summary = (...[rows, workspaces]: [Parameters<typeof buildWorkspaceGroups>[0], (typeof house)[]]) =>
  buildWorkspaceGroups(rows, workspaces, 'Default').map(({ name, kind, conversations }) => {
    return [name, kind, conversations.map((row) => Number(row.conversation_id.slice(-3)))]
  })

test('conversations stand in their folders, the default one last, and those of unknown folders behind', () => {
  const elsewhere = catalogRow(6, { workspace_id: idOf(55) })
  const rows = [elsewhere, catalogRow(5, inside(studio)), catalogRow(4), catalogRow(3, { workspace_id: studio.id })]
  expect(summary(rows, [standard, house, studio])).toEqual([
    ['House', 'local', []],
    ['Studio', 'local', [5, 3]],
    ['Default', 'default', [4]],
    ['Unavailable workspace · 00000000', 'local', [6]],
  ])
  // A new user has the default folder only, and sees what will appear.
  expect(summary([], [standard])).toEqual([])
  expect(summary([catalogRow(1)], [])).toEqual([['Default', 'default', [1]]])
  expect(summary([catalogRow(1)], [{ ...standard, name: 'Mine' }])).toEqual([['Mine', 'default', [1]]])
})

function useGroups() {
  const rows = ref([1, 2, 3, 4, 5, 6, 7].map((number) => catalogRow(number, inside(house))))
  const hiddenPaths = ref<string[]>([])
  const sharedWorkspaceKeys = ref<ReadonlyMap<string, string>>(new Map())
  const groups = useWorkspaceGroups({
    rows,
    hiddenPaths,
    sharedWorkspaceKeys,
    workspaces: [house, studio],
    defaultWorkspaceLabel: () => 'Default',
    unavailableWorkspaceLabel: () => 'Unavailable',
    collapseAllLabel: () => 'Collapse all',
    expandAllLabel: () => 'Expand all',
  })
  const shown = () => groups.workspaceGroups.value.map((group) => groups.visibleConversations(group).length)
  return { ...groups, rows, hiddenPaths, sharedWorkspaceKeys, shown }
}

test('a folder shows five conversations until the user wants all, or none', () => {
  const groups = useGroups()
  expect([groups.shown(), groups.allWorkspacesToggleLabel.value]).toEqual([[5, 0], 'Collapse all'])
  groups.toggleWorkspace(house.id)
  expect(groups.shown()).toEqual([7, 0])
  groups.toggleWorkspaceCollapsed(house.id)
  expect([groups.shown(), groups.allWorkspacesToggleLabel.value]).toEqual([[0, 0], 'Expand all'])
  groups.toggleAllWorkspaces()
  expect(groups.shown()).toEqual([7, 0])
  groups.toggleAllWorkspaces()
  expect(groups.workspaceCollapsed(studio.id)).toBe(true)
  groups.hiddenPaths.value = [`${house.path}/`]
  expect(groups.workspaceGroups.value.map(({ name }) => name)).toEqual(['Studio'])
})

test('a folder stays the same until something of its own changes, so that only that one is drawn again', () => {
  const { rows, workspaceGroups } = useGroups()
  const [houseBefore, studioBefore] = workspaceGroups.value
  rows.value = [...rows.value, catalogRow(8, inside(studio))]
  const [houseAfter, studioAfter] = workspaceGroups.value
  expect(houseAfter).toBe(houseBefore)
  expect([studioBefore, studioAfter].map((group) => group?.lines.length)).toEqual([0, 1])
  rows.value = rows.value.with(0, { ...rows.value[0]!, title: 'Renamed' })
  expect(workspaceGroups.value[0]!.lines[0]!.row.title).toBe('Renamed')
  expect(workspaceGroups.value[1]).toBe(studioAfter)
})

test('a shared folder is closed until the user opens it, and again when its project changes', async () => {
  const groups = useGroups()
  groups.sharedWorkspaceKeys.value = new Map([[house.id, 'project 1']])
  expect([groups.workspaceObserved(house.id), groups.shown()]).toEqual([false, [0, 0]])
  groups.toggleWorkspaceCollapsed(house.id)
  expect([groups.workspaceObserved(house.id), groups.shown()]).toEqual([true, [5, 0]])
  groups.sharedWorkspaceKeys.value = new Map([[house.id, 'project 2']])
  await nextTick()
  groups.sharedWorkspaceKeys.value = new Map([[house.id, 'project 1']])
  expect(groups.workspaceCollapsed(house.id)).toBe(true)
})
