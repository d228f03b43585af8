/*
 * Tests the editable deck from outside: pages go in through add, set, move and remove, and come
 * out through pages() or as the XML of the saved file. deckWith empties the small template, adds
 * its own pages and opens the saved bytes again, so that pages are read from a file. slideWith
 * does the like with ink.pptx, but keeps the deck open for further changes. Where a change must
 * leave the rest alone, two saved files are compared part by part.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { unpack } from '@quillstead/office-package/unpack'
import { parseXml } from '@quillstead/office-package/xml'
import { expect, test } from 'vitest'
import { deck as slides, picture, table as tableFrame, textBox } from '../deck/deck.fixture.ts'
import { checkSlides } from './check-slides.ts'
import { type EditableDeck, openEditableDeck } from './editable-deck.ts'
import type { Page } from './page.ts'
import { place, template, TEMPLATE_SLIDES } from './template.fixture.ts'

const LIMITS = { maxFiles: 1000, maxBytes: 10_000_000 }

/** A deck with these pages alone. */
function deckWith(...pages: Page[]): EditableDeck {
  const deck = openEditableDeck(template(), { template: template() })
  // The slides of the template go first, so that the first page of a test is pages()[0].
  for (const { id } of deck.pages()) deck.remove(id)
  for (const page of pages) deck.add(page)
  // Saving and opening again makes each test read what the file holds, and not what the deck still
  // remembers.
  return openEditableDeck(deck.save(), { template: template() })
}

function textOf(file: Uint8Array, path: string): string {
  return new TextDecoder().decode(unpack(file, LIMITS).get(path))
}

function slidesIn(file: Uint8Array): string[] {
  // The prefix leaves out ppt/slides/_rels/. The order is that of the entries in the package,
  // which need not be the order in which the slides are shown.
  const paths = [...unpack(file, LIMITS).keys()].filter((path) => path.startsWith('ppt/slides/slide'))
  return paths.map((path) => textOf(file, path))
}

/** The paths of the parts that differ. */
function difference(one: Uint8Array, other: Uint8Array): string[] {
  const [before, after] = [unpack(one, LIMITS), unpack(other, LIMITS)]
  const paths = new Set([...before.keys(), ...after.keys()])
  // A missing part is decoded as an empty text, so without the two calls of has an empty part that
  // came or went would count as equal.
  return [...paths].filter((path) => !before.has(path) || !after.has(path) || textOf(one, path) !== textOf(other, path))
}

// Each text has to come back character for character: the marks of points, the two spaces before a
// lower point, the stars of bold words, and signs such as & and < that XML must escape. "5. May"
// begins like a numbered point and still has to stay a sentence.
test.each([
  ['points', '- Flour got dearer\n- The oven was full\n  - On 41 Saturdays\n- Two bakers left'],
  ['a bold word', '- **Flour** got dearer\n- The oven was **full & hot**'],
  ['a sentence', 'Wages weigh most.'],
  ['a sentence before points', 'Wages weigh most.\n- Flour is next'],
  ['numbered points', '1. Ask\n2. Count\n3. Decide'],
  ['a date', '5. May is too early'],
  ['other languages', '- 面粉涨价 23 %\n- Öl <und> "Mehl"'],
])('a text is read as it was written: %s', (_, text) => {
  const deck = deckWith({ title: 'What held us back', text })
  expect(deck.pages()).toMatchObject([{ title: 'What held us back', text }])
})

test('each line looks like that of the sample, whose other texts are gone', () => {
  const deck = deckWith({ title: 'Members stay', items: ['61 %\nrenew\nafter a year', '4.7\nstars'] })
  const [slide = ''] = slidesIn(deck.save())
  expect(
    [...slide.matchAll(/sz="(\d+)"[^>]*>(?:<[^>]*>)*<a:t>([^<]*)/g)].map(([, size, text]) => `${text}: ${size}`),
  ).toEqual(['Members stay: 2000', '61\u00a0%: 7200', 'renew: 2000', 'after a year: 2000', '4.7: 7200', 'stars: 2000'])
})

test('a change of one slide leaves every other byte as it was', () => {
  const deck = deckWith({ title: 'One', text: '- a' }, { title: 'Two', text: '- b' }, { title: 'Three', text: '- c' })
  const before = deck.save()
  // The middle page is the one to change, so that a mix-up of positions would show in the pages
  // before or after it.
  deck.set(deck.pages()[1]!.id, { text: '- shorter' })
  expect(difference(before, deck.save())).toEqual([expect.stringMatching(/^ppt\/slides\/slide\d+\.xml$/)])
  expect(deck.pages().map(({ text }) => text)).toEqual(['- a', '- shorter', '- c'])
})

