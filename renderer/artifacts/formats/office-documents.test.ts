/*
 * Builds small office packages from strings of XML and checks what the parsers for tables, written
 * documents and slides make of them. The helpers at the top turn paths and texts into packages and
 * sheets. The parts a test leaves out matter too, since several cases rest on what happens without
 * them. At the end stand files that are refused, told apart by the reason of their failure and not
 * by its message.
 */
import { columnLetters } from '@quillstead/office-package/cell-places'
import { openOfficeParts } from '@quillstead/office-package/office-parts'
import { parseXml } from '@quillstead/office-package/xml'
import { strToU8, zipSync } from 'fflate'
import { expect, test } from 'vitest'
import { base64Of } from '../reading/base64.ts'
import { parsePptxPreview } from './slides.ts'
import { listWorkbookSheets, parseDimensionRef, parseWorksheet, parseXlsxPreview, readCellText } from './spreadsheet.ts'
import { parseTablePreview } from './table-preview.ts'
import { buildTableSheetView } from './table-sheet-view.ts'
import { parseDocxPreview } from './word-document.ts'

type Files = Record<string, string>

const pack = (files: Files) => {
  return zipSync(Object.fromEntries(Object.entries(files).map(([path, text]) => [path, strToU8(text)])))
}
const base64 = (files: Files) => base64Of(pack(files))
/**
 * The type follows from the target, and media is asked for first: "../media/a.png" becomes an
 * image, "slides/slide2.xml" a slide, a web address "other". What stands in more is appended as it
 * is, so it needs its leading space.
 */
const references = (targets: Record<string, string>, more = '') => {
  const all = Object.entries(targets).map(([id, target]) => {
    const type = /media/.test(target) ? 'image' : /slide/.test(target) ? 'slide' : 'other'
    return `<Relationship Id="${id}" Type="http://x/${type}" Target="${target}"${more}/>`
  })
  return `<Relationships>${all.join('')}</Relationships>`
}
const sheet = (rows: string) => `<x:worksheet xmlns:x="s"><x:sheetData>${rows}</x:sheetData></x:worksheet>`
const cell = (text: string) => sheet(`<x:row><x:c t="inlineStr"><x:is><x:t>${text}</x:t></x:is></x:c></x:row>`)

test('sheets are listed in the order of the workbook, hidden ones too, and found without references', () => {
  const workbook = '<workbook><sheets><sheet name="B" state="hidden"/><sheet/><sheet name="gone"/></sheets></workbook>'
  const files = {
    'xl/workbook.xml': workbook,
    'xl/worksheets/sheet10.xml': cell('ten'),
    'xl/worksheets/sheet2.xml': cell('two'),
  }
  // Without references the files go to the sheets by number, so sheet2 comes before sheet10. The
  // nameless second sheet is called by its position, and the third, for which no file is left, is
  // dropped.
  const shown = parseXlsxPreview(base64(files)).map(({ name, rows }) => [name, rows[0]?.[0]])
  expect(shown).toEqual([
    ['B', 'two'],
    ['Sheet2', 'ten'],
  ])
  // A target with a leading slash counts from the root of the package, and the path comes back
  // without the slash.
  const named = workbook.replace('<sheet/>', '<sheet name="A" r:id="r1"/>')
  const parts = openOfficeParts(
    pack({
      ...files,
      'xl/workbook.xml': named,
      'xl/_rels/workbook.xml.rels': references({ r1: '/xl/worksheets/sheet2.xml' }),
    }),
  )
  expect(listWorkbookSheets(parts).map(({ sheetPath }) => sheetPath)).toContain('xl/worksheets/sheet2.xml')
})

