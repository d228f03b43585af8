/*
 * Builds the office files that the page and its tests open, from plain text and a few helpers that
 * write XML. Workbooks, documents and slides are zip archives holding just the parts named here,
 * so they suit a reader that asks for no more than those. Among them are damaged and empty files,
 * which show what the preview does when it can't read one. Tests look for some of these words and
 * cells, so a change of text here can break them.
 */
import { PPTX_MEDIA_TYPE } from '@quillstead/artifact-contract/media-types'
import { strToU8, zipSync } from 'fflate'
import type { SampleFile } from './sample-disk.ts'

/**
 * Holds the cases a CSV writer can get wrong: a quoted comma, empty cells in a row and at its end,
 * and a final line break. A test replaces parts of this text to get the file it expects.
 */
const GUESTS = `Name,E-mail,Coming,Guests,Note
Agnes Ahlgren,agnes@ahlgren.example,yes,2,
Almgren Seeds,hello@almgren.example,yes,3,want to see the press
Bo Ekdahl,bo@ekdahl.example,yes,1,
Carla Brandt,carla@brandt.example,no,0,asks for a poster
Elin Holm,elin@holm.example,yes,4,"two children, one cake"
Greta Lund,greta@lund.example,,,on holiday until 4 April
Leo Berg,leo@berg.example,no,0,wants the map by post
`

/**
 * Numbers become number cells and strings become text. The totals add up from the rows above, for
 * example 640 + 1240 + 74.5 + 15940 = 17894.5; the chimney pot has no price and doesn't count.
 */
const PAYMENTS = [
  ['Date', 'Paid to', 'For', 'Room', 'Quoted', 'Paid', 'Open'],
  ['12 Jan', 'Ekdahl Surveyors', 'Survey before buying', 'Whole house', 640, 640, 0],
  ['2 Feb', 'Holm Electric', 'Sockets and light', 'Kitchen', 1240, 620, 620],
  ['9 Mar', 'Paint & Brush', 'Primer', 'Hallway', 74.5, 74.5, 0],
  ['30 Apr', 'Nordlund', 'Slate, underlay, labour', 'Roof', 15940, 0, 15940],
  ['30 Apr', 'Nordlund', 'Chimney pot', 'Roof', 'not quoted', '', ''],
  ['', '', 'Total', '', 17894.5, 1334.5, 16560],
]

function pack(files: Record<string, string>): Uint8Array<ArrayBuffer> {
  return zipSync(Object.fromEntries(Object.entries(files).map(([path, text]) => [path, strToU8(text)])))
}

function escape(text: string): string {
  // The ampersand goes first. In the other order "<" would become "&lt;" and then "&amp;lt;",
  // which reads as the wrong text.
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
}

/**
 * Cells carry no address, so their order alone gives the column, and an empty string still writes
 * a cell to keep those after it in place. Text stands inside its cell, which makes a separate
 * table of strings unnecessary.
 */
function sheet(rows: readonly (readonly (string | number)[])[]): string {
  const cells = rows.map((row) =>
    row.map((cell) =>
      typeof cell === 'number' ? `<c><v>${cell}</v></c>` : `<c t="inlineStr"><is><t>${escape(cell)}</t></is></c>`,
    ),
  )
  return `<worksheet><sheetData>${cells.map((row) => `<row>${row.join('')}</row>`).join('')}</sheetData></worksheet>`
}

/**
 * The style is put in as markup, only the text is escaped. Spaces are preserved because a sentence
 * can be split into runs, as in the permit, where one ends with a space.
 */
const run = (text: string, style = '') =>
  `<w:r><w:rPr>${style}</w:rPr><w:t xml:space="preserve">${escape(text)}</w:t></w:r>`
