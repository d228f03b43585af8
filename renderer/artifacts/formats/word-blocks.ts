import { isFigure } from '@quillstead/office-package/figures'
import type { OfficeParts, OfficeTarget } from '@quillstead/office-package/office-parts'
import { isOn, lettersOf, nearest, shownIn, valueOf } from '@quillstead/office-package/word-text'
import { childOf, descendants, elementsOf, type XmlElement } from '@quillstead/office-package/xml'
import { escapeHtml } from '../../shell/text/escape-html.ts'
import { parsePart, pictureTypeOf, referenceOf } from './office-file.ts'
import type { ListCounter } from './word-lists.ts'

/** A paragraph or table, or what frames some of them. */
export interface Block {
  html: string
  text: string
}

/** What the page can't draw, by the names of their texts. */
export type LeftOut = 'pictures' | 'charts' | 'diagrams' | 'formulas' | 'objects' | 'inserted' | 'changes'

export interface WordContext {
  parts: OfficeParts
  /** Of the part that is being read. */
  targets: ReadonlyMap<string, OfficeTarget>
  styles: ParagraphStyles
  lists: ListCounter
  leaveOut(kind: LeftOut): void
  placeOfPicture(path: string): number | undefined
  markOfNote(reference: XmlElement): string | undefined
  /** Another document that was put into this one. */
  readInserted(path: string): Block[]
}

/** By their ids, which differ from language to language. */
export type ParagraphStyles = ReadonlyMap<string, ParagraphStyle>

/** The one that holds where none is named has the id "". */
export interface ParagraphStyle {
  name: string
  numbering?: XmlElement | undefined
  /** Whether its lines run from right to left. Undefined: the style on which it is based tells. */
  direction?: XmlElement | undefined
  /** On which side its lines begin or end, likewise. */
  alignment?: XmlElement | undefined
  basedOn?: string | undefined
}

/** What lies in a part, a cell or a box, at whatever depth. */
export function readBlocks(element: XmlElement, context: WordContext): Block[] {
  return [...nearest(element, ['p', 'tbl', 'altChunk'])].flatMap((block) => {
    if (block.name === 'p') return readParagraph(block, context)
    if (block.name === 'tbl') return [renderDocxTable(block, context)]
    return context.readInserted(context.targets.get(referenceOf(block))?.path ?? '')
  })
}

export function renderDocxTable(table: XmlElement, context: WordContext): Block {
  const shownRows = [...nearest(table, ['tr'])].filter((row) => {
    const [isDeleted, isNew] = ['del', 'ins'].map((change) => childOf(childOf(row, 'trPr'), change) !== undefined)
    if (isDeleted || isNew) context.leaveOut('changes')
    return !isDeleted
  })
  // Their columns are counted from the right. Texts have a direction of their own.
  const isFromRight = isOn(childOf(childOf(table, 'tblPr'), 'bidiVisual'))
  const rows = shownRows.map((row) =>
    [...nearest(row, ['tc'])].map((cell) => {
      const blocks = readBlocks(cell, context)
      const columns = Number(valueOf(childOf(childOf(cell, 'tcPr'), 'gridSpan')))
      const text = blocks.flatMap((block) => block.text || []).join(' ')
      const attributes =
        (columns > 1 ? ` colspan="${columns}"` : '') +
        (isFromRight ? ' dir="ltr"' : '') +
        (isFigure(text) ? ' class="qs-docx-figure"' : '')
      return { html: `<td${attributes}>${blocks.map(({ html }) => html).join('') || '&nbsp;'}</td>`, text }
    }),
  )
  const html = rows.map((cells) => `<tr>${cells.map((cell) => cell.html).join('')}</tr>`).join('')
  const whole = `<table class="qs-docx-table"${isFromRight ? FROM_RIGHT : ''}><tbody>${html}</tbody></table>`
  return {
    html: `<div class="qs-docx-wide">${whole}</div>`,
    text: rows.map((cells) => cells.map(({ text }) => text).join('\t')).join('\n'),
  }
}

