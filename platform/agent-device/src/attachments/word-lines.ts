import type { OfficeParts } from '@quillstead/office-package/office-parts'
import { attributeOf, lettersOf, nearest, shownIn, valueOf } from '@quillstead/office-package/word-text'
import { childOf, eachElement, type XmlElement, type XmlPlaces } from '@quillstead/office-package/xml'

/** A paragraph or a table, as models read it. */
export interface WordBlock {
  text: string
  /** Nothing for words of ours. */
  element?: XmlElement
  lines: readonly WordLine[]
  /** Whether the same stood there before, as in the headers of first and other pages. Models read it once. */
  isRepeated: boolean
}

export interface WordLine {
  text: string
  /** The part of the document that it stands in. */
  path: string
  /** Its row, or its paragraph, which may have several lines. Nothing for words of ours. */
  element?: XmlElement
  /** What Markdown writes before a heading or an entry of a list. */
  mark: string
  /** Those of a row. Other lines have one. */
  cells: readonly WordCell[]
  /** What ends it within its paragraph. */
  end?: Letters
}

export interface WordCell {
  /** The cell or the paragraph. */
  element: XmlElement
  letters: readonly Letters[]
}

export interface Letters {
  text: string
  /** The element that they stand in, or that stands for them, and how many letters it has before these. */
  element?: XmlElement
  offset: number
}

/** What stands beside the text, under names of ours. */
const BESIDE: [RegExp, string][] = [
  [/^word\/header\d*\.xml$/, 'Page headers'],
  [/^word\/footer\d*\.xml$/, 'Page footers'],
  [/^word\/footnotes\.xml$/, 'Footnotes'],
  [/^word\/endnotes\.xml$/, 'Endnotes'],
  [/^word\/comments\.xml$/, 'Comments'],
  [/^word\/diagrams\/data\d*\.xml$/, 'Diagrams'],
]

/** Visits those that say something, one by one: so a long document never stands in memory. */
export function eachWordBlock(
  parts: Pick<OfficeParts, 'paths' | 'targets'>,
  read: (path: string) => string | Uint8Array | undefined,
  visit: (block: WordBlock) => void,
  places?: XmlPlaces,
): void {
  const main = [...parts.targets('').values()].find(({ type }) => type === 'officeDocument')
  const path = main && read(main.path) ? main.path : 'word/document.xml'
  const body = read(path)
  if (!body) throw new Error('The document has no body')
  const levels = headingLevels(read('word/styles.xml'))

  function eachIn(
    part: string | Uint8Array,
    partPath: string,
    take: (block: Omit<WordBlock, 'isRepeated'>) => void,
  ): void {
    const takeElement = (element: XmlElement): void => {
      const lines = element.name === 'tbl' ? rowsOf(element, partPath) : linesOf(element, partPath, levels)
      const text = lines.map((line) => line.text).join('\n')
      if (text !== '') take({ text, element, lines })
    }
    eachElement(part, ['p', 'tbl'], takeElement, places)
  }

  eachIn(body, path, (block) => visit({ ...block, isRepeated: false }))
  for (const [pattern, name] of BESIDE) {
    const known = new Set<string>()
    for (const partPath of parts.paths.filter((one) => pattern.test(one))) {
      eachIn(read(partPath)!, partPath, (block) => {
        if (known.size === 0) visit(titleBlock(`--- ${name} ---`))
        visit({ ...block, isRepeated: known.has(block.text) })
        known.add(block.text)
      })
    }
  }
}

function titleBlock(text: string): WordBlock {
  return { text, lines: [{ text, path: '', mark: '', cells: [] }], isRepeated: false }
}

/** Style ids differ from language to language, the names behind them don't. */
function headingLevels(styles: string | Uint8Array | undefined): ReadonlyMap<string, number> {
  const levels = new Map<string, number>()
  if (!styles) return levels
  eachElement(styles, ['style'], (style) => {
    const name = valueOf(childOf(style, 'name')).toLowerCase()
    const level = name === 'title' ? 1 : Number(/^heading (\d)$/.exec(name)?.[1])
    if (level) levels.set(attributeOf(style, 'styleId'), level)
  })
  return levels
}