const paragraph = (content: string, properties = '') => `<w:p><w:pPr>${properties}</w:pPr>${content}</w:p>`
const heading = (text: string, level: number) => paragraph(run(text), `<w:pStyle w:val="Heading${level}"/>`)
const item = (text: string) => paragraph(run(text), '<w:numPr><w:numId w:val="1"/></w:numPr>')
/**
 * Cells that start with €, Price or Total are set to the right, so amounts stand under their
 * headings; a quantity such as "28 days" stays on the left.
 */
const row = (...cells: string[]) =>
  `<w:tr>${cells.map((cell) => `<w:tc>${paragraph(run(cell), /^(€|Price|Total)/.test(cell) ? RIGHT : '')}</w:tc>`).join('')}</w:tr>`
/**
 * Used by row above, which is first called while PERMIT is built, so it has to be defined before
 * that.
 */
const RIGHT = '<w:jc w:val="right"/>'

const PERMIT = [
  heading('Application for the chimney', 1),
  paragraph(
    run('The chimney pot is cracked. ') + run('It is to be replaced by one of the same clay', '<w:b/>') + run('.'),
  ),
  heading('What is enclosed', 2),
  item('The quote for the roof'),
  item('Three photographs, and the drawing from 1931'),
  heading('When', 2),
  `<w:tbl>${row('Step', 'From')}${row('Scaffolding', '13 April')}</w:tbl>`,
  heading('What it costs', 2),
  `<w:tbl>${[
    row('Item', 'What it is for', 'Quantity', 'Price', 'Total'),
    row('Clay pot', 'Takes the place of the cracked one, in the same colour', '1', '€ 310.00', '€ 310.00'),
    row('Scaffolding', 'Four weeks, on the side of the yard', '28 days', '€ 66.07', '€ 1,850.00'),
  ].join('')}</w:tbl>`,
]

/**
 * Each line becomes a paragraph of its own; without lines the slide is valid but empty, as the
 * second one of "Texts only.pptx" is.
 */
const slide = (...lines: string[]) =>
  `<p:sld xmlns:p="p" xmlns:a="a">${lines.map((line) => `<a:p><a:r><a:t>${escape(line)}</a:t></a:r></a:p>`).join('')}</p:sld>`

/**
 * The order of the sheets in the workbook matches the numbers of their files. The broken CSV opens
 * a quote that it never closes, and the damaged document has no media type, which leaves only its
 * name to tell the kind.
 */
export const OFFICE_SAMPLES: SampleFile[] = [
  { name: 'Guest list.csv', mimeType: 'text/csv', content: GUESTS },
  { name: 'broken.csv', mimeType: 'text/csv', content: 'Name,Note\nBo,"brings cake\n' },
  {
    name: 'Renovation costs.xlsx',
    mimeType: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
    content: pack({
      'xl/workbook.xml': '<workbook><sheet name="Payments"/><sheet name="Roof"/></workbook>',
      'xl/worksheets/sheet1.xml': sheet(PAYMENTS),
      'xl/worksheets/sheet2.xml': sheet([['Slate', 148]]),
    }),
  },
  {
    name: 'Permit.docx',
    mimeType: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
    content: pack({ 'word/document.xml': `<w:document xmlns:w="w"><w:body>${PERMIT.join('')}</w:body></w:document>` }),
  },
  { name: 'Seed packets.pptx', mimeType: PPTX_MEDIA_TYPE, content: new Uint8Array(420_000) },
  {
    name: 'Texts only.pptx',
    mimeType: PPTX_MEDIA_TYPE,
    content: pack({
      'ppt/slides/slide1.xml': slide('Seeds are chosen standing up', 'People see the front, and decide.'),
      'ppt/slides/slide2.xml': slide(),
    }),
  },
  { name: 'damaged.docx', mimeType: '', content: strToU8('no archive') },
  {
    name: 'page.md',
    mimeType: 'text/markdown',
    content: '---\ntitle: Seeds\n---\n\n# Seeds\n\n<details>\n\nOnly the **source** can change this.\n\n</details>\n',
  },
]
