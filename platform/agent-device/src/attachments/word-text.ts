import { openOfficeParts } from '@quillstead/office-package/office-parts'
import { attributeOf, lettersOf, nearest, shownIn, valueOf } from '@quillstead/office-package/word-text'
import { childOf, eachElement, type XmlElement } from '@quillstead/office-package/xml'
import type { DocumentText } from './document.ts'

/** What stands beside the text, under names of ours. */
const BESIDE: [RegExp, string][] = [
  [/^word\/header\d*\.xml$/, 'Page headers'],
  [/^word\/footer\d*\.xml$/, 'Page footers'],
  [/^word\/footnotes\.xml$/, 'Footnotes'],
  [/^word\/endnotes\.xml$/, 'Endnotes'],
  [/^word\/comments\.xml$/, 'Comments'],
  [/^word\/diagrams\/data\d*\.xml$/, 'Diagrams'],
]

/** Headings are marked as in Markdown. */
export function wordText(bytes: Uint8Array): DocumentText {
  const parts = openOfficeParts(bytes)
  const main = [...parts.targets('').values()].find(({ type }) => type === 'officeDocument')
  const body = parts.get(main?.path ?? '') ?? parts.get('word/document.xml')
  if (!body) throw new Error('The document has no body')
  const levels = headingLevels(parts.get('word/styles.xml'))

  const blocksOf = (part: Uint8Array): string[] => {
    const blocks: string[] = []
    eachElement(part, ['p', 'tbl'], (block) => {
      const text = block.name === 'tbl' ? tableText(block) : paragraphText(block, levels)
      if (text !== '') blocks.push(text)
    })
    return blocks
  }

  const blocks = blocksOf(body)
  for (const [pattern, name] of BESIDE) {
    const found = parts.paths.filter((path) => pattern.test(path)).flatMap((path) => blocksOf(parts.get(path)!))
    const texts = new Set(found)
    if (texts.size > 0) blocks.push(`--- ${name} ---`, ...texts)
  }
  return { text: blocks.join('\n\n'), extent: `${blocks.length} paragraphs` }
}

/** Style ids differ from language to language, the names behind them don't. */
function headingLevels(styles: Uint8Array | undefined): ReadonlyMap<string, number> {
  const levels = new Map<string, number>()
  if (!styles) return levels
  eachElement(styles, ['style'], (style) => {
    const name = valueOf(childOf(style, 'name')).toLowerCase()
    const level = name === 'title' ? 1 : Number(/^heading (\d)$/.exec(name)?.[1])
    if (level) levels.set(attributeOf(style, 'styleId'), level)
  })
  return levels
}

function paragraphText(paragraph: XmlElement, levels: ReadonlyMap<string, number>): string {
  const text = runText(paragraph).trim()
  if (text === '') return ''
  const properties = childOf(paragraph, 'pPr')
  const level = levels.get(valueOf(childOf(properties, 'pStyle')))
  if (level) return `${'#'.repeat(level)} ${text}`
  return childOf(properties, 'numPr') ? `- ${text}` : text
}

/** A row is a line. */
function tableText(table: XmlElement): string {
  return [...nearest(table, ['tr'])]
    .map((row) =>
      [...nearest(row, ['tc'])]
        .map((cell) =>
          runText(cell)
            .trim()
            .replace(/\s*\n\s*/g, ' '),
        )
        .join(' | '),
    )
    .join('\n')
}

function runText(element: XmlElement): string {
  const inside = lettersOf(element) ?? shownIn(element).map(runText).join('')
  if (element.name === 'p') return `${inside}\n`
  // The lower part of a fraction.
  return element.name === 'den' ? `/${inside}` : inside
}