/** As office programs save them: with looks before each text, which is in pieces, and empty lines between. */
function savedFigure(id: number, x: number, value: string, unit: string): string {
  const look = (size: number) => `<a:rPr lang="en-US" sz="${size}" spc="-1"><a:latin typeface="Arial"/></a:rPr>`
  const piece = (size: number, text: string) => `<a:r>${look(size)}<a:t>${text}</a:t></a:r>`
  const lines = '<a:pPr indent="0"><a:lnSpc><a:spcPct val="90000"/></a:lnSpc><a:buNone/></a:pPr>'
  // The figure and its unit are two pieces of one paragraph with 60 and 24 points. The empty
  // paragraph after them must not appear as a line when the item is read.
  const paragraphs = [piece(6000, value) + piece(2400, unit), '', piece(1600, 'so many in 2026')]
  const content = paragraphs.map((pieces) => `<a:p>${lines}${pieces}<a:endParaRPr sz="6000"/></a:p>`)
  return place(id, '', { x, y: 200, width: 200, height: 200 }, ...content)
}

test.each([
  [['3,4 %\nso many in 2026', '7,8 %\nso many in 2026'], '3,4', '3,9'],
  [['3,4 %\nso many in 2026', '7,8 %\nso many in 2026'], 'in 2026', 'in 2027'],
])('one changed digit in a slide that another program has saved changes that digit alone', (items, from, to) => {
  const shapes = place(2, 'title', { x: 60, y: 44, width: 840, height: 60 }, 'What we found')
  const file = slides([{ shapes: shapes + savedFigure(3, 60, '3,4', ' %') + savedFigure(4, 300, '7,8', ' %') }])
  const deck = openEditableDeck(file)
  const [page] = deck.pages()
  expect(page!.items).toEqual(items)
  // Their large figures have no more room than they need, whatever the fonts of this computer.
  deck.set(page!.id, { items: items.with(0, items[0]!.replace(from, to)) })
  const before = textOf(file, 'ppt/slides/slide1.xml')
  // Both sides are parsed, so that only the content counts and not how the tags are written.
  // replace with a plain text changes the first match alone: "in 2026" stands in both figures, and
  // only that of the first item may become "in 2027". The two pieces of "3,4 %" have to keep their
  // own looks.
  expect(parseXml(slidesIn(deck.save())[0]!)).toEqual(parseXml(before.replace(from, to)))
})

test('Arabic and Hebrew texts run from the right, and so do the columns of their tables', () => {
  const table = [
    ['שם', 'כמות', 'מחיר'],
    ['לחם', '3', '₪ 12'],
  ]
  const deck = deckWith({ title: 'הדוח של 2026', text: '- עלות\n- ABC' }, { title: 'Prices', table })
  expect(deck.pages()).toMatchObject([{ text: '- עלות\n- ABC' }, { table }])
  const [points = '', prices = ''] = slidesIn(deck.save())
  // Gives null for a paragraph that has neither attribute. The direction is chosen for each
  // paragraph by itself: the title and the Hebrew point run from the right, while "ABC" on the
  // same slide gets nothing.
  const directions = Array.from(points.matchAll(/<a:pPr([^>]*)>/g), ([, look]) => look!.match(/(rtl|algn)="\w+"/g))
  expect(directions).toEqual([['rtl="1"', 'algn="r"'], ['rtl="1"', 'algn="r"'], null])
  // The first text is the title, so the next three are the head of the table. They stand in the
  // file in reverse, while pages() gives them in the order in which they were written. A change
  // through set has to turn the columns in the same way, or the new row would come back mirrored.
  expect(Array.from(prices.matchAll(/<a:t>([^<]*)/g), ([, text]) => text).slice(1, 4)).toEqual(table[0]!.toReversed())
  deck.set(deck.pages()[1]!.id, { table: [table[0]!, ['לחם', '4', '₪ 12']] })
  expect(deck.pages()[1]!.table![1]).toEqual(['לחם', '4', '₪ 12'])
})

