import type { OfficeParts, OfficeTarget } from '@quillstead/office-package/office-parts'
import { childOf, descendants, eachElement, elementsOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { escapeHtml } from '../../shell/text/escape-html.ts'
import { bytesOfBase64 } from '../reading/base64.ts'
import { FormatFailure } from './format-failure.ts'
import { attributeOf, openOfficeFile, parsePart, pictureTypeOf, readPart, referenceOf, valueOf } from './office-file.ts'
import { createListCounter, type ListCounter } from './word-lists.ts'

export interface DocxPreview {
  /** An article. Its pictures have no address but `data-picture`, their place in `pictures`. */
  html: string
  text: string
  pictures: Blob[]
}

const DOCUMENT = 'word/document.xml'

/** A written document as an article: headings, lists, tables, links and pictures, but no layout. */
export function parseDocxPreview(base64: string): DocxPreview {
  const bytes = bytesOfBase64(base64)
  const parts = openOfficeFile(bytes)
  const part = parts.get(DOCUMENT)
  if (!part?.length) throw new FormatFailure('docxDocumentMissing')
  const body = childOf(parsePart(part, 'DOCX document'), 'body')
  if (!body) throw new FormatFailure('docxBodyMissing')
  const targets = readPart('DOCX document', () => parts.targets(DOCUMENT))
  const pictures = openPictures(bytes, body, targets)
  const context: DocumentContext = {
    targets,
    styles: readStyles(parts),
    lists: createListCounter(parts.get('word/numbering.xml')),
    pictureOf: pictures.placeOf,
  }
  const blocks = elementsOf(body).flatMap((block) => {
    if (block.name === 'p') return [{ html: paragraphHtml(block, context), text: paragraphText(block) }]
    return block.name === 'tbl' ? [renderDocxTable(block, context)] : []
  })
  return {
    html: `<article class="qs-docx-article">${blocks.map(({ html }) => html).join('')}</article>`,
    text: blocks.flatMap(({ text }) => text || []).join('\n\n'),
    pictures: pictures.all,
  }
}

interface DocumentContext {
  targets: ReadonlyMap<string, OfficeTarget>
  styles: ParagraphStyles
  lists: ListCounter
  pictureOf(target: string): number | undefined
}

/** By their ids, which differ from language to language. */
type ParagraphStyles = ReadonlyMap<string, { name: string; numbering?: XmlElement }>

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

export function renderDocxTable(table: XmlElement, context: DocumentContext): { html: string; text: string } {
  const rows = childrenOf(table, 'tr').map((row) =>
    childrenOf(row, 'tc').map((cell) => {
      const paragraphs = childrenOf(cell, 'p')
      const html = paragraphs.map((paragraph) => paragraphHtml(paragraph, context)).join('')
      return { html: html || '&nbsp;', text: paragraphs.map(paragraphText).filter(Boolean).join(' ') }
    }),
  )
  const html = rows.map((cells) => `<tr>${cells.map((cell) => `<td>${cell.html}</td>`).join('')}</tr>`).join('')
  return {
    html: `<table class="qs-docx-table"><tbody>${html}</tbody></table>`,
    text: rows.map((cells) => cells.map(({ text }) => text).join('\t')).join('\n'),
  }
}

function paragraphHtml(paragraph: XmlElement, context: DocumentContext): string {
  const content = runHtml(paragraph, context)
  if (!content.trim()) return ''
  const { tag, level } = docxHeadingOf(paragraph, context.styles)
  if (level > 0) return `<${tag} class="qs-docx-h qs-docx-h${level}">${content}</${tag}>`
  const properties = childOf(paragraph, 'pPr')
  const style = context.styles.get(valueOf(childOf(properties, 'pStyle')))
  const item = context.lists.next(childOf(properties, 'numPr') ?? style?.numbering)
  if (!item) return `<p class="qs-docx-p${style?.name === 'title' ? ' qs-docx-title' : ''}">${content}</p>`
  // The document has the numbers of its items nowhere, and lets other blocks stand between them.
  const place = `data-level="${item.level}" data-marker="${escapeHtml(item.marker)}"`
  return `<p class="qs-docx-p qs-docx-item" ${place}>${content}</p>`
}

const BREAKS: Partial<Record<string, string>> = { tab: '\t', br: '\n', cr: '\n', noBreakHyphen: '-' }
/** Text boxes come a second time for older programs. */
const LEFT_OUT = new Set(['pPr', 'rPr', 'del', 'moveFrom', 'Fallback'])

function paragraphText(element: XmlElement): string {
  return textWithin(element).trim()
}

function textWithin(element: XmlElement): string {
  if (element.name === 't') return textOf(element)
  const inside = elementsOf(element).filter(({ name }) => !LEFT_OUT.has(name))
  return (BREAKS[element.name] ?? '') + inside.map(textWithin).join('')
}

function runHtml(element: XmlElement, context: DocumentContext): string {
  const { name } = element
  if (name === 't') return escapeHtml(textOf(element))
  if (name === 'br' || name === 'cr') return '<br>'
  if (BREAKS[name]) return BREAKS[name]
  if (name === 'blip') return pictureHtml(element, context)
  const content = elementsOf(element)
    .filter((child) => !LEFT_OUT.has(child.name))
    .map((child) => runHtml(child, context))
    .join('')
  if (name === 'hyperlink') return linkHtml(context.targets.get(referenceOf(element)), content)
  return name === 'r' && content ? styledHtml(childOf(element, 'rPr'), content) : content
}

function styledHtml(properties: XmlElement | undefined, content: string): string {
  const isOn = (name: string) => {
    const property = childOf(properties, name)
    return property !== undefined && !/^(0|false|off|none)$/.test(valueOf(property))
  }
  let html = content
  if (isOn('strike')) html = `<s>${html}</s>`
  if (isOn('i')) html = `<em>${html}</em>`
  return isOn('b') ? `<strong>${html}</strong>` : html
}

function linkHtml(target: OfficeTarget | undefined, content: string): string {
  const isSafe = target?.isExternal && /^(https?|mailto):/i.test(target.path)
  return isSafe ? `<a href="${escapeHtml(target.path)}" rel="noreferrer">${content}</a>` : content
}

function pictureHtml(blip: XmlElement, { targets, pictureOf }: DocumentContext): string {
  const place = pictureOf(targets.get(referenceOf(blip, 'embed'))?.path ?? '')
  return place === undefined ? '' : `<img data-picture="${place}" alt="">`
}

/** Only those that the text names are unpacked. */
function openPictures(bytes: Uint8Array, body: XmlElement, targets: ReadonlyMap<string, OfficeTarget>) {
  const named = [...descendants(body, 'blip')].flatMap((blip) => {
    const target = targets.get(referenceOf(blip, 'embed'))
    return target && !target.isExternal && pictureTypeOf(target.path) ? [target.path] : []
  })
  const wanted = new Set(named)
  const parts = wanted.size > 0 ? openOfficeFile(bytes, (path) => wanted.has(path)) : undefined
  const paths = parts?.paths ?? []
  return {
    all: paths.map((path) => new Blob([parts!.get(path)!], { type: pictureTypeOf(path) })),
    placeOf: (path: string) => (paths.includes(path) ? paths.indexOf(path) : undefined),
  }
}

function readStyles(parts: OfficeParts): ParagraphStyles {
  const styles = new Map<string, { name: string; numbering?: XmlElement }>()
  const part = parts.get('word/styles.xml')
  if (!part) return styles
  readPart('DOCX styles', () =>
    eachElement(part, ['style'], (style) => {
      const name = valueOf(childOf(style, 'name')).toLowerCase()
      styles.set(attributeOf(style, 'styleId'), { name, numbering: childOf(childOf(style, 'pPr'), 'numPr') })
    }),
  )
  return styles
}

function childrenOf(element: XmlElement, name: string): XmlElement[] {
  return elementsOf(element).filter((child) => child.name === name)
}
