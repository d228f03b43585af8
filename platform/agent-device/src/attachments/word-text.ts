/*
 * Turns the bytes of a Word file into plain text, with a blank line between blocks. Tracked
 * changes in the body are listed after the text. The paragraphs are counted before that list is
 * added, so it isn't one of them.
 */
import { openOfficeParts } from '@quillstead/office-package/office-parts'
import { attributeOf } from '@quillstead/office-package/word-text'
import { descendants, eachElement, textOf, type XmlElement } from '@quillstead/office-package/xml'
import type { DocumentText } from './document.ts'
import { eachWordBlock } from './word-lines.ts'

/** Headings are marked as in Markdown. */
export function wordText(bytes: Uint8Array): DocumentText {
  const parts = openOfficeParts(bytes)
  const texts: string[] = []
  eachWordBlock(
    parts,
    (path) => parts.get(path),
    ({ text, isRepeated }) => {
      if (!isRepeated) texts.push(text)
    },
  )
  const extent = `${texts.length} paragraphs`
  const changes = parts.paths.filter((path) => BODY.test(path)).flatMap((path) => changesIn(parts.get(path)!))
  if (changes.length > 0) {
    // Of 103 changes the first 100 are listed, and a last line says "and 3 more".
    const more = changes.length - MAX_TOLD
    const told = [...changes.slice(0, MAX_TOLD), ...(more > 0 ? [`and ${more} more`] : [])]
    texts.push(`--- Tracked changes, which the text above has as if they were accepted ---\n${told.join('\n')}`)
  }
  return { text: texts.join('\n\n'), extent }
}

const BODY = /^word\/document\d*\.xml$/
const MAX_TOLD = 100
const KINDS = new Map([
  ['ins', 'inserted'],
  ['del', 'deleted'],
  ['moveTo', 'moved here'],
])

function changesIn(part: string | Uint8Array): string[] {
  // Most documents have none, and long ones take their time.
  const xml = typeof part === 'string' ? Buffer.from(part) : Buffer.from(part.buffer, part.byteOffset, part.byteLength)
  // A byte search for a colon, the name and a space, so that w:instrText isn't taken for w:ins. A
  // part without a match isn't parsed for changes.
  if (![...KINDS.keys()].some((kind) => xml.includes(`:${kind} `))) return []
  const changes: string[] = []
  eachElement(part, [...KINDS.keys()], (change) => {
    const text = lettersIn(change)
    if (text !== '') changes.push(`${attributeOf(change, 'author') || 'Somebody'} ${KINDS.get(change.name)}: “${text}”`)
  })
  return changes
}

function lettersIn(change: XmlElement): string {
  // Deleted words stand in delText instead of t, so both have to be gathered.
  return ['t', 'delText'].flatMap((name) => [...descendants(change, name)].map(textOf)).join('')
}