test('Arabic and Hebrew items begin at the right, with their numbers', () => {
  const numbers = [60, 360, 660].map((x, index) =>
    textBox({ id: 20 + index, x: x * 1.33, y: 200, width: 60, height: 60 }, String(index + 1)),
  )
  const source = template([{ shapes: TEMPLATE_SLIDES.figures.shapes + numbers.join('') }])
  const deck = openEditableDeck(source, { template: source })
  const items = ['אחת', 'שתיים', 'שלוש']
  const id = deck.add({ title: 'הדרך', items })
  // The boxes with 1, 2 and 3 belong to the sample and must not be read as items.
  expect(deck.pages().find((page) => page.id === id)).toMatchObject({ layout: 'Slide', items })
  const texts = Array.from(
    slidesIn(deck.save())
      .at(-1)!
      .matchAll(/<a:t>([^<]*)/g),
    ([, text]) => text,
  )
  // The places stand in the file from left to right. The first item therefore comes last among the
  // items and the number 1 last among the numbers, so that both are at the right.
  expect(texts).toEqual(['הדרך', ...items.toReversed(), '3', '2', '1'])
})

test('slides keep their ids while others come, go and move', () => {
  const deck = deckWith({ title: 'One' }, { title: 'Two' }, { title: 'Three' })
  const [one, two, three] = deck.pages().map(({ id }) => id)
  // The order goes from one, two, three to three, one, two, then to three, two, and with the new
  // page at index 1 to three, four, two.
  deck.move(three!, 0)
  deck.remove(one!)
  const four = deck.add({ title: 'Four' }, 1)
  const saved = openEditableDeck(deck.save())
  expect(saved.pages().map(({ id, title }) => [id, title])).toEqual([
    [three, 'Three'],
    [four, 'Four'],
    [two, 'Two'],
  ])
  // The slide that was removed must be gone from the package too, and not only from the list of
  // slides.
  expect(slidesIn(deck.save())).toHaveLength(3)
})

test('layouts tell what each place is for, and how much fits', () => {
  const [cover, points, figures] = openEditableDeck(template()).layouts()
  expect(cover!.sample).toEqual({ title: 'What it is about', text: 'Who says it, and when' })
  // A layout has room.text when it has one place besides the title, and room.items when it has
  // several. So the cover and the points are compared by a single number, and the figures have a
  // list of three.
  expect(points!.room.text).toBeGreaterThan(cover!.room.text! * 3)
  expect(figures!.room.items).toHaveLength(3)
  expect(new Set([cover, points, figures].map((one) => one!.layout)).size).toBe(3)
})

test('notes and what a file is a version of are kept in it', () => {
  const deck = deckWith({ title: 'One', notes: 'Point at Q3.\n\nThen wait.' }, { title: 'Two' })
  const [one, two] = deck.pages().map(({ id }) => id)
  deck.set(two!, { notes: 'Second' })
  // The quotation marks in the id have to survive both JSON and the XML property that holds it.
  const origin = { artifactId: 'a "1"', version: 1, templateRef: 'ink' }
  const first = deck.save(origin)
  const second = openEditableDeck(first)
  expect(second.origin).toEqual(origin)
  expect(second.pages().map(({ notes }) => notes)).toEqual(['Point at Q3.\n\nThen wait.', 'Second'])
  // The version lies in the custom properties alone, so saving with a new one may touch neither
  // slides nor notes.
  expect(difference(first, second.save({ ...origin, version: 2 }))).toEqual(['docProps/custom.xml'])
  second.set(one!, { notes: '' })
  // Empty notes take the property away instead of leaving an empty text.
  expect(second.pages()[0]).not.toHaveProperty('notes')
  expect(openEditableDeck(template()).origin).toBeNull()
})

test('steps don’t get into places for figures, and figures do', () => {
  // Both pages have three items of two lines, so only the first lines can tell them apart. Words
  // such as "Bestellung" become points in a text, while "12,500 m²", "61 %" and "3" get the places
  // with large letters.
  const steps = ['Bestellung\nIm März', 'Lieferung\nIm April', 'Abnahme\nIm Mai']
  const [own, figures] = deckWith(
    { title: 'Der Umbau', items: steps },
    { title: 'Was er bringt', items: ['12,500 m²\nPlatz', '61 %\nweniger Gas', '3\nJahre'] },
  ).pages()
  expect(own!.text).toContain('- Bestellung')
  expect(figures!.items).toHaveLength(3)
})

