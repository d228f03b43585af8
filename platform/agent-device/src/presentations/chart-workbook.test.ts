/*
 * Checks that new numbers in a slide's chart leave the rest of the chart as somebody has made it,
 * and that the workbook behind it keeps up. Each test starts from ownDeck, whose third series is a
 * sum in the workbook, sets values on the last slide, and awaits calculate before it saves. The
 * saved file is then taken apart again, so that the chart's XML or the workbook's cells are
 * compared as they were written.
 */
import { openEditableParts } from '@quillstead/office-package/editable-parts'
import { openEditableDeck } from '@quillstead/office-engine/writing/editable-deck'
import type { Chart } from '@quillstead/office-engine/writing/page'
import { template } from '@quillstead/office-engine/writing/template.fixture'
import { expect, test } from 'vitest'
import { sheetText } from '../attachments/sheet-text.ts'
import { changeCells } from '../documents/workbooks/workbook-edit.ts'
import { changeChartWorkbook } from './chart-workbook.ts'

/**
 * Both is the sum of the other two: 52 + 31 = 83 and 61 + 40 = 101. The formulas that ownDeck
 * writes rely on this, since they must give what the chart shows already.
 */
const chart: Chart = {
  type: 'column',
  categories: ['Q1', 'Q2'],
  series: [
    { name: 'Bread', values: [52, 61] },
    { name: 'Cakes', values: [31, 40] },
    { name: 'Both', values: [83, 101] },
  ],
}
const CHART = /charts\/chart\d*\.xml$/
const WORKBOOK = /\.xlsx$/

/** A chart that somebody has made their own, with a sum for each quarter in its workbook. */
async function ownDeck(): Promise<Uint8Array> {
  const deck = openEditableDeck(template())
  deck.add({ title: 'Sales', chart })
  const parts = openEditableParts(deck.save())
  const find = (path: RegExp) => [...parts.parts].find(([one]) => path.test(one))!
  const [place, part] = find(CHART)
  // The legend at the bottom and the fixed colour stand for work done by hand. A chart that was
  // written anew from its values would lose them.
  const own = Buffer.from(part).toString().replace('<c:legendPos val="t"/>', '<c:legendPos val="b"/>')
  parts.write(place, Buffer.from(own.replaceAll('<a:schemeClr val="accent1"/>', '<a:srgbClr val="AA0011"/>')))
  const [workbook, bytes] = find(WORKBOOK)
  // Rows and columns count from 0 here, but rows count from 1 in a formula: row 1, column 3 is D2
  // and gets =B2+C2, row 2 is D3 and gets =B3+C3.
  const sums = [1, 2].map((row) => ({ sheet: 0, place: { row, column: 3 }, text: `=B${row + 1}+C${row + 1}` }))
  parts.write(workbook, (await changeCells(bytes, () => sums)).bytes)
  return parts.save()
}

function partIn(file: Uint8Array, path: RegExp): Uint8Array {
  return [...openEditableParts(file).parts].find(([one]) => path.test(one))![1]
}

// The caller may leave the sum at 101 or work out 64 + 40 = 104 itself. Both have to end in the
// same file, with the formula still there.
test.each([
  ['with the sum that it had', 101],
  ['with the sum that follows from it', 104],
])('a changed number %s changes itself and its sum, and nothing else', async (_, sum) => {
  const before = await ownDeck()
  const deck = openEditableDeck(before, { template: template(), changeWorkbook: changeChartWorkbook })
  const page = deck.pages().at(-1)!
  expect(page.chart).toEqual(chart)
  const [bread, cakes, both] = chart.series
  const changed = [{ ...bread!, values: [52, 64] }, cakes!, { ...both!, values: [83, sum] }]
  deck.set(page.id, { chart: { ...chart, series: changed } })
  await deck.calculate()
  const after = deck.save()
  const former = Buffer.from(partIn(before, CHART)).toString()
  // Each of the two values stands once in the chart, so replacing the first match is enough.
  // Comparing the whole text also shows that legend and colour have survived.
  const expected = former.replace('<c:v>61</c:v>', '<c:v>64</c:v>').replace('<c:v>101</c:v>', '<c:v>104</c:v>')
  expect(Buffer.from(partIn(after, CHART)).toString()).toBe(expected)
  const { text } = sheetText(partIn(after, WORKBOOK))
  // A cell with a formula is shown as its formula here, which proves that no number was written
  // over it. Its result is looked for separately.
  expect(text).toContain('Q2\t64\t40\t=B3+C3')
  expect(text).toContain('104')
})

