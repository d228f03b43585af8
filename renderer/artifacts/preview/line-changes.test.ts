import { expect, test } from 'vitest'
import { lineChanges } from './line-changes.ts'

test.each([
  [
    'paint\nroof\ndoors\n',
    'windows\npaint\nroof\n',
    [
      ['', 'windows\n'],
      ['doors\n', ''],
    ],
  ],
  ['paint\nroof', 'paint\nroof in May', [['', ' in May']]],
  ['', 'paint', [['', 'paint']]],
  ['paint\n', 'paint\n', []],
])('%j becomes %j by what was added and taken away', (a, b, expected) => {
  const changes = lineChanges(a, b)
  expect(changes.map((change) => [a.slice(change.fromA, change.toA), b.slice(change.fromB, change.toB)])).toEqual(
    expected,
  )
})