// A formula without a stored value shows itself behind "=", and the reading aid in rPh is no part
// of the text. The index of a shared text is trimmed, while the spaces of a str cell belong to it.
test.each([
  ['<c t="b"><v>1</v></c>', 'TRUE'],
  ['<c t="s"><v> 1 </v></c>', 'shared'],
  ['<c t="str"><v> kept </v></c>', ' kept '],
  ['<c><v>45000.5</v></c>', '45000.5'],
  ['<c><f>SUM(A1:A2)</f></c>', '=SUM(A1:A2)'],
  ['<c t="inlineStr"><is><r><t>in</t></r><rPh><t>x</t></rPh><t>line</t></is></c>', 'inline'],
  ['<c/>', ''],
])('the cell %s shows %j', (xml, text) => {
  expect(readCellText(parseXml(xml), ['', 'shared'])).toBe(text)
})

test('a reference to a shared text that doesn’t exist names its cell', () => {
  const files = {
    'xl/workbook.xml': '<workbook><sheet name="A"/></workbook>',
    'xl/sharedStrings.xml': '<sst><si><t>only</t></si></sst>',
    'xl/worksheets/sheet1.xml': sheet('<x:row r="3"><x:c r="B3" t="s"><x:v>1</x:v></x:c></x:row>'),
  }
  expect(() => parseXlsxPreview(base64(files))).toThrow(
    expect.objectContaining({ reason: 'invalidSharedStringReference', params: { cell: 'B3', index: '1' } }),
  )
})

test('dates are shown as dates, and times as times', () => {
  // Each code pairs with the value at the same place below. The letters in the last one stand in
  // quotation marks or behind an underscore, so they make no date of the 3.
  const formats = ['General', 'yyyy-mm-dd', '[$-409]h:mm\\ AM/PM', '[h]:mm', '0&quot; days&quot;_d']
  // A style is an index into cellXfs, whose entry names the format: s="1" leads to numFmtId 201
  // and so to "yyyy-mm-dd".
  const cells = [46053, 46053.5, 0.75, 1.5, 3].map((value, style) => `<c s="${style}"><v>${value}</v></c>`)
  const [shown] = parseXlsxPreview(
    base64({
      'xl/workbook.xml': '<workbook><sheet name="A"/></workbook>',
      'xl/styles.xml':
        `<styleSheet><numFmts>${formats.map((code, id) => `<numFmt numFmtId="${200 + id}" formatCode="${code}"/>`).join('')}</numFmts>` +
        `<cellXfs>${formats.map((_, id) => `<xf numFmtId="${200 + id}"/>`).join('')}<xf numFmtId="14"/></cellXfs></styleSheet>`,
      'xl/worksheets/sheet1.xml': `<worksheet><row>${cells.join('')}<c s="5"><v>46053</v></c></row></worksheet>`,
    }),
  )
  // Day 46053 is 2026-01-31, and half a day more is noon, shown although the format names no time.
  // 0.75 of a day is 18:00 on a 24-hour clock despite AM/PM; [h] counts hours beyond a day, so 1.5
  // gives 36:00. Format 14 isn't in numFmts: it is a date built into the file format.
  expect(shown?.rows).toEqual([['46053', '2026-01-31 12:00', '18:00', '36:00', '3', '2026-01-31']])
})

test('rows and columns stand where their references say, and the rest is counted', () => {
  const row = (place: string, cells: string) => `<x:row ${place}>${cells}</x:row>`
  const value = (text: string, place = '') => `<x:c ${place}><x:v>${text}</x:v></x:c>`
  // C5 leaves two empty cells before it, and the cell without a reference goes next to it, in D.
  // The third row has no number and follows the fifth as row 6.
  const rows = [
    row('r="1"', value('a')),
    row('r="5"', value('c', 'r="C5"') + value('d')),
    row('', value('next')),
    row('r="900000"', value('far', 'r="ZZ900000"')),
  ]
  const { rows: read, totalRows, totalCols } = parseWorksheet(sheet(rows.join('')))
  expect(read).toEqual([['a'], [], [], [], ['', '', 'c', 'd'], ['next']])
  // The far row raises the count of rows but isn't read, and its column ZZ doesn't count: 4 is
  // column D.
  expect([totalRows, totalCols]).toEqual([900_000, 4])
  // Both corners belong to the range: rows 2 to 4 make 3, and so do columns B to D. One cell is a
  // range of its own, three corners are none.
  expect(['B2:D4', 'C7', 'x', 'A1:B2:C3'].map(parseDimensionRef)).toEqual([
    { rows: 3, cols: 3 },
    { rows: 1, cols: 1 },
    undefined,
    undefined,
  ])
  // Indexes count from 0. There are 26 names of one letter and 676 of two, so 701 is the last with
  // two letters.
  expect([0, 25, 26, 701, 702].map(columnLetters)).toEqual(['A', 'Z', 'AA', 'ZZ', 'AAA'])
})

