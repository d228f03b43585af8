import type { Summary } from './summary.ts'

/**
 * Models keep to the form more or less: they translate its headings, add some of their own, or write tables and lists in
 * lists. Answers null for an answer that holds no notes, such as one that goes on with the work. `before` are the notes
 * that these go on from.
 */
export function readNotes(answer: string, before: Summary | null): Summary | null {
  const sections = sectionsIn(answer, before)
  const linesOf = (wanted: SectionName) => sections.filter(({ name }) => name === wanted).map(({ lines }) => lines)
  const news = linesOf('facts').flatMap(factsIn)
  const story = linesOf('story').flat().join('\n').trim()
  if (news.length === 0 && story === '') return null
  const outdated = new Set(numbersIn(linesOf('outdated').flat()))
  const left = (before?.facts ?? []).filter((_, index) => !outdated.has(index + 1))
  return { facts: [...new Set([...left, ...news])], story: story || (before?.story ?? '') }
}

/** A sentence without any heading only says that the work goes on, or that the model would rather not. */
const SHORTEST_NOTES = 150
const FEWEST_LINES = 3

/** Small models may forget all headings. */
export function readLooseNotes(answer: string, before: Summary | null): Summary | null {
  const notes = readNotes(answer, before)
  const lines = answer.split('\n').filter(hasWords)
  if (notes || (answer.trim().length < SHORTEST_NOTES && lines.length < FEWEST_LINES)) return notes
  return { facts: [...new Set([...(before?.facts ?? []), ...factsIn(lines)])], story: before?.story ?? '' }
}

type SectionName = 'facts' | 'outdated' | 'story'

interface Section {
  name: SectionName
  lines: string[]
}

const NAMES: readonly (readonly [SectionName, RegExp])[] = [
  ['facts', /\bnew facts\b/i],
  ['outdated', /^[^a-z]*outdated(?: facts)?[^a-z]*$/i],
  ['story', /^[^a-z]*story\b/i],
]

/** What stands below other headings belongs to the section around them, and to the facts where there is none yet. */
function sectionsIn(answer: string, before: Summary | null): Section[] {
  const lines = withoutFrame(answer).replace(NAMED_LINE, '\n# $1\n$2').split('\n')
  const names = namesOf(lines, before)
  if (names.size === 0) return []
  const sections: Section[] = []
  for (const [place, line] of lines.entries()) {
    const name = names.get(place)
    if (name) sections.push({ name, lines: [] })
    else if (sections.length > 0) sections.at(-1)!.lines.push(line)
    else if (headingOf(line)) sections.push({ name: 'facts', lines: [line] })
  }
  return sections
}

