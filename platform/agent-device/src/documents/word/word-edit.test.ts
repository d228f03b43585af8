/*
 * Checks the editing of Word files from the outside: small packages are zipped in memory, changed
 * by `editWord` and unzipped again. Most cases share one letter with an address, a heading, a list
 * entry, a table and two equal headers. Besides the wanted change, they check that every other
 * sign of the package stays, and that edits which can't be made are refused with a reason that
 * tells why.
 */
import { strToU8, unzipSync, zipSync } from 'fflate'
import { expect, test } from 'vitest'
import { editWord } from './word-edit.ts'

const run = (text: string, look = '') => `<w:r>${look && `<w:rPr>${look}</w:rPr>`}<w:t>${text}</w:t></w:r>`
/**
 * The attribute belongs to paragraphs that were there before. Expected new paragraphs lack it,
 * since copies take no attributes along.
 */
const paragraph = (content: string, look = '') => `<w:p w:rsidR="1">${look && `<w:pPr>${look}</w:pPr>`}${content}</w:p>`
const row = (...cells: string[]) => `<w:tr>${cells.map((cell) => `<w:tc>${cell}</w:tc>`).join('')}</w:tr>`

/**
 * Has no words but holds a drawing, which must survive when words are put into the cell.
 */
const EMPTY_CELL = '<w:p><w:drawing/></w:p>'

/** As office programs write it: a passage lies in many runs, and an address in one paragraph. */
const BODY = [
  paragraph(`${run('Harbour Ltd.')}<w:r><w:br/><w:t>12 Quay</w:t></w:r>`),
  paragraph(run('Your roof'), '<w:pStyle w:val="berschrift1"/>'),
  paragraph(`${run('The ')}${run('slat', '<w:b/>')}${run('es', '<w:b/>')}${run(' cost&#160;£4,370 &amp; more.')}`),
  paragraph(run('the key'), '<w:numPr/>'),
  `<w:tbl>${row(paragraph(run('Gutter')), paragraph(run('640')))}${row(paragraph(run('Total', '<w:b/>')), EMPTY_CELL)}</w:tbl>`,
  paragraph(run('Yours, Tom', '<w:i/>')),
  '<w:sectPr><w:pgSz w:w="1"/></w:sectPr>',
]

const W = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"'
const header = `<w:hdr ${W}>${paragraph(run('Since 1950'))}</w:hdr>`
/**
 * The byte order mark, the line break after the declaration and the foreign part are there to be
 * kept. The two headers are equal, so they are shown once and changed together.
 */
const FILES = {
  'word/document.xml': `\uFEFF<?xml version="1.0"?>\r\n<w:document ${W}><w:body>${BODY.join('\n')}</w:body></w:document>`,
  'word/styles.xml': `<w:styles ${W}><w:style w:styleId="berschrift1"><w:name w:val="heading 1"/></w:style></w:styles>`,
  'word/header1.xml': header,
  'word/header2.xml': header,
  'word/vbaProject.bin': 'Not ours',
}
const LETTER = zipSync(Object.fromEntries(Object.entries(FILES).map(([path, text]) => [path, strToU8(text)])))

const partsOf = (file: Uint8Array): Record<string, string> =>
  Object.fromEntries(Object.entries(unzipSync(file)).map(([path, part]) => [path, Buffer.from(part).toString()]))

/**
 * Text that has been written anew carries `xml:space`, while text that was not touched keeps its
 * plain tag.
 */
const t = (text: string) => `<w:t xml:space="preserve">${text}</w:t>`
const b = '<w:r><w:rPr><w:b/></w:rPr>'

// `before` is what stood in the XML where `after` stands now, and it is empty where something is
// added. In the first case “slates” lies in two runs: the first takes all of “tiles”, and the
// second loses its text but stays as a run.
test.each<[what: string, old: string, replacement: string, before: string, after: string]>([
  [
    'a word in several runs',
    'The slates cost',
    'The tiles cost',
    `${b}<w:t>slat</w:t></w:r>${b}<w:t>es</w:t></w:r>`,
    `${b}${t('tiles')}</w:r>${b}</w:r>`,
  ],
  [
    'what XML has other signs for',
    '£4,370 & more',
    '£4,370 < 5,000',
    '<w:t> cost&#160;£4,370 &amp; more.</w:t>',
    t(' cost\u00a0£4,370 &#60; 5,000.'),
  ],
  ['a line of an address', '12 Quay', '14 Quay', '<w:t>12 Quay</w:t>', t('14 Quay')],
  ['a new paragraph', 'Tom', 'Tom\n\nPS: Hi', '', `<w:p><w:r><w:rPr><w:i/></w:rPr>${t('PS: Hi')}</w:r></w:p>`],
  [
    'an entry of a list',
    '- the key',
    '- the key\n- a chair',
    '',
    `<w:p><w:pPr><w:numPr/></w:pPr><w:r>${t('a chair')}</w:r></w:p>`,
  ],
  ['an empty cell', 'Total | ', 'Total | 640', EMPTY_CELL, `<w:p><w:drawing/><w:r>${t('640')}</w:r></w:p>`],
  [
    'a new row',
    'Gutter | 640',
    'Gutter | 640\n| **Skip** | 90 |',
    '',
    `<w:tr><w:tc><w:p><w:r>${t('Skip')}</w:r></w:p></w:tc><w:tc><w:p><w:r>${t('90')}</w:r></w:p></w:tc></w:tr>`,
  ],
])('%s changes, and no other sign of the file', async (_, old, replacement, before, after) => {
  const { bytes } = await editWord(LETTER, { old, new: replacement, all: false })
  const { 'word/document.xml': document, ...others } = partsOf(bytes)
  expect(document).toContain(after)
  // Putting the old piece back must give the original package in full. That shows that nothing
  // else has changed, neither in this part nor in the others.
  expect({ ...others, 'word/document.xml': document!.replace(after, before) }).toEqual(FILES)
})

