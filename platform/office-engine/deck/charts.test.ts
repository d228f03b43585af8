/*
 * Tests how charts are read, drawn and their numbers formatted, looking at the elements of the
 * drawn SVG rather than at pixels. The XML comes from `chartPart`, is rewritten by text
 * replacement into other kinds and settings, and then passes through `readChart` and `drawChart`.
 * Widths are measured with a real font from the KaTeX package, so the checks on the frame use true
 * text widths.
 */
import path from 'node:path'
import { parseXml } from '@quillstead/office-package/xml'
import { expect, test } from 'vitest'
import { formatValue, readChart } from './chart-data.ts'
import { drawChart } from './chart-drawing.ts'
import { chartPart } from './deck.fixture.ts'
import { indexFonts } from './font-index.ts'
import { createShaper } from './shaper.ts'
import { everyElement, type SvgElement } from './svg-tree.ts'
import { createTextMeasure } from './text-width.ts'

const FONT = 'KaTeX_Main'
const fonts = path.join(import.meta.dirname, '../../../node_modules/katex/dist/fonts')
const measure = createTextMeasure(createShaper(indexFonts([fonts])))
const SIZE = { width: 480, height: 300 }

/**
 * `draw` puts back the second and third group with the labels between them. The first, which holds
 * the direction and grouping of the original, is dropped, so each case brings its own settings.
 */
const BARS = /<c:barChart>(.*?)<c:ser>(.*?)<c:cat>(.*)<\/c:barChart>/
const LABELS = '<c:dLbls><c:numFmt formatCode="0&quot; kg&quot;"/><c:showVal val="1"/></c:dLbls>'

/** The same numbers as another kind of chart, with each value beside its picture. */
function draw(values: Record<string, number>, group: string, settings = ''): SvgElement[] {
  const part = chartPart(values).replace(BARS, `<c:${group}>${settings}<c:ser>$2${LABELS}<c:cat>$3</c:${group}>`)
  const chart = readChart(parseXml(part), () => '#123456')
  return [...everyElement(drawChart(chart!, SIZE, FONT, '#ffffff', measure))]
}

const VALUES = { 'Flour and butter for the bakers': 10, Rent: 20, 'Wages of everybody': 40 }

test.each([
  ['barChart', '<c:barDir val="col"/><c:grouping val="clustered"/>'],
  ['barChart', '<c:barDir val="col"/><c:grouping val="stacked"/>'],
  ['barChart', '<c:barDir val="bar"/><c:grouping val="clustered"/>'],
  ['lineChart', '<c:grouping val="standard"/>'],
  ['pieChart', ''],
  ['doughnutChart', ''],
])('a %s (%s) has all of its values, and nothing leaves its frame', (group, settings) => {
  const elements = draw(VALUES, group, settings)
  const texts = elements.filter(({ name }) => name === 'text')
  expect(texts.map(({ children }) => children.join(''))).toEqual(expect.arrayContaining(['10 kg', '20 kg', '40 kg']))
  for (const { attributes, children } of texts) {
    const size = Number(attributes['font-size'])
    const width = measure(children.join(''), { fonts: FONT, size, isBold: false, isItalic: false })
    // `x` is where the anchor lies: a text 60 pixels wide at 100 begins at 100, 70 or 40 for
    // start, middle and end.
    const start = Number(attributes.x) - width * { start: 0, middle: 0.5, end: 1 }[attributes['text-anchor']!]!
    expect(start).toBeGreaterThanOrEqual(0)
    expect(start + width).toBeLessThanOrEqual(SIZE.width)
    // `y` is taken as the baseline, so the letters need about 0.7 of their size above it.
    expect(Number(attributes.y)).toBeGreaterThan(size * 0.7)
    expect(Number(attributes.y)).toBeLessThanOrEqual(SIZE.height)
    expect(size).toBeGreaterThanOrEqual(12)
  }
})

test('bars are as long as their values say, and begin at nought', () => {
  const bars = (values: Record<string, number>) =>
    draw(values, 'barChart', '<c:barDir val="col"/>')
      .filter(({ name }) => name === 'rect')
      .map(({ attributes }) => ({ top: Number(attributes.y), height: Number(attributes.height) }))
  const [small, middle, large] = bars(VALUES)
  expect(large!.height / small!.height).toBeCloseTo(4, 1)
  expect(middle!.height / small!.height).toBeCloseTo(2, 1)
  const [gain, loss] = bars({ Gain: 5, Loss: -10 })
  // In SVG `y` grows downwards, so the gain's lower edge and the loss's upper edge meet at the
  // zero line.
  expect(loss!.top).toBeCloseTo(gain!.top + gain!.height, 1)
  expect(loss!.height / gain!.height).toBeCloseTo(2, 1)
})

test.each([
  ['', 0],
  ['<c:overlap val="-25"/>', 0.25],
  ['<c:overlap val="50"/>', -0.5],
])('bars of one category stand as far apart as the chart says: %s', (overlap, distance) => {
  const part = chartPart(VALUES)
    .replace(/<c:ser>.*<\/c:ser>/, '$&$&')
    .replace('</c:barChart>', `${overlap}</c:barChart>`)
  const chart = readChart(parseXml(part), () => '#123456')
  const bars = [...everyElement(drawChart(chart!, SIZE, FONT, '#ffffff', measure))].filter(
    ({ name }) => name === 'rect',
  )
  // The series was doubled above. With three categories, bars 0 to 2 belong to the first series,
  // and bar 3 is the second one's bar in the first category.
  const [first, second] = [bars[0]!, bars[3]!].map(({ attributes }) => [Number(attributes.x), Number(attributes.width)])
  // The gap counts in bar widths: an overlap of −25 leaves a quarter of a width free, and 50 lets
  // the bars cover each other by half.
  expect((second![0]! - first![0]! - first![1]!) / first![1]!).toBeCloseTo(distance, 1)
})

// Dates are counted in days, which makes 45292 the first of January 2024. A negative number gets a
// true minus sign, unless the format has a second section after the semicolon, which brings its
// own brackets.
test.each([
  [1234.5, 'General', '1234.5'],
  [1234.5, '#,##0', '1,235'],
  [52, '#,##0.##" k €"', '52 k €'],
  [0.256, '0.0%', '25.6%'],
  [-3, '"$"#,##0.00', '−$3.00'],
  [-3, '#,##0;(#,##0)', '(3)'],
  [45_292, 'yyyy\\-mm\\-dd', '2024-01-01'],
  ['Rent', 'General', 'Rent'],
])('%s in the format %s is %s', (value, format, text) => {
  expect(formatValue(value, format)).toBe(text)
})
