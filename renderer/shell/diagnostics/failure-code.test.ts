/*
 * Gives `rendererFailureCode` errors and other values and compares the whole answer, so that a
 * message or path slipping into it would fail the test.
 */
import { expect, test } from 'vitest'
import { rendererFailureCode } from './failure-code.ts'

const thrownAt = (file: string) =>
  Object.assign(new TypeError('/assets/my-secret'), { stack: `TypeError: x\n at f (https://app/assets/${file})` })

// The file hash of the second case has 7 characters where 8 are the least, and the column of the
// third has 8 digits where 7 are the most, so neither gets a checkpoint.
test.each([
  [thrownAt('index-B7x_k2Lq.js:12:345'), { code: 'RENDERER_TYPE_ERROR', checkpoint: 'index-B7x_k2Lq.js:12:345' }],
  [thrownAt('index-B7x_k2L.js:12:345'), { code: 'RENDERER_TYPE_ERROR' }],
  [thrownAt('index-B7x_k2Lq.js:12:12345678'), { code: 'RENDERER_TYPE_ERROR' }],
  [new DOMException('left', 'AbortError'), { code: 'RENDERER_ABORTED' }],
  ['index-B7x_k2Lq.js', { code: 'RENDERER_FAILURE' }],
  [
    new Proxy(new Error('x'), {
      // `instanceof` doesn't pass through this trap; the first read of a property, the name,
      // throws.
      get: () => {
        throw new Error('trap')
      },
    }),
    { code: 'RENDERER_FAILURE' },
  ],
])('an error is told without its content (%#)', (error, expected) => {
  expect(rendererFailureCode(error)).toEqual(expected)
})