test('a cell may have the signs that stand between cells', async () => {
  // The row reads as three pieces between borders but has two cells, so the second cell has to
  // count as two pieces.
  const cells = [paragraph(run('Tom')), paragraph(run('Tel. 12 | tom@a.example'))]
  const file = zipSync({
    'word/document.xml': strToU8(`<w:document ${W}><w:tbl>${row(...cells)}</w:tbl></w:document>`),
  })
  const { bytes } = await editWord(file, { old: 'Tel. 12', new: 'Tel. 13', all: false })
  expect(partsOf(bytes)['word/document.xml']).toContain('>Tel. 13 | tom@a.example<')
})

test('a new row of a group shares its first cell', async () => {
  const shared = (look: string, text: string) => `<w:tcPr><w:vMerge${look}/></w:tcPr>${paragraph(text)}`
  const table = row(shared(' w:val="restart"', run('Roof')), paragraph(run('Slates')))
  const file = zipSync({ 'word/document.xml': strToU8(`<w:document ${W}><w:tbl>${table}</w:tbl></w:document>`) })
  // The first new row leaves its first cell blank and so continues “Roof”. The second names
  // “Walls” and gets a cell of its own, which is why just two merge marks are expected.
  const edit = { old: 'Roof | Slates', new: 'Roof | Slates\n | Nails\nWalls | Paint', all: false }
  const { bytes } = await editWord(file, edit)
  const { 'word/document.xml': changed } = partsOf(bytes)
  expect(changed!.match(/<w:vMerge[^>]*>/g)).toEqual(['<w:vMerge w:val="restart"/>', '<w:vMerge/>'])
  // The continued cell is empty and hidden behind the one above, so words for it are refused.
  const unseen = { old: ' | Nails', new: 'Floor | Nails', all: false }
  await expect(editWord(bytes, unseen)).rejects.toThrow('merged with the one above')
})

test('other words may come in place of all paragraphs of a cell', async () => {
  // Two paragraphs in one cell read as a single line with a blank between them, and that blank has
  // no element of its own.
  const cells = [paragraph(run('Tom Miller')) + paragraph(run('12 Quay')), paragraph(run('5'))]
  const file = zipSync({
    'word/document.xml': strToU8(`<w:document ${W}><w:tbl>${row(...cells)}</w:tbl></w:document>`),
  })
  const { bytes } = await editWord(file, { old: 'Tom Miller 12 Quay', new: 'Ben', all: false })
  // The pattern skips empty text elements, so what the second paragraph leaves behind doesn't
  // count.
  expect(partsOf(bytes)['word/document.xml']!.match(/>[^<>]+<\/w:t>/g)).toEqual(['>Ben</w:t>', '>5</w:t>'])
})

test('a paragraph and a row go whole', async () => {
  const once = await editWord(LETTER, { old: '- the key\n\nGutter | 640\n', new: '', all: false })
  // The table keeps its other row. The lazy pattern takes out the first row alone, and the line
  // breaks between the blocks stay.
  const expected = FILES['word/document.xml'].replace(BODY[3]!, '').replace(/<w:tr>.*?<\/w:tr>/, '')
  expect(partsOf(once.bytes)['word/document.xml']).toBe(expected)
})

test('what all pages have at their head changes for all of them', async () => {
  // The text shows this header once, so the passage is found a single time although two parts hold
  // it.
  const { bytes } = await editWord(LETTER, { old: '1950', new: '1951', all: false })
  const { 'word/header1.xml': first, 'word/header2.xml': other } = partsOf(bytes)
  expect(first).toContain('Since 1951')
  expect(other).toBe(first)
})

// Each row gives a passage, its replacement and a part of the reason. “o” stands in many places
// while `all` is false; three texts don't fit a row of two cells; and the title of the headers has
// no element in the XML.
test.each<[string, string, string]>([
  ['Yours, Ben', '', 'not in the file'],
  ['Yours, Tom', 'Yours, Tom', 'Nothing changes'],
  ['o', 'a', 'times'],
  ['# Your roof', '## Your roof', 'stay what they are'],
  ['Gutter | 640', 'Gutter | 18 m | 640', 'has 2 cells'],
  ['Yours, Tom', 'Yours, ![Tom](tom.png)', 'Only words'],
  ['--- Page headers ---', 'Headers', 'only tells what follows'],
])('%j doesn’t become %j', async (old, replacement, reason) => {
  await expect(editWord(LETTER, { old, new: replacement, all: false })).rejects.toThrow(reason)
})
