import type { IParagraphStyleOptions, IStylesOptions } from 'docx'
import { PAGE_PIXELS } from './column-widths.ts'

/** How written documents look: quiet, and good for letters. People find the styles under these names in their program. */

const INK = '1F2937'
const GREY = '475569'
const LINE = 'CBD5E1'

const heading = (size: number, before: number, after: number): object => ({
  run: { size, bold: true, color: INK, italics: false },
  paragraph: { spacing: { before, after, line: 252, lineRule: 'auto' }, keepNext: true, keepLines: true },
})

/** Sizes in half points, spaces in twentieths of one. */
export const STYLES: NonNullable<IStylesOptions['default']> = {
  document: {
    run: { font: { ascii: 'Calibri', hAnsi: 'Calibri', cs: 'Arial', eastAsia: 'Microsoft YaHei' }, size: 22 },
    // Any other rule cuts pictures to the height of a line.
    paragraph: { spacing: { after: 120, line: 264, lineRule: 'auto' } },
  },
  heading1: heading(34, 240, 120),
  heading2: heading(28, 240, 100),
  heading3: heading(24, 200, 80),
  heading4: heading(22, 160, 60),
  heading5: heading(22, 160, 60),
  heading6: heading(22, 160, 60),
}

export const PARAGRAPH_STYLES: IParagraphStyleOptions[] = [
  { id: 'Cell', name: 'Table Text', basedOn: 'Normal', quickFormat: true, paragraph: { spacing: { after: 0 } } },
  { id: 'Quote', name: 'Quote', basedOn: 'Normal', quickFormat: true, run: { color: GREY } },
  { id: 'Code', name: 'Code', basedOn: 'Normal', quickFormat: true, run: { size: 19 } },
]

export const STYLE_MAP = { 'td, th, td p, th p': 'Cell', blockquote: 'Quote', pre: 'Code' }

/** What styles can't say. */
export const STYLESHEET = `
  table { width: 100% }
  tr { break-inside: avoid }
  td, th { border: 1px solid #${LINE}; padding: 4px 8px }
  th { background: #eef1f5 }
  th:not([align]), table[dir=rtl] [align=left] { text-align: start }
  table + * { margin-top: 14px }
  blockquote { border-left: 3px solid #${LINE}; padding-left: 10px; margin-left: 0; margin-right: 0 }
  blockquote[dir=rtl] { border-left: none; padding-left: 0; border-right: 3px solid #${LINE}; padding-right: 10px }
  pre, code { font-family: Consolas, monospace }
  pre { background: #f4f6f8 }
  li:has(> input) { list-style: none }
  img { max-height: 840px }
  ${[1, 2, 3, 4, 5, 6, 7, 8].map(picturesAmong).join('\n')}`

/** Those in cells have to fit into a row with so many. */
function picturesAmong(cells: number): string {
  const first = `:first-child:nth-last-child(${cells})`
  return `td${first} img, td${first} ~ td img { max-width: ${Math.floor(PAGE_PIXELS / cells) - 20}px }`
}
