/*
 * Replaces a passage in an existing Word file and gives back the new bytes. The parts are read
 * into blocks and joined to one text, the passage is replaced there, and the lines before and
 * after are compared. Each difference becomes a change, removal or addition, which ends up as
 * splices of the XML sources. Before saving, the written parts are read once more and must say
 * what was wanted.
 */
import { type EditableParts, openEditableParts } from '@quillstead/office-package/editable-parts'
import type { XmlPlaces } from '@quillstead/office-package/xml'
import { eachWordBlock, type WordBlock } from '../../attachments/word-lines.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import type { Written } from '../document-writer.ts'
import { NOTHING_CHANGES, type Passage, replacePassage } from '../passage.ts'
import { changedLines, linesChangedInPlace } from './changed-lines.ts'
import { makeWordsLast } from './lasting-words.ts'
import { newWords } from './new-words.ts'
import { createPartSplices } from './part-splices.ts'
import { createWordChanges, type NewLine } from './word-changes.ts'

/**
 * Changes a passage of a Word document that somebody else has saved, as models read it. Only the words that differ are
 * touched, each in the look that it has, and every other part and sign of the document stays.
 */
export async function editWord(file: Uint8Array, passage: Passage): Promise<Written> {
  const parts = openEditableParts(file)
  const sources = new Map<string, string>()
  const places: XmlPlaces = new Map()
  // Fills `sources` and `places` as it reads, so it has to run before the splices are made from
  // them.
  const blocks = readBlocks(parts, sources, places)
  const text = textOf(blocks)
  // A passage that is found as it stands is taken literally. Otherwise blanks that don't break
  // count as plain ones on both sides. One sign replaces one sign, so places in the text stay the
  // same.
  const seen = text.includes(passage.old) ? (words: string) => words : withPlainBlanks
  const words = newWords(passage)
  const wanted = linesIn(replacePassage(seen(text), { ...passage, old: seen(passage.old), new: words }))

  const splices = createPartSplices(sources, places)
  const changes = createWordChanges(blocks, splices, seen)
  const before = changes.lines.map((line) => seen(line.text))
  const after = wanted.map((line) => line.text)
  // With equally many lines and no line break in the old or new words, each line can be compared
  // with the one at the same index.
  const isInPlace = before.length === after.length && !(passage.old + words).includes('\n')
  // `at` counts in the lines before the change, `to` in the wanted ones.
  for (const change of (isInPlace ? linesChangedInPlace : changedLines)(before, after)) {
    if (change.is === 'gone') changes.remove(change.at)
    else if (change.is === 'new') changes.add(change.at, wanted[change.to]!)
    else changes.change(change.at, after[change.to]!)
  }
  // Removals and edits of letters reach the splices only here, so this must come before `apply`.
  changes.settle()
  const changed = splices.apply(makeWordsLast)
  if (changed.size === 0) throw new ToolFailure(NOTHING_CHANGES)
  for (const [path, xml] of changed) parts.write(path, Buffer.from(xml))
  // Reads without the earlier sources, and so decodes the parts just written. If the result
  // differs, the failure comes before anything is saved.
  if (!saysTheSame(linesIn(textOf(readBlocks(parts))), wanted)) throw new ToolFailure(TOO_MUCH)
  return { bytes: parts.save(), remarks: words === passage.new ? [] : [NO_MARKS] }
}

const NO_MARKS = 'New words look like those around them, so the marks of Markdown were left out'
const TOO_MUCH = 'This can’t be changed all at once. Change the words of one paragraph after the other.'

function readBlocks(parts: EditableParts, sources = new Map<string, string>(), places?: XmlPlaces): WordBlock[] {
  const blocks: WordBlock[] = []
  const read = (path: string): string | undefined => {
    const bytes = parts.parts.get(path)
    // Each part is decoded once, and `sources` keeps the exact text that the splices work on.
    // Bytes that are not UTF-8 throw.
    if (bytes && !sources.has(path)) sources.set(path, DECODER.decode(bytes))
    return sources.get(path)
  }
  const take = (block: WordBlock): void => void blocks.push(block)
  eachWordBlock({ paths: [...parts.parts.keys()], targets: parts.targets }, read, take, places)
  return blocks
}

/** The first sign of a file may only tell how the others are written. It stays. */
const DECODER = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })

function textOf(blocks: readonly WordBlock[]): string {
  const shown = blocks.filter(({ isRepeated }) => !isRepeated)
  // The blank line between blocks is what `linesIn` later takes for the border of a block.
  return shown.map(({ text }) => text).join('\n\n')
}

/** Models write these for blanks that keep words together. */
function withPlainBlanks(text: string): string {
  return text.replace(/[\u00a0\u202f]/g, ' ')
}

function linesIn(text: string): NewLine[] {
  const lines = text.split(/\r?\n/)
  // Beyond either end counts as blank, so the first line begins a block and the last one ends it.
  // In “a\nb\n\nc”, “a” begins a block, “b” ends it, and “c” does both.
  const isBlank = (index: number): boolean => (lines[index] ?? '').trim() === ''
  return lines.flatMap((line, index) =>
    isBlank(index) ? [] : [{ text: line, beginsBlock: isBlank(index - 1), endsBlock: isBlank(index + 1) }],
  )
}

function saysTheSame(found: readonly NewLine[], wanted: readonly NewLine[]): boolean {
  // Kinds and numbers of blanks don't matter here, but the number of lines and their order do.
  const wordsOf = ({ text }: NewLine): string => withPlainBlanks(text).replace(/\s+/g, ' ').trim()
  return found.length === wanted.length && found.every((line, index) => wordsOf(line) === wordsOf(wanted[index]!))
}
