import { Type } from '@sinclair/typebox'
import { expect, test } from 'vitest'
import { parseArguments } from '../loop/providers/model-format.ts'
import { checkArguments } from './tool.ts'

const Parameters = Type.Object({
  path: Type.String(),
  line: Type.Optional(Type.Integer({ minimum: 1 })),
  order: Type.Optional(Type.Union([Type.Literal('name'), Type.Literal('size')])),
  changes: Type.Optional(Type.Array(Type.Object({ from: Type.String(), to: Type.Optional(Type.String()) }))),
})

test.each([
  [
    'null for what is left out',
    '{"path":"a","line":null,"order":null,"changes":[{"from":"x","to":null}]}',
    { changes: [{ from: 'x' }] },
  ],
  ['a number as a text', '{"path":"a","line":"60"}', { line: 60 }],
  ['a list as a text', '{"path":"a","changes":"[{\\"from\\":\\"x\\"}]"}', { changes: [{ from: 'x' }] }],
  [
    'line breaks in a text',
    '{"path":"a","changes":[{"from":"one\n\ttwo, ]"}]}',
    { changes: [{ from: 'one\n\ttwo, ]' }] },
  ],
  ['commas too many', '{"path":"a","changes":[{"from":",}",},],}', { changes: [{ from: ',}' }] }],
  ['a fence', '```json\n{"path":"a"}\n```', {}],
  ['a text that holds it all', '"{\\"path\\":\\"a\\"}"', {}],
])('arguments with %s are understood', (_, written, more) => {
  expect(checkArguments(Parameters, parseArguments(written))).toEqual({ path: 'a', ...more })
})

test.each([
  '{"path":"a","changes":[{"from":"half',
  '{"path":"a"',
  '{"path":null}',
  '{"path":"a","line":"many"}',
  '[]',
  '"a"',
])('what is missing in %s is never made up', (written) => {
  expect(() => checkArguments(Parameters, parseArguments(written))).toThrow('can')
})
