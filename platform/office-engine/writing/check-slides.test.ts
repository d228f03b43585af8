/*
 * Checks the findings about slides from end to end: each test builds a deck in memory, runs the
 * check on its bytes, and compares the codes in their order. Some decks are filled through the
 * editable deck, as a new page would be, and others are put together from shapes with one fault
 * each. An empty list matters as much as a code here, since it shows that a sound slide or a habit
 * of the template is left alone.
 */
import { expect, test } from 'vitest'
import { chart, chartPart, deck, textBox } from '../deck/deck.fixture.ts'
import { checkSlides } from './check-slides.ts'
import { openEditableDeck } from './editable-deck.ts'
import type { Page } from './page.ts'
import { template, TEMPLATE_SLIDES } from './template.fixture.ts'

/** Those of a deck with this page alone. */
function check(page: Page): ReturnType<typeof checkSlides> {
  // The template's own pages go first, so that findings can only come from the page that is added.
  const written = openEditableDeck(template())
  for (const { id } of written.pages()) written.remove(id)
  written.add(page)
  return checkSlides(written.save())
}

const point = '- A fact that supports the message of this slide, with its number and where it comes from'

test.each([
  ['as much as fits', { title: 'One message', text: Array(5).fill(point).join('\n') }, []],
  ['somewhat more, which is shown smaller', { title: 'One message', text: Array(7).fill(point).join('\n') }, []],
  ['14 points', { title: 'One message', text: Array(14).fill(point).join('\n') }, ['overflow']],
  ['a title that never ends', { title: 'A message that goes on '.repeat(20), text: point }, ['overflow']],
  [
    'a figure that breaks',
    { layout: 'Slide 3', title: 'Sales', items: ['1,200,000,000.00 €\nin a year', '4.7\nstars', '3\nmin'] },
    ['overflow'],
  ],
])('%s', async (_, page, codes) => {
  const findings = await check(page)
  expect(findings.map(({ code }) => code)).toEqual(codes)
  // The message has to tell how to mend it: either how much to cut, or to write the figure
  // shorter.
  for (const { message } of findings)
    expect(message).toMatch(/Cut about \d+ of its \d+ (letters|lines)|Write it shorter/)
})

const box = { id: 2, x: 100, y: 100, width: 400, height: 80 }

test('the number of another chapter is found, and those of steps are not', async () => {
  const numbered = (...numbers: string[]) => {
    const boxes = numbers.map((number, index) =>
      textBox({ id: 20 + index, x: 100 * index, y: 600, width: 60, height: 60 }, number),
    )
    // The number boxes are added to the layout's own shapes, so the page made from it inherits
    // them without having text for them.
    return template([{ shapes: TEMPLATE_SLIDES.points.shapes + boxes.join('') }])
  }
  const check = async (samples: Uint8Array) => {
    const written = openEditableDeck(samples, { template: samples })
    for (const { id } of written.pages()) written.remove(id)
    const id = written.add({ title: 'The third part', text: '- One\n- Two' })
    // Only the new page is checked, while the samples serve as the template that its leftovers are
    // compared with.
    return (await checkSlides(written.save(), [id], samples)).map(({ code, message }) => `${code}: ${message}`)
  }
  // A lone “2” reads as the number of a chapter, and 1, 2, 3 in a row as steps that belong to the
  // design.
  expect(await check(numbered('2'))).toEqual([expect.stringMatching(/^leftover: “2” is left/)])
  expect(await check(numbered('1', '2', '3'))).toEqual([])
})

test.each([
  ['small', textBox(box, 'Nobody reads this', { run: 'sz="900"' })],
  ['contrast', textBox(box, 'Nobody sees this', { fill: '2A3644' })],
  ['overlap', textBox(box, 'One text') + textBox({ ...box, id: 3, y: 110 }, 'and another')],
  ['outside', textBox({ ...box, x: 1250 }, 'This goes on')],
])('what has a fault of its own is found, unless the template has it as well: %s', async (code, shapes) => {
  const file = template([{ shapes }])
  expect(await checkSlides(file)).toMatchObject([{ page_id: '256', code }])
  // No slide has this id, so nothing is checked and nothing found.
  expect(await checkSlides(file, ['257'])).toEqual([])
  // The deck is its own template here, so the same fault is found at the same place in both and
  // drops out.
  expect(await checkSlides(file, undefined, file)).toEqual([])
})

test.each([
  ['an icon below it', { x: 560, y: 260, width: 60, height: 60 }, ['overlap']],
  ['an icon beside it', { x: 20, y: 260, width: 60, height: 60 }, []],
  ['a ground in its colour', { x: 0, y: 0, width: 1280, height: 720 }, ['contrast']],
])('a chart has to be seen whole, and alone: %s', async (_, place, codes) => {
  // The chart covers 100 to 900 across and 100 to 500 down. The icon at 560, 260 lies within that,
  // and the one at 20 ends at 80, before the chart begins. The shape comes first and so lies below
  // the chart.
  const shapes = textBox({ id: 3, ...place }, '', { fill: '2B6CB0' }) + chart({ ...box, width: 800, height: 400 }, 'c1')
  const file = deck([{ shapes, relations: { c1: '../charts/chart1.xml' } }], {
    'ppt/charts/chart1.xml': chartPart({ Q1: 3, Q2: 4 }),
  })
  expect((await checkSlides(file)).map(({ code }) => code)).toEqual(codes)
})
