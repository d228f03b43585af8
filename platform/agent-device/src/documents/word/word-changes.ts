/*
 * Turns edits to the shown lines of a Word document into splices of its XML. The blocks are first
 * flattened into lines without blanks, and blocks that repeat an earlier one hang on it as twins,
 * so that an edit reaches each copy. Changes and additions go to the splices and letters as they
 * come, while removals are collected until `settle`, which therefore has to be called last. An
 * edit that would alter the form of a heading, list or table is refused with a ToolFailure.
 */
import { descendants, type XmlElement } from '@quillstead/office-package/xml'
import {
  CELL_BORDER,
  textOfLetters,
  type WordBlock,
  type WordCell,
  type WordLine,
} from '../../attachments/word-lines.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import type { PartSplices } from './part-splices.ts'
import { likeParagraph, likeRow } from './word-copies.ts'
import { createWordLetters, KEEPS_ITS_FORM } from './word-letters.ts'

/** The lines of a document as models read them, and what becomes of each in the XML. */
export interface WordChanges {
  /**
   * Stays as it was read: no edit inserts or takes out an entry, so each `at` counts in the
   * document before the changes.
   */
  readonly lines: readonly ShownLine[]
  change(at: number, text: string): void
  remove(at: number): void
  /** Before that line. */
  add(at: number, line: NewLine): void
  /** After all others. */
  settle(): void
}

export interface NewLine {
  text: string
  /** Else it belongs to the same paragraph or table as the line before, or after. */
  beginsBlock: boolean
  endsBlock: boolean
}

export interface ShownLine {
  text: string
  line: WordLine
  block: WordBlock
  /** The same in repeated blocks. */
  twins: ShownLine[]
}

