/*
 * Checks how plans and task lists are found in tool answers, drawn as a block and summed up for
 * the conversation. The shared steps mix good, loose and unusable entries, so most cases test the
 * cleaning of items along with the unwrapping.
 */
import { beforeAll, expect, test } from 'vitest'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { aCall } from '../tool-call.fixture.ts'
import {
  extractToolTaskItems,
  isTaskListTool,
  normalizeTaskStatus,
  parseToolTaskProgress,
  taskListBlocks,
} from './task-lists.ts'

beforeAll(() => setInterfaceLocale('en-US'))

/**
 * The second step has no id and a status in words, and the third has no text and must be dropped.
 */
const steps = [
  { id: 'step-1', content: 'Read', status: 'completed' },
  { title: 'Write', status: 'In Progress' },
  { id: 3 },
]

test('a plan shows its steps, as our device answers them', () => {
  // A plan numbers its steps anew, so the id step-1 becomes plan-step-1. The revision serves as
  // the phase because no phase or status is given.
  expect(taskListBlocks(aCall('plan.update@2'), { revision: 4, steps })).toEqual([
    {
      kind: 'taskList',
      title: 'Run plan',
      phase: 'Revision 4',
      items: [
        { id: 'plan-step-1', content: 'Read', status: 'completed' },
        { id: 'plan-step-2', content: 'Write', status: 'in_progress' },
      ],
    },
  ])
  // A plain list keeps the ids it was given, and the second task gets task-2 from its position.
  expect(taskListBlocks(aCall('todo'), { result: { todos: steps, status: 'ready' } })).toMatchObject([
    { phase: 'ready', items: [{ id: 'step-1' }, { id: 'task-2' }] },
  ])
  expect(taskListBlocks(aCall('todo'), { steps: [] })).toBeNull()
  expect(taskListBlocks(aCall('edit_file'), { steps })).toBeNull()
})

test('what is current hides what stands beside it, and nothing is too deep', () => {
  // An empty current still means that there are no tasks now, so the steps beside it must not be
  // shown.
  expect(extractToolTaskItems({ current: {}, tasks: steps })).toEqual([])
  expect(extractToolTaskItems(JSON.stringify({ data: { output: steps } }))).toHaveLength(2)
  const deep = JSON.parse(`${'{"data":'.repeat(50_000)}1${'}'.repeat(50_000)}`)
  expect(extractToolTaskItems(deep)).toEqual([])
})

test('the conversation learns what it is about', () => {
  // The result is empty, so the tasks come from the arguments. Merging stays false although it was
  // asked for, because this is a plan.
  expect(parseToolTaskProgress({ name: 'plan_update', arguments: { steps, merge: true }, result: {} })).toEqual({
    kind: 'run_plan',
    taskListId: 'current',
    phase: 'planning',
    tasks: expect.arrayContaining([]),
    merge: false,
  })
  // The arguments are JSON text, the flag has spaces and capitals, and the numeric list id must
  // come out as text.
  const todo = { name: 'Todo-List', arguments: `{"merge": " YES "}`, result: { listId: 7, phase: 'x', items: steps } }
  expect(parseToolTaskProgress(todo)).toMatchObject({ kind: 'task_list', taskListId: '7', phase: 'x', merge: true })
  expect(parseToolTaskProgress({ name: 'todo', result: {} })).toBeUndefined()
  expect(['更新任务列表', 'plan.update@2', ''].map(isTaskListTool)).toEqual([true, true, false])
  expect(['in-progress', 'Succeeded', 'skipped', null].map(normalizeTaskStatus)).toEqual([
    'in_progress',
    'completed',
    'unknown',
    'unknown',
  ])
})
