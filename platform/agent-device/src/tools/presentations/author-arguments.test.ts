/*
 * Checks that loosely written calls are brought into one strict form, that unknown names are
 * refused with a helpful reason, and that the schema stays small.
 */
import { expect, test } from 'vitest'
import { told } from '../../tool-contract/tool.ts'
import { AUTHOR_SCHEMA, readAuthorCall } from './author-arguments.ts'

/**
 * What is expected of slides that are written without an action: `add` is filled in.
 */
const page = (...pages: object[]) => pages.map((one) => ({ action: 'add', page: one }))
const chart = { type: 'bar', categories: ['A', 'B', 'C'] }

test.each([
  ['parameters as a text', { parameters: '{"title": "T", "operations": [{"page": {"title": "A"}}]}' }, 'T'],
  ['fields beside the parameters', { title: 'T', operations: [{ page: { title: 'A' } }] }, 'T'],
  ['slides under another name', { parameters: { title: 'T', pages: [{ title: 'A' }] } }, 'T'],
  ['a slide that stands in the operation', { parameters: { title: 'T', operations: [{ title: 'A' }] } }, 'T'],
  [
    'one operation that is no list',
    { parameters: { title: 'T', operations: { page: { title: 'A', text: null } } } },
    'T',
  ],
])('%s is understood', (_, args, title) => {
  // Spreading `args` puts the fields of the second case beside `parameters`, at the top.
  const call = readAuthorCall({ operation: 'begin', ...args })
  expect(call).toEqual({ operation: 'begin', parameters: { title, operations: page({ title: 'A' }) } })
})

// `1,200` has a group of three digits after its comma and is 1200, while in `−1.234,5` the comma
// stands for the point. A cell that a row lacks, as the people of Köln, becomes an empty text.
test.each([
  [{ items: [{ figure: '€ 412 k', label: 'revenue' }, 'Plain', 3] }, { items: ['€ 412 k\nrevenue', 'Plain', '3'] }],
  [{ items: 'One' }, { items: ['One'] }],
  [
    { table: [{ Town: 'Ulm', People: 126 }, { Town: 'Köln' }] },
    {
      table: [
        ['Town', 'People'],
        ['Ulm', '126'],
        ['Köln', ''],
      ],
    },
  ],
  [{ table: [['A', 1]] }, { table: [['A', '1']] }],
  [
    { chart: { ...chart, series: { name: 'Sales', values: ['1,200', '€ 3.5', null] } } },
    { chart: { ...chart, series: [{ name: 'Sales', values: [1200, 3.5, null] }] } },
  ],
  [
    { chart: { ...chart, series: [{ values: ['−1.234,5', '12 %', '0,5'] }] } },
    { chart: { ...chart, series: [{ name: '', values: [-1234.5, 12, 0.5] }] } },
  ],
])('a slide with %j is taken as it is meant', (written, meant) => {
  const { parameters } = readAuthorCall({ operation: 'edit', parameters: { operations: [{ page: written }] } })
  expect(parameters.operations).toEqual(page(meant))
})

// `constructor` is here because every plain object inherits it: a lookup that goes beyond own
// members would take it for a known field.
test.each([
  [{ operation: 'export' }, 'There is no operation “export”. There are: describe'],
  [{ operation: 'begin', parameters: { theme: 'dark' } }, 'There is no “theme” in parameters. There are: title'],
  [{ operation: 'edit', operations: [{ page: { subtitle: 'A' } }] }, 'There is no “subtitle” in page'],
  [{ operation: 'edit', operations: [{ page: { constructor: 'A' } }] }, 'There is no “constructor” in page'],
  [{ operation: 'edit', operations: [{ chart: { ...chart, series: [{ values: ['many'] }] } }] }, '“many” is none'],
  [{ operation: 'edit', operations: [{ chart: { type: 'radar', categories: [], series: [] } }] }, 'chart/type'],
])('%j is refused in words that help', (args, reason) => {
  // Given a text, `toThrow` looks for it within the message, so the cases name just the part that
  // matters.
  expect(() => readAuthorCall(args)).toThrow(reason)
})

test('the whole form is brief enough for small models', () => {
  // Counts the characters of the form as JSON, so new fields and longer descriptions use up this
  // room.
  expect(JSON.stringify(told(AUTHOR_SCHEMA)).length).toBeLessThanOrEqual(1400)
})
