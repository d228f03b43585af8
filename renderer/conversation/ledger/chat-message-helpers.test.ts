/*
 * Checks the three helpers on small hand-made values, mostly at their edges: names that must stay
 * as they are, empty fields that must vanish, and two messages whose fields overlap.
 */
import { expect, test } from 'vitest'
import { legacyToolFunctionName, mergeRunAssistantMessage, readModelInvocationRefs } from './chat-message-helpers.ts'
import type { LedgerMessage } from './ledger-message.ts'

test('screens know tools by other names, those of the device in any version', () => {
  const names = {
    'web.search@1': 'serper_search_tool',
    'web.search@2': 'web.search@2',
    'device.workspace.file.read@12': 'read_file',
    'device.workspace.file.read@01': 'device.workspace.file.read@01',
  }
  for (const [tool, name] of Object.entries(names)) expect(legacyToolFunctionName(tool)).toBe(name)
})

test('model calls are read without what says nothing', () => {
  // Only the first element survives: the second has an empty id and the third is no object.
  const calls = [{ invocation_id: 'a', model_route_ref: '', response_model_key: 'm' }, { invocation_id: '' }, 'b']
  expect(readModelInvocationRefs(calls)).toEqual([{ invocation_id: 'a', response_model_key: 'm' }])
  expect(readModelInvocationRefs(undefined)).toEqual([])
})

test('the messages of an answer become one that shows everything', () => {
  const first: LedgerMessage = {
    id: 'first',
    type: 'ai',
    content: 'Tea ',
    status: 'streaming',
    streaming: true,
    timestamp: 20,
    files: [{ id: 'a' }],
    extra_data: { run_id: 'run', message_aliases: ['second'], partial_reason: 'interrupted' },
  }
  mergeRunAssistantMessage(first, {
    id: 'second',
    type: 'ai',
    content: 'is ready.',
    reasoning: 'Hot?',
    status: 'completed',
    timestamp: 10,
    updatedAt: 30,
    files: [{ id: 'a' }, { id: 'b' }],
    streamItems: [{ type: 'text', timestamp: '', order: 1, content: 'is ready.' }],
    extra_data: { run_id: 'other', message_id: 'third', message_aliases: [''] },
  })
  // The time is the earlier of 20 and 10. `second` is named twice but listed once, the empty alias
  // is gone, and the target's own `run_id` wins.
  expect(first).toMatchObject({
    id: 'first',
    content: 'Tea is ready.',
    reasoning: 'Hot?',
    status: 'completed',
    streaming: false,
    timestamp: 10,
    updatedAt: 30,
    files: [{ id: 'a' }, { id: 'b' }],
    streamItems: [{ content: 'is ready.' }],
    extra_data: { run_id: 'run', message_aliases: ['second', 'third'], partial_reason: 'interrupted' },
  })
})