function linesOf(paragraph: XmlElement, path: string, levels: ReadonlyMap<string, number>): WordLine[] {
  const properties = childOf(paragraph, 'pPr')
  const level = levels.get(valueOf(childOf(properties, 'pStyle')))
  const kind = level ? `${'#'.repeat(level)} ` : childOf(properties, 'numPr') ? '- ' : ''
  return splitLines(trimmed(shownLetters(paragraph))).map(({ letters, end }, index) => {
    const mark = index === 0 && letters.length > 0 ? kind : ''
    const text = mark + textOfLetters(letters)
    return { text, path, element: paragraph, mark, cells: [{ element: paragraph, letters }], ...(end && { end }) }
  })
}

/** A row is a line. */
function rowsOf(table: XmlElement, path: string): WordLine[] {
  const rows = [...nearest(table, ['tr'])].filter((row) => !childOf(childOf(row, 'trPr'), 'del'))
  return rows.map((row) => {
    const cells = [...nearest(row, ['tc'])].map((cell) => ({ element: cell, letters: inOneLine(shownLetters(cell)) }))
    const text = cells.map(({ letters }) => textOfLetters(letters)).join(CELL_BORDER)
    return { text, path, element: row, mark: '', cells }
  })
}

export const CELL_BORDER = ' | '

export function textOfLetters(letters: readonly Letters[]): string {
  return letters.map(({ text }) => text).join('')
}

/** Fields may stand in the code of others, such as the one that decides between "Mr" and "Ms". Nobody sees those. */
function shownLetters(element: XmlElement): Letters[] {
  /** Of each open field: whether its code has ended. */
  const hasResult: boolean[] = []
  return lettersIn(element).filter(({ element: sign }) => {
    if (sign?.name !== 'fldChar') return !hasResult.includes(false)
    const type = attributeOf(sign, 'fldCharType')
    if (type === 'begin') hasResult.push(false)
    else if (type === 'end') hasResult.pop()
    else if (hasResult.length > 0) hasResult[hasResult.length - 1] = true
    return false
  })
}

function lettersIn(element: XmlElement): Letters[] {
  const own = lettersOf(element)
  const inside = own === undefined ? shownIn(element).flatMap(lettersIn) : [{ text: own, element, offset: 0 }]
  if (element.name === 'p') return [...inside, { text: '\n', offset: 0 }]
  if (element.name === 'fldChar') return [...inside, { text: '', element, offset: 0 }]
  // The lower part of a fraction.
  return element.name === 'den' ? [{ text: '/', offset: 0 }, ...inside] : inside
}

function trimmed(letters: readonly Letters[]): Letters[] {
  const hasLetters = ({ text }: Letters): boolean => text.trim() !== ''
  const kept = letters.slice(letters.findIndex(hasLetters), letters.findLastIndex(hasLetters) + 1)
  const [first] = kept
  if (!first) return []
  kept[0] = cut(first, first.text.length - first.text.trimStart().length)
  const last = kept.at(-1)!
  kept[kept.length - 1] = cut(last, 0, last.text.trimEnd().length)
  return kept
}

function cut(letters: Letters, start: number, end?: number): Letters {
  return { ...letters, text: letters.text.slice(start, end), offset: letters.offset + start }
}

interface Line {
  letters: Letters[]
  end?: Letters
}

function splitLines(letters: readonly Letters[]): Line[] {
  const lines: Line[] = [{ letters: [] }]
  for (const one of letters) {
    let start = 0
    for (let end = one.text.indexOf('\n'); end !== -1; end = one.text.indexOf('\n', start)) {
      const line = lines.at(-1)!
      if (end > start) line.letters.push(cut(one, start, end))
      line.end = cut(one, end, end + 1)
      lines.push({ letters: [] })
      start = end + 1
    }
    if (start < one.text.length) lines.at(-1)!.letters.push(cut(one, start))
  }
  return lines
}

function inOneLine(letters: readonly Letters[]): Letters[] {
  const lines = splitLines(letters)
    .map((line) => trimmed(line.letters))
    .filter((line) => line.length > 0)
  return lines.flatMap((line, index) => (index === 0 ? line : [{ text: ' ', offset: 0 }, ...line]))
}
