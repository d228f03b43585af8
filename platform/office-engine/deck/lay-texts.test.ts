/*
 * Draws small decks to SVG and checks where their lines break, how they look and how far apart
 * they stand. linesOf reads the lines back from the drawing, while roomFor sizes boxes with the
 * same measure that the drawing uses, so the expected breaks follow from the real widths of the
 * font. Positions are in pixels and font sizes in points, with 0.75 points to a pixel.
 */
import path from 'node:path'
import { expect, test } from 'vitest'
import { deck, table, textBox } from './deck.fixture.ts'
import { indexFonts } from './font-index.ts'
import { openDeck } from './open-deck.ts'
import { createShaper } from './shaper.ts'
import { drawSlides } from './slide-drawings.ts'
import { everyElement, parseSvg } from './svg-tree.ts'
import { createTextMeasure } from './text-width.ts'

/** Fonts that every machine has. */
const FONTS = indexFonts([path.join(import.meta.dirname, '../../../node_modules/katex/dist/fonts')])
const FONT = 'KaTeX_Main'
const measure = createTextMeasure(createShaper(FONTS))

interface DrawnLine {
  text: string
  y: number
  /**
   * The attributes of the tspan that began the line. Those of later runs in it aren't kept.
   */
  look: Record<string, string>
}

/** The lines of the first slide, as they stand below each other. */
async function linesOf(bytes: Uint8Array): Promise<DrawnLine[]> {
  const { slides } = await drawSlides(openDeck(bytes), measure)
  const lines: DrawnLine[] = []
  for (const text of everyElement(parseSvg(slides[0]!.svg))) {
    if (text.name !== 'text') continue
    let y = Number(text.attributes.y)
    for (const { name, attributes, children } of everyElement(text)) {
      if (name !== 'tspan') continue
      const content = children.join('')
      // A dy begins a new line and counts from the one before, so y adds up. A tspan without it
      // continues the line.
      if (attributes.dy !== undefined) lines.push({ text: '', y: (y += Number(attributes.dy)), look: attributes })
      lines.at(-1)!.text += content
    }
  }
  // Drops the blank paragraph that layBody puts before each text, but only after its dy has
  // counted.
  return lines.filter((line) => line.text.trim() !== '')
}

const box = (width: number, text: string, run?: string) =>
  textBox({ id: 5, x: 0, y: 0, width, height: 400 }, text, { run, font: FONT })

/**
 * In hundredths of a point, so 24 points or 32 pixels. The 9.6 pixels for each side in roomFor are
 * the usual inset of 91440 EMU.
 */
const sz = 'sz="2400"'
/** In pixels. Letters of other sizes have widths of their own. */
const lineWidth = (text: string) => measure(text, { fonts: FONT, size: 24, isBold: false, isItalic: false }) / 0.75
/** A box in which this text just has room. */
const roomFor = (text: string) => Math.ceil(lineWidth(text)) + 2 * 9.6

// The last entry of a case is its widest line, and the box has just room for that one.
test.each([
  ['words', 'of it before eleven in the morning', ['of it before', 'eleven in the', 'morning'], 'eleven in the'],
  ['after a hyphen', 'now well-fed cats', ['now well-', 'fed cats'], 'now well-'],
  ['a word that is too long', 'mmmmmmmm', ['mmm', 'mmm', 'mm'], 'mmm'],
  ['never at a firm blank', 'so 18\u00a0% above', ['so', '18\u00a0%', 'above'], 'above'],
])('lines break: %s', async (_, text, lines, longest) => {
  const drawn = await linesOf(deck([{ shapes: box(roomFor(longest), text, sz) }]))
  expect(drawn.map((line) => line.text)).toEqual(lines)
  expect(drawn[1]!.y - drawn[0]!.y).toBeCloseTo(32 * 1.2, 1)
})

const PLACEHOLDER = (type: string, properties: string, body: string) =>
  `<p:sp><p:nvSpPr><p:cNvPr id="2" name=""/><p:cNvSpPr/><p:nvPr><p:ph type="${type}"/></p:nvPr></p:nvSpPr>` +
  `<p:spPr>${properties}</p:spPr><p:txBody>${body}</p:txBody></p:sp>`
const PARAGRAPH = (text: string, look = '') => `<a:p><a:r><a:rPr ${look}/><a:t>${text}</a:t></a:r></a:p>`

