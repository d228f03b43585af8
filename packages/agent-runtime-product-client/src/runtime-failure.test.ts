/*
 * Checks when a loose JSON value counts as a complete failure, and which recovery codes go with
 * which wait reason. Failure cases lay a part over one valid error, so a row shows only what it
 * changes.
 */
import { describe, expect, test } from 'vitest'
import { normalizeRuntimeFailureInfo, projectRecoveryErrorCode } from './runtime-failure.ts'

describe('normalizeRuntimeFailureInfo', () => {
  // Leaves out `retryable`, which has to come back as false.
  const error = {
    code: 'ERROR_CODE_DEPENDENCY_UNAVAILABLE',
    category: 'ERROR_CATEGORY_TRANSPORT',
    safe_message: 'The model does not answer',
  }
  const info = {
    code: 'dependency_unavailable',
    category: 'transport',
    safe_message: 'The model does not answer',
    retryable: false,
  }

  test.each([
    [{}, info],
    [{ code: 'dependency_unavailable' }, info],
    [{ retryable: true }, { ...info, retryable: true }],
    [
      { dependency_ref: 'model', diagnostic_ref: '' },
      { ...info, dependency_ref: 'model' },
    ],
  ])('completes an error with %o', (part, expected) => {
    // The strict comparison tells a missing key from one set to undefined, so an empty
    // `diagnostic_ref` must leave no key behind.
    expect(normalizeRuntimeFailureInfo({ ...error, ...part })).toStrictEqual(expected)
  })

  // A null `retryable` is refused because a destructuring default replaces undefined only.
  test.each([
    { code: 'ERROR_CODE_UNSPECIFIED' },
    { code: 47 },
    { category: '' },
    { category: 'ERROR_CATEGORY_UNSPECIFIED' },
    { safe_message: undefined },
    { retryable: 'true' },
    { retryable: null },
  ])('finds no failure in an error with %o', (part) => {
    expect(normalizeRuntimeFailureInfo({ ...error, ...part })).toBeUndefined()
  })

  test.each([null, undefined, 'failed', [error]])('finds no failure in %o', (value) => {
    expect(normalizeRuntimeFailureInfo(value)).toBeUndefined()
  })
})

describe('projectRecoveryErrorCode', () => {
  const OUTSIDE = 'Recovery code outside a repair wait'
  const NOT_CLOSED = 'Repair wait has no closed Runtime error code'

  // A made-up name is still a name, so it throws outside a repair wait too, while 48 yields no
  // name there and passes as no code.
  test.each([
    ['ERROR_CODE_CURSOR_COMPACTED', 'cursor_compacted', OUTSIDE],
    [45, 'credential_refresh_required', OUTSIDE],
    ['ERROR_CODE_MADE_UP', NOT_CLOSED, OUTSIDE],
    [0, NOT_CLOSED, undefined],
    [48, NOT_CLOSED, undefined],
    ['ERROR_CODE_UNSPECIFIED', NOT_CLOSED, undefined],
    [undefined, NOT_CLOSED, undefined],
  ])('gives for %o in a wait for recovery %o, and outside of one %o', (code, waiting, running) => {
    // Turns a thrown error into its message, so that one row can compare results and refusals.
    const outcome = (reason: 'recovery_required' | 'approval') => {
      try {
        return projectRecoveryErrorCode(code, reason)
      } catch (error) {
        return (error as Error).message
      }
    }
    expect([outcome('recovery_required'), outcome('approval')]).toEqual([waiting, running])
  })
})
