import { spliceXml, type XmlSplice } from '@quillstead/office-package/splice-xml'
import { nearest, valueOf } from '@quillstead/office-package/word-text'
import { childOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { diffWordsWithSpace } from 'diff'
import { type Letters, textOfLetters, type WordCell } from '../../attachments/word-lines.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import type { PartSplices } from './part-splices.ts'
import { letterElements, runIn } from './word-copies.ts'

/** Changes the words of a paragraph or a cell, which often lie in several runs with looks of their own. */
export interface WordLetters {
  /** Only the words that differ are touched. */
  change(path: string, cell: WordCell, wanted: string): void
  append(path: string, cell: WordCell, text: string): void
  clear(path: string, cell: WordCell): void
  /** Something that is no letter, such as the end of a line. */
  drop(path: string, letters: Letters): void
  /** What has changed in one element is put there at once. */
  settle(): void
}

export const KEEPS_ITS_FORM =
  'Headings, lists, tables and drawings of this document stay what they are. Change only the words in them.'

const NOT_SEEN = 'This cell is merged with the one above, and nobody would see its words. Write them there.'

/** `seen` is how a text counts for whoever has written the changes, sign for sign. */
export function createWordLetters(splices: PartSplices, seen: (text: string) => string): WordLetters {
  const changed = new Map<XmlElement, { path: string; edits: XmlSplice[] }>()

  function drop(path: string, { element }: Letters): void {
    // Between paragraphs stands nothing that could go. They are one text again when one of them is empty.
    if (!element) return
    if (!SINGLE_SIGNS.has(element.name)) throw new ToolFailure(KEEPS_ITS_FORM)
    splices.replace(path, element)
  }

  /** The first letters that go give the new ones their look, else those beside them. */
  function replace(path: string, { letters }: WordCell, start: number, end: number, text: string): void {
    const placed = placeLetters(letters)
    const covered = placed.filter((one) => one.start < end && one.end > start)
    const home =
      covered.find(isPlain) ??
      placed.find((one) => isPlain(one) && one.start < start && start <= one.end) ??
      placed.find((one) => isPlain(one) && one.start === end) ??
      placed.find(isPlain)
    if (!home && text !== '') throw new ToolFailure(KEEPS_ITS_FORM)
    for (const one of new Set([...covered, ...(home && text !== '' ? [home] : [])])) {
      if (!isPlain(one)) {
        drop(path, one.letters)
        continue
      }
      const { element, offset } = one.letters
      const within = (place: number): number => offset + Math.min(Math.max(place, one.start), one.end) - one.start
      const known = changed.get(element!) ?? { path, edits: [] }
      changed.set(element!, known)
      known.edits.push({ start: within(start), end: within(end), xml: one === home ? text : '' })
    }
  }

  return {
    drop,

    change(path, cell, wanted) {
      const current = seen(textOfLetters(cell.letters))
      if (current === '' && wanted !== '') {
        const shared = childOf(childOf(cell.element, 'tcPr'), 'vMerge')
        if (shared && valueOf(shared) !== 'restart') throw new ToolFailure(NOT_SEEN)
        // A cell without words may still hold a picture.
        const [paragraph] = [...nearest(cell.element, ['p'])]
        if (!paragraph) throw new ToolFailure(KEEPS_ITS_FORM)
        const children = [...paragraph.children, runIn(paragraph, wanted)]
        return splices.replace(path, paragraph, { ...paragraph, children })
      }
      let at = 0
      let hunk = { start: 0, text: '' }
      const settle = (): void => {
        if (at > hunk.start || hunk.text !== '') replace(path, cell, hunk.start, at, hunk.text)
      }
      for (const { value, added, removed } of diffWordsWithSpace(current, wanted)) {
        const isSame = !added && !removed
        if (isSame) settle()
        if (added) hunk.text += value
        else at += value.length
        if (isSame) hunk = { start: at, text: '' }
      }
      settle()
    },

    append(path, cell, text) {
      const { length } = textOfLetters(cell.letters)
      replace(path, cell, length, length, text)
    },

    clear: (path, cell) => replace(path, cell, 0, textOfLetters(cell.letters).length, ''),

    settle() {
      for (const [element, { path, edits }] of changed) {
        splices.replace(path, element, ...letterElements(spliceXml(textOf(element), edits), element.prefix))
      }
    },
  }
}

/** Signs of a run that can go without anything else. */
const SINGLE_SIGNS: ReadonlySet<string> = new Set(['br', 'cr', 'tab', 'ptab', 'noBreakHyphen', 'sym'])

interface PlacedLetters {
  letters: Letters
  start: number
  end: number
}

function placeLetters(letters: readonly Letters[]): PlacedLetters[] {
  let at = 0
  return letters.map((one) => ({ letters: one, start: at, end: (at += one.text.length) }))
}

function isPlain({ letters }: PlacedLetters): boolean {
  return letters.element?.name === 't'
}
