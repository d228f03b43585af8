import { expect, test } from 'vitest'
import { ConversationApplicationError } from './errors.ts'
import { readRuntimeFailure, toConversationApplicationError } from './runtime-failure.ts'

const convert = (failure: unknown) => toConversationApplicationError(failure, 'Failed to load', { phase: 'load' })

test.for([
  [{ code: 'agent_runtime_device_not_ready', retryable: true }, 'owner_unavailable', true, undefined],
  [{ code: 'X', runtimeCode: 'DEADLINE_EXCEEDED' }, 'timeout', true, '响应超时'],
  [{ runtimeCode: 'ANY', runtimeCategory: 'timeout' }, 'timeout', true, '响应超时'],
  [{ runtimeCode: 'ANY', runtimeCategory: 'NOT_FOUND', retryable: true }, 'not_found', false, undefined],
  [{ runtimeCode: 'ANY', runtimeCategory: 'POLICY', retryable: true }, 'owner_rejected', false, '权限不允许'],
  [{ runtimeCode: 'ANY' }, 'owner_rejected', false, '权限不允许'],
  [{ runtimeCode: 'CANCELLED', retryable: true }, 'cancelled', false, undefined],
  [{ runtimeCode: 'RUNTIME_SNAPSHOT_INVALID' }, 'runtime_admission_rejected', false, '请重启'],
  [{ runtimeCode: 'INTERACTION_NOT_PENDING', correlationId: 'a' }, 'owner_rejected', false, /^已被回答$/],
  [{ code: 'PARTICIPANT_NOT_AUTHORIZED' }, 'owner_rejected', false, '当前设备'],
  // None of the agent runtime's.
  [{ code: 'DESKTOP_COMMAND_FAILED', retryable: false }, 'owner_unavailable', true, undefined],
  ['any text', 'owner_unavailable', true, undefined],
] as const)('%j is %s', ([failure, code, retryable, publicMessage]) => {
  const error = convert(failure)
  expect(error).toMatchObject({ code, retryable, message: 'Failed to load', cause: failure })
  if (publicMessage) expect(error.publicMessage).toMatch(publicMessage)
  else expect(error.publicMessage).toBeUndefined()
})

test('hands on what a failure tells of itself', () => {
  const failure = {
    code: 'X1',
    runtimeCode: ' run_terminal ',
    message: ' Ended ',
    retryAfterMs: '250',
    correlationId: 'a:b.c-1',
    details: { a: 1 },
    resourceRef: null,
  }
  const error = convert(failure)
  expect(error.message).toBe('Ended')
  expect(error.diagnostics).toStrictEqual({
    phase: 'load',
    ownerCode: 'X1',
    runtimeCode: 'RUN_TERMINAL',
    retryAfterMs: 250,
    correlationId: 'a:b.c-1',
    details: { a: 1 },
  })
  expect(error.publicMessage).toMatch(/ 诊断 ID：a:b\.c-1$/)
  expect(convert({ ...failure, correlationId: 'a b' }).publicMessage).not.toContain('诊断')
  expect(readRuntimeFailure({ code: 'A', runtimeCode: 'B' })).toBeUndefined()
  const known = new ConversationApplicationError('cancelled', 'Stop')
  expect(convert(known)).toBe(known)
})