/** A name of ours that is no heading as it stands, perhaps with the text behind it. */
const NAMED_LINE =
  /^ *(?:#+ *)?(?:\d[.)] *)?(?:\*\*|__)?(new facts|outdated facts|story)(?:\*\*|__)? *(?:\([^)\n]*\))? *(?::[ *_]*(.*)|[*_ ]*)$/gim

/** Some put all of it into a block of code. */
function withoutFrame(answer: string): string {
  return /^```\w*\n([\s\S]+)\n```\s*$/m.exec(answer)?.[1] ?? answer
}

/** Which lines begin a section. Where none has its name, their order tells. */
function namesOf(lines: readonly string[], before: Summary | null): ReadonlyMap<number, SectionName> {
  const headings = [...lines.entries()].flatMap(([place, line]) => {
    const heading = headingOf(line)
    return heading ? { place, ...heading } : []
  })
  const named = headings.flatMap(({ place, title }) => {
    const name = NAMES.find(([, words]) => words.test(title))?.[0]
    return name ? [[place, name] as const] : []
  })
  if (named.length > 0) return new Map(named)

  const levels = headings.map(({ level }) => level)
  const top = Math.min(...levels.filter((level, place) => levels.indexOf(level) !== place))
  const sections = headings.filter(({ level }) => level === top)
  return new Map(
    sections.map(({ place }, index) => {
      if (index === sections.length - 1) return [place, 'story']
      const below = lines.slice(place + 1, sections[index + 1]!.place).filter(hasWords)
      // It is only asked for where there are facts, and then it may say that all of them hold.
      const isOutdated = index === 1 && before && (below.length < 2 || below.every((line) => FACT_NUMBERS.test(line)))
      return [place, isOutdated ? 'outdated' : 'facts']
    }),
  )
}

function headingOf(line: string): { level: number; title: string } | null {
  const [, marks, title] = /^ {0,3}(#+) +(.*)$/.exec(line) ?? []
  if (marks) return { level: marks.length, title: title! }
  const bold = /^ *(?:\*\*|__)([^*\n]+)(?:\*\*|__):? *$/.exec(line)?.[1]
  return bold === undefined ? null : { level: 7, title: bold }
}

interface Item {
  indent: number
  text: string
  isHeading: boolean
}

/** What stands in a list below another item says nothing without that one. */
function factsIn(lines: readonly string[]): string[] {
  const items = itemsIn(rowsInWords(lines))
  const above: Item[] = []
  return items.flatMap((item, place) => {
    while (above.length > 0 && above.at(-1)!.indent >= item.indent) above.pop()
    const path = [...above.map(({ text }) => text.replace(/:$/, '')), item.text]
    const hasMore = (items[place + 1]?.indent ?? -Infinity) > item.indent
    if (hasMore && item.text.length <= LONGEST_TITLE) {
      above.push(item)
      return []
    }
    return item.isHeading || SAYS_NOTHING.test(item.text) ? [] : path.join(': ')
  })
}

/** Whatever is longer stands for itself. */
const LONGEST_TITLE = 80
const SAYS_NOTHING = /^\W*(?:none|nothing|n\/a|无|没有)(?: (?:yet|so far|new))?[^\p{L}\p{N}]*$/iu

function itemsIn(lines: readonly string[]): Item[] {
  const items: Item[] = []
  for (const line of lines.filter(hasWords)) {
    const heading = headingOf(line)
    const [, blanks, mark, text] = /^(\s*)((?:[-*•+–]|F?\d+[.)]|F\d+:)\s+)?(.*)$/.exec(line)!
    const indent = heading ? heading.level - MAX_LEVEL : blanks!.length
    const last = items.at(-1)
    if (!heading && !mark && last && indent > Math.max(0, last.indent)) last.text += ` ${text!.trim()}`
    else items.push({ indent, text: (heading?.title ?? text!).trim(), isHeading: heading !== null })
  }
  return items
}

/** Headings stand above all lists. */
const MAX_LEVEL = 8

function hasWords(line: string): boolean {
  return /[\p{L}\p{N}]/u.test(line) && !line.startsWith('```')
}

/** A row of a table says nothing without its head, which may not be told any more. */
function rowsInWords(lines: readonly string[]): string[] {
  let head: string[] = []
  return lines.flatMap((line, place) => {
    const cells = cellsOf(line)
    if (!cells) head = []
    else if (isRule(lines[place + 1] ?? '')) head = cells
    else if (head.length > 0) return cells.flatMap((cell, column) => tellCell(head[column], cell)).join(', ')
    else return line
    return cells ? [] : line
  })
}

function cellsOf(row: string): string[] | undefined {
  const cells = /^\s*\|(.*?)\|?\s*$/.exec(row)?.[1]
  return cells?.split('|').map((cell) => cell.trim())
}

/** The line between head and rows. */
function isRule(line: string): boolean {
  return /^[\s|:-]*-[\s|:-]*$/.test(line)
}

function tellCell(title: string | undefined, cell: string): string[] {
  if (!hasWords(cell)) return []
  return [title ? `${title}: ${cell}` : cell]
}

const FACT_NUMBERS = /^[^\p{L}\p{N}]*((?:\[?F\d+\b[\]\s,;、，&*+.:–-]*(?:and |or )?)+)/iu

/** A line may go on with the fact itself, which has numbers of its own. */
function numbersIn(lines: readonly string[]): number[] {
  const named = lines.flatMap((line) => FACT_NUMBERS.exec(line)?.[1]!.match(/\d+/g) ?? [])
  const bare = lines.flatMap((line) => /^\W*(\d+)\W*$/.exec(line)?.[1] ?? [])
  return (named.length > 0 ? named : bare).map(Number)
}
