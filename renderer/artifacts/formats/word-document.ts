/*
 * Turns a base64 DOCX into one HTML article, its plain text, its pictures and a list of what was
 * left out. `readDocument` finds the main part, builds the context that the readers share and gets
 * blocks back from them, while pictures and omissions come in through two callbacks. Pictures are
 * therefore unpacked in a second pass, once reading has named them all. A document inserted in
 * this one goes through `readDocument` again and reports its omissions to the same set.
 */
import { attributeOf, valueOf } from '@quillstead/office-package/word-text'
import { childOf, eachElement } from '@quillstead/office-package/xml'
import { bytesOfBase64 } from '../reading/base64.ts'
import { FormatFailure } from './format-failure.ts'
import { openOfficeFile, parsePart, pictureTypeOf, readPart } from './office-file.ts'
import type { Block, LeftOut, ParagraphStyle, ParagraphStyles, WordContext } from './word-blocks.ts'
import { createListCounter } from './word-lists.ts'
import { createNotes } from './word-notes.ts'
import { readSections } from './word-sections.ts'

export interface DocxPreview {
  /** An article. Its pictures have no address but `data-picture`, their place in `pictures`. */
  html: string
  text: string
  pictures: Blob[]
  /** What the document has, and the article hasn't. */
  leftOut: LeftOut[]
}

/** A written document as an article: headings, lists, tables, notes, links and pictures, but no layout. */
export function parseDocxPreview(base64: string): DocxPreview {
  const bytes = bytesOfBase64(base64)
  const leftOut = new Set<LeftOut>()
  const named: string[] = []
  const blocks = readDocument(bytes, {
    leaveOut: (kind) => void leftOut.add(kind),
    placeOfPicture(path) {
      // The place in this list is what the article refers to, so paths are only appended. The
      // paths a, b, a give 0, 1, 0.
      if (!named.includes(path)) named.push(path)
      return named.indexOf(path)
    },
  })
  // Only those that the text names are unpacked.
  const parts = named.length > 0 ? openOfficeFile(bytes, (path) => named.includes(path)) : undefined
  // Each named path gets a blob, if need be an empty one, because skipping one would shift the
  // places of all later pictures.
  const pictures = named.map((path) => {
    const picture = parts?.get(path)
    if (!picture) leftOut.add('pictures')
    return new Blob(picture ? [picture] : [], { type: pictureTypeOf(path) })
  })
  return {
    html: `<article class="qs-docx-article">${blocks.map(({ html }) => html).join('')}</article>`,
    text: blocks.flatMap(({ text }) => text || []).join('\n\n'),
    pictures,
    leftOut: [...leftOut],
  }
}

type Output = Pick<WordContext, 'leaveOut' | 'placeOfPicture'>

/**
 * `isInserted` ends the recursion: a document inside an inserted one isn't read, only reported as
 * left out.
 */
function readDocument(bytes: Uint8Array, output: Output, isInserted = false): Block[] {
  const parts = openOfficeFile(bytes)
  // The package's own relations name the main part. The usual path serves when they name none, or
  // one that has no content here.
  const main = [...parts.targets('').values()].find(({ type }) => type === 'officeDocument')
  const path = main && parts.get(main.path) ? main.path : 'word/document.xml'
  const part = parts.get(path)
  if (!part?.length) throw new FormatFailure('docxDocumentMissing')
  const body = childOf(parsePart(part, 'DOCX document'), 'body')
  if (!body) throw new FormatFailure('docxBodyMissing')

  const targetsOf = (name: string) => readPart('DOCX document', () => parts.targets(name))
  const targets = targetsOf(path)
  const pathOf = (type: string) => [...targets.values()].find((target) => target.type === type)?.path
  // Called only when notes are read, and only for kinds that the text refers to. Relation ids
  // count within one part, so the notes bring their own targets.
  const notes = createNotes((type) => {
    const found = pathOf(type) ?? `word/${type}.xml`
    const notesPart = parts.get(found)
    return notesPart && { root: parsePart(notesPart, `DOCX ${type}`), targets: targetsOf(found) }
  })
  const context: WordContext = {
    ...output,
    parts,
    targets,
    styles: readStyles(parts.get(pathOf('styles') ?? 'word/styles.xml')),
    lists: createListCounter(parts.get(pathOf('numbering') ?? 'word/numbering.xml')),
    markOfNote: notes.markOf,
    readInserted(name) {
      const isDocument = !isInserted && /\.docx$/i.test(name)
      const inserted = isDocument && openOfficeFile(bytes, (path) => path === name).get(name)
      // A picture in here has a path in the inner package, but pictures are later unpacked from
      // the outer one, so it gets no place.
      if (inserted) return readDocument(inserted, { ...output, placeOfPicture: () => undefined }, true)
      output.leaveOut('inserted')
      return []
    },
  }
  // The sections must come first: reading them hands out the marks, and `notes.read` lists only
  // notes that have one by then.
  return [...readSections(body, context, pathOf('settings') ?? ''), ...notes.read(context)]
}

/**
 * Styles by their id, with the usual paragraph style also under the empty id. `basedOn` stays a
 * mere id here, undefined rather than empty.
 */
function readStyles(part: Uint8Array | undefined): ParagraphStyles {
  const styles = new Map<string, ParagraphStyle>()
  if (!part) return styles
  readPart('DOCX styles', () =>
    eachElement(part, ['style'], (style) => {
      const name = valueOf(childOf(style, 'name')).toLowerCase()
      const properties = childOf(style, 'pPr')
      const found: ParagraphStyle = {
        name,
        numbering: childOf(properties, 'numPr'),
        direction: childOf(properties, 'bidi'),
        alignment: childOf(properties, 'jc'),
        basedOn: valueOf(childOf(style, 'basedOn')) || undefined,
      }
      styles.set(attributeOf(style, 'styleId'), found)
      // Tables and characters have default styles too, so the type must be checked as well.
      const isUsual = /^(1|true|on)$/.test(attributeOf(style, 'default')) && attributeOf(style, 'type') === 'paragraph'
      if (isUsual) styles.set('', found)
    }),
  )
  return styles
}