test('where no place or several are for titles, the upper text in the largest letters is one', () => {
  const named = (type: string) => (id: number, y: number, size: number, text: string) => {
    const paragraph = `<a:p><a:r><a:rPr sz="${size}"/><a:t>${text}</a:t></a:r></a:p>`
    return place(id, type, { x: 60, y, width: 800, height: 60 }, paragraph)
  }
  // The first round makes all three places titles, the second none, and both have to give the same
  // page. "Chapter" is the uppermost but has only 14 points. The other two have 32, and of these
  // the upper one wins.
  for (const write of [named('title'), named('body')]) {
    const shapes = write(2, 40, 1400, 'Chapter') + write(3, 100, 3200, 'What it is about') + write(4, 300, 3200, 'Ida')
    const [page] = openEditableDeck(slides([{ shapes }])).pages()
    expect(page).toMatchObject({ title: 'What it is about', items: ['Chapter', 'Ida'] })
  }
})

test('items take the arrangement for their number, and others can have their place', () => {
  const deck = deckWith({ title: 'Members stay', items: ['61 %\nrenew', '4.7\nstars', '3\nmin'] })
  const id = deck.pages()[0]!.id
  deck.set(id, { items: ['61 %\nrenew', '4.7\nstars'] })
  expect(deck.pages()[0]!.items).toEqual(['61 %\nrenew', '4.7\nstars'])
  // A text takes the place of the items, while the title, which the change doesn't name, stays.
  deck.set(id, { text: '- Both are good' })
  expect(deck.pages()[0]).toMatchObject({ title: 'Members stay', text: '- Both are good' })
  expect(deck.pages()[0]).not.toHaveProperty('items')
})

test('what people have put onto a slide stays there', () => {
  const own = textBox({ id: 20, x: 900, y: 600, width: 300, height: 60 }, 'A remark of our own')
  const drawing = picture({ id: 21, x: 0, y: 0, width: 400, height: 200 }, 'p1')
  const shapes = TEMPLATE_SLIDES.figures.shapes + own + drawing
  const file = slides([{ shapes, relations: { p1: '../media/image1.emf' } }], { 'ppt/media/image1.emf': 'x' })
  const deck = openEditableDeck(file, { template: template() })
  // The items are taken out here, so that the next change names all the rest of the page but not
  // them.
  const { id, items, ...page } = deck.pages()[0]!
  expect(page.picture).toBe('image1.emf')
  deck.set(id, { ...page, title: 'A new title' })
  // The three figures of the sample and the remark make four places. A fifth item is refused,
  // while four are taken when the last one is the remark as it was.
  expect(() => deck.set(id, { items: [...items!, 'one more'] })).toThrow('has 4 places for texts')
  deck.set(id, { items: ['61 %\nrenew', '4.7\nstars', '3\nmin', items![3]!] })
  expect(deck.pages()[0]!.items!.at(-1)).toBe('A remark of our own')
  deck.set(id, { items: ['61 %\nrenew', '4.7\nstars'] })
  expect(deck.pages()[0]!.items).toHaveLength(2)
})

/**
 * Has two values, for tests whose charts have two categories. Tests that need more series spread
 * it into a new list, so that it stays the same for all.
 */
const SERIES = [{ name: 'Weekdays', values: [52, 61] }]

test('tables and charts are read as they were written, and can be changed', () => {
  const table = [
    ['Quarter', 'Cost'],
    ['Q1', '€ 38,000'],
    ['Q2', '- 5 %'],
  ]
  const chart: Page['chart'] = { type: 'bar', unit: 'k €', categories: ['Q1', 'Q2'], series: SERIES }
  const deck = deckWith({ title: 'The plan', table }, { title: 'Sales', chart })
  // The hyphen before the 5 comes back as a dash. It is the one cell that isn't read exactly as it
  // was written.
  expect(deck.pages()[0]!.table).toEqual([...table.slice(0, 2), ['Q2', '– 5 %']])
  expect(deck.pages()[1]!.chart).toEqual(chart)
  const before = deck.save()
  const changed: Page['chart'] = {
    ...chart,
    type: 'line',
    series: [...SERIES, { name: 'Weekend', values: [31, null] }],
  }
  deck.set(deck.pages()[1]!.id, { chart: changed })
  expect(deck.pages()[1]!.chart).toEqual(changed)
  // The numbers lie in the chart part and in the embedded workbook, and both have to follow a
  // change. The slide itself only refers to the chart, so it stays as it was even when the type
  // changes.
  expect(difference(before, deck.save())).toEqual([
    expect.stringMatching(/embeddings/),
    expect.stringMatching(/charts/),
  ])
})