test('a chart without a workbook, as some programs leave it, keeps its look as well', async () => {
  const parts = openEditableParts(await ownDeck())
  const [place, part] = [...parts.parts].find(([path]) => CHART.test(path))!
  const former = Buffer.from(part)
    .toString()
    .replace(/<c:externalData.*?<\/c:externalData>/s, '')
  parts.write(place, Buffer.from(former.replace(/<c:f>[^<]*/g, '<c:f>categories')))
  // With the relations gone as well, no way leads from the chart to its workbook.
  for (const id of parts.targets(place).keys()) parts.forget(place, id)
  const deck = openEditableDeck(parts.save(), { template: template(), changeWorkbook: changeChartWorkbook })
  const [bread, ...others] = chart.series
  deck.set(deck.pages().at(-1)!.id, { chart: { ...chart, series: [{ ...bread!, values: [52, 64] }, ...others] } })
  await deck.calculate()
  const after = Buffer.from(partIn(deck.save(), CHART)).toString()
  // Both stays at 101 although 64 + 40 is 104, as no formula is left to calculate it. The
  // references are emptied on both sides, so they may differ.
  expect(after.replace(/<c:f>[^<]*/g, '')).toBe(
    former.replace('<c:v>61</c:v>', '<c:v>64</c:v>').replace(/<c:f>[^<]*/g, ''),
  )
})

test('behind a hidden row, a changed number stays beside its own name', async () => {
  const own = openEditableParts(await ownDeck())
  const [place, part] = [...own.parts].find(([path]) => CHART.test(path))!
  // Q1 is hidden: the chart shows the second row as its first.
  const shown = Buffer.from(part)
    .toString()
    .replace(/<c:pt idx="0">((?!<\/c:pt>).)*<\/c:pt>(?=<c:pt idx="1">)/gs, '')
    .replaceAll('<c:pt idx="1">', '<c:pt idx="0">')
    .replaceAll('<c:ptCount val="2"/>', '<c:ptCount val="1"/>')
  // The name of a series is a single point with no second one after it, so the first replacement
  // passes it by.
  own.write(place, Buffer.from(shown))
  const deck = openEditableDeck(own.save(), { changeWorkbook: changeChartWorkbook })
  const { id, chart: known } = deck.pages().at(-1)!
  expect(known).toMatchObject({ categories: ['Q2'], series: [{ values: [61] }, { values: [40] }, { values: [101] }] })
  const [bread, ...others] = known!.series
  // Now 64 is the first value of its series, but it belongs into B3, beside Q2. Going by its
  // position alone would put it into B2, beside Q1.
  deck.set(id, { chart: { ...known!, series: [{ ...bread!, values: [64] }, ...others] } })
  await deck.calculate()
  expect(sheetText(partIn(deck.save(), WORKBOOK)).text).toContain('Q2\t64\t40')
})

test('a number in place of a sum replaces its formula', async () => {
  const deck = openEditableDeck(await ownDeck(), { changeWorkbook: changeChartWorkbook })
  const [bread, cakes, both] = chart.series
  // The formula gives 61 + 40 = 101, not the wanted 99, so it can't stay.
  const series = [bread!, cakes!, { ...both!, values: [83, 99] }]
  deck.set(deck.pages().at(-1)!.id, { chart: { ...chart, series } })
  await deck.calculate()
  expect(deck.pages().at(-1)!.chart!.series).toEqual(series)
  expect(sheetText(partIn(deck.save(), WORKBOOK)).text).toContain('Q2\t61\t40\t99')
})
