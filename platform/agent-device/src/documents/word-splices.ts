/*
 * Changes a Word document by noting replacements in the XML of its parts instead of writing it
 * anew. Callers address lines by their index in a list made once from the blocks; repeated blocks
 * aren't in it, but hang on the first as twins and get the same changes. Changes and additions are
 * noted at once, as splices or as edits within a `t` element, while removals only mark lines.
 * `apply` settles all of that and adds to the same lists, so it runs once, after everything else.
 */
import { spliceXml, type XmlSplice } from '@quillstead/office-package/splice-xml'
import { nearest } from '@quillstead/office-package/word-text'
import { elementXml } from '@quillstead/office-package/write-xml'
import { descendants, textOf, type XmlElement, type XmlPlaces } from '@quillstead/office-package/xml'
import { diffWordsWithSpace } from 'diff'
import {
  CELL_BORDER,
  type Letters,
  textOfLetters,
  type WordBlock,
  type WordCell,
  type WordLine,
} from '../attachments/word-lines.ts'
import { ToolFailure } from '../tools/tool-failure.ts'
import { letterElements, likeParagraph, likeRow } from './word-copies.ts'

/** Lines of a document as models read them, and how each of them gets changed in the XML. */
export interface WordSplices {
  /**
   * Indexes into it hold through all changes: what is added or removed doesn't move the other
   * lines.
   */
  readonly lines: readonly ShownLine[]
  change(at: number, text: string): void
  remove(at: number): void
  /** Before that line. */
  add(at: number, line: NewLine): void
  /** The parts that differ, by their paths. */
  apply(): Map<string, string>
}

export interface NewLine {
  text: string
  /** Else it belongs to the same paragraph or table as the line before, or after. */
  beginsBlock: boolean
  endsBlock: boolean
}

interface ShownLine {
  text: string
  line: WordLine
  block: WordBlock
  /** The same in repeated blocks. */
  twins: ShownLine[]
}

