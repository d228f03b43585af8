/*
 * Checks which texts the visual editor may open, where the reported places are, and which blocks
 * and diagnostics a parsed document has.
 */
import { expect, test } from 'vitest'
import { checkVisualEditingSafety, parseMarkdownDocument } from './markdown-document.ts'

// The last text yields root, a type checkVisualEditingSafety doesn't add itself, so that answer
// comes from knownSafety.
test.each([
  ['# Plain\n\n- [ ] a task, and [a reference]\n', []],
  ['A [link](https://a.example), a note[^1] and $x^2$<br>\n\n[^1]: Below\n\n| a | b |\n| :- | - |\n', []],
  ['---\ntitle: Letter\n---\n\nText', ['yaml']],
  ['<div>\n\n![a picture][p] and [a link][p]\n\n[p]: b.png', ['definition', 'html', 'imageReference', 'linkReference']],
  ['`<b>` and\n\n```html\n<div>: </div>\n```', []],
  [`a:${'a'.repeat(300_000)}`, ['root']],
])('%.40j is held by the visual editor but for %j', (text, types) => {
  const safety = checkVisualEditingSafety(text)
  expect([safety.safe, safety.unsupportedNodeTypes]).toEqual([types.length === 0, types])
})

test('at most 20 places are named, each type once', () => {
  const { unsupportedNodeTypes, issues } = checkVisualEditingSafety('a <b>\n\n'.repeat(30))
  expect([unsupportedNodeTypes, issues.length]).toEqual([['html'], 20])
  // A paragraph with its empty line has 7 letters, so the second tag stands at 7 + 2 = 9.
  expect(issues[1]).toEqual({ type: 'html', line: 3, column: 3, offset: 9 })
})

test('a long text is read in pieces, which part no code and no list', () => {
  const part = `Text: [a](b)\n\n- one\n\n  two\n\n${'```'}\n\nLetters <b>\n\n${'```'}\n\n`
  // One part has 51 letters, so the whole has 25,500, beyond the 16,000 from which splitMarkdown
  // cuts. A cut before "Letters" would take the tag out of its code and report it.
  const long = part.repeat(500)
  expect(checkVisualEditingSafety(long).safe).toBe(true)
  expect(checkVisualEditingSafety(`${long}Here <i>`).issues).toEqual([
    { type: 'html', line: long.split('\n').length, column: 6, offset: long.length + 5 },
  ])
})

test('blocks are the letters of the text, and the JSON of an editor is reported', () => {
  const { blocks, diagnostics } = parseMarkdownDocument('# One\n\n* two\n')
  expect(blocks.map(({ text }) => text)).toEqual(['# One', '* two'])
  expect(diagnostics).toEqual([])
  expect(parseMarkdownDocument('{"type":"doc","content":[]}').diagnostics).toMatchObject([{ severity: 'error' }])
})
