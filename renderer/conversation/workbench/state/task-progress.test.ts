/*
 * Checks how far along the tasks are that tool calls and mission graphs tell of. Entries made by
 * hand go through `planProgressOf`, the graph of a running preview mission through
 * `missionProgressOf`.
 */
import { expect, test } from 'vitest'
import type { ConversationEntry } from '../../domain/entry.ts'
import { anEntry } from '../../projections/entry.fixture.ts'
import { buildMissionRunningPreviewGraph } from './preview/mission-graphs.ts'
import { missionProgressOf, planProgressOf } from './task-progress.ts'

function call(id: string, name: string, args: object): ConversationEntry {
  return anEntry(id, { kind: 'tool', tool: { name, toolCallId: id, arguments: args as never } })
}

test('follows the last plan, and adds what only adds to it', () => {
  const todo = (id: string, status: string) => ({ id, content: id, status })
  const entries = [
    call('1', 'todo', { todos: [todo('a', 'completed')] }),
    call('2', 'todo', { todos: [todo('b', 'in_progress'), todo('c', 'pending')] }),
    anEntry('text'),
    call('3', 'todo', { todos: [todo('d', 'pending'), todo('b', 'completed')], merge: true }),
  ]
  // Read from the end, call 3 only adds, and call 2 is a whole list and ends the search, so `a`
  // from call 1 is gone. `b` keeps its place with its new status, and `d` comes last.
  expect(planProgressOf(entries)).toEqual({
    kind: 'task_list',
    tasks: [todo('b', 'completed'), todo('c', 'pending'), todo('d', 'pending')],
  })
  expect(planProgressOf([anEntry('text')])).toBeUndefined()
})

test('a call that came to nothing leaves the plan as it was', () => {
  const plan = (id: string, content: string) => call(id, 'plan_update', { steps: [{ content, status: 'pending' }] })
  const held = plan('1', 'Paint')
  const failed = { ...plan('2', 'Burn'), status: 'failed' as const }
  const refused = { ...plan('3', 'Flood'), status: 'cancelled' as const }
  expect(planProgressOf([held, failed, refused])?.tasks).toMatchObject([{ content: 'Paint' }])
  // With no call that counts there is no plan at all, not an empty one.
  expect(planProgressOf([failed, refused])).toBeUndefined()
})

test('nothing is in progress once the agent has ended', () => {
  const plan = call('1', 'plan_update', { steps: [{ content: 'Paint', status: 'in_progress' }] })
  // The run's status is set on the entry itself, and is left out when undefined.
  const statusIn = (runStatus: ConversationEntry['runStatus']) =>
    planProgressOf([{ ...plan, ...(runStatus && { runStatus }) }])!.tasks[0]!.status
  expect([statusIn('running'), statusIn('completed')]).toEqual(['in_progress', 'pending'])
})

test('ends a mission’s steps with the mission', () => {
  const graph = buildMissionRunningPreviewGraph()
  const { tasks } = missionProgressOf(graph)!
  // The root is taken from the steps and the mission added at the end, so the number stays that of
  // the nodes.
  expect(tasks).toHaveLength(graph.nodes.length)
  expect(tasks.at(-1)).toMatchObject({ id: 'preview-mission:mission-status', status: 'in_progress' })
  expect(missionProgressOf({ ...graph, nodes: [] })).toBeUndefined()
})
