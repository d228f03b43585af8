import { expect, test } from 'vitest'
import { redactProperties } from './redaction.ts'

test('counts and kinds pass untouched', () => {
  const properties = { context: 'desk', count: 0, ratio: 0.5, ok: false, none: null, kinds: ['a', { b: 1 }] }
  expect(redactProperties(properties)).toEqual({ properties, redacted: false })
})

test.each([
  [{ access_token: 'a', user_message: 'b', Message_Count: 1, kept: 1 }, { kept: 1 }],
  [{ note: 'sent Bearer abc.def for it' }, { note: 'sent [redacted] for it' }],
  [{ note: 'sk-abcdefgh1 ann@mail.test /home/ann/a.txt' }, { note: '[redacted] [redacted] [redacted]' }],
  [{ note: 'C:\\Users\\ann\\a.txt data:image/png;base64,AAAA' }, { note: '[redacted] [redacted]' }],
  [{ note: 'x'.repeat(600) }, { note: 'x'.repeat(512) }],
  [
    { share: Number.NaN, size: 5n },
    { share: null, size: '5' },
  ],
  [{ a: { b: { c: { d: { e: 1 } } } } }, { a: { b: { c: { d: '[truncated]' } } } }],
  [{ list: Array(21).fill(1) }, { list: Array(20).fill(1) }],
])('case %# is redacted, and says so', (properties, expected) => {
  expect(redactProperties(properties)).toEqual({ properties: expected, redacted: true })
})

test('no more than eighty properties leave', () => {
  const { properties } = redactProperties(Object.fromEntries(Array.from({ length: 81 }, (_, n) => [`p${n}`, n])))
  expect(Object.keys(properties)).toHaveLength(80)
})
