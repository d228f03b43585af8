/*
 * Feeds short Markdown texts to the converter and compares the HTML and the remarks that come
 * back. The first groups are about text that plain Markdown would swallow, join or renumber, the
 * last ones about what the model is told when a document can't show something as written.
 */
import { expect, test } from 'vitest'
import { htmlOfMarkdown } from './markdown-html.ts'

// “<Address>” without an end is text, while the same name with a closing tag stays a tag. In “a<b
// and c>d” the name is a known tag, but what follows it is no attribute, so it is text too.
test.each([
  ['Dear <Name>, from <Your Company>', '<p>Dear &lt;Name&gt;, from &lt;Your Company&gt;</p>'],
  ['<Address>\n**Berlin**', '<p>&lt;Address&gt;<br />\n<strong>Berlin</strong></p>'],
  ['when a<b and c>d', '<p>when a&lt;b and c&gt;d</p>'],
  ['12*5*3 is *much*', '<p>12*5*3 is <em>much</em></p>'],
  ['`<Name> 2*3*4`', '<p><code>&lt;Name&gt; 2*3*4</code></p>'],
  ['\\<Name>', '<p>&lt;Name&gt;</p>'],
  ['1<br>2 <span style="color: red">x</span>', '<p>1<br>2 <span style="color: red">x</span></p>'],
  ['<address>Quay 12</address>', '<address>Quay 12</address>'],
  ['<https://a.example>', '<p><a href="https://a.example">https://a.example</a></p>'],
])('%j loses no word', (markdown, html) => {
  expect(htmlOfMarkdown(markdown)).toEqual({ html, remarks: [] })
})

/**
 * The first line has 61 characters, and “would” no longer fits into that width, so the line counts
 * as wrapped and gets no break.
 */
const WRAPPED = `We have compared your offer for the roof with two others, and
would like to go on with yours.`

// Two spaces or a `<br>` at the end already make a break, and a second one must not follow. Within
// code the line ending becomes a space.
test.each([
  ['Ann Field\nQuay 12', '<p>Ann Field<br />\nQuay 12</p>'],
  ['Ann Field  \nQuay 12', '<p>Ann Field<br />\nQuay 12</p>'],
  ['Ann<br>\nQuay 12\n\n`a\nb`', '<p>Ann<br>\nQuay 12</p>\n<p><code>a b</code></p>'],
  [WRAPPED, `<p>${WRAPPED}</p>`],
])('%j has the lines that were meant', (markdown, html) => {
  expect(htmlOfMarkdown(markdown).html).toBe(html)
})

// The date is parted from “1. Roof” by a new paragraph, so it has no neighbour. The indented “It
// leaks.” doesn't part 3 from 4, and numbers within points of a list are never neighbours.
test.each([
  [
    'Berlin\n\n5. Januar 2027\n\nDear all,\n\n1. Roof\n2. Slate',
    ['<p>5. Januar 2027</p>', '<ol>\n<li>Roof</li>\n<li>Slate</li>\n</ol>'],
  ],
  ['3. Roof\n\n   It leaks.\n\n4. Slate', ['<ol start="3">', '<p>It leaks.</p>']],
  ['1. Roof\n1. Slate', ['<ol>\n<li>Roof</li>\n<li>Slate</li>\n</ol>']],
  ['- 5. Januar\n- 6. Januar', ['<li>5. Januar</li>\n<li>6. Januar</li>']],
  ['```\n5. Januar\n```', ['<code>5. Januar\n</code>']],
])('only numbers that follow each other make a list: %j', (markdown, parts) => {
  const { html } = htmlOfMarkdown(markdown)
  for (const part of parts) expect(html).toContain(part)
})

test('a table that is too wide to read is told', () => {
  const table = (columns: number) => `|${' a |'.repeat(columns)}\n|${'---|'.repeat(columns)}\n`
  // Twelve columns are the most that pass without a remark.
  expect(htmlOfMarkdown(table(12)).remarks).toEqual([])
  expect(htmlOfMarkdown(table(30)).remarks).toEqual([expect.stringContaining('30 columns')])
})

test('cells for which a table has no column are told', () => {
  // The bar in “Slate|Tile” isn't escaped, so it splits the cell and pushes 640 into a third
  // column that the table lacks.
  const { remarks } = htmlOfMarkdown('| What | £ |\n|---|---|\n| Slate|Tile | 640 |')
  expect(remarks).toEqual([expect.stringContaining('left out: “640”.')])
})

test('the model hears that formulas stay as they are written', () => {
  // The prices have no TeX command between their signs, and code is taken out before the search,
  // so just two formulas are told.
  const { remarks } = htmlOfMarkdown('It costs $5 to $6.\n\n$$\\sum_i x_i$$\n\nand $\\frac{a}{b}$, but `$\\alpha$`')
  expect(remarks).toEqual([expect.stringContaining('“$$\\sum_i x_i$$”, “$\\frac{a}{b}$”. Write signs')])
})
