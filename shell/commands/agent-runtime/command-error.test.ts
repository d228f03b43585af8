/*
 * Pins down what a page learns of a failure. Two tables run thrown values through commandErrorFrom
 * and raw options through the constructor, and compare only the fields that each row names. The
 * last test follows one error through commandErrorFrom twice, to show which fields survive and
 * when a fallback is taken.
 */
import { AgentFileQueryError } from '@quillstead/agent-runtime-product-client/file-query-wire'
import { FileQueryFailureCode } from '@quillstead/agent-protocol/file_query'
import { expect, test } from 'vitest'
import { AgentRuntimeDeviceCommandError, commandErrorFrom, type CommandErrorOptions } from './command-error.ts'

/**
 * The path stands for text that has to stay in the shell. The members are assigned over the error,
 * so a row can replace its name and message as well.
 */
const failure = (members: object) => Object.assign(new Error('/home/user/secret'), members)
const GENERIC = { code: 'AGENT_RUNTIME_DEVICE_COMMAND_FAILED', message: 'Agent Runtime Device command failed' }

// Code and message are judged apart: ENOENT passes as a code while its message becomes the generic
// one, and a file query code brings its own message only under the name AgentFileQueryError.
test.each([
  ['a plain error', failure({}), GENERIC],
  ['a text', 'oh no', GENERIC],
  ['nothing', undefined, GENERIC],
  ['an error of the system', failure({ code: 'ENOENT' }), { ...GENERIC, code: 'ENOENT' }],
  ['an odd code', failure({ code: 'Not-A-Code' }), GENERIC],
  [
    'a file query',
    new AgentFileQueryError({ code: FileQueryFailureCode.CHANGED, message: 'inode 7' }),
    { code: 'file_query_changed', message: 'The file changed. Refresh the file list and open it again.' },
  ],
  ['a file code of somebody else', failure({ code: 'file_query_changed' }), { ...GENERIC, code: 'file_query_changed' }],
  [
    'the product port',
    failure({ name: 'RuntimeProductPortError', code: 'INVALID_CURSOR', message: ' invalid cursor ' }),
    { code: 'INVALID_CURSOR', message: 'invalid cursor' },
  ],
  [
    'a runtime code',
    failure({ runtimeCode: ' run_terminal ', message: 'Over' }),
    { message: 'Over', runtimeCode: 'RUN_TERMINAL' },
  ],
  ['an empty message', failure({ name: 'RuntimeServiceClientError', message: ' ' }), GENERIC],
])('tells the page of %s only what it may know', (_, thrown, expected) => {
  expect(commandErrorFrom(thrown)).toMatchObject(expected)
})

// Values that don't fit are replaced, not thrown: the text 'true' is not true, '1500' becomes
// 1500, and 257 characters are one too many for an identifier.
test.each<[CommandErrorOptions, Partial<AgentRuntimeDeviceCommandError>]>([
  [{}, { retryable: false, retryAfterMs: 0, correlationId: null, runtimeCode: null, details: null }],
  [
    { retryable: 'true', retryAfterMs: '1500' },
    { retryable: false, retryAfterMs: 1500 },
  ],
  [{ retryAfterMs: -1 }, { retryAfterMs: null }],
  [{ retryAfterMs: 1.5 }, { retryAfterMs: null }],
  [{ retryAfterMs: 'soon' }, { retryAfterMs: null }],
  [{ correlationId: ' a:b.c_d-1 ' }, { correlationId: 'a:b.c_d-1' }],
  [{ correlationId: 'a/b' }, { correlationId: null }],
  [{ correlationId: 'a'.repeat(257) }, { correlationId: null }],
  [{ runtimeCategory: 'not a category' }, { runtimeCategory: null }],
])('brings %o into form', (options, expected) => {
  expect(new AgentRuntimeDeviceCommandError('SOME_CODE', options)).toMatchObject(expected)
})

test('an error of our own passes whole, and takes only a start-up failure that it lacks', () => {
  const own = new AgentRuntimeDeviceCommandError('BUSY', { message: 'Wait', retryable: true, retryAfterMs: 250 })
  const startupFailure = { startupCause: { code: 'A' } }
  const passed = commandErrorFrom(own, startupFailure)
  expect(passed).not.toBe(own)
  expect(passed).toMatchObject({ code: 'BUSY', message: 'Wait', retryable: true, retryAfterMs: 250, startupFailure })
  // The start-up failure from the first pass is kept as the same object, since the fallback counts
  // only where there is none.
  expect(commandErrorFrom(passed, { startupCause: { code: 'B' } }).startupFailure).toBe(startupFailure)
})
