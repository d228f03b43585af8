/*
 * Checks the parser from outside: a text goes through createMarkdownParser, and the tree that
 * comes back is either written as a short outline or compared node by node. The outline serves the
 * tests of grammar, of half-written text and of line ends. Identity matters where a text grows,
 * since unchanged nodes must be the very same objects from one call of a parser to the next. The
 * last tests cover inert trees and the bounds on their size and depth.
 */
import { expect, test } from 'vitest'
import { createMarkdownParser, neutraliseResourceNodes, type MarkdownNode } from './markdown-parser.ts'

/** A tree in a few characters: paragraph("text" strong("more")). */
function outline(nodes: readonly MarkdownNode[]): string {
  // Code blocks and formulas print their "code" where they have one, otherwise their "content";
  // lists print "items" in place of "children".
  return nodes
    .map(({ type, content, code = content, language, href, children, items = children }) => {
      if (type === 'text') return JSON.stringify(content)
      const name = type + (language ? `:${language}` : '') + (href ? `<${href}>` : '')
      // JSON.stringify gives undefined for a node without content, which leaves the bare name.
      // Tables are such nodes, as their header and rows aren't printed: hence just "table" below.
      return name + (items ? `(${outline(items)})` : (JSON.stringify(code) ?? ''))
    })
    .join(' ')
}

/**
 * Each call makes a new parser, so no nodes are carried over from one row to another.
 */
const show = (text: string, final = true) => outline(createMarkdownParser().parse(text, { final }))

test.each([
  [
    '<b onclick="x">hi</b> and <script>alert(1)</script>',
    'paragraph("<b onclick=\\"x\\">hi</b> and <script>alert(1)</script>")',
  ],
  ['<div>\n\n**a**\n\n</div>', 'paragraph("<div>") paragraph(strong("a")) paragraph("</div>")'],
  ['while i <n do it', 'paragraph("while i <n do it")'],
  ['a<br>b', 'paragraph("a" hardbreak "b")'],
  ['"x" --force x==1 y==2 i++ j++ a[0] README.md', 'paragraph("\\"x\\" --force x==1 y==2 i++ j++ a[0] README.md")'],
  ['$5 or $6, $5-$10, US$7', 'paragraph("$5 or $6, $5-$10, US$7")'],
  ['$x^2$, \\(y\\) and $$z$$', 'paragraph(math_inline"x^2" ", " math_inline"y" " and " math_inline"z")'],
  ['So\n$$\na\n\nb\n$$\nend', 'paragraph("So") math_block"a\\n\\nb" paragraph("end")'],
  ['- \\[ a \\]\n- $$ open', 'list(list_item(math_block"a") list_item(paragraph("$$ open")))'],
  ['```diff\n-a\n+b\n```', 'code_block:diff"-a\\n+b\\n"'],
  ['1. ```ts title="x"\n   a\n   ```', 'list(list_item(code_block:ts"a\\n"))'],
  ['- [x] done', 'list(list_item(paragraph(checkbox_input "done")))'],
  ['[a]\n\n[a]: https://a.example', 'paragraph(link<https://a.example>("a"))'],
])('%s', (text, tree) => {
  expect(show(text)).toBe(tree)
})

// With `final` false the last block is completed before it is parsed. "So\n-" shows why: read as
// it stands, the lone dash would turn "So" into a heading until the list item is written.
test.each([
  ['while i <n the loop\ngoes on', 'paragraph("while i <n the loop\\ngoes on")'],
  ['so **impor', 'paragraph("so " strong("impor"))'],
  ['so **important*', 'paragraph("so " strong("important"))'],
  ['**a `b', 'paragraph(strong("a " inline_code"b"))'],
  ['2 * 3 and a_b, ~', 'paragraph("2 * 3 and a_b, ")'],
  ['see [the terms](https://a.exa', 'paragraph("see the terms")'],
  ['see ![roof](https://a.exa', 'paragraph("see ")'],
  ['| a | b', 'table'],
  ['| a | b |\n|--', 'table'],
  ['So\n-', 'paragraph("So")'],
  ['```ts\na\n--', 'code_block:ts"a\\n"'],
])('what "%s" will probably become is shown at once', (text, tree) => {
  expect(show(text, false)).toBe(tree)
})

