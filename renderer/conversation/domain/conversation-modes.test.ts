/*
 * Checks which modes a participant is offered, what text the agent gets for each phase, and which
 * stored values pass as mode ids.
 */
import { expect, test } from 'vitest'
import { isConversationModeId, participantModes, turnSystemContextOf } from './conversation-modes.ts'

// The result follows the fixed order of the modes, not that of the capabilities, so "goal" comes
// first.
test('offers the modes that whoever works in the conversation knows', () => {
  const capabilities = ['task.discover', 'chat', 'goal.manage']
  expect(participantModes({ active: true, capabilities })).toEqual(['goal', 'task_discovery'])
  expect(participantModes({ active: true, capabilities: ['task.discover'] })).toEqual(['task_discovery'])
  expect(participantModes({ active: false, capabilities })).toEqual([])
  expect(participantModes(undefined)).toEqual([])
})

test('tells the agent whether the mode is new', () => {
  expect(turnSystemContextOf({ id: 'goal', phase: 'selected' })).toMatch('explicitly selected Goal mode')
  expect(turnSystemContextOf({ id: 'goal', phase: 'active' })).toMatch('remains active')
})

// Every object inherits "constructor", so it would pass if inherited names counted.
test('takes no stored word for a mode that only looks like one', () => {
  expect(['goal', 'task_discovery', 'constructor', undefined].map(isConversationModeId)).toEqual([
    true,
    true,
    false,
    false,
  ])
})
