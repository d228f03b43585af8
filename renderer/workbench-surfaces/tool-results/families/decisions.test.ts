/*
 * Checks how assessments and sandbox installations are shown, from raw answers to the finished
 * wording. The assessment tests share one set of questions and matching answers; `evaluate`
 * changes parts of them and wraps the result before it is read. The installation tests feed one
 * payload through two entry points and expect the same block. Expected texts are Chinese, so the
 * locale has to be set before any test runs.
 */
import type { JsonObject } from '@quillstead/types/json-object'
import { beforeAll, expect, test } from 'vitest'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { aCall } from '../tool-call.fixture.ts'
import type { ToolCallView } from '../types/calls.ts'
import { decisionDetail, decisionEvaluationBlock, isDecisionEvaluateTool } from './decisions.ts'
import { dependencyInstallProgressBlock, sandboxResultBlocks, sandboxToolDetail } from './sandbox.ts'

beforeAll(() => setInterfaceLocale('zh-CN'))

/**
 * Only `roof` has criteria and `trust` has no instructions, so the fallbacks to the answer's
 * legend and to the id as title are covered too.
 */
const questions = {
  roof: { type: 'choice', instructions: 'Which roof?', criteria: { price: 'low' } },
  trust: { type: 'score' },
  rain: { type: 'noul', instructions: 'Will it rain?' },
}
/**
 * The legend of `trust` has two entries, which makes 1 its highest score. The share of 1/3 has no
 * exact decimal form and tests rounding to 33.33%.
 */
const answers = {
  roof: { type: 'choice', choice: 'b', confidence: 0.5, probabilities: { a: 0.125, b: 0.5 } },
  trust: { type: 'score', score: 1, confidence: 1, probabilities: { 1: 0.5, 0: 0.5 }, legend: { 0: 'no', 1: 'yes' } },
  rain: { type: 'noul', noul: 1 / 3 },
}

function evaluate(changes: object = {}, fields: Partial<ToolCallView> = {}) {
  // The answers lie under `result` inside JSON text under `data`, so each run also tests
  // unwrapping and parsing.
  const result = { data: JSON.stringify({ result: { answers: { ...answers, ...changes } } }) }
  return decisionEvaluationBlock(
    aCall('decision.evaluate@1', { arguments: { questions, state: 'old house' }, ...fields }),
    result,
  )
}

test('answers show with how sure they are', () => {
  const { questions: shown, notice, input } = evaluate()
  expect([notice, input]).toEqual(['', 'old house'])
  // The choices come back sorted by share, with 0.5 before 0.125, and the scores by their number.
  // Only a choice marks one of its shares as selected.
  expect(shown).toEqual([
    {
      id: 'roof',
      title: 'Which roof?',
      type: 'choice',
      result: 'b · 50%',
      confidence: '50%',
      probabilities: [
        { label: 'b', value: 0.5, text: '50%', selected: true },
        { label: 'a', value: 0.125, text: '12.5%', selected: false },
      ],
      criteria: '{\n  "price": "low"\n}',
    },
    {
      id: 'trust',
      title: 'trust',
      type: 'score',
      result: '1 / 1',
      confidence: '100%',
      probabilities: [
        { label: '0 · no', value: 0.5, text: '50%', selected: false },
        { label: '1 · yes', value: 0.5, text: '50%', selected: false },
      ],
      criteria: '{\n  "0": "no",\n  "1": "yes"\n}',
    },
    {
      id: 'rain',
      title: 'Will it rain?',
      type: 'noul',
      result: '条件成立概率 33.33%',
      probabilities: [],
      criteria: '',
    },
  ])
})

// In the first four cases one bad answer discards all three. "constructor" is a name that every
// plain object inherits, and as a fourth id it no longer matches the three questions. The last two
// fail by the state of the call, although their answers are sound.
test.each<[string, object, Partial<ToolCallView>, string]>([
  ['an unknown choice', { roof: { ...answers.roof, choice: 'c' } }, {}, '结果结构不完整'],
  ['a score above all', { trust: { ...answers.trust, score: 2 } }, {}, '结果结构不完整'],
  ['another type', { rain: answers.roof }, {}, '结果结构不完整'],
  ['an answer too many', { constructor: answers.rain }, {}, '结果结构不完整'],
  ['a failure', {}, { error: true, executionStatus: 'failed' }, '评估失败'],
  ['an end', {}, { executionStatus: 'canceled' }, '评估已取消'],
])('%s leaves a notice only', (_, changes, fields, notice) => {
  expect(evaluate(changes, fields)).toMatchObject({ questions: [], notice: expect.stringContaining(notice) })
})

test('an assessment says beside it how far it is', () => {
  const call = aCall('decision_evaluate', { arguments: { questions } })
  expect(decisionDetail(call)).toBe('3 个问题 · 已完成')
  // Without arguments there is no count, so the status stands alone.
  expect(decisionDetail({ ...call, arguments: {}, phase: 'running', executionStatus: 'running' })).toBe('正在评估')
  // No value at all isn't a broken answer: the list of questions is empty, and the running phase
  // picks the notice.
  expect(decisionEvaluationBlock({ ...call, phase: 'running' }, undefined).notice).toContain('正在评估')
  const names = ['decision.evaluate', 'decision.evaluate@12', 'decision.evaluate@0', 'decision.evaluate@']
  // A version may have several digits but can't be zero or empty.
  expect(names.map((name) => isDecisionEvaluateTool(aCall(name)))).toEqual([true, true, false, false])
})

// Each block names just the members that matter, since `toMatchObject` ignores the rest. In the
// download, 512 of 2048 bytes give the fraction 0.25, and the block is drawn from the second
// progress entry, not the empty first one.
test.each<[JsonObject, object]>([
  [
    { status: 'ready', environment: { packages: [1, 2] } },
    { state: 'complete', title: '依赖安装完成', fraction: 1, detail: '2 个依赖已就绪' },
  ],
  [{ status: 'ready' }, { detail: '可以运行脚本' }],
  [
    {
      status: 'installing',
      progress: [{}, { phase: 'downloading', package_name: 'numpy', transferred_bytes: 512, total_bytes: 2048 }],
    },
    { state: 'pending', title: '下载', fraction: 0.25, detail: 'numpy', amount: '512 B / 2 KB' },
  ],
  [{ status: 'installing', progress: [{ phase: 'odd' }] }, { title: '正在安装' }],
  [
    { status: 'indeterminate', progress: [{ package_name: 'numpy' }] },
    { state: 'paused', title: '进度待确认', detail: '上次记录 · numpy' },
  ],
])('an installation with %j shows %j', (payload, block) => {
  expect(dependencyInstallProgressBlock(payload)).toMatchObject(block)
  // The same payload inside `data` must lead to a single block with the same members.
  expect(sandboxResultBlocks(aCall('sandbox.environment.prepare@1'), { data: payload })).toMatchObject([block])
})

test('packages are named beside a step that has no news yet', () => {
  // The number 3 among the requirements must not show up in the names.
  const call = aCall('sandbox.environment.prepare@1', { arguments: { requirements: ['numpy', 3, 'pandas'] } })
  expect(sandboxToolDetail(call)).toBe('numpy、pandas')
  expect(sandboxToolDetail({ ...call, result: { status: 'queued' } })).toBe('等待安装')
  // Null is expected both for an unknown status from the right tool and for a known status from a
  // foreign one.
  expect([sandboxResultBlocks(call, { status: 'odd' }), sandboxResultBlocks(aCall('a'), { status: 'ready' })]).toEqual([
    null,
    null,
  ])
})
