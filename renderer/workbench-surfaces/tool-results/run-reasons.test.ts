/*
 * Checks that runReasonText gives English reasons back unchanged and tells them in Chinese, while
 * a provider's words and unrecognised messages stay as they are.
 */
import { RUN_REASONS } from '@quillstead/types/run-reasons'
import { expect, test } from 'vitest'
import { setInterfaceLocale } from '../../shell/text/i18n.ts'
import { runReasonText } from './run-reasons.ts'

/**
 * The quoted words repeat “It says:”, and must still come out whole.
 */
const refusal = `${RUN_REASONS.keyRefused} It says: “No such key. It says: 401”`
const tooLong = RUN_REASONS.messageTooLong.replace('{tokens}', '8,192')

test('reasons are told in the user’s language, and what a provider has said in its own words', async () => {
  await setInterfaceLocale('en-US')
  for (const sentence of [...Object.values(RUN_REASONS), refusal, tooLong]) {
    // tooLong covers this sentence with its number filled in.
    if (sentence !== RUN_REASONS.messageTooLong) expect(runReasonText(sentence)).toBe(sentence)
  }
  await setInterfaceLocale('zh-CN')
  // The line break shows that a placeholder matches across lines.
  const stuck = RUN_REASONS.goalStuck.replace('{summary}', '还缺\n第二章。')
  expect([refusal, tooLong, stuck, 'Something else. 12 tokens left'].map(runReasonText)).toEqual([
    '模型供应商拒绝了密钥。请在设置中重新输入。对方的说明：“No such key. It says: 401”',
    '内容太长，模型一次大约只能处理 8,192 个 token。',
    '最近几步没有新的进展。请告诉助手如何继续。还缺\n第二章。',
    'Something else. 12 tokens left',
  ])
})
