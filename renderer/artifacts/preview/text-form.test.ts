import { expect, test } from 'vitest'
import { textFormOf } from './text-form.ts'

test.each([
  ['plain\n', 'plain\n'],
  ['\uFEFFone\r\ntwo\r\n', 'one\ntwo\n'],
  ['mixed\r\nbreaks\n', 'mixed\r\nbreaks\n'],
  ['old\rbreaks\r\n', 'old\rbreaks\r\n'],
  ['', ''],
])('%j is edited as %j, and saved as it was', (file, edited) => {
  const form = textFormOf(file)
  expect(form.text).toBe(edited)
  expect(form.toFile(edited)).toBe(file)
})

test('new lines get the breaks of their file', () => {
  expect(textFormOf('\uFEFFa\r\n').toFile('a\nb\n')).toBe('\uFEFFa\r\nb\r\n')
})
