/*
 * Pins the exact pieces that `splitMarkdown` makes of prose, emoji and code, and that none exceeds
 * the limit.
 */
import { expect, test } from 'vitest'
import { splitMarkdown } from './split-markdown.ts'

test.each([
  ['short texts stay whole', 'One\n\nTwo', ['One\n\nTwo']],
  ['between paragraphs', `${'a'.repeat(25)}\n\nb b\n${'c'.repeat(20)}`, ['a'.repeat(25), `b b\n${'c'.repeat(20)}`]],
  ['between words', `${'word '.repeat(9)}end`, ['word word word word word word', 'word word word end']],
  ['never through a character', '😀'.repeat(24), ['😀'.repeat(15), '😀'.repeat(9)]],
  [
    'code is closed and opened again',
    '```ts\nconst a = 1\nconst b = 2\nconst c = 3\nconst d = 4\n```\nEnd',
    ['```ts\nconst a = 1\nconst b = 2\n```', '```ts\nconst c = 3\nconst d = 4\n```\nEnd'],
  ],
])('%s', (_, text, pieces) => {
  // Ten of the 40 characters are kept for a closing fence, so cuts fall within 30: fifteen emoji
  // of two units each.
  const split = splitMarkdown(text, 40)
  expect(split).toEqual(pieces)
  for (const piece of split) expect(piece.length).toBeLessThanOrEqual(40)
})
