/*
 * Numbers the footnotes, endnotes and comments that a text refers to, and then turns them into
 * blocks. `markOf` notes down each id as the text is read, and `read` derives the same mark again
 * from the id's place in that list. So the whole text has to pass through `markOf` before `read`
 * is called.
 */
import type { OfficeTarget } from '@quillstead/office-package/office-parts'
import { attributeOf } from '@quillstead/office-package/word-text'
import { elementsOf, type XmlElement } from '@quillstead/office-package/xml'
import { escapeHtml } from '../../shell/text/escape-html.ts'
import { type Block, readBlocks, type WordContext } from './word-blocks.ts'
import { romanOf } from './word-lists.ts'

/** What stands beside the text of a document, and comes below it here. */
export interface WordNotes {
  /** What stands in the text for a note. Undefined for an element that is no reference to one. */
  markOf(reference: XmlElement): string | undefined
  /** All notes that have a mark. */
  read(context: WordContext): Block[]
}

export interface NotesPart {
  root: XmlElement
  targets: ReadonlyMap<string, OfficeTarget>
}

/**
 * The order here is the order in which the kinds appear below the text. `type` also tells the
 * caller of `createNotes` which part to open.
 */
const KINDS = [
  { reference: 'footnoteReference', type: 'footnotes', write: (number: number) => `${number}` },
  { reference: 'endnoteReference', type: 'endnotes', write: romanOf },
  { reference: 'commentReference', type: 'comments', write: (number: number) => `[${number}]` },
]

export function createNotes(open: (type: string) => NotesPart | undefined): WordNotes {
  // Each document gets its own id lists, so numbering begins again for an inserted one.
  const kinds = KINDS.map((kind) => ({ ...kind, ids: [] as string[] }))
  return {
    markOf(reference) {
      const kind = kinds.find((one) => one.reference === reference.name)
      if (!kind) return undefined
      const id = attributeOf(reference, 'id')
      // Numbers follow the first reference, not the id: the ids 5, 2, 5 are marked 1, 2, 1.
      if (!kind.ids.includes(id)) kind.ids.push(id)
      return kind.write(kind.ids.indexOf(id) + 1)
    },

    read: (context) =>
      kinds.flatMap(({ type, ids, write }) => {
        const part = ids.length > 0 ? open(type) : undefined
        if (!part) return []
        const notes = new Map(elementsOf(part.root).map((note) => [attributeOf(note, 'id'), note]))
        return ids.flatMap((id, index) => {
          const note = notes.get(id)
          // A note that isn't found is passed over without renumbering, so the others still match
          // their marks in the text.
          if (!note) return []
          const mark = write(index + 1)
          const author = type === 'comments' ? attributeOf(note, 'author') : ''
          // Links and pictures in a note are resolved by the relations of the notes part, not by
          // those of the main document.
          const blocks = readBlocks(note, { ...context, targets: part.targets })
          const html = blocks.map((block) => block.html).join('')
          const text = blocks.map((block) => block.text).join('\n')
          const head = author && `<strong>${escapeHtml(author)}</strong>`
          return [
            {
              html: `<div class="qs-docx-note" data-marker="${escapeHtml(mark)}">${head}${html}</div>`,
              text: [mark, author, text].filter(Boolean).join(' '),
            },
          ]
        })
      }),
  }
}
