/*
 * Turns small texts into outlines with real font files and compares where the drawings begin and
 * end. One font index serves both the search by name and the shaper. `extentOf` goes the whole way
 * from SVG text to the outermost x values, so the tests don't depend on exact glyph shapes.
 */
import path from 'node:path'
import { expect, test } from 'vitest'
import { indexFonts } from './font-index.ts'
import { outlineTexts } from './outline-text.ts'
import { createShaper } from './shaper.ts'
import { parseSvg, writeSvg } from './svg-tree.ts'

/** Fonts that every machine has, since the page draws formulas with them. */
const index = indexFonts([path.join(import.meta.dirname, '../../../node_modules/katex/dist/fonts')])
const plain = { isBold: false, isItalic: false }
const nameOf = (face: ReturnType<typeof index.find>) => face && path.basename(face.file, '.ttf')

test('fonts are found by name and style, or by a sign that only they have', () => {
  expect(nameOf(index.find('KaTeX_Main', plain))).toBe('KaTeX_Main-Regular')
  expect(nameOf(index.find('katex_main', { isBold: true, isItalic: false }))).toBe('KaTeX_Main-Bold')
  expect(nameOf(index.find('KaTeX_Main', { isBold: false, isItalic: true }))).toBe('KaTeX_Main-Italic')
  expect(index.find('Other', plain)).toBeUndefined()
  expect(nameOf(index.findWith('⊞'.codePointAt(0)!, plain))).toBe('KaTeX_AMS-Regular')
  expect(index.findWith('季'.codePointAt(0)!, plain)).toBeUndefined()
})

/** From the left to the right end of what is drawn. */
function extentOf(text: string): { left: number; right: number; drawing: string } {
  const tree = parseSvg(`<svg>${text}</svg>`)
  outlineTexts(tree, createShaper(index))
  const drawing = writeSvg(tree)
  const places = [...drawing.matchAll(/([\d.-]+) ([\d.-]+)/g)].map(([, x]) => Number(x))
  // Only the first number of each pair, its x, was kept, so heights don't matter here.
  return { left: Math.min(...places), right: Math.max(...places), drawing }
}

const LOOK = 'font-family="KaTeX_Main" font-size="20"'

test('texts become outlines at the place, in the size and in the colours that they had', () => {
  const start = extentOf(`<text x="100" y="50" ${LOOK} fill="#123456">MM</text>`)
  expect(start.drawing).not.toContain('<text')
  expect(start.drawing).toContain('fill="#123456"')
  // A precision of -1 allows a distance of less than 5, since a sign needn't touch the edge of its
  // width.
  expect(start.left).toBeCloseTo(100, -1)
  const end = extentOf(`<text x="100" y="50" ${LOOK} text-anchor="end">MM</text>`)
  expect(end.right).toBeCloseTo(100, -1)
  const points = extentOf(
    `<text x="0" y="50"><tspan x="100" dy="0" font-family="KaTeX_Main" font-size="15pt">MM</tspan></text>`,
  )
  // 15pt are 20 pixels, so both drawings must end at the same x.
  expect(points.right).toBeCloseTo(start.right, 1)
})

test('pieces follow one another, and each line begins at its own place', () => {
  const piece = (text: string, place = '') => `<tspan ${place} ${LOOK}>${text}</tspan>`
  // The second piece has no x, so it goes on where the first ended, as if the four signs were one
  // text.
  const { right } = extentOf(`<text x="0" y="20">${piece('MM', 'x="10" dy="0"')}${piece('MM')}</text>`)
  expect(right).toBeCloseTo(extentOf(`<text x="10" y="20" ${LOOK}>MMMM</text>`).right, 1)
  // If the last M were put behind the first line, the right end would lie one sign further out.
  const lines = extentOf(`<text x="0" y="20">${piece('MMMM', 'x="10" dy="0"')}${piece('M', 'x="10" dy="24"')}</text>`)
  expect(lines.right).toBeCloseTo(right, 1)
})