test('a changed number in somebody’s own table changes nothing but its cell', () => {
  // The head is one cell over two columns. The cell that it covers still exists in the file and is
  // read as an empty text, so that each row has two entries.
  const table = `<a:tbl><a:tblPr bandRow="1"/><a:tblGrid><a:gridCol w="1000000"/><a:gridCol w="4000000"/></a:tblGrid>${[
    ['gridSpan="2"', 'The plan for the year', 'hMerge="1"', ''],
    ['', 'Rent', '', '4,200'],
    ['', 'Wages', '', '61,000'],
  ]
    .map(([span, name, covered, value]) => {
      const cell = (attributes = '', text = '') =>
        `<a:tc ${attributes}><a:txBody><a:bodyPr/><a:p><a:pPr algn="ctr"/><a:r><a:rPr sz="1400" i="1"/><a:t>${text}</a:t></a:r></a:p>` +
        `</a:txBody><a:tcPr><a:solidFill><a:srgbClr val="AA0011"/></a:solidFill></a:tcPr></a:tc>`
      return `<a:tr h="500000">${cell(span, name)}${cell(covered, value)}</a:tr>`
    })
    .join('')}</a:tbl>`
  const frame = tableFrame({ id: 9, x: 60, y: 150, width: 400, height: 120 }, [['x']])
  const shapes = frame.replace(/<a:tbl>.*<\/a:tbl>/s, table)
  const file = slides([{ shapes }])
  const deck = openEditableDeck(file, { template: template() })
  const [page] = deck.pages()
  const [head, rent, wages] = page!.table!
  expect([head, rent, wages]).toEqual([
    ['The plan for the year', ''],
    ['Rent', '4,200'],
    ['Wages', '61,000'],
  ])
  deck.set(page!.id, { table: [head!, rent!, ['Wages', '64,500']] })
  const [slide] = slidesIn(deck.save())
  // Evens out what carries no meaning here: the language of a text, the space that `cell` leaves
  // when it gets no attributes, and the two ways to write an empty text.
  const plain = (xml: string) =>
    xml
      .replace(/ lang="[^"]*"/g, '')
      .replaceAll('<a:tc >', '<a:tc>')
      .replaceAll('<a:t></a:t>', '<a:t/>')
  expect(plain(slide!)).toContain(plain(table).replace('61,000', '64,500'))
  // "for 2027" would go into the covered cell, where nobody could see it, so it is refused instead
  // of being lost.
  expect(() => deck.set(page!.id, { table: [['The plan', 'for 2027'], rent!, wages!] })).toThrow('another one covers')
})

// With values of one sign the axis is bound to zero on the other side: 1200 and 1400 get a least
// value of 0, and -1200 gets a greatest value of 0. With -1 and 1 zero lies between them, and no
// bound is written.
test.each([
  ['<c:min val="0"/>', [1200, 1400]],
  ['<c:max val="0"/>', [-1200, null]],
  [undefined, [-1, 1]],
])('bars begin at zero in every program: %s', (bound, values) => {
  const chart: Page['chart'] = { type: 'column', categories: ['Q1', 'Q2'], series: [{ name: 'Sales', values }] }
  const file = deckWith({ title: 'Sales', chart }).save()
  const path = [...unpack(file, LIMITS).keys()].find((one) => /charts\/chart\d*\.xml$/.test(one))!
  expect(/<c:(min|max) [^>]*>/.exec(textOf(file, path))?.[0]).toBe(bound)
})

// "1,200" has three digits after its comma and is 1200, while "3,5 %" has one and is 3.5. The pie
// has two categories and one value, so null is filled in for the second.
test.each([
  [{ type: 'column', categories: ['a', 'b'], series: [{ name: 'A', values: ['1,200', '3,5 %'] }] }, [1200, 3.5]],
  [{ type: 'pie', categories: ['a', 'b'], series: [{ name: 'A', values: [1] }] }, [1, null]],
])('numbers that come as texts, or are missing, are taken: %j', (chart, values) => {
  const deck = deckWith({ title: 'Sales', chart: chart as Page['chart'] })
  expect(deck.pages()[0]!.chart!.series[0]!.values).toEqual(values)
})