test('a formula keeps its whole source, which stands for it until it can be drawn', () => {
  const [paragraph, block] = createMarkdownParser().parse('$a$\\(b\\)\n\n$$c$$')
  expect([...paragraph!.children!, block!].map(({ raw }) => raw)).toEqual(['$a$', '\\(b\\)', '$$c$$'])
})

// Blocks are found in a copy with plain line ends but cut out of the original by line number, so
// both must agree on where each line starts.
test.each([
  '1. a\n\n   ```\n   b\n\n   c\n   ```\n\n2. d\n',
  '- # a\n\n  b\n- c\n',
  '    a\n\n    b\n',
  '```\na\n```\n\n[x]\n\n[x]: https://a.example\n',
  'a\n\n[x]\n\n[x]: https://a.example\n',
])('the line ends of Windows change nothing in %j', (text) => {
  expect(show(text.replaceAll('\n', '\r\n'))).toBe(show(text))
})

test('only the block that grows gets new nodes', () => {
  const parser = createMarkdownParser()
  const before = parser.parse('# a\n\nsame\n\nsame\n\n- b', { final: false })
  const after = parser.parse('# a\n\nsame\n\nsame\n\n- b\n- c\n\nd')
  // The list was the last block before and so was read as unfinished, which is never kept for
  // reuse; the paragraph "d" has no predecessor.
  expect(after.map((node, index) => node === before[index])).toEqual([true, true, true, false, false])
  // The two equal paragraphs must still be two objects, because the renderer tells nodes apart by
  // identity.
  expect(new Set(after).size).toBe(after.length)
})

test('a long list or table is parsed in runs, and is one all the same', () => {
  for (const [head, row] of [
    ['', '7. an *item* of a list\n'],
    ['| a | b |\n|---|--:|\n', '| a *cell* | another |\n'],
  ] as const) {
    const parser = createMarkdownParser()
    // Each row has 23 characters, so 200 of them far exceed the 2000 from which a block is
    // divided.
    const text = head + row.repeat(200)
    const [before] = parser.parse(text, { final: false })
    const [after, ...others] = parser.parse(text + row)
    expect(others).toEqual([])
    const [rows, rowsBefore] = [after, before].map((node) => node?.items ?? node?.rows ?? [])
    expect(rows).toHaveLength(201)
    expect(rows?.slice(0, 150)).toEqual(rowsBefore?.slice(0, 150))
    // Only the last run may be parsed anew. A run ends at the first row that is at least 1000
    // characters on, which is 44 rows of the list, so its last run begins at index 176.
    expect(rows?.findIndex((node, index) => node !== rowsBefore?.[index])).toBeGreaterThan(150)
  }
})

test('documents of strangers load and open nothing', () => {
  const parser = createMarkdownParser({ resourceLinks: 'inert' })
  const tree = parser.parse('![pixel](https://evil.example/x.png) [a](https://evil.example)\n\n- [b](/etc/passwd)')
  expect(outline(tree)).toBe(
    'paragraph("![pixel](https://evil.example/x.png)" " " "[a](https://evil.example)") ' +
      'list(list_item(paragraph("[b](/etc/passwd)")))',
  )
  // The number in "raw" is passed over, and the empty "content" is taken before "alt" gets its
  // turn.
  const html = { type: 'html_block', raw: 5, content: '', alt: 'x', children: [{ type: 'image' }] }
  expect(neutraliseResourceNodes([html])).toEqual([{ type: 'text', content: '' }])
})

test('a tree without measure is refused', () => {
  // The outermost object has depth 0, so nested(96) reaches exactly the greatest depth allowed.
  const nested = (levels: number): object => (levels === 0 ? {} : { child: nested(levels - 1) })
  expect(neutraliseResourceNodes(nested(96))).toEqual(nested(96))
  expect(() => neutraliseResourceNodes(nested(97))).toThrow('Markdown document exceeds rendering bounds')
  // The array counts as an object too: 49,999 elements and the array make 50,000. The shared
  // element is counted at each place where it stands.
  expect(neutraliseResourceNodes(Array(49_999).fill({}))).toHaveLength(49_999)
  expect(() => neutraliseResourceNodes(Array(50_000).fill({}))).toThrow('Markdown document exceeds rendering bounds')
})
