import { expect, test } from 'vitest'
import { countTyped } from './typed-input.ts'

test.each([
  [['ls'], 2],
  [['ls', '\r'], 0],
  [['ab', '\x7f\x7f\x7f', 'c'], 1],
  [['sleep 9', '\x03'], 0],
  [['\x1b[I', '\x1b[12;40R', '\x1b]11;rgb:0/0/0\x1b\\', '\x1b[A'], 0],
  [['你好👋'], 3],
])('%j leaves %i characters in the line', (typed, count) => {
  expect(typed.reduce((before, data) => countTyped(before, Buffer.from(data)), 0)).toBe(count)
})