export function createWordChanges(
  blocks: readonly WordBlock[],
  splices: PartSplices,
  seen: (text: string) => string,
): WordChanges {
  const lines = shownLines(blocks)
  const letters = createWordLetters(splices, seen)
  // Whether a paragraph or table goes whole can be told only when all removals are known, so
  // `remove` just notes its lines here.
  const gone = new Set<WordLine>()

  // The break at the end goes with the words, or an empty line would stay in an address.
  function clear({ path, cells, end }: WordLine): void {
    for (const cell of cells) letters.clear(path, cell)
    if (end?.element) letters.drop(path, end)
  }

  function removeFrom(block: WordBlock): void {
    const removed = block.lines.filter((line) => gone.has(line))
    // Blank lines are not shown, so nobody can remove them. They must not keep a paragraph whose
    // other lines are all gone.
    const isWhole = block.lines.every((line) => gone.has(line) || line.text.trim() === '')
    const holdsMore = HOLD_MORE.some((name) => !descendants(block.element!, name).next().done)
    // One splice takes a whole paragraph or table with all its lines, so the loop ends there.
    // Elsewhere each line goes by itself.
    for (const line of removed) {
      // Headers, notes and the like need a paragraph.
      if (isWhole && !holdsMore && line.path === lines[0]!.line.path) return splices.replace(line.path, block.element!)
      // A paragraph that can't go whole loses its words and keeps its element. A row goes as an
      // element, but a table that must stay may not lose its last row.
      if (line.element!.name !== 'tr') clear(line)
      else if (isWhole) throw new ToolFailure(KEEPS_ITS_FORM)
      else splices.replace(line.path, line.element!)
    }
  }

  /** The nearest paragraph of the same kind: a heading, an entry of a list, or neither. */
  function modelFor(mark: string, at: number): XmlElement | undefined {
    const isModel = ({ block }: ShownLine): boolean => block.element?.name === 'p' && block.lines[0]!.mark === mark
    const before = lines.findLastIndex((line, index) => index < at && isModel(line))
    const after = lines.findIndex((line, index) => index >= at && isModel(line))
    // Above, the nearest line counts 1, and so does the line at `at` itself. With `at` 5, models
    // at 4 and 5 both count 1 and the one above wins; models at 2 and 6 count 3 and 2, so the one
    // below wins. With no model on either side the index is -1 and the result undefined.
    const isBeforeNearer = before !== -1 && (after === -1 || at - before <= after - at + 1)
    return lines[isBeforeNearer ? before : after]?.block.element
  }

  function addParagraph(at: number, text: string): void {
    const mark = MARK.exec(text)?.[0] ?? ''
    const alike = modelFor(mark, at)
    // A dash may stand there as it is.
    const model = alike ?? (HEADING.test(mark) ? undefined : modelFor('', at))
    // Titles such as that of the page headers have no element to put anything beside. Below one,
    // the paragraph goes before the block that follows.
    const before = lines[at - 1]?.block.element ? lines[at - 1] : undefined
    const neighbour = before ?? lines[at]
    if (!model || !neighbour?.block.element) throw new ToolFailure(KEEPS_ITS_FORM)
    // A model with the same mark brings the heading or list look in its properties, so the mark is
    // cut from the words. Otherwise the text stays whole, dash included.
    const added = likeParagraph(model, alike ? text.slice(mark.length) : text)
    for (const { line, block } of withTwins(neighbour)) {
      splices.put(line.path, before ? 'after' : 'before', block.element!, added)
    }
  }

  function addRow(where: 'before' | 'after', neighbour: ShownLine, text: string): void {
    for (const { line } of withTwins(neighbour)) {
      // A new row has no cells yet that hold the border sign themselves, so the text must split
      // into exactly as many pieces as the row has cells.
      const pieces = line.cells.map(() => 1)
      const row = likeRow(line.element!, textsOfCells(text, pieces), where === 'after')
      splices.put(line.path, where, line.element!, row)
    }
  }

  return {
    lines,

    change(at, text) {
      for (const { line } of withTwins(lines[at]!)) {
        const { mark, path, cells } = requireOwn(line)
        // Every text starts with an empty mark, so a plain line needs the second test, which keeps
        // it from becoming a heading. From “# Roof” to “## Roof” fails at the first.
        const keepsMark = text.startsWith(mark) && (mark !== '' || !HEADING.test(text))
        if (!keepsMark) throw new ToolFailure(KEEPS_ITS_FORM)
        const texts = textsOfCells(text.slice(mark.length), cells.map(piecesOf))
        for (const [index, cell] of cells.entries()) letters.change(path, cell, texts[index]!)
      }
    },

    remove(at) {
      for (const { line } of withTwins(lines[at]!)) gone.add(requireOwn(line))
    },

    add(at, { text, beginsBlock, endsBlock }) {
      const [before, after] = [lines[at - 1], lines[at]]
      // A line with no blank line between it and a row joins that table. The row above is asked
      // first, and it also serves as the model.
      if (!beginsBlock && before && isRow(before)) return addRow('after', before, text)
      if (!endsBlock && after && isRow(after)) return addRow('before', after, text)
      // Addresses and the like are one paragraph with several lines.
      if (beginsBlock || !before || before.block.lines.length === 1) return addParagraph(at, text)
      for (const { line } of withTwins(before)) letters.append(line.path, line.cells[0]!, `\n${text}`)
    },

    settle() {
      // Must come before the letters settle, because clearing a line adds edits to them.
      for (const block of blocks) if (block.lines.some((line) => gone.has(line))) removeFrom(block)
      letters.settle()
    },
  }
}

/** What a paragraph may have besides its words. */
const HOLD_MORE = ['drawing', 'pict', 'object', 'sectPr', 'fldChar']
const HEADING = /^#{1,6} /
const MARK = /^(?:#{1,6}|-) /

function isRow({ line }: ShownLine): boolean {
  return line.element?.name === 'tr'
}

function requireOwn(line: WordLine): WordLine {
  if (line.element) return line
  throw new ToolFailure(`“${line.text}” only tells what follows. It can’t be changed.`)
}

/** Cells may have such signs themselves, as between telephone and address. Then `pieces` tells of how many each consists. */
function textsOfCells(text: string, pieces: readonly number[]): string[] {
  if (pieces.length === 1) return [text]
  const texts = text.split(CELL_BORDER)
  if (texts.length === pieces.length) return texts
  if (texts.length === pieces.reduce((sum, count) => sum + count, 0)) {
    return pieces.map((count) => texts.splice(0, count).join(CELL_BORDER))
  }
  throw new ToolFailure(`Each row of this table has ${pieces.length} cells, with “${CELL_BORDER}” between them.`)
}

function piecesOf({ letters }: WordCell): number {
  return textOfLetters(letters).split(CELL_BORDER).length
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
    // Lines are matched by index. That holds because both blocks have the same text and lose the
    // same blank lines.
    if (block.isRepeated) {
      for (const [index, line] of lines.entries()) first.get(block.text)![index]!.twins.push(line)
    } else {
      first.set(block.text, lines)
      shown.push(...lines)
    }
  }
  return shown
}
