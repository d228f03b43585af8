/*
 * Checks the line that sums up a run of steps, in real English texts, and the short form of
 * durations. The order of the calls matters here as much as their statuses, since a call that
 * waits hides what runs after it.
 */
import { beforeAll, expect, test } from 'vitest'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { translate } from '../../../shell/text/translate.ts'
import { aCall } from '../../../workbench-surfaces/tool-results/tool-call.fixture.ts'
import type { ToolCallView, ToolExecutionStatus } from '../../../workbench-surfaces/tool-results/types/calls.ts'
import { summarizeToolSequence } from './tool-sequence-summary.ts'
import { formatToolDuration } from './tool-texts.ts'

beforeAll(() => setInterfaceLocale('en-US'))

const read = (executionStatus: ToolExecutionStatus) => aCall('read_file', { executionStatus })
/**
 * Each of these calls has two questions, so three of them come to six.
 */
const decide = (executionStatus: ToolExecutionStatus) =>
  aCall('decision.evaluate@1', { executionStatus, arguments: { questions: { roof: {}, wall: {} } } })
/**
 * The run begins at step 9, so two calls end at 10 and three at 11.
 */
const summaryOf = (...calls: [ToolCallView, ...ToolCallView[]]) =>
  summarizeToolSequence(calls, { firstStep: 9, translate })

test.each<[string, [ToolCallView, ...ToolCallView[]], string[]]>([
  ['one kind', [read('complete'), read('complete')], ['2 file reading calls', 'Completed', 'complete', '09–10']],
  [
    'one that runs beside one that waits',
    [read('running'), aCall('web_search', { executionStatus: 'awaiting' })],
    ['2 tool calls', 'Running: Read file', 'running', '09–10'],
  ],
  [
    'one that waits before others',
    [aCall('run_terminal_command', { executionStatus: 'awaiting' }), read('running')],
    ['2 tool calls', 'Awaiting confirmation', 'attention', '09–10'],
  ],
  [
    'some that were canceled',
    [read('complete'), read('canceled')],
    ['2 file reading calls', 'Partly canceled', 'canceled', '09–10'],
  ],
  [
    'assessments',
    [decide('complete'), decide('failed'), decide('canceled')],
    ['Decision assessment · 3 calls · 6 questions', '1 completed, 1 failed, 1 canceled', 'failed', '09–11'],
  ],
])('steps of %s are summed up', (_which, calls, expected) => {
  // The expected texts stand in this order. A failure outweighs a cancellation in the indicator,
  // though the text counts both.
  const { countText, statusText, indicator, stepRange } = summaryOf(...calls)
  expect([countText, statusText, indicator, stepRange]).toEqual(expected)
})

test('a step takes as long as people care to know', () => {
  // The unit and the decimals depend on the size, and a duration that is no number gives an empty
  // text.
  expect([0.4, 3.24, 42.6, undefined, Number.NaN].map(formatToolDuration)).toEqual(['400ms', '3.2s', '43s', '', ''])
})