test('a sheet shows no empty rows at its end, and says when there is more than it shows', () => {
  // The last two rows go because nothing is in them, and a total of 500 alone doesn't make the
  // view partial.
  const small = buildTableSheetView('csv', [['a'], ['b', 'c'], ['', ''], []], { totalRows: 500 })
  expect(small).toMatchObject({ key: 'csv:Sheet1', headers: ['A', 'B'], rows: [['a'], ['b', 'c']], isPartial: false })
  const wide = buildTableSheetView('csv', [Array.from({ length: 101 }, () => 'x')])
  expect([wide.rows[0]?.length, wide.isPartial]).toEqual([100, true])
})

test.each([
  ['a.xls', 'application/vnd.ms-excel', 9, 'unsupportedTable'],
  ['a.xlsx', '', 9, 'missingXlsxBinary'],
  ['a.xlsx', '', 0, 'emptyFile'],
])('%s is refused', (fileName, mimeType, size, reason) => {
  // No content is passed in any of the cases, yet a size of 0 is called empty: that goes before
  // the missing bytes.
  expect(() => parseTablePreview({ fileName, mimeType, size })).toThrow(expect.objectContaining({ reason }))
})

test('a written document becomes an article, in which nothing of it is markup', () => {
  const run = (text: string, style = '') => `<w:r><w:rPr>${style}</w:rPr><w:t>${text}</w:t></w:r>`
  const paragraph = (content: string, properties = '') => `<w:p><w:pPr>${properties}</w:pPr>${content}</w:p>`
  // numId 7 leads by way of abstractNum 1 to Roman numerals with the pattern "%1)", hence the
  // markers I) and II).
  const item = '<w:numPr><w:ilvl w:val="0"/><w:numId w:val="7"/></w:numPr>'
  // The style berschrift9 is known as a heading by its name "heading 9" in the styles, and it ends
  // at h6, the lowest heading of HTML. Outline level 0 is h1. A w:b with the value 0 is not bold,
  // and deleted text is left out.
  const body = [
    paragraph(run('Roof'), '<w:pStyle w:val="berschrift9"/>'),
    paragraph(run('Slate'), '<w:outlineLvl w:val="0"/>'),
    paragraph(run('&lt;b&gt; ') + run('bold', '<w:b/>') + run('plain', '<w:b w:val="0"/>')),
    paragraph(run('one'), item) + paragraph(run('two'), item),
    paragraph(`<w:hyperlink r:id="web">${run('web')}</w:hyperlink><w:hyperlink r:id="bad">${run('bad')}</w:hyperlink>`),
    paragraph(
      `<w:del><w:r><w:delText>gone</w:delText></w:r></w:del><w:drawing><wp:docPr descr="&quot;A&quot;"/><a:blip r:embed="pic"/></w:drawing>`,
    ),
    `<w:tbl><w:tr><w:tc>${paragraph(run('a'))}</w:tc><w:tc>${paragraph('')}</w:tc></w:tr></w:tbl>`,
    '<w:sectPr/>',
  ]
  const { html, text, pictures } = parseDocxPreview(
    base64({
      'word/document.xml': `<w:document xmlns:w="w" xmlns:r="r" xmlns:a="a" xmlns:wp="wp"><w:body>${body.join('')}</w:body></w:document>`,
      'word/_rels/document.xml.rels': references(
        { web: 'https://a.example/?a&amp;b', bad: 'javascript:x' },
        ' TargetMode="External"',
      ).replace('</Relationships>', references({ pic: 'media/a.png' }).replace('<Relationships>', '')),
      'word/media/a.png': 'PNG',
      'word/styles.xml':
        '<w:styles xmlns:w="w"><w:style w:styleId="berschrift9"><w:name w:val="heading 9"/></w:style></w:styles>',
      'word/numbering.xml':
        '<w:numbering xmlns:w="w"><w:abstractNum w:abstractNumId="1"><w:lvl><w:numFmt w:val="upperRoman"/><w:lvlText w:val="%1)"/></w:lvl>' +
        '</w:abstractNum><w:num w:numId="7"><w:abstractNumId w:val="1"/></w:num></w:numbering>',
    }),
  )
  // The javascript address gets no link, only its text stays. An empty cell comes out as a space
  // that doesn't break.
  expect(html).toBe(
    '<article class="qs-docx-article">' +
      '<h6 class="qs-docx-h qs-docx-h6">Roof</h6><h1 class="qs-docx-h qs-docx-h1">Slate</h1>' +
      '<p class="qs-docx-p">&lt;b&gt; <strong>bold</strong>plain</p>' +
      '<p class="qs-docx-p qs-docx-item" data-level="0" data-marker="I)">one</p>' +
      '<p class="qs-docx-p qs-docx-item" data-level="0" data-marker="II)">two</p>' +
      '<p class="qs-docx-p"><a href="https://a.example/?a&amp;b" rel="noreferrer">web</a>bad</p>' +
      '<p class="qs-docx-p"><img data-picture="0" alt="&quot;A&quot;"></p>' +
      '<div class="qs-docx-wide"><table class="qs-docx-table"><tbody>' +
      '<tr><td><p class="qs-docx-p">a</p></td><td>&nbsp;</td></tr></tbody></table></div></article>',
  )
  // The plain text has its letters without escaping and without the list markers. Cells are parted
  // by a tab, which stands at the end here because the second cell is empty.
  expect(text).toBe('Roof\n\nSlate\n\n<b> boldplain\n\none\n\ntwo\n\nwebbad\n\na\t')
  expect(pictures.map(({ type }) => type)).toEqual(['image/png'])
})

