/*
 * Finds the further splices that an edit of a document part needs, by one walk through its parsed
 * XML in document order. The given changes tell which places were touched; where a touched place
 * is a field, a content control or a drawing with two forms, splices that unwrap or copy it are
 * collected beside them. Both sets count when later places are looked at, so inner elements
 * influence outer ones. All positions refer to the XML before any change, so the result has to be
 * applied together with the given changes, not after them.
 */
import { spliceXml, type XmlSplice } from '@quillstead/office-package/splice-xml'
import { attributeOf, nearest } from '@quillstead/office-package/word-text'
import {
  childOf,
  descendants,
  elementsOf,
  parseXml,
  textOf,
  type XmlElement,
  type XmlPlace,
  type XmlPlaces,
} from '@quillstead/office-package/xml'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'

/**
 * Office programs fill in some places of a document whenever they open it, such as the date of the day, and keep a second
 * form of some drawings. Changed words would be gone again there. Gives what else has to change so that they last.
 */
export function makeWordsLast(xml: string, changes: readonly XmlSplice[]): XmlSplice[] {
  // Spares parsing the whole part when it has none of these places.
  if (!FILLED_IN.test(xml)) return []
  const places: XmlPlaces = new Map()
  const root = parseXml(xml, places)
  const more: XmlSplice[] = []
  // A change counts only if it lies wholly within the range, though it may touch its borders.
  const changesIn = (start: number, end: number): XmlSplice[] =>
    [...changes, ...more].filter((change) => change.start >= start && change.end <= end)

  function remove(start: number, end: number): void {
    // Splices may touch but not overlap: beside a change from 10 to 20, a removal from 20 to 30 is
    // added, and one from 15 to 30 is dropped.
    const isGone = [...changes, ...more].some((change) => change.start < end && change.end > start)
    if (!isGone) more.push({ start, end, xml: '' })
  }
  function removeAll(elements: Iterable<XmlElement>): void {
    for (const element of elements) {
      const { start, end } = places.get(element)!
      remove(start, end)
    }
  }

  /** Whether words have changed between these places, which a program would fill in anew. */
  function isOverwritten(code: string, start: number, end: number): boolean {
    const own = changesIn(start, end)
    if (own.length === 0 || !FILLED_FIELD.test(code)) return false
    const isPageNumber = /^\s*(NUM|SECTION)?PAGES?\b/i.test(code)
    // Deleting the number altogether is allowed: once the tags are taken out, nothing but white
    // space is left, and the field goes like others.
    if (
      isPageNumber &&
      within(xml, { start, end }, own)
        .replace(/<[^>]*>/g, '')
        .trim() !== ''
    ) {
      throw new ToolFailure('Office programs count the pages themselves, so these numbers can’t be changed')
    }
    return true
  }

  // The fields still open, innermost last. A missing `resultStart` means that the code of the
  // field is still being read.
  const fields: { signs: XmlElement[]; code: string; resultStart?: number; isNested: boolean }[] = []
  function visitField(sign: XmlElement): void {
    const field = fields.at(-1)
    const type = attributeOf(sign, 'fldCharType')
    if (type === 'begin') {
      // Only a field that begins within the code marks the outer one. One within the result
      // doesn't.
      if (field && field.resultStart === undefined) field.isNested = true
      fields.push({ signs: [sign], code: '', isNested: false })
    } else if (field) {
      field.signs.push(sign)
      if (sign.name === 'instrText') field.code += textOf(sign)
      else if (type === 'separate') field.resultStart = places.get(sign)!.end
      else {
        fields.pop()
        const { resultStart, isNested, code, signs } = field
        // Without a separating sign there is no result to keep, and a code that has a field of its
        // own is left alone even if its result has changed.
        if (resultStart === undefined || isNested) return
        // With the signs gone, the runs between them stay as plain text.
        if (isOverwritten(code, resultStart, places.get(sign)!.start)) removeAll(signs)
      }
    }
  }

  function visit(element: XmlElement): void {
    const { start, end, contentStart, contentEnd } = places.get(element)!
    if (element.name === 'fldChar' || element.name === 'instrText') return visitField(element)
    // It follows the first form.
    if (element.name === 'Fallback') return
    // Children come first, so that what they add to `more` is known when their control or drawing
    // is looked at. Their order matters as well, since the stack of fields relies on it.
    for (const child of elementsOf(element)) visit(child)
    if (element.name === 'sdt' && changesIn(start, end).length > 0) {
      const properties = elementsOf(childOf(element, 'sdtPr') ?? { name: '', attributes: {}, children: [] })
      removeAll(properties.filter(({ name }) => name === 'dataBinding' || name === 'showingPlcHdr'))
      // Hints what to write there are grey.
      if (properties.some(({ name }) => name === 'showingPlcHdr')) {
        for (const run of descendants(element, 'r')) removeAll(descendants(run, 'rStyle'))
      }
    } else if (element.name === 'fldSimple' && isOverwritten(attributeOf(element, 'instr'), contentStart, contentEnd)) {
      // Only the opening and closing tags go; the runs between them keep their place, and their
      // changes.
      remove(start, contentStart)
      remove(contentEnd, end)
    } else if (element.name === 'AlternateContent') copyTexts(element)
  }

  /** The same boxes for older programs. */
  function copyTexts(drawing: XmlElement): void {
    const older = childOf(drawing, 'Fallback')
    const boxes = elementsOf(drawing).flatMap((form) => (form === older ? [] : [...nearest(form, BOXES)]))
    const olderBoxes = older ? [...nearest(older, BOXES)] : []
    // Boxes are matched by their position alone, so with different numbers of them the older form
    // stays as it was.
    if (boxes.length !== olderBoxes.length) return
    for (const [index, box] of boxes.entries()) {
      const [from, to] = [contentOf(places.get(box)!), contentOf(places.get(olderBoxes[index]!)!)]
      const own = changesIn(from.start, from.end)
      // The whole content is copied with its changes, including signs of fields that were removed
      // in it. If the older form has changes of its own, it is left alone, as the two splices
      // would overlap.
      if (own.length > 0 && changesIn(to.start, to.end).length === 0) more.push({ ...to, xml: within(xml, from, own) })
    }
  }

  visit(root)
  return more
}