/** Level 0 is a paragraph. */
export function docxHeadingOf(
  paragraph: XmlElement,
  styles: ParagraphStyles = new Map(),
): { tag: string; level: number } {
  const properties = childOf(paragraph, 'pPr')
  const style = valueOf(childOf(properties, 'pStyle'))
  const [, digit] = /heading\s*(\d)/.exec(`${style} ${styles.get(style)?.name ?? ''}`.toLowerCase()) ?? []
  const outline = valueOf(childOf(properties, 'outlineLvl'))
  if (!digit && !/^\d+$/.test(outline)) return { tag: 'p', level: 0 }
  const level = Math.min(6, Math.max(1, digit ? Number(digit) : Number(outline) + 1))
  return { tag: `h${level}`, level }
}

/** Boxes that hang on a paragraph follow it. */
function readParagraph(paragraph: XmlElement, context: WordContext): Block[] {
  const boxes: XmlElement[] = []
  const line = readLine(paragraph, { ...context, boxes })
  const framed = boxes.flatMap((box) => {
    const blocks = readBlocks(box, context)
    const html = blocks.map((block) => block.html).join('')
    const text = blocks.flatMap((block) => block.text || []).join('\n')
    return html ? [{ html: `<div class="qs-docx-box">${html}</div>`, text }] : []
  })
  return [{ html: paragraphHtml(paragraph, line.html, context), text: line.text.trim() }, ...framed]
}

function paragraphHtml(paragraph: XmlElement, content: string, { styles, lists }: WordContext): string {
  if (!content.trim()) return ''
  const { tag, level } = docxHeadingOf(paragraph, styles)
  const properties = childOf(paragraph, 'pPr')
  const direction = isOn(inherited('direction', childOf(properties, 'bidi'), properties, styles)) ? FROM_RIGHT : ''
  const alignment = ALIGNMENTS[valueOf(inherited('alignment', childOf(properties, 'jc'), properties, styles))] ?? ''
  if (level > 0) return `<${tag} class="qs-docx-h qs-docx-h${level}${alignment}"${direction}>${content}</${tag}>`
  const style = styles.get(valueOf(childOf(properties, 'pStyle')))
  const item = lists.next(childOf(properties, 'numPr') ?? style?.numbering)
  const title = style?.name === 'title' ? ' qs-docx-title' : ''
  if (!item) return `<p class="qs-docx-p${title}${alignment}"${direction}>${content}</p>`
  // The document has the numbers of its items nowhere, and lets other blocks stand between them.
  const place = `data-level="${item.level}" data-marker="${escapeHtml(item.marker)}"`
  return `<p class="qs-docx-p qs-docx-item" ${place}${direction}>${content}</p>`
}

const FROM_RIGHT = ' dir="rtl"'

/** In paragraphs from the right, "right" is where lines end, too. */
const ALIGNMENTS: Partial<Record<string, string>> = {
  center: ' qs-docx-center',
  right: ' qs-docx-end',
  end: ' qs-docx-end',
}

/** What a paragraph says itself, or else its style, or one on which that is based. */
function inherited(
  name: 'direction' | 'alignment',
  own: XmlElement | undefined,
  properties: XmlElement | undefined,
  styles: ParagraphStyles,
): XmlElement | undefined {
  let found = own
  let style = styles.get(valueOf(childOf(properties, 'pStyle')))
  for (const known = new Set<ParagraphStyle>(); !found && style && !known.has(style);) {
    known.add(style)
    found = style[name]
    style = style.basedOn === undefined ? undefined : styles.get(style.basedOn)
  }
  return found
}

/** What can stand within a line. Boxes can't, and are gathered. */
type LineContext = WordContext & {
  boxes: XmlElement[]
  /** Of the picture that is being read, for whoever can't see it. */
  description?: string
}

const NOTHING: Block = { html: '', text: '' }

