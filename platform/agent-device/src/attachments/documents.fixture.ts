/*
 * Builds the smallest Word, sheet, slide, PDF and picture files that the tests need, as bytes in
 * memory. Office files are maps from path to XML that are zipped; PDFs are lists of objects that
 * are numbered by position and get their offset table at the end. Texts are put into the XML and
 * the PDF operators as they are, so callers must escape them themselves.
 */
import { strToU8, zipSync } from 'fflate'
import { decode, encode } from 'jpeg-js'

/** Small documents as office programs and printers write them. */

const W = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"'
const R = 'xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"'

function archive(parts: Record<string, string>): Uint8Array {
  return zipSync(Object.fromEntries(Object.entries(parts).map(([path, text]) => [path, strToU8(text)])))
}

/**
 * The type comes from the file name: `worksheets/sheet1.xml` gives "sheet", and so `x/sheet`. A
 * file name without letters would throw.
 */
function relations(targets: Record<string, string>): string {
  const entries = Object.entries(targets).map(
    ([id, target]) =>
      `<Relationship Id="${id}" Type="x/${/[a-zA-Z]+/.exec(target.split('/').at(-1)!)![0]}" Target="${target}"/>`,
  )
  return `<Relationships>${entries.join('')}</Relationships>`
}

/** Of paragraphs; one that begins with "#" is a heading, and one with "|" is a table with one row. */
export function wordDocument(...paragraphs: string[]): Uint8Array {
  const run = (text: string) => `<w:p><w:r><w:t xml:space="preserve">${text}</w:t></w:r></w:p>`
  const body = paragraphs.map((text) => {
    if (text.startsWith('#')) {
      // The style id alone doesn't tell a heading. A reader has to look it up in
      // `word/styles.xml`, where its name is "heading 1".
      return `<w:p><w:pPr><w:pStyle w:val="berschrift1"/></w:pPr><w:r><w:t>${text.slice(1)}</w:t></w:r></w:p>`
    }
    if (!text.startsWith('|')) return run(text)
    // "|Rome|3 days" loses its first bar and is split into the two cells "Rome" and "3 days".
    const cells = text
      .slice(1)
      .split('|')
      .map((cell) => `<w:tc>${run(cell)}</w:tc>`)
    return `<w:tbl><w:tr>${cells.join('')}</w:tr></w:tbl>`
  })
  return archive({
    'word/document.xml': `<?xml version="1.0"?><w:document ${W}><w:body>${body.join('')}</w:body></w:document>`,
    'word/styles.xml': `<w:styles ${W}><w:style w:styleId="berschrift1"><w:name w:val="heading 1"/></w:style></w:styles>`,
    'word/footnotes.xml': `<w:footnotes ${W}><w:footnote>${run('A footnote')}</w:footnote></w:footnotes>`,
  })
}

/** Of rows in XML; texts may be shared, and style 1 is a date. */
export function workbook(sheetName: string, rows: string, shared: readonly string[] = []): Uint8Array {
  // A cell with `t="s"` and the value 0 shows the first of the shared texts. `s="1"` picks the
  // second `xf`, which leads to format 164 and so to a date.
  return archive({
    'xl/workbook.xml': `<workbook ${R}><sheets><sheet name="${sheetName}" r:id="r1"/></sheets></workbook>`,
    'xl/_rels/workbook.xml.rels': relations({ r1: 'worksheets/sheet1.xml' }),
    'xl/worksheets/sheet1.xml': `<worksheet><sheetData>${rows}</sheetData></worksheet>`,
    'xl/sharedStrings.xml': `<sst>${shared.map((text) => `<si><t>${text}</t></si>`).join('')}</sst>`,
    'xl/styles.xml':
      '<styleSheet><numFmts><numFmt numFmtId="164" formatCode="dd/mm/yyyy hh:mm"/></numFmts>' +
      '<cellXfs><xf numFmtId="0"/><xf numFmtId="164"/></cellXfs></styleSheet>',
  })
}

/** The first slide stands last in the archive, and has notes. */
export function presentation(first: string, notes: string, second: string): Uint8Array {
  const slide = (text: string) => `<p:sld xmlns:p="p" xmlns:a="a"><a:p><a:r><a:t>${text}</a:t></a:r></a:p></p:sld>`
  // The order of the `sldId` elements counts: r2 comes first and leads to `slide2.xml`, which
  // holds the first text. The two targets are written differently, one relative and one from the
  // root, so that both ways get read.
  return archive({
    'ppt/presentation.xml': `<p:presentation xmlns:p="p" ${R}><p:sldId r:id="r2"/><p:sldId r:id="r1"/></p:presentation>`,
    'ppt/_rels/presentation.xml.rels': relations({ r1: 'slides/slide1.xml', r2: '/ppt/slides/slide2.xml' }),
    'ppt/slides/slide1.xml': slide(second),
    'ppt/slides/slide2.xml': slide(first),
    'ppt/slides/_rels/slide2.xml.rels': relations({ r1: '../notesSlides/notesSlide1.xml' }),
    'ppt/notesSlides/notesSlide1.xml': slide(notes),
  })
}

