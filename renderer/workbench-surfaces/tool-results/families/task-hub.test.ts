/*
 * Checks how answers of the task hub tools become items with a source and an access, and how
 * proposals and error codes are reported. Each wrapping is tried with the tool that uses it.
 */
import { expect, test } from 'vitest'
import { aCall } from '../tool-call.fixture.ts'
import { isTaskHubResultTool, taskHubToolResult } from './task-hub.ts'

test('tasks come out of what wraps them, with where they are from and who may see them', () => {
  const task = { id: 't1', title: 'Call the roofer', access: { outcome: 'partial' } }
  const shown = {
    ...task,
    source: { id: 'task-hub', name: 'Task Hub' },
    access: { outcome: 'full', reason_code: '' },
  }
  // Every answer also carries a task without an id and a null, and neither may reach the items.
  const answer = (items: unknown[]) => ({ result: { data: { items: [...items, { title: 'without id' }, null] } } })
  const results = [
    ['task_hub.search@1', task],
    ['task_hub_get_details', { item: task }],
    ['task_hub_list_my_tasks', { task: {}, catalog_item: task }],
  ] as const
  // The same answer is given once as an object and once as JSON text, and both must read alike.
  for (const [name, element] of results) {
    expect(taskHubToolResult(aCall(name, { result: answer([element]) }))?.items).toEqual([shown])
    expect(taskHubToolResult(aCall(name, { resultText: JSON.stringify(answer([element])) }))?.items).toEqual([shown])
  }
  // Capital letters are not folded, so this spelling is no hub tool.
  expect(isTaskHubResultTool(aCall('Task_Hub_Search'))).toBe(false)
  expect(taskHubToolResult(aCall('constructor'))).toBeUndefined()
})

test('changes wait for a yes, and failures have a code', () => {
  const result = { data: { proposal_id: 'p1', requires_confirmation: true }, error: { code: 'STALE' } }
  expect(taskHubToolResult(aCall('task_hub_prepare_changes', { result }))).toEqual({
    kind: 'proposal',
    items: [],
    proposalId: 'p1',
    requiresConfirmation: true,
    errorCode: 'STALE',
  })
  // The same answer asks for confirmation, but a search is no proposal, so the flag stays false.
  expect(taskHubToolResult(aCall('task_hub_search', { result }))?.requiresConfirmation).toBe(false)
})