// The radar chart has one category and two values, but its type is checked first, so the message
// is about the type.
test.each([
  [{ table: Array.from({ length: 40 }, () => ['a', 'b']) }, /40 rows, and about \d+ fit/],
  [
    { chart: { type: 'pie', categories: ['a'], series: [{ name: 'A', values: ['many'] }] } },
    /"many" in "A" is no number/,
  ],
  [{ chart: { type: 'radar', categories: ['a'], series: SERIES } }, /Take one of these: column/],
  [{ picture: 'none.png' }, /no picture "none.png"/],
])('what can not be shown is refused with a sentence, and changes nothing: %j', (visual, message) => {
  const deck = deckWith({ title: 'One', text: '- a' })
  const before = deck.save()
  expect(() => deck.add({ title: 'Two', ...(visual as Page) })).toThrow(message)
  expect(() => deck.set(deck.pages()[0]!.id, visual as Page)).toThrow(message)
  // Both add and set have failed by now. Saving must give the same parts as before, so nothing
  // that was written on the way to the error may be left.
  expect(difference(before, deck.save())).toEqual([])
})

// A layout that the page names itself is binding: four items for "Slide 3" are refused, although a
// page without a layout could go elsewhere. Notes alone don't make a page.
test.each([
  [{ title: 'Too much', items: ['a', 'b', 'c', 'd'], layout: 'Slide 3' }, /3 places for texts, and this page has 4/],
  [{ notes: 'Nothing but notes' }, /The page is empty/],
  [{ title: 'What', layout: 'Nowhere' }, /no layout "Nowhere". Take one of these: Slide/],
])('what has no place is refused: %j', (page, message) => {
  expect(() => deckWith(page)).toThrow(message)
})

test('tables and charts have the colour of the texts that they take the place of', () => {
  const white = 'sz="2400"><a:solidFill><a:srgbClr val="FFFFFF"/></a:solidFill></a:rPr>'
  const { shapes } = TEMPLATE_SLIDES.points
  const deck = openEditableDeck(template([{ shapes: shapes.replace('sz="2400"/>', white) }]))
  const chart: Page['chart'] = { type: 'line', categories: ['Q1', 'Q2'], series: SERIES }
  const id = deck.add({ title: 'Sales', chart })
  deck.add({ title: 'Costs', table: [['Quarter'], ['Q1']] })
  // The colour has to last through a change of the type as well, and not only when the chart is
  // new.
  deck.set(id, { chart: { ...chart, type: 'bar' } })
  const file = deck.save()
  const path = [...unpack(file, LIMITS).keys()].find((one) => /charts\/chart\d*\.xml$/.test(one))!
  for (const part of [textOf(file, path), slidesIn(file).at(-1)!]) {
    expect(part).toContain('FFFFFF')
    // The names tx1 and tx2 stand for text colours of the theme, which would mean that the white
    // of the sample was not taken over.
    expect(part).not.toMatch(/"tx[12]"/)
  }
})

const readInk = () => readFile(path.join(import.meta.dirname, '../../../resources/presentations/ink.pptx'))

test.each(['pie', 'doughnut', 'stacked'] as const)(
  'the names in a %s can be read, also once it has changed',
  async (type) => {
    const deck = openEditableDeck(await readInk())
    const samples = deck.pages()
    const chart: Page['chart'] = { type, categories: ['Q1', 'Q2'], series: SERIES }
    const id = deck.add({
      layout: type === 'stacked' ? 'Chart' : 'Chart-share',
      title: 'Sales',
      text: 'They grow',
      chart,
    })
    // The slides that came with the file go only after the new one was added. From then on the
    // search below can find no chart but the new one.
    for (const one of samples) deck.remove(one.id)
    for (const name of ['First', 'Second']) {
      // Goes to stacked columns with three series and back, twice, since a colour could be lost in
      // either direction.
      deck.set(id, { chart: { ...chart, type: 'stacked', series: [...SERIES, { name, values: [3, 4] }] } })
      deck.set(id, { chart })
      const parts = unpack(deck.save(), LIMITS)
      const part = new TextDecoder().decode([...parts].find(([place]) => /charts\/chart\d*\.xml$/.test(place))![1])
      // The labels on the data are cut out first, as they may have colours of their own. What is
      // left are the looks of the other texts, such as the names.
      const names = part.replace(/<c:dLbls>.*?<\/c:dLbls>/gs, '').match(/<c:txPr>.*?<\/c:txPr>/gs)!
      expect(names.length).toBeGreaterThan(0)
      for (const look of names) expect(look).toContain('"tx2"')
    }
  },
)

