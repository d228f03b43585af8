/*
 * Checks how the parts of an answer are grouped for display and what a single step shows of
 * itself. Entries are built by a fixture, turned into views and, in the first test, grouped into
 * items. The other tests look at one view, or at the question read from a tool call.
 */
import { expect, test } from 'vitest'
import type { ConversationEntry } from '../../domain/entry.ts'
import { RunId } from '../../domain/identifiers.ts'
import { anEntry } from '../../projections/entry.fixture.ts'
import { answeredQuestionOf } from './answered-question.ts'
import { timelineBlockView } from './block-view.ts'
import { buildRenderItems } from './render-items.ts'

const thought = (id: string, fields = {}) => anEntry(id, { kind: 'reasoning', ...fields })
const step = (id: string, tool: NonNullable<ConversationEntry['tool']>) => anEntry(id, { kind: 'tool', text: '', tool })

test('thoughts and steps stand together, coins that were looked up by themselves', () => {
  const coins = { name: 'orvandel.market.search@3' }
  const blocks = [
    thought('a'),
    thought('b'),
    thought('c', { runId: RunId('other') }),
    step('d', { name: 'web_search' }),
    step('e', { name: 'read_file' }),
    step('f', coins),
    step('g', coins),
    anEntry('h'),
  ]
  // Six steps come before these parts, so the first one here is number 7.
  const items = buildRenderItems(blocks.map(timelineBlockView), { settled: true, toolStepOffset: 6 })
  const shown = items.map((item) => {
    if (item.kind === 'block') return item.id
    if (item.kind === 'reasoning-sequence') return item.blocks.map(({ entry }) => entry.id).join('')
    return item.blocks.map(({ entry, toolStepNumber }) => entry.id + toolStepNumber).join('')
  })
  // 'c' belongs to another run and so doesn't join 'ab'. 'f' and 'g' use the same tool, yet each
  // gets a sequence of its own, while the numbers run on through all of them.
  expect(shown).toEqual(['ab', 'c', 'd7e8', 'f9', 'g10', 'h'])
})

// The two file headers of the diff don't count, but '+++i' does, being the added line '++i': two
// additions and one deletion. A line break of two characters ends one line, so 'a\r\nb' has two. A
// file without content has nothing to show and opens its result instead.
test.each<[string, NonNullable<ConversationEntry['tool']>, string, number[]]>([
  ['a change', { name: 'edit_file', inlineDiff: '--- a/a\n+++ b/a\n@@ -1 +1,2 @@\n-a\n+++i\n+b' }, 'diff', [2, 1]],
  ['a written file', { name: 'write_file', arguments: { path: 'a', content: 'a\r\nb' } }, 'written-file', [2, 0]],
  ['an empty file', { name: 'write_file', arguments: { path: 'a', content: '' } }, 'result', [0, 0]],
  ['a question', { name: 'ask_confirm' }, 'question', [0, 0]],
])('a step opens %s', (_what, tool, body, changes) => {
  const view = timelineBlockView(step('a', tool))
  expect([view.body, view.changes.additions, view.changes.deletions]).toEqual([body, ...changes])
})

// The content has two lines, but none of them was written.
test('a file that was refused counts no lines, and says why', () => {
  const write = { name: 'write_file', arguments: { path: 'a', content: 'a\nb' } }
  const { body, changes } = timelineBlockView({ ...step('a', write), status: 'failed' })
  expect([body, changes.additions]).toEqual(['result', 0])
})

test('work that was handed to several names them all, and has ended with the last of them', () => {
  const view = (...ends: Array<'running' | 'completed'>) => {
    const tasks = ends.map((status, index) => ({ name: ['Iris', 'Tom'][index], status }))
    // The tasks carry just a name and a status, hence the cast.
    const entry = {
      ...step('a', { name: 'delegate_wait' }),
      subagentCluster: { tasks },
    } as unknown as ConversationEntry
    const { detail, executionStatus } = timelineBlockView(entry).toolItem!
    return [detail, executionStatus]
  }
  expect(view('completed', 'running')).toEqual(['Iris, Tom', 'running'])
  expect(view('completed', 'completed')).toEqual(['Iris, Tom', 'complete'])
})

test('of a question counts what it says itself, also when that is empty', () => {
  // The title in the arguments wins over the outer one even as an empty string. An unknown status
  // does no harm, and type and options have defaults.
  expect(answeredQuestionOf({ title: 'Which?', arguments: { title: '' }, status: 'odd' })).toMatchObject({
    type: 'single_select',
    title: '',
    options: [],
  })
  expect(answeredQuestionOf({})).not.toHaveProperty('title')
})