function readLine(element: XmlElement, context: LineContext): Block {
  const { name } = element
  const letters = lettersOf(element)
  if (letters !== undefined) {
    const isBreak = letters === '\n' && name !== 't'
    return { html: isBreak ? '<br>' : escapeHtml(letters), text: letters }
  }
  const mark = context.markOfNote(element)
  if (mark) return { html: `<sup>${escapeHtml(mark)}</sup>`, text: mark }
  switch (name) {
    case 'drawing': {
      const [properties] = descendants(element, 'docPr')
      return readWithin(element, { ...context, description: properties?.attributes['descr'] ?? '' })
    }
    case 'blip':
      return pictureOf(referenceOf(element, 'embed'), context)
    case 'imagedata':
      return pictureOf(referenceOf(element), context)
    case 'txbxContent':
      context.boxes.push(element)
      return NOTHING
    case 'relIds':
      gatherDiagram(element, context)
      return NOTHING
    case 'chart':
      context.leaveOut('charts')
      return NOTHING
    case 'object':
      return readObject(element, context)
    case 'oMath':
      context.leaveOut('formulas')
      return readWithin(element, context)
    default:
      return readWithin(element, context)
  }
}

function readWithin(element: XmlElement, context: LineContext): Block {
  // They show as if somebody had accepted them.
  if (elementsOf(element).some(({ name }) => CHANGES.has(name))) context.leaveOut('changes')
  const pieces = shownIn(element).map((child) => readLine(child, context))
  const content = pieces.map(({ html }) => html).join('')
  return { html: content && wrap(element, content, context), text: pieces.map(({ text }) => text).join('') }
}

const CHANGES = new Set(['ins', 'del', 'moveFrom', 'moveTo'])

function wrap(element: XmlElement, content: string, { targets }: LineContext): string {
  switch (element.name) {
    case 'hyperlink':
      return linkHtml(targets.get(referenceOf(element)), content)
    case 'r':
      return styledHtml(childOf(element, 'rPr'), content)
    // Of formulas.
    case 'sup':
    case 'sub':
      return `<${element.name}>${content}</${element.name}>`
    case 'den':
      return `/${content}`
    default:
      return content
  }
}

const RAISED: Partial<Record<string, string>> = { superscript: 'sup', subscript: 'sub' }

function styledHtml(properties: XmlElement | undefined, content: string): string {
  const raised = RAISED[valueOf(childOf(properties, 'vertAlign'))]
  let html = raised && !content.startsWith('<sup>') ? `<${raised}>${content}</${raised}>` : content
  if (isOn(childOf(properties, 'strike'))) html = `<s>${html}</s>`
  if (isOn(childOf(properties, 'i'))) html = `<em>${html}</em>`
  return isOn(childOf(properties, 'b')) ? `<strong>${html}</strong>` : html
}

function linkHtml(target: OfficeTarget | undefined, content: string): string {
  const isSafe = target?.isExternal && /^(https?|mailto):/i.test(target.path)
  return isSafe ? `<a href="${escapeHtml(target.path)}" rel="noreferrer">${content}</a>` : content
}

function pictureOf(reference: string, { targets, placeOfPicture, leaveOut, description = '' }: LineContext): Block {
  const target = targets.get(reference)
  const isDrawn = target && !target.isExternal && pictureTypeOf(target.path)
  const place = isDrawn ? placeOfPicture(target.path) : undefined
  if (place !== undefined) return { html: `<img data-picture="${place}" alt="${escapeHtml(description)}">`, text: '' }
  leaveOut('pictures')
  return NOTHING
}

/** Something of another program, whose picture is all that can be shown. Most are of a kind that no page draws. */
function readObject(element: XmlElement, context: LineContext): Block {
  const shown = readWithin(element, { ...context, leaveOut: () => undefined })
  if (!shown.html) context.leaveOut('objects')
  return shown
}

/** Its texts lie in a part of their own, and how they are arranged is left to office programs. */
function gatherDiagram(element: XmlElement, { parts, targets, boxes, leaveOut }: LineContext) {
  const part = parts.get(targets.get(referenceOf(element, 'dm'))?.path ?? '')
  if (part) boxes.push(parsePart(part, 'DOCX diagram'))
  leaveOut('diagrams')
}