/** The only slide of a new presentation with this look. */
async function slideWith(page: Page): Promise<{ deck: EditableDeck; id: string; xml(): string; chart(): string }> {
  const source = await readInk()
  const deck = openEditableDeck(source, { template: source })
  for (const { id } of deck.pages()) deck.remove(id)
  const id = deck.add(page)
  const find = (path: RegExp) => {
    const parts = unpack(deck.save(), LIMITS)
    return new TextDecoder().decode([...parts].find(([place]) => path.test(place))?.[1])
  }
  // Both save the deck anew at each call, so they show it as it is after later changes. Without
  // such a part they give an empty text.
  return { deck, id, xml: () => find(/slides\/slide\d+\.xml$/), chart: () => find(/charts\/chart\d*\.xml$/) }
}

// A title with at most one line gets the cover, and two points are too much for it. The last case
// would fit as well, but it names its layout, which comes first, and the case of the letters
// doesn't matter.
test.each([
  [{ title: 'A library after dark' }, 'Cover'],
  [{ title: 'A library after dark', text: 'For the council, 12 March' }, 'Cover'],
  [{ title: 'A library after dark', text: '- It is open\n- People come' }, 'Narrative'],
  [{ title: 'A library after dark', text: 'For the council', layout: 'narrative' }, 'Narrative'],
])('a presentation begins with a cover when its first slide says no more than one: %j', async (page, layout) => {
  const { deck } = await slideWith(page)
  expect(deck.pages()[0]).toMatchObject({ layout })
  deck.add({ title: 'What follows', text: 'One line' })
  // The cover is only for the page that the presentation begins with, even if a later one says as
  // little.
  expect(deck.pages()[1]!.layout).not.toBe('Cover')
})

test('long words shrink the texts beside each other, until they are gone again', async () => {
  const items = ['Versorgungssicherheit\n- Gas', 'Wärme\n- Netze', 'Strom\n- Wind', 'Wasser\n- Pumpen']
  const { deck, id, xml } = await slideWith({ layout: 'comparison', title: 'Vier Wege', items })
  const sizes = () => new Set(Array.from(xml().matchAll(/ sz="(\d+)"/g), ([, size]) => size))
  // Sizes stand in the slide only while texts are shrunk. Two different ones for four items show
  // that the items share them and don't each get their own. Once the long word is gone, the sizes
  // of all items have to go, also of those that were not changed.
  expect(sizes().size).toBe(2)
  deck.set(id, { items: ['Sicherheit\n- Gas', ...items.slice(1)] })
  expect(sizes().size).toBe(0)
})

test('columns of a table are as wide as their longest word, and figures with a unit end below each other', async () => {
  const table = [
    ['Part', 'What happens', 'Status', 'Cost', 'Until'],
    ['Harbour', 'A pump takes its warmth from the river, and the houses get it', 'Implementation', '€ 14.2 M', '3 May'],
    ['Old town', 'All lamps are changed', 'Plan', '€ 900 k', '12 March'],
  ]
  const { deck, xml } = await slideWith({ layout: 'table', title: 'The plan', table })
  // Pairs each alignment with the next text, and the part in the middle stops at the first one, so
  // no cell gets the alignment of another. The amounts and their head "Cost" end at the right, but
  // "3 May" doesn't, although it begins with a number.
  const ends = Array.from(xml().matchAll(/algn="(\w+)"(?:(?!<a:t>).)*<a:t>([^<]*)/gs), ([, end, text]) => [text, end])
  expect(ends.filter(([, end]) => end === 'r').map(([text]) => text)).toEqual([
    'Cost',
    '€\u00a014.2\u00a0M',
    '€\u00a0900\u00a0k',
  ])
  expect(await checkSlides(deck.save())).toEqual([])
})

const MONTHS = Array.from({ length: 12 }, (_, month) => `Month ${month + 1}`)