/** `seen` is how a text counts for whoever has written the changes, sign for sign. */
export function createWordSplices(
  blocks: readonly WordBlock[],
  sources: ReadonlyMap<string, string>,
  places: XmlPlaces,
  seen: (text: string) => string,
): WordSplices {
  const lines = shownLines(blocks)
  const splices = new Map<string, XmlSplice[]>()
  // Edits of one `t` are gathered with offsets into its old text, since the splice replaces the
  // whole element: two splices for the same one would overlap.
  const changedLetters = new Map<XmlElement, { path: string; edits: XmlSplice[] }>()
  // Whether a block can go as a whole shows only once all its removed lines are known.
  const gone = new Set<WordLine>()

  function splice(path: string, start: number, end: number, ...elements: XmlElement[]): void {
    const known = splices.get(path) ?? []
    splices.set(path, known)
    known.push({ start, end, xml: elements.map(elementXml).join('') })
  }

  function drop(path: string, element: XmlElement): void {
    const { start, end } = places.get(element)!
    splice(path, start, end)
  }

  /** The first letters that go give the new ones their look, else those beside them. */
  function replace(path: string, letters: readonly Letters[], start: number, end: number, text: string): void {
    const placed = placeLetters(letters)
    const covered = placed.filter((one) => one.start < end && one.end > start)
    // For an insertion, `covered` has only letters that lie on both sides of the place. Between
    // two runs the one before it wins; at the very start it is the one that follows.
    const home =
      covered.find(isPlain) ??
      placed.find((one) => isPlain(one) && one.start < start && start <= one.end) ??
      placed.find((one) => isPlain(one) && one.start === end) ??
      placed.find(isPlain)
    if (!home && text !== '') throw new ToolFailure(KEEPS_ITS_FORM)
    for (const one of new Set([...covered, ...(home && text !== '' ? [home] : [])])) {
      const { element, offset } = one.letters
      if (isPlain(one)) {
        const known = changedLetters.get(element!) ?? { path, edits: [] }
        changedLetters.set(element!, known)
        // Places in the cell become places in the element's text, cut to these letters: if they
        // lie from 5 to 9, at offset 2, replacing 3 to 7 edits 2 to 4.
        const [from, to] = [start, end].map((place) => offset + clamp(place, one) - one.start)
        known.edits.push({ start: from!, end: to!, xml: one === home ? text : '' })
      } else if (element && SINGLE_SIGNS.has(element.name)) {
        drop(path, element)
      } else {
        throw new ToolFailure(KEEPS_ITS_FORM)
      }
    }
  }

  function changeCell(path: string, { element, letters }: WordCell, wanted: string): void {
    // Offsets into this text are used on the letters, so `seen` must keep its length. Signs that
    // it merely shows differently count as unchanged and stay as they are in the file.
    const current = seen(textOfLetters(letters))
    if (current === '' && wanted !== '') return fill(path, element, wanted)
    let at = 0
    let hunk = { start: 0, text: '' }
    const settle = (): void => {
      if (at > hunk.start || hunk.text !== '') replace(path, letters, hunk.start, at, hunk.text)
    }
    // From “red big cat” to “red small cat”, “red ” moves the start to 4, “big” moves `at` to 7
    // and “small” is collected. The unchanged “ cat” then settles it: 4 to 7 becomes “small”.
    for (const { value, added, removed } of diffWordsWithSpace(current, wanted)) {
      if (!added && !removed) settle()
      if (added) hunk.text += value
      else at += value.length
      if (!added && !removed) hunk = { start: at, text: '' }
    }
    settle()
  }

  /** An empty cell has nothing but the look of its paragraph. */
  function fill(path: string, cell: XmlElement, text: string): void {
    const [paragraph] = [...nearest(cell, ['p'])]
    const place = paragraph && places.get(paragraph)
    if (!place) throw new ToolFailure(KEEPS_ITS_FORM)
    splice(path, place.start, place.end, likeParagraph(paragraph, text))
  }

  function changeLine({ element, path, mark, cells, text }: WordLine, wanted: string): void {
    if (!element) throw new ToolFailure(`“${text}” only tells what follows. It can’t be changed.`)
    // A line keeps its kind: “## Costs” can't become “### Costs”, nor a plain line a heading.
    if (!wanted.startsWith(mark) || (mark === '' && HEADING.test(wanted))) throw new ToolFailure(KEEPS_ITS_FORM)
    const texts = textsOfCells(wanted.slice(mark.length), cells.length)
    for (const [index, cell] of cells.entries()) changeCell(path, cell, texts[index]!)
  }

  function removeBlock({ element, lines: inside }: WordBlock, path: string): void {
    // A paragraph can carry the settings of a section or one end of a field, so it is only emptied
    // if it holds such things.
    const isWhole = HOLDS_MORE.every((name) => descendants(element!, name).next().done)
    // Headers, notes and the like need a paragraph.
    if (isWhole && path === lines[0]?.line.path) return drop(path, element!)
    if (element!.name === 'tbl') throw new ToolFailure(KEEPS_ITS_FORM)
    for (const line of inside) clear(line)
  }

  function clear({ path, cells, end }: WordLine): void {
    for (const { letters } of cells) replace(path, letters, 0, textOfLetters(letters).length, '')
    // The break that ends the line goes too, or an empty line would stay.
    if (end?.element && SINGLE_SIGNS.has(end.element.name)) drop(path, end.element)
  }

  function removeLines(block: WordBlock): void {
    const removed = block.lines.filter((line) => gone.has(line))
    if (removed.length === 0) return
    const { path } = removed[0]!
    // Blank lines aren't shown, so nobody can remove them. They don't keep the block from going as
    // a whole.
    if (block.lines.every((line) => gone.has(line) || line.text.trim() === '')) return removeBlock(block, path)
    for (const line of removed) {
      if (line.element!.name === 'tr') drop(path, line.element!)
      else clear(line)
    }
  }

  /** The nearest paragraph that is of the same kind: a heading, an entry of a list, or neither. */
  function modelFor(mark: string, at: number): XmlElement | undefined {
    const found = lines
      .map((line, index) => ({ line, distance: Math.abs(index + 0.4 - at) }))
      .filter(({ line }) => line.block.element?.name === 'p' && line.block.lines[0]!.mark === mark)
      .toSorted((one, other) => one.distance - other.distance)
    return found[0]?.line.block.element
  }

  function addRow({ line: row }: ShownLine, text: string, isAbove: boolean): void {
    const { start, end } = places.get(row.element!)!
    const place = isAbove ? start : end
    splice(row.path, place, place, likeRow(row.element!, textsOfCells(text, row.cells.length)))
  }

  return {
    lines,

    change(at, text) {
      for (const { line } of withTwins(lines[at]!)) changeLine(line, text)
    },

    remove(at) {
      for (const { line } of withTwins(lines[at]!)) {
        if (!line.element) throw new ToolFailure(`“${line.text}” only tells what follows. It can’t be changed.`)
        gone.add(line)
      }
    },

    add(at, { text, beginsBlock, endsBlock }) {
      const [before, after] = [lines[at - 1], lines[at]]
      if (!beginsBlock && before?.line.element?.name === 'tr')
        return withTwins(before).forEach((row) => addRow(row, text, false))
      if (!endsBlock && after?.line.element?.name === 'tr')
        return withTwins(after).forEach((row) => addRow(row, text, true))
      // A paragraph of several lines grows within its own text. One with a single line gets a new
      // paragraph beside it.
      if (!beginsBlock && before && before.block.lines.length > 1) {
        for (const { line } of withTwins(before)) {
          const { letters } = line.cells[0]!
          const { length } = textOfLetters(letters)
          replace(line.path, letters, length, length, `\n${text}`)
        }
        return
      }
      // “## Costs” takes the look of the nearest heading with that mark, and “Costs” as its words.
      // Without such a heading it looks like a plain paragraph.
      const mark = /^(?:#{1,6}|-) /.exec(text)?.[0] ?? ''
      const model = modelFor(mark, at) ?? modelFor('', at)
      // A line that only tells what follows has no place in the XML, so the new paragraph goes
      // before the next block instead.
      const neighbour = before?.block.element ? before : after
      if (!model || !neighbour?.block.element) throw new ToolFailure(KEEPS_ITS_FORM)
      for (const { line, block } of withTwins(neighbour)) {
        const { start, end } = places.get(block.element!)!
        const place = neighbour === before ? end : start
        splice(line.path, place, place, likeParagraph(model, text.slice(mark.length)))
      }
    },

    apply() {
      // This comes first because clearing lines adds to `changedLetters`, which the next loop
      // turns into splices.
      for (const block of blocks) removeLines(block)
      for (const [element, { path, edits }] of changedLetters) {
        const { start, end } = places.get(element)!
        splice(path, start, end, ...letterElements(spliceXml(textOf(element), edits), element.prefix))
      }
      return new Map([...splices].map(([path, all]) => [path, spliceXml(sources.get(path)!, all)]))
    },
  }
}

const KEEPS_ITS_FORM =
  'Headings, lists, tables and drawings of this document stay what they are. Change only the words in them.'

/** Signs of a run that can go without anything else. */
const SINGLE_SIGNS: ReadonlySet<string> = new Set(['br', 'cr', 'tab', 'ptab', 'noBreakHyphen', 'sym'])
/** What a paragraph may have besides its words. */
const HOLDS_MORE = ['drawing', 'pict', 'object', 'sectPr', 'fldChar']
const HEADING = /^#{1,6} /

interface PlacedLetters {
  letters: Letters
  start: number
  end: number
}

/**
 * Texts of 2, 1 and 2 signs lie at 0 to 2, 2 to 3 and 3 to 5: each end is the next start.
 */
function placeLetters(letters: readonly Letters[]): PlacedLetters[] {
  let at = 0
  return letters.map((one) => ({ letters: one, start: at, end: (at += one.text.length) }))
}

function isPlain({ letters }: PlacedLetters): boolean {
  return letters.element?.name === 't'
}

function clamp(place: number, { start, end }: PlacedLetters): number {
  return Math.min(Math.max(place, start), end)
}

function textsOfCells(text: string, count: number): string[] {
  // A single cell takes the text whole, even with a border in it. In a row of several, a border
  // too many or too few is refused.
  const texts = count === 1 ? [text] : text.split(CELL_BORDER)
  if (texts.length === count) return texts
  throw new ToolFailure(`Each row of this table has ${count} cells, with “${CELL_BORDER}” between them.`)
}

function withTwins(line: ShownLine): ShownLine[] {
  return [line, ...line.twins]
}

function shownLines(blocks: readonly WordBlock[]): ShownLine[] {
  const shown: ShownLine[] = []
  let first = new Map<string, ShownLine[]>()
  for (const block of blocks) {
    // What is repeated follows the same title.
    if (!block.element) first = new Map()
    const lines = block.lines
      .filter(({ text }) => text.trim() !== '')
      .map((line): ShownLine => ({ text: line.text, line, block, twins: [] }))
    // The first block with this text must come earlier, under the same title. Lines are paired by
    // index, without the blank ones.
    if (block.isRepeated) {
      for (const [index, line] of lines.entries()) first.get(block.text)![index]!.twins.push(line)
    } else {
      first.set(block.text, lines)
      shown.push(...lines)
    }
  }
  return shown
}