test('a text looks as layout and master say, and as it says itself where it does', async () => {
  // At 9525 EMU to a pixel, the box is 1000 pixels wide. Its insets are 0, so lines at the right
  // end at x 1000.
  const place = '<a:xfrm><a:off x="952500" y="952500"/><a:ext cx="9525000" cy="1905000"/></a:xfrm>'
  // At 150%, the second line is 15 × 1.2 × 1.5 = 27 points high, and 3 of them lie below its text.
  // With the 6 below the first text and the space of 9, the two stand 39 points or 52 pixels
  // apart.
  const inherited =
    '<a:bodyPr lIns="0" tIns="0" rIns="0" bIns="0"/><a:lstStyle><a:lvl1pPr algn="r"><a:lnSpc><a:spcPct val="150000"/></a:lnSpc>' +
    '<a:spcBef><a:spcPts val="900"/></a:spcBef><a:defRPr sz="3000" b="1"><a:solidFill><a:srgbClr val="12AB34"/>' +
    `</a:solidFill><a:latin typeface="${FONT}"/></a:defRPr></a:lvl1pPr></a:lstStyle><a:p/>`
  const texts = `<a:bodyPr/>${PARAGRAPH('One')}${PARAGRAPH('Two', 'sz="1500" b="0"')}`
  const slides = [{ shapes: PLACEHOLDER('title', '', texts) }]
  const layout = 'ppt/slideLayouts/slideLayout1.xml'
  const old = new TextDecoder().decode(openDeck(deck(slides)).parts.get(layout))
  const shapes = PLACEHOLDER('title', place, inherited)
  const lines = await linesOf(deck(slides, { [layout]: old.replace('</p:spTree>', `${shapes}</p:spTree>`) }))
  expect(lines).toMatchObject([
    { text: 'One', look: { x: '1000', 'text-anchor': 'end', 'font-size': '30pt', 'font-weight': 'bold' } },
    { text: 'Two', look: { x: '1000', 'text-anchor': 'end', 'font-size': '15pt' } },
  ])
  expect(lines.map(({ look }) => look.fill?.toUpperCase())).toEqual(['#12AB34', '#12AB34'])
  expect(lines[1]!.look['font-weight']).toBeUndefined()
  // What belongs to a line lies above its text, but for a fifth of its size.
  expect(lines[1]!.y - lines[0]!.y).toBeCloseTo(((30 * 0.2 + 9 + 15 * 1.6) * 4) / 3, 1)
})

test('a text that may shrink does, and its lines break at the smaller size', async () => {
  // Relies on the exact bodyPr that textBox writes. If that changed, nothing would be replaced and
  // the text would keep its size.
  const fitting = (text: string, fit: string) =>
    box(400, text, sz).replace('<a:bodyPr wrap="square"/>', `<a:bodyPr><a:normAutofit ${fit}/></a:bodyPr>`)
  const [line] = await linesOf(deck([{ shapes: fitting('Short', 'fontScale="75000"') }]))
  expect(line!.look['font-size']).toBe('18pt')
  // Without a fontScale, the size starts at 24 points and falls by 5% a step, with the lines
  // broken anew each time, until the text fits.
  const long = await linesOf(deck([{ shapes: fitting('word '.repeat(200), '') }]))
  expect(long.at(-1)!.y).toBeLessThan(400)
  expect(long[0]!.text.length).toBeGreaterThan(40)
})

test('the lines of a cell break at its sides, and its row grows with them', async () => {
  const rows = [
    ['aaaa bbbb cccc', 'd'],
    ['e', 'f'],
  ]
  const cells = table({ id: 5, x: 0, y: 0, width: 2 * roomFor('aaaa bbbb'), height: 10 }, rows)
  const drawn = await linesOf(
    deck([{ shapes: cells.replaceAll('sz="1800"/>', `${sz}><a:latin typeface="${FONT}"/></a:rPr>`) }]),
  )
  expect(drawn.map(({ text }) => text)).toEqual(['aaaa bbbb', 'cccc', 'd', 'e', 'f'])
})

test('a text in a circle breaks before it leaves it', async () => {
  const square = textBox({ id: 5, x: 0, y: 0, width: roomFor('aaaa bbbb'), height: 200 }, 'aaaa bbbb', {
    run: sz,
    font: FONT,
  })
  // The full width holds both words. A circle takes about 29% of it away, half at each side, so
  // the same text needs two lines.
  expect(await linesOf(deck([{ shapes: square }]))).toHaveLength(1)
  expect(await linesOf(deck([{ shapes: square.replace('prst="rect"', 'prst="ellipse"') }]))).toHaveLength(2)
})
