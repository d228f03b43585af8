/*
 * Pins down what runtimeFailureDisplay makes of an event: the sentence for the reader, the details
 * beside it and the structured failure, if there is one. One ledger record and one complete error
 * serve as material, which the cases spread or cut. The table looks at the sentence alone, the two
 * tests after it at the structured parts.
 */
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import { expect, it, test } from 'vitest'
import { runtimeFailureDisplay } from './failure-display.ts'

const record = {
  record_id: 'record',
  correlation_id: 'correlation',
  conversation_seq: '9',
  run_id: 'run',
} as ProductLedgerRecord

const ERROR = {
  code: 'ERROR_CODE_DEPENDENCY_TIMEOUT',
  category: 'ERROR_CATEGORY_TIMEOUT',
  safe_message: 'No answer',
  diagnostic_ref: 'd-1',
}

// The error's own message goes before the reason, and an empty text counts as none. An error
// inside a list is not read at all.
test.each([
  [{}, 'Agent Runtime 执行失败'],
  [{ reason: 'Out of space' }, 'Out of space'],
  [{ error: [ERROR], reason: '' }, 'Agent Runtime 执行失败'],
  [{ error: ERROR, reason: 'Out of space' }, 'No answer（错误码：dependency_timeout，诊断 ID：d-1）'],
  [{ error: { ...ERROR, diagnostic_ref: '' } }, 'No answer（错误码：dependency_timeout）'],
  [{ error: { diagnostic_ref: 'd-1' }, reason: 'Out of space' }, 'Out of space（诊断 ID：d-1）'],
])('words %o', (event, message) => {
  expect(runtimeFailureDisplay(record, event).displayMessage).toBe(message)
})

it('tells of a failure with all its circumstances', () => {
  const details = {
    code: 'dependency_timeout',
    category: 'timeout',
    safe_message: 'No answer',
    diagnostic_ref: 'd-1',
    run_id: 'run',
    ledger_record_id: 'record',
    correlation_id: 'correlation',
    conversation_seq: '9',
  }
  const { terminalFailure, ...display } = runtimeFailureDisplay(record, { error: ERROR })
  expect(display.details).toStrictEqual(details)
  // The event doesn't say whether a retry is possible, so the failure says false here, while the
  // details above leave the member out.
  expect(terminalFailure).toStrictEqual({
    error: {
      code: 'dependency_timeout',
      category: 'timeout',
      safe_message: 'No answer',
      retryable: false,
      diagnostic_ref: 'd-1',
    },
    ledger_record_id: 'record',
    correlation_id: 'correlation',
    conversation_sequence: '9',
  })
})

it('takes an incomplete error for no failure of its own', () => {
  // Taking out the category alone is enough to lose terminalFailure; the details keep what could
  // be read.
  const { category, ...error } = ERROR
  const display = runtimeFailureDisplay(record, { error: { ...error, retryable: true } })
  expect(display).not.toHaveProperty('terminalFailure')
  expect(display.details).toMatchObject({ safe_message: 'No answer', retryable: true })
})