test('a form shows all of its text, wherever office programs keep it, and says what it can’t show', () => {
  const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`
  const paragraph = (content: string) => `<w:p>${content}</w:p>`
  const cell = (content: string) => `<w:tc>${content}</w:tc>`
  const row = (...cells: string[]) => `<w:tr>${cells.join('')}</w:tr>`
  const table = (...rows: string[]) => `<w:tbl>${rows.join('')}</w:tbl>`
  // Wraps a table, a row, a cell, a paragraph and a run below, so content has to be looked for at
  // each of these levels.
  const control = (content: string) => `<w:sdt><w:sdtPr/><w:sdtContent>${content}</w:sdtContent></w:sdt>`
  // Given twice below, as a choice and as its fallback, of which only one may show.
  const box = `<w:txbxContent>${paragraph(run('boxed'))}${paragraph(run('lines'))}</w:txbxContent>`
  const inRoot = (name: string, content: string) =>
    `<w:${name} xmlns:w="w" xmlns:r="r" xmlns:c="c" xmlns:d="d" xmlns:m="m">${content}</w:${name}>`
  const body = [
    table(
      row(cell(paragraph(run('Name'))), cell(table(row(cell(paragraph(run('first'))), cell(paragraph(run('last'))))))),
      control(row(control(cell(control(paragraph(run('in controls'))))))),
    ),
    control(table(row(cell(paragraph(run('kept'))))) + paragraph(control(run('typed')))),
    paragraph(`${run('noted')}<w:r><w:footnoteReference w:id="4"/></w:r><w:r><w:endnoteReference w:id="3"/></w:r>`),
    paragraph(
      `${run('above')}<w:r><m:AlternateContent><m:Choice>${box}</m:Choice><m:Fallback>${box}</m:Fallback></m:AlternateContent></w:r>`,
    ),
    paragraph('<w:r><w:sym w:font="Wingdings" w:char="F0FE"/></w:r>' + run(' yes')),
    paragraph(
      '<w:checkBox><w:default w:val="0"/></w:checkBox>' +
        '<w:ddList><w:result w:val="1"/><w:listEntry w:val="Ms"/><w:listEntry w:val="Mr"/></w:ddList>',
    ),
    paragraph('<w:drawing><d:relIds r:dm="org"/></w:drawing><w:drawing><c:chart r:id="none"/></w:drawing>'),
    paragraph('<w:object><v:imagedata r:id="emf"/></w:object>'),
    '<w:altChunk r:id="page"/>',
    '<w:sectPr><w:headerReference w:type="default" r:id="head"/><w:headerReference w:type="first" r:id="unused"/></w:sectPr>',
  ]
  // The ids 4 and 3 just tie a mark to its note; the numbers shown are 1 and i.
  const note = (kind: string, id: number, text: string) =>
    inRoot(`${kind}s`, `<w:${kind} w:id="${id}">${paragraph(`<w:r><w:${kind}Ref/></w:r>${run(text)}`)}</w:${kind}>`)
  // header2 is for the first page, but the section has no titlePg to switch that on, so its text
  // must not appear.
  const files = {
    'word/document.xml': inRoot('document', `<w:body>${body.join('')}</w:body>`),
    'word/_rels/document.xml.rels': references({
      org: 'diagrams/data1.xml',
      emf: 'media/a.emf',
      head: 'header1.xml',
      unused: 'header2.xml',
      page: 'part.html',
    }),
    'word/header1.xml': inRoot('hdr', paragraph(run('Town of Somewhere'))),
    'word/header2.xml': inRoot('hdr', paragraph(run('never printed'))),
    'word/footnotes.xml': note('footnote', 4, 'at the foot'),
    'word/endnotes.xml': note('endnote', 3, 'at the end'),
    'word/diagrams/data1.xml': inRoot('data', `<d:pt><d:t>${paragraph(run('Mayor'))}</d:t></d:pt>`),
  }
  const { html, text, leftOut } = parseDocxPreview(base64(files))
  // The header comes first and the notes last. A nested table joins the line of its row with tabs.
  // The checkbox with the default 0 is an empty box, and the result 1 picks the second entry of
  // the list, as entries count from 0.
  expect(text.split('\n\n')).toEqual([
    'Town of Somewhere',
    'Name\tfirst\tlast\nin controls',
    'kept',
    'typed',
    'noted1i',
    'above',
    'boxed\nlines',
    '☑ yes',
    '☐Mr',
    'Mayor',
    '1 at the foot',
    'i at the end',
  ])
  expect(html).toContain(
    '<td><div class="qs-docx-wide"><table class="qs-docx-table"><tbody><tr><td><p class="qs-docx-p">first</p></td>',
  )
  expect(html).toContain('noted<sup>1</sup><sup>i</sup>')
  expect(leftOut).toEqual(['diagrams', 'charts', 'objects', 'inserted'])
})

test('Arabic and Hebrew documents run from the right, and tracked changes are named', () => {
  const paragraph = (text: string, properties = '') =>
    `<w:p><w:pPr>${properties}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`
  const row = (text: string, change = '') => `<w:tr><w:trPr>${change}</w:trPr><w:tc>${paragraph(text)}</w:tc></w:tr>`
  // The default style runs from the right, so a paragraph that says nothing of direction does too,
  // and Quote gets it through basedOn. The value 0 takes it back for one paragraph.
  const body = [
    paragraph('own', '<w:bidi/>'),
    paragraph('usual'),
    paragraph('Latin', '<w:bidi w:val="0"/>'),
    paragraph('styled', '<w:pStyle w:val="Quote"/>'),
    `<w:tbl><w:tblPr><w:bidiVisual/></w:tblPr>${row('kept')}${row('gone', '<w:del/>')}</w:tbl>`,
  ]
  const { html, leftOut } = parseDocxPreview(
    base64({
      'word/document.xml': `<w:document xmlns:w="w"><w:body>${body.join('')}</w:body></w:document>`,
      'word/styles.xml':
        '<w:styles xmlns:w="w"><w:style w:type="paragraph" w:default="1" w:styleId="N"><w:name w:val="Normal"/><w:pPr><w:bidi/></w:pPr></w:style>' +
        '<w:style w:type="paragraph" w:styleId="Quote"><w:name w:val="Quote"/><w:basedOn w:val="N"/></w:style></w:styles>',
    }),
  )
  // dir passes down in HTML, so a cell of a table that runs from the right is set back to ltr;
  // otherwise a paragraph without dir would run the wrong way.
  expect(html.match(/<(p|table|td)[^>]*>/g)).toEqual([
    '<p class="qs-docx-p" dir="rtl">',
    '<p class="qs-docx-p" dir="rtl">',
    '<p class="qs-docx-p">',
    '<p class="qs-docx-p" dir="rtl">',
    '<table class="qs-docx-table" dir="rtl">',
    '<td dir="ltr">',
    '<p class="qs-docx-p" dir="rtl">',
  ])
  expect(html).not.toContain('gone')
  expect(leftOut).toEqual(['changes'])
})

test('lines stand where their document has them, and figures in tables stay whole', () => {
  const paragraph = (text: string, properties = '') =>
    `<w:p><w:pPr>${properties}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`
  const right = '<w:jc w:val="right"/>'
  // The last two both stand at the right, but only the amount counts as a figure. The third begins
  // with a number and has words behind it, so its cell gets no class.
  const cells = [paragraph('Slate'), paragraph('€ 1,850.00', right), paragraph('12 boxes, used', right)]
  // The style centers, and a paragraph's own alignment goes before it: left gets no class.
  const body = [
    paragraph('Offer', '<w:pStyle w:val="Middle"/>'),
    paragraph('left', '<w:pStyle w:val="Middle"/><w:jc w:val="left"/>'),
    `<w:tbl><w:tr>${cells.map((cell) => `<w:tc>${cell}</w:tc>`).join('')}</w:tr></w:tbl>`,
  ]
  const { html } = parseDocxPreview(
    base64({
      'word/document.xml': `<w:document xmlns:w="w"><w:body>${body.join('')}</w:body></w:document>`,
      'word/styles.xml':
        '<w:styles xmlns:w="w"><w:style w:styleId="Middle"><w:pPr><w:jc w:val="center"/></w:pPr></w:style></w:styles>',
    }),
  )
  expect(html.match(/<(p|td)[^>]*>/g)).toEqual([
    '<p class="qs-docx-p qs-docx-center">',
    '<p class="qs-docx-p">',
    '<td>',
    '<p class="qs-docx-p">',
    '<td class="qs-docx-figure">',
    '<p class="qs-docx-p qs-docx-end">',
    '<td>',
    '<p class="qs-docx-p qs-docx-end">',
  ])
})

test('a written document may name its parts with any prefix', () => {
  // There is no styles part here, so the heading is known from the style id alone.
  const paragraph = '<n:p><n:pPr><n:pStyle n:val="Heading2"/></n:pPr><n:r><n:t>Roof</n:t></n:r></n:p>'
  const { html } = parseDocxPreview(
    base64({ 'word/document.xml': `<n:document xmlns:n="w"><n:body>${paragraph}</n:body></n:document>` }),
  )
  expect(html).toContain('<h2 class="qs-docx-h qs-docx-h2">Roof</h2>')
})

test('slides come in the order of the deck, with their texts and first picture', async () => {
  const slide = (text: string, picture = '') =>
    `<p:sld xmlns:p="p" xmlns:a="a" xmlns:r="r"><a:p><a:r><a:t>${text}</a:t></a:r></a:p><a:p/>${picture}</p:sld>`
  // The reference "out" leads nowhere, so the picture taken is the second one named. slide10 has
  // no text and gets an empty title.
  const files = {
    'ppt/slides/slide2.xml': slide('Second', '<a:blip r:embed="out"/><a:blip r:embed="in"/>'),
    'ppt/slides/slide10.xml': slide(''),
    'ppt/slides/_rels/slide2.xml.rels': references({ in: '../media/a.png' }),
    'ppt/media/a.png': 'PNG',
  }
  // Without a presentation part the number in the file name decides: 2 before 10, where sorting by
  // letters would put 10 first.
  const unordered = parsePptxPreview(base64(files))
  expect(unordered.map(({ title }) => title)).toEqual(['Second', ''])
  expect(await unordered[0]?.picture?.text()).toBe('PNG')

  const ordered = parsePptxPreview(
    base64({
      ...files,
      'ppt/presentation.xml':
        '<p:presentation xmlns:p="p" xmlns:r="r"><p:sldId r:id="b"/><p:sldId r:id="a"/></p:presentation>',
      'ppt/_rels/presentation.xml.rels': references({ a: 'slides/slide2.xml', b: 'slides/slide10.xml' }),
    }),
  )
  expect(ordered.map(({ title }) => title)).toEqual(['', 'Second'])
})

/** As office programs keep what they have encrypted, and as they kept everything once. */
const oldContainer = (entry: string) =>
  btoa(`\xd0\xcf\x11\xe0\xa1\xb1\x1a\xe1${'\0'.repeat(504)}${entry.replaceAll(/./g, '$&\0')}\0`)

// Files in the old container are told apart by the name of the entry 512 bytes in, written with a
// zero byte behind each letter. The 70 MB of spaces pack down to little, so what counts is the
// unpacked size. In the last case the package is small even unpacked: a text of 1 MB is stored
// once, but 65 cells show it, which makes 65 MB.
test.each([
  ['no package', () => parseDocxPreview(btoa('text')), 'damaged'],
  ['a document with a password', () => parseDocxPreview(oldContainer('EncryptedPackage')), 'protected'],
  ['a presentation with a password', () => parsePptxPreview(oldContainer('EncryptedPackage')), 'protected'],
  ['a document of old', () => parseDocxPreview(oldContainer('WordDocument')), 'olderFormat'],
  ['no document', () => parseDocxPreview(base64({ a: '' })), 'docxDocumentMissing'],
  ['broken XML', () => parseDocxPreview(base64({ 'word/document.xml': '<a>' })), 'xmlParseFailed'],
  ['no slides', () => parsePptxPreview(base64({ a: '' })), 'pptSlidesMissing'],
  ['no workbook', () => parseXlsxPreview(base64({ a: '' })), 'workbookMissing'],
  [
    'what unpacks to 70 MB',
    () => parseDocxPreview(base64({ 'word/document.xml': ' '.repeat(70 * 1024 * 1024) })),
    'tooLarge',
  ],
  [
    'a long text that many cells share',
    () =>
      parseXlsxPreview(
        base64({
          'xl/workbook.xml': '<workbook><sheet name="A"/></workbook>',
          'xl/sharedStrings.xml': `<sst><si><t>${'x'.repeat(1024 * 1024)}</t></si></sst>`,
          'xl/worksheets/sheet1.xml': sheet(`<x:row>${'<x:c t="s"><x:v>0</x:v></x:c>'.repeat(65)}</x:row>`),
        }),
      ),
    'tooLarge',
  ],
])('%s is refused with a reason', (_, read, reason) => {
  expect(read).toThrow(expect.objectContaining({ reason }))
})
