/*
 * Checks that each branch yields a sentence, that constants are filled in, unknown values become
 * gaps and other classes are passed over.
 */
import { expect, test } from 'vitest'
import { failuresIn } from './failure-words.ts'

test('finds all that a failure may say', () => {
  const source = `
    const HINT = 'Read it ' + 'again.'
    throw new ToolFailure(isOld ? \`\${name} is old. \${HINT}\` : error.message)
    throw new OtherFailure('Something else')`
  expect(failuresIn(source)).toEqual([
    { sentence: '… is old. Read it again.', line: 3 },
    { sentence: '…', line: 3 },
  ])
})
