/*
 * Turns Markdown into a Word file by way of HTML. Column widths and directions are written into
 * the HTML, its pictures are read, and the `docx` library makes paragraphs and tables of it.
 * Whatever can't be shown is gathered in the remarks.
 */
import { Document, Footer, PageNumber, Packer, Paragraph, TextRun } from 'docx'
import { htmlToContent } from 'docx/html'
import type { ReadNamed, Written } from '../document-writer.ts'
import { paperOfRegion, systemRegion } from '../paper.ts'
import { withDirections } from '../text-directions.ts'
import { withColumnWidths } from './column-widths.ts'
import { htmlOfMarkdown } from './markdown-html.ts'
import { PARAGRAPH_STYLES, STYLE_MAP, STYLES, STYLESHEET } from './word-looks.ts'
import { readPictures } from './word-pictures.ts'

/** Makes a Word document of Markdown. */
export async function writeWord(text: string, read: ReadNamed): Promise<Written> {
  const made = htmlOfMarkdown(text)
  const html = withDirections(withColumnWidths(made.html))
  const pictures = await readPictures(html, read)
  // The same list goes on being filled: warnings from the conversion below join those from the
  // Markdown.
  const { remarks } = made
  const children = htmlToContent(html, {
    stylesheet: STYLESHEET,
    styleMap: STYLE_MAP,
    // All pictures were read before, so looking them up is enough here.
    images: (address) => pictures.get(address),
    onWarning: ({ message }) => void remarks.push(message),
  })
  const document = new Document({
    title: titleOf(text),
    // Else the file tells that nobody has a name.
    creator: '',
    lastModifiedBy: '',
    styles: { default: STYLES, paragraphStyles: PARAGRAPH_STYLES },
    sections: [
      {
        // A letter of one page has no number.
        properties: { titlePage: true, page: { size: paperOfRegion(systemRegion()) } },
        footers: { default: new Footer({ children: [pageNumber()] }) },
        children,
      },
    ],
  })
  return { bytes: await Packer.toBuffer(document), remarks, text }
}

/** The first heading, as programs show it above their windows. */
function titleOf(markdown: string): string {
  // Takes headings of the first three levels and strips marks of emphasis and closing signs: “#
  // Roof *now* ##” gives “Roof now”. Without such a heading the title is empty.
  return /^#{1,3} +(.+)$/m.exec(markdown)?.[1]?.replace(/[*_`]|\s*#+\s*$/g, '') ?? ''
}

function pageNumber(): Paragraph {
  return new Paragraph({ alignment: 'center', children: [new TextRun({ children: [PageNumber.CURRENT] })] })
}
