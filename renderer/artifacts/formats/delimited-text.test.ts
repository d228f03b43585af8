/*
 * Checks reading and writing of tables kept as delimited text: which separator is found, where
 * errors are placed, and that a table survives being written and read. Writing keeps the original
 * spelling of untouched rows, so several tests compare whole texts and not just cells.
 */
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { DelimitedParseError, parseDelimitedText, serializeDelimitedTable } from './delimited-text.ts'

// A last line ending begins no new row, but a second one makes a row with one empty cell.
// Separators inside quotes don't count: in '"a;b;c",d' it is the comma.
test.each([
  ['', '\t', [['']]],
  ['a,b\n', ',', [['a', 'b']]],
  ['a,b\n\n', ',', [['a', 'b'], ['']]],
  ['a,', ',', [['a', '']]],
  [
    '\uFEFFa;b\r\nc;d',
    ';',
    [
      ['a', 'b'],
      ['c', 'd'],
    ],
  ],
  [
    '"a,\r\n""b""",c\r1,2',
    ',',
    [
      ['a,\r\n"b"', 'c'],
      ['1', '2'],
    ],
  ],
  [
    'a b\tc d\ne\tf',
    '\t',
    [
      ['a b', 'c d'],
      ['e', 'f'],
    ],
  ],
  ['one\ntwo', '\t', [['one'], ['two']]],
  [
    '"a;b;c",d\n"e;f;g",h',
    ',',
    [
      ['a;b;c', 'd'],
      ['e;f;g', 'h'],
    ],
  ],
])('%j is a table with %j between its cells', (text, separator, rows) => {
  // The tab is the fallback for texts that show no separator, such as 'one\ntwo'.
  expect(parseDelimitedText(text, '\t')).toMatchObject({ rows, separator, hasBom: text.startsWith('\uFEFF') })
})

test.each([
  ['a"b', '引号字段必须从单元格开头开始', 1, 2],
  ['x\r\n"a"x', '结束引号后存在无效字符', 2, 4],
  ['a,"b\nc', '引号字段没有闭合', 2, 2],
])('%j is refused', (text, message, line, column) => {
  const read = () => parseDelimitedText(text)
  expect(read).toThrow(DelimitedParseError)
  expect(read).toThrow(expect.objectContaining({ message, line, column }))
})

test('a column that was written here is still one when it is read again', () => {
  const table = parseDelimitedText('Name\nAda\n')
  // Each cell holds a character that could pass for a separator when the text is read without a
  // hint.
  table.rows.push(['Doe; John'], ['Roe, Jane'], ['a\tb'])
  expect(parseDelimitedText(serializeDelimitedTable(table)).rows).toEqual(table.rows)
})

test('what nobody has changed is written to the letter as it was', () => {
  const table = parseDelimitedText('\uFEFF"Name","Note"\r\n"Bo","a, b"\nEda,\r\n')
  // Only this row is written anew: its quotes are doubled, while the rows above keep quotes they
  // don't need and their own line endings. The added row ends in \r\n.
  table.rows[2] = ['Eda', 'says "hi"']
  table.rows.push(['New', ''])
  expect(serializeDelimitedTable(table)).toBe('\uFEFF"Name","Note"\r\n"Bo","a, b"\nEda,"says ""hi"""\r\nNew,\r\n')
  const short = parseDelimitedText('a\nb')
  // The text had no line ending at its end, so the one after 'a' goes with the removed row.
  short.rows.pop()
  expect(serializeDelimitedTable(short)).toBe('a')
})

test('every table can be read again', async () => {
  // Built from the characters that quoting has to deal with. With two cells or more, each row
  // holds a comma, even when all its cells are empty.
  const cell = fc.string({ unit: fc.constantFrom('a', '"', ',', '\n', '\r', ' ') })
  const rows = fc.array(fc.array(cell, { minLength: 2, maxLength: 3 }), { minLength: 1, maxLength: 4 })
  await fc.assert(
    fc.property(rows, fc.boolean(), (rows, hasTrailingLineEnding) => {
      const table = { rows, separator: ',', lineEnding: '\n', hasBom: false, hasTrailingLineEnding }
      expect(parseDelimitedText(serializeDelimitedTable(table)).rows).toEqual(rows)
    }),
  )
})

// Mixed line endings, needless quotes, an empty last row, lone \r and semicolons all have to
// survive.
test.each(['a,b\r\n"c",d', '"x"\n\n', 'a\rb\r', '1;2\n3;4'])('%j comes back as it was', (text) => {
  expect(serializeDelimitedTable(parseDelimitedText(text))).toBe(text)
})
