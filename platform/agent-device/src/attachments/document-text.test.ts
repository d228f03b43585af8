/*
 * Checks the plain text that is made of PDF, Word, sheet and slide files, which the fixtures build
 * in memory. Most tests compare the whole text or its lines, so separators, tabs and headings are
 * part of what is promised. The last two cover refusal of damaged bytes and the choice of a reader
 * by name and media type.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { expect, test } from 'vitest'
import { pagesWithoutText } from './document.ts'
import { documentText } from './document-text.ts'
import { documentKindOf } from './document.ts'
import { pdf, pdfWithFields, presentation, wordDocument, workbook } from './documents.fixture.ts'

test('a Word document gives its headings, texts and tables, and what stands at its foot', async () => {
  // The empty fourth paragraph leaves no trace in the result. The footnote isn't passed here: the
  // fixture puts the same one into every Word document.
  const document = wordDocument('#The trip', 'We leave  &amp; come back.', '|Rome|3 days', '')
  const { text } = await documentText(document, 'word')
  expect(text.split('\n\n')).toEqual([
    '# The trip',
    'We leave  & come back.',
    'Rome | 3 days',
    '--- Footnotes ---',
    'A footnote',
  ])
})

test('a Word document tells which changes somebody has still to accept', async () => {
  // A string pattern replaces the first match only, so the deletion lands just before the
  // document's single run of text.
  const plain = unzipSync(wordDocument('The price is 900 euros.'))
  const changed = strFromU8(plain['word/document.xml']!).replace(
    '<w:r>',
    '<w:del w:id="1" w:author="Ada"><w:r><w:delText>800</w:delText></w:r></w:del><w:r>',
  )
  const { text } = await documentText(zipSync({ ...plain, 'word/document.xml': strToU8(changed) }), 'word')
  expect(text).toContain('The price is 900 euros.')
  expect(text).toMatch(/--- Tracked changes.*---\nAda deleted: “800”$/)
})

test('a sheet gives its rows with their numbers, and dates as dates', async () => {
  // Row 1 has no B1, hence two tabs before "Paid", and the empty row 2 is left out. Day 46387 is
  // 2026-12-31, and the half after it is noon.
  const cells = [
    '<row r="1"><c r="A1" t="s"><v>0</v></c><c r="C1" t="inlineStr"><is><t>Paid</t></is></c></row>',
    '<row r="2"/>',
    '<row r="512"><c r="A512" s="1"><v>46387.5</v></c><c r="B512"><v>12.5</v></c><c r="C512" t="b"><v>1</v></c></row>',
  ]
  const { text, extent } = await documentText(workbook('Bills', cells.join(''), ['When']), 'sheet')
  expect(text).toBe('--- Sheet “Bills” ---\n1\tWhen\t\tPaid\n512\t2026-12-31 12:00\t12.5\tTRUE\n')
  expect(extent).toBe('1 sheet')
})

test('a sheet shows its formulas with their values, also those that cells share', async () => {
  // B2 only points to the shared formula of A2. One column further right, `A1*2` becomes `B1*2`,
  // and as B2 holds no value, no arrow follows.
  const cells = [
    '<row r="1"><c r="A1"><v>0.30000000000000004</v></c><c r="B1" t="inlineStr"><is><t>Main Street&#10;Rome</t></is></c></row>',
    '<row r="2"><c r="A2"><f t="shared" si="0" ref="A2:B2">A1*2</f><v>0.6</v></c><c r="B2"><f t="shared" si="0"/></c></row>',
    '<row r="3"><c r="A3" t="str"><f>_xlfn.CONCAT(A1,"&gt;")</f><v>0.3&gt;</v></c></row>',
  ]
  const { text } = await documentText(workbook('Sums', cells.join('')), 'sheet')
  expect(text.split('\n').slice(1, 4)).toEqual([
    '1\t0.3\tMain Street<br>Rome',
    '2\t=A1*2 → 0.6\t=B1*2',
    '3\t=CONCAT(A1,">") → 0.3>',
  ])
})

test('slides come in the order in which they are shown', async () => {
  // Reading the slides by file name or by their place in the archive would give "Thanks" first.
  const { text } = await documentText(presentation('Welcome', 'Smile', 'Thanks'), 'slides')
  expect(text).toBe('--- Slide 1 ---\nWelcome\n[Notes]\nSmile\n\n--- Slide 2 ---\nThanks\n')
})

test('a PDF gives its text page by page', async () => {
  const pages = Array.from({ length: 200 }, (_, index) => `This is sentence ${index + 1}`)
  const { text, extent } = await documentText(pdf(...pages), 'pdf')
  expect(text).toContain('--- Page 117 ---\nThis is sentence 117\n')
  expect(extent).toBe('200 pages')
  // As scanners make them.
  const { text: scanned } = await documentText(pdf('', 'A title', ''), 'pdf')
  expect(pagesWithoutText(scanned)).toEqual([1, 3])
})

test('a PDF tells what was entered in its forms', async () => {
  const field = (type: string, more: string): string => `<</Subtype/Widget/FT/${type}/Rect[0 0 9 9]${more}>>`
  // Three of these must not show up: the empty text, the secret one and the box that is off. The
  // town is stored as "b" but shown by its label, Berlin.
  const fields = [
    field('Tx', '/T(name)/TU(Your name)/V(Ada\r\nLovelace)'),
    field('Tx', '/T(empty)/V()'),
    field('Tx', '/T(secret)/V(1234)/Ff 8192'),
    field('Ch', '/T(town)/V(b)/Opt[[(a)(Rome)][(b)(Berlin)]]/Ff 131072'),
    field('Btn', '/T(news)/V/Yes/AS/Yes/AP<</N<</Yes null/Off null>>>>'),
    field('Btn', '/T(letters)/V/Off/AS/Off/AP<</N<</Yes null/Off null>>>>'),
    '<</Subtype/FreeText/Rect[0 0 9 9]/Contents(Signed in Rome)>>',
  ]
  const { text } = await documentText(pdfWithFields(fields.join(''), ''), 'pdf')
  expect(text).toBe('--- Page 1 ---\n[Filled in]\nSigned in Rome\nYour name: Ada\nLovelace\ntown: Berlin\nnews: Yes\n')
})

test.each(['pdf', 'word', 'sheet', 'slides'] as const)(
  'a damaged document (%s) is refused in a sentence',
  async (kind) => {
    // A thousand zero bytes are neither a ZIP archive nor a PDF, so each reader has to fail.
    await expect(documentText(new Uint8Array(1000), kind)).rejects.toThrow('The document is damaged or locked.')
  },
)

// The third case has a media type that says nothing of the kind, so the extension decides.
test.each([
  ['a.PDF', '', 'pdf'],
  ['a', 'application/pdf', 'pdf'],
  ['report.docx', 'application/octet-stream', 'word'],
  ['a.txt', 'text/plain', null],
])('%s of type %j is read as %s', (name, type, kind) => expect(documentKindOf(name, type)).toBe(kind))