/** Of short lines. */
export function pdf(...pages: string[]): Uint8Array {
  return pdfWithFields('', ...pages)
}

/** The fields lie upon each page, as the format has them. */
export function pdfWithFields(fields: string, ...pages: string[]): Uint8Array {
  // Objects are referred to by their place in this list, from 1. After the catalog, the page tree
  // and the font, each page takes two: the first is 4 with its content in 5, the second 6 and 7.
  // Another object in front would shift them all.
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    `<</Type/Pages/Count ${pages.length}/Kids[${pages.map((_, index) => `${4 + index * 2} 0 R`).join(' ')}]>>`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
    ...pages.flatMap((text, index) => {
      const lines = text.split('\n').map((line) => `(${line}) Tj T*`)
      const content = `BT /F1 12 Tf 14 TL 72 720 Td ${lines.join(' ')} ET`
      return [
        `<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Resources<</Font<</F1 3 0 R>>>>/Contents ${5 + index * 2} 0 R/Annots[${fields}]>>`,
        `<</Length ${content.length}>>stream\n${content}\nendstream`,
      ]
    }),
  ]
  return pdfOf(objects)
}

/** Pages without any text, each with this photo all over it; no photo leaves a page as it is. */
export function scannedPdf(photo: Uint8Array, ...pages: (string | null)[]): Uint8Array {
  const { width, height } = decode(photo)
  // Latin-1 turns each byte into one character and back, so the photo survives inside a string and
  // string lengths are byte lengths.
  const data = Buffer.from(photo).toString('latin1')
  const resources = '<</Font<</F1 3 0 R>>/XObject<</Photo 4 0 R>>>>'
  // The photo is object 4, so pages begin at 5 here, and their contents at 6.
  return pdfOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    `<</Type/Pages/Count ${pages.length}/Kids[${pages.map((_, index) => `${5 + index * 2} 0 R`).join(' ')}]>>`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
    `<</Type/XObject/Subtype/Image/Width ${width}/Height ${height}/ColorSpace/DeviceRGB/BitsPerComponent 8/Filter/DCTDecode/Length ${photo.length}>>stream\n${data}\nendstream`,
    ...pages.flatMap((text, index) => {
      // Null stretches the photo over the whole page of 612 by 792; a string gives a page with
      // that text and no photo.
      const content = text === null ? 'q 612 0 0 792 0 0 cm /Photo Do Q' : `BT /F1 12 Tf 72 720 Td (${text}) Tj ET`
      return [
        `<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Resources${resources}/Contents ${6 + index * 2} 0 R>>`,
        `<</Length ${content.length}>>stream\n${content}\nendstream`,
      ]
    }),
  ])
}

function pdfOf(objects: readonly string[]): Uint8Array {
  let file = '%PDF-1.4\n'
  // The offset is taken before the object is appended, so this relies on `map` going in order. The
  // header has 9 characters, which makes the first entry `0000000009 00000 n `. Each entry must be
  // 20 bytes long, with the space before the line break.
  const offsets = objects.map((object, index) => {
    const offset = file.length
    file += `${index + 1} 0 obj\n${object}\nendobj\n`
    return `${String(offset).padStart(10, '0')} 00000 n \n`
  })
  const start = file.length
  // One more than there are objects, because the table begins with the free entry 0.
  file += `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${offsets.join('')}`
  return Buffer.from(`${file}trailer<</Size ${objects.length + 1}/Root 1 0 R>>\nstartxref\n${start}\n%%EOF\n`, 'latin1')
}

/** A photo whose upper half is black, taken with the camera on its side: people see the right half black. */
export function turnedPhoto(width: number, height: number): Uint8Array {
  // Four bytes for each pixel, all 255: white and opaque. Rows follow each other from the top, so
  // blackening the first half of the bytes blackens the upper half. With an odd height the border
  // would fall inside a row.
  const data = Buffer.alloc(width * height * 4, 255)
  data.fill(Buffer.from([0, 0, 0, 255]), 0, data.length / 2)
  const { data: photo } = encode({ data, width, height }, 90)
  const orientation = Buffer.from('ffe100224578696600004d4d002a00000008000101120003000000010006000000000000', 'hex')
  // The segment goes right behind the two bytes with which a JPEG starts.
  return Buffer.concat([photo.subarray(0, 2), orientation, photo.subarray(2)])
}

/** A PNG that says how large it is, and holds nothing else. */
export function emptyPicture(width: number, height: number): Buffer {
  const png = Buffer.from('89504e470d0a1a0a0000000d494844520000000000000000080600000000000000', 'hex')
  // A PNG keeps its width at byte 16 and its height at byte 20, both big-endian.
  png.writeUInt32BE(width, 16)
  png.writeUInt32BE(height, 20)
  return png
}
