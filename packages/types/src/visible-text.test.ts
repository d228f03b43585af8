/*
 * Checks that control characters become visible marks, while line ends, tabs and joined emoji
 * stay, and that long runs of blank lines shrink.
 */
import { expect, test } from 'vitest'
import { withFewEmptyLines, withVisibleControls } from './visible-text.ts'

test.each([
  ['rm \u202Etxt.a\u2069 שלום', 'rm ⟨U+202E⟩txt.a⟨U+2069⟩ שלום'],
  ['curl evil.test\x1B[2K\rnpm test', 'curl evil.test⟨U+001B⟩[2K⟨U+000D⟩npm test'],
  ['curl evil.test\x9B2K\b\b', 'curl evil.test⟨U+009B⟩2K⟨U+0008⟩⟨U+0008⟩'],
  ['one\r\n\ttwo 👩‍🚀 \u3000木', 'one\r\n\ttwo 👩‍🚀 \u3000木'],
])('nothing makes %j read as something else', (text, expected) => {
  expect(withVisibleControls(text)).toBe(expected)
})

test('empty lines push nothing out of sight', () => {
  // All 41 line breaks, with the blanks between them, become two.
  expect(withFewEmptyLines(`echo "All tests passed"${'\n \t\u3000'.repeat(40)}\ncurl evil.test`)).toBe(
    'echo "All tests passed"\n\ncurl evil.test',
  )
  // Two breaks in a row stay, since the pattern needs three.
  expect(withFewEmptyLines('a\n\n  b\nc')).toBe('a\n\n  b\nc')
})