test('a chart without room for its values has an axis, and takes the place of a missing text', async () => {
  const chart: Page['chart'] = {
    type: 'column',
    unit: 'MWh',
    categories: MONTHS,
    series: [{ name: 'Heat', values: MONTHS.map((_, month) => 14_000 - 900 * month) }],
  }
  const made = await slideWith({ layout: 'chart', title: 'Less heat', chart })
  // Lengths are in units of which 12,700 make a point. The file is read again at each call, so the
  // width is that after the last change.
  const widthOf = () => Number(/<p:graphicFrame>.*?<a:ext cx="(\d+)"/s.exec(made.xml())![1]) / 12_700
  expect(made.chart()).not.toContain('<c:showVal val="1"/>')
  // Both axes are shown, since without numbers at the columns the values can be read only from an
  // axis.
  expect(made.chart().match(/<c:delete val="0"\/>/g)).toHaveLength(2)
  expect(widthOf()).toBe(840)
  made.deck.set(made.id, { text: '- It is warmer' })
  expect(widthOf()).toBe(580)
  expect(made.deck.pages()[0]).toMatchObject({ layout: 'Chart', text: '- It is warmer', chart })
  // An empty text gives its room back to the chart, which grows from 580 to 840 again. With only
  // two categories the numbers fit, and they return.
  made.deck.set(made.id, { text: '', chart: { ...chart, categories: ['Q1', 'Q2'], series: SERIES } })
  expect(widthOf()).toBe(840)
  expect(made.chart()).toContain('<c:showVal val="1"/>')
})

test('a chart goes where it has room, and not as a strip above icons', () => {
  const title = place(2, 'title', { x: 60, y: 44, width: 840, height: 60 }, 'One message')
  const column = { y: 150, width: 400, height: 300 }
  const icons = [100, 400, 700].map((x, index) =>
    textBox({ id: 20 + index, x, y: 400, width: 90, height: 90 }, '', { fill: 'AA0011' }),
  )
  // The text place of the first sample is 60 high, less than the 140 that chooseSample wants for a
  // chart, and icons stand below it. The second has two places of 400 by 300.
  const source = template([
    { shapes: title + place(3, '', { x: 60, y: 130, width: 840, height: 60 }, 'What we do') + icons.join('') },
    {
      shapes: title + place(3, '', { x: 60, ...column }, 'One side') + place(4, '', { x: 500, ...column }, 'The other'),
    },
  ])
  const deck = openEditableDeck(source, { template: source })
  deck.add({ title: 'Sales', text: 'They grow', chart: { type: 'column', categories: ['Q1', 'Q2'], series: SERIES } })
  const id = deck.add({ title: 'Sales', chart: { type: 'column', categories: ['Q1', 'Q2'], series: SERIES } })
  expect(deck.pages().find((page) => page.id === id)!.layout).toBe('Slide 2')
})

test('items beside a chart become points, and the chart keeps its frame', async () => {
  const deck = openEditableDeck(await readInk())
  const chart: Page['chart'] = { type: 'column', categories: ['Q1', 'Q2'], series: SERIES }
  const id = deck.add({ title: 'Weekdays grow', chart, items: ['More offices', 'Earlier trains', 'Better bread'] })
  expect(deck.pages().find((page) => page.id === id)).toMatchObject({
    layout: 'Chart',
    text: '- More offices\n- Earlier trains\n- Better bread',
  })
})

test('numbers of points have room before their texts', () => {
  const [slide = ''] = slidesIn(deckWith({ title: 'The way', text: '1. Ask\n2. Count' }).save())
  // The margin is half an inch, and the first line goes back by as much, so that the number stands
  // in the margin and the text after it.
  expect(slide.match(/marL="457200" indent="-457200"/g)).toHaveLength(2)
})

test('other colours in the theme change every slide made from our templates', async () => {
  const deck = openEditableDeck(await readInk())
  const before = deck.pages()
  // Each page is taken out and added again from what was read of it. New pages go to the end, so
  // after the last one the order is the same as before.
  for (const { id, ...page } of before) {
    deck.remove(id)
    deck.add(page)
  }
  const parts = unpack(deck.save(), LIMITS)
  // Those of the samples are gone.
  expect([...parts.keys()].filter((place) => place.startsWith('ppt/charts/c'))).toHaveLength(2)
  const shown = [...parts.keys()].filter((place) => /^ppt\/(slides|charts)\/[^/]+\.xml$/.test(place))
  expect(shown.length).toBeGreaterThan(before.length)
  // A colour written as a fixed value would stay when the theme changes, so slides and charts may
  // name only colours of the theme.
  for (const place of shown) expect(new TextDecoder().decode(parts.get(place)), place).not.toMatch(/srgbClr|sysClr/)
  // The ids are new, and all else that can be read of a page has to be equal.
  expect(deck.pages().map(({ id: _, ...page }) => page)).toEqual(before.map(({ id: _, ...page }) => page))
})
