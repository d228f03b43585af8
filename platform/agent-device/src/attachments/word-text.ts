import { childOf, eachElement, elementsOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import type { DocumentText } from './document.ts'
import { openOfficeParts } from '@quillstead/office-package/office-parts'

/** What stands beside the text, under names of ours. */
const NOTES = { 'word/footnotes.xml': 'Footnotes', 'word/endnotes.xml': 'Endnotes', 'word/comments.xml': 'Comments' }

/** Headings are marked as in Markdown. */
export function wordText(bytes: Uint8Array): DocumentText {
  const parts = openOfficeParts(bytes)
  const body = parts.get('word/document.xml')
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
  for (const [path, name] of Object.entries(NOTES)) {
    const notes = parts.get(path)
    const texts = notes ? blocksOf(notes) : []
    if (texts.length > 0) blocks.push(`--- ${name} ---`, ...texts)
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
    if (level) levels.set(style.attributes['w:styleId'] ?? '', level)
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
  return elementsOf(table)
    .filter(({ name }) => name === 'tr')
    .map((row) =>
      elementsOf(row)
        .filter(({ name }) => name === 'tc')
        .map((cell) =>
          runText(cell)
            .trim()
            .replace(/\s*\n\s*/g, ' '),
        )
        .join(' | '),
    )
    .join('\n')
}

const BREAKS: Readonly<Record<string, string>> = { tab: '\t', br: '\n', cr: '\n', noBreakHyphen: '-' }
/** What has been deleted or moved away, and text boxes as older programs get them a second time. */
const LEFT_OUT = new Set(['pPr', 'rPr', 'del', 'moveFrom', 'Fallback'])

function runText(element: XmlElement): string {
  if (element.name === 't') return textOf(element)
  const inside = elementsOf(element)
    .filter(({ name }) => !LEFT_OUT.has(name))
    .map(runText)
    .join('')
  return (BREAKS[element.name] ?? '') + inside + (element.name === 'p' ? '\n' : '')
}

function valueOf(element: XmlElement | undefined): string {
  return element?.attributes['w:val'] ?? ''
}
