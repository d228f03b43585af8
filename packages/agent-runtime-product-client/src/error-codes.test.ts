/*
 * Pins the numbers and names of error codes, and the words for run waits, to literal values, so
 * that a renumbering shows up here.
 */
import { describe, expect, it, test } from 'vitest'
import { waitReason } from './activity-run-graph.ts'
import { errorCodeName, errorCodeNumber, isClosedErrorCode } from './error-codes.ts'
import { refusedField } from './messages.fixture.ts'

describe('error codes', () => {
  it('have a name', () => {
    expect(errorCodeName(55)).toBe('NATIVE_PERMISSION_REDUCED')
    expect(errorCodeNumber('CURSOR_COMPACTED')).toBe(24)
    // The list skips 47 to 49 and ends at 58, so 59 is the first number past it.
    for (const gap of [47, 49, 59]) expect(errorCodeName(gap)).toBeUndefined()
  })

  test.each([24, 'ERROR_CODE_CURSOR_COMPACTED', 'CURSOR_COMPACTED'])('include %s', (code) => {
    expect(isClosedErrorCode(code)).toBe(true)
  })

  // '24' is looked up as a name, not parsed as a number. 'constructor' would be found on a plain
  // object, but not in a Map.
  test.each([0, 48, 59, 'ERROR_CODE_UNSPECIFIED', '', 'cursor_compacted', '24', 'constructor'])(
    'do not include %j',
    (code) => {
      expect(isClosedErrorCode(code)).toBe(false)
    },
  )
})

it('gives waits their words', () => {
  const words = [undefined, undefined, 'delegation', 'delegation', 'execution_recovery']
  // Reasons 0 and 5 have no word; 6 and 9 share one.
  expect([0, 5, 6, 9, 11].map(waitReason)).toEqual(words)
  for (const unknown of [12, -1]) expect(refusedField(() => waitReason(unknown))).toBe('run wait reason')
})
