import { expect, test } from 'vitest'
import { createPieceCutter, type DocumentPiece } from './document-pieces.ts'

const textOf = (pieces: DocumentPiece[]) => pieces.map(({ blocks }) => blocks.map(({ text }) => text).join(''))
const sections = Array.from(
  { length: 60 },
  (_, index) => `# Section ${index}\n\n${'Some words. '.repeat(30)}\n\n`,
).join('')

test('a text that grows is cut before headings, and never changes where it was cut', () => {
  const cut = createPieceCutter()
  let before: DocumentPiece[] = []
  for (let end = 0; end <= sections.length; end += 97) {
    const pieces = cut(sections.slice(0, end))
    expect(textOf(pieces).join('')).toBe(sections.slice(0, end))
    for (const [index, piece] of before.slice(0, -1).entries()) expect(pieces[index]).toBe(piece)
    before = pieces
  }
  const lengths = textOf(before)
    .slice(0, -1)
    .map((text) => text.length)
  expect(lengths.length).toBeGreaterThan(3)
  for (const length of lengths) expect(length).toBeLessThan(6000)
  for (const text of textOf(before)) expect(text).toMatch(/^# /)
})

test('a text without headings is cut between its paragraphs, but no block is', () => {
  const paragraphs = textOf(createPieceCutter()('Some words. '.repeat(50).concat('\n\n').repeat(60)))
  expect(paragraphs.length).toBeGreaterThan(2)
  for (const text of paragraphs.slice(0, -1)) expect(text).toMatch(/\n\n$/)
  const code = `\`\`\`\n${sections}\`\`\`\n`
  expect(textOf(createPieceCutter()(code))).toEqual([code])
})

test('a text with references stays whole, from the moment when it defines them', () => {
  const cut = createPieceCutter()
  expect(cut(sections).length).toBeGreaterThan(1)
  const whole = `${sections}See [the terms][1].\n\n[1]: https://a.example\n`
  expect(textOf(cut(whole))).toEqual([whole])
  expect(textOf(createPieceCutter()(`${sections}[^1]: A note.\n`))).toHaveLength(1)
  expect(cut('another text')).toHaveLength(1)
})
