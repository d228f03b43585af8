/*
 * Runs `withoutForeignMarks` over two tables of texts, one with marks that must go or become bold
 * words, and one with look-alikes that must stay. The look-alikes also pass through a title and a
 * table cell. A last page shows how titles, items, cells and names in charts differ.
 */
import { expect, test } from 'vitest'
import { withoutForeignMarks } from './foreign-marks.ts'

test.each([
  ['## Summary\n- One', '**Summary**\n- One'],
  ['Ask [Ida](mailto:ida@example.org) or [us](https://example.org/a_(b))', 'Ask Ida or us'],
  ['Run `npm start`', 'Run npm start'],
  ['<b>Bold</b>, <i>slanted</i> and <span style="color:red">red</span><br>Next', '**Bold**, slanted and red\nNext'],
  ['*Slanted*, ***both*** and **bold**', 'Slanted, **both** and **bold**'],
  ['R&amp;D', 'R&D'],
  ['> Here I have a table,\n> > and a lamp', 'Here I have a table,\nand a lamp'],
  ['One\n---\nTwo\n```\nThree', 'One\nTwo\nThree'],
])('%j becomes %j', (given, text) => {
  // A clean text must come through unchanged, so that cleaning a page twice is the same as once.
  expect(withoutForeignMarks({ text })).toEqual({ text })
  expect(withoutForeignMarks({ text: given })).toEqual({ text })
})

test.each([
  '#1 in Europe',
  '# of users',
  'a < b and c > d',
  '2 * 3 * 4',
  'f[0](x)',
  '5* and 4* hotels',
  '<name> & co.',
  '- 5 %',
  '> 40 % of them\n> € 5',
])('%j stays as it is', (text) =>
  expect(withoutForeignMarks({ title: text, text, table: [[text]] })).toEqual({ title: text, text, table: [[text]] }),
)

test('titles and names in charts have no bold words', () => {
  const chart = { type: 'pie' as const, categories: ['**Gas**'], series: [{ name: '`Share`', values: [1] }] }
  // The cell keeps its "# Users", as headings are looked for in titles, texts and items but not in
  // tables.
  const page = withoutForeignMarks({ title: '# Summary', items: ['### Gas\n- dear'], table: [['# Users']], chart })
  expect(page).toMatchObject({ title: 'Summary', items: ['**Gas**\n- dear'], table: [['# Users']] })
  expect(page.chart).toMatchObject({ categories: ['Gas'], series: [{ name: 'Share' }] })
})