const BOXES = ['txbxContent']

/**
 * Has to name what `visit` acts on; an element missing here would be passed over in a document
 * that has none of the others.
 */
const FILLED_IN = /<(\w+:)?(fldChar|fldSimple|dataBinding|showingPlcHdr|Fallback)\b/

/** Not those that only a person renews, such as a table of contents. */
const FILLED_FIELD =
  /^\s*(DATE|TIME|(CREATE|SAVE|PRINT)DATE|EDITTIME|AUTHOR|LASTSAVEDBY|TITLE|SUBJECT|KEYWORDS|COMMENTS|FILENAME|FILESIZE|USER\w+|INFO|DOCPROPERTY|DOCVARIABLE|TEMPLATE|MERGEFIELD|(STYLE|PAGE|NOTE)?REF|SEQ|(NUM|SECTION)?PAGES?|SECTION|NUM(WORDS|CHARS))\b/i

interface Range {
  start: number
  end: number
}

function contentOf({ contentStart, contentEnd }: XmlPlace): Range {
  return { start: contentStart, end: contentEnd }
}

/** That part of the document, with its changes. */
function within(xml: string, { start, end }: Range, changes: readonly XmlSplice[]): string {
  // Positions are counted from the start of the cut-out part: with a start of 100, a change from
  // 110 to 115 becomes one from 10 to 15.
  const moved = changes.map((change) => ({ ...change, start: change.start - start, end: change.end - start }))
  return spliceXml(xml.slice(start, end), moved)
}
