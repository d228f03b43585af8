import { isUnsafeHtmlUrl } from 'markstream-vue'
import { h, inject, withDirectives, type Directive, type FunctionalComponent, type VNode } from 'vue'
import {
  describeImage,
  DOCUMENT_IMAGE_LOCATOR,
  fileNameOf,
  type ImageLocator,
  isLoadableImage,
  showLocatedImage,
} from './document-images.ts'
import { resolveFileIcon } from '../kit/file-kinds.ts'
import { isColumnOfFigures } from '../text/figures.ts'
import type { MarkdownNode } from './markdown-node.ts'
import MarkdownFormula from './MarkdownFormula.vue'
import QuillsteadCodeBlockNode from './QuillsteadCodeBlockNode.vue'
import { siteOfPicture } from './web-pictures.ts'
import WebPicture from './WebPicture.vue'

/**
 * Draws a node with everything in it. The renderer has components for each kind of node, but those take many times as
 * long and have English texts.
 */
export const MarkdownNodeDrawing: FunctionalComponent<{ node: MarkdownNode }> = ({ node }) =>
  (DRAWINGS[node.type] ?? drawSource)(node)

MarkdownNodeDrawing.props = ['node']
MarkdownNodeDrawing.inheritAttrs = false

const DRAWINGS: Partial<Record<string, (node: MarkdownNode) => VNode>> = {
  paragraph: ({ children }) => h('p', { dir: 'auto' }, drawAll(children)),
  heading: ({ level = 1, children }) => h(`h${Math.min(6, Math.max(1, level))}`, { dir: 'auto' }, drawAll(children)),
  blockquote: ({ children }) => h('blockquote', { dir: 'auto' }, drawAll(children)),
  thematic_break: () => h('hr'),
  list: ({ ordered, start, items = [] }) => h(ordered ? 'ol' : 'ul', ordered ? { start } : {}, items.map(drawApart)),
  list_item: ({ children }) => h('li', { dir: 'auto' }, drawAll(children)),
  table: drawTable,
  code_block: (node) => h(QuillsteadCodeBlockNode, { node, loading: node.loading }),
  math_block: (node) => h(MarkdownFormula, { node }),
  footnote: ({ id, children }) => h('section', { class: 'markdown-footnote', 'data-footnote': id }, drawAll(children)),

  text: ({ content = '' }) => withDirectives(h('span'), [[growingText, content]]),
  strong: ({ children }) => h('strong', drawAll(children)),
  emphasis: ({ children }) => h('em', drawAll(children)),
  strikethrough: ({ children }) => h('del', drawAll(children)),
  inline_code: ({ code }) => h('code', code),
  hardbreak: () => h('br'),
  link: drawLink,
  image: drawImage,
  math_inline: (node) => h(MarkdownFormula, { node }),
  checkbox_input: drawTaskMark,
  footnote_reference: ({ id = '' }) =>
    h('sup', { 'data-footnote-reference': id }, drawFootnoteLink(id, id, 'footnote')),
  footnote_anchor: ({ id = '' }) => drawFootnoteLink(id, '↩', 'footnote-reference'),
}

function drawAll(nodes: MarkdownNode[] = []): VNode[] {
  return nodes.map((node) => (DRAWINGS[node.type] ?? drawSource)(node))
}

/** In a component of its own, so that a long list doesn't draw all its items anew when it grows. */
function drawApart(node: MarkdownNode, index: number): VNode {
  return h(MarkdownNodeDrawing, { key: index, node })
}

function drawSource({ raw, content }: MarkdownNode): VNode {
  return h('span', { class: 'markdown-source' }, raw || content)
}

function drawTaskMark({ checked }: MarkdownNode): VNode {
  const label = checked ? '☑' : '☐'
  const classes = ['markdown-task-mark', { 'is-done': checked }]
  // Without a key it would take over the element in which "[x]" stood a moment ago, letters and all.
  return h('span', { key: 'task', class: classes, role: 'img', 'aria-label': label })
}

function drawTable({ header, rows = [] }: MarkdownNode): VNode {
  const columns = (header?.cells ?? []).map((_, column) => rows.map(({ cells }) => textOf(cells?.[column]).trim()))
  // A text, so that rows are drawn anew only when it changes.
  const figures = columns.map((cells) => (isColumnOfFigures(cells) ? 'x' : ' ')).join('')
  const head = h('thead', header && drawRow('th', header, figures))
  const body = h(
    'tbody',
    rows.map((row, index) => h(TableRow, { key: index, row, figures })),
  )
  return h('div', { class: 'markdown-table' }, h('table', [head, body]))
}

const TableRow: FunctionalComponent<{ row: MarkdownNode; figures: string }> = ({ row, figures }) =>
  drawRow('td', row, figures)
TableRow.props = ['row', 'figures']

/** What the text itself says of a column counts. Figures stand below each other without it, too. */
function drawRow(cell: 'th' | 'td', { cells = [] }: MarkdownNode, figures: string): VNode {
  return h(
    'tr',
    cells.map(({ align, children }, column) => {
      const side = align ?? (figures[column] === 'x' ? 'right' : undefined)
      return h(cell, { dir: 'auto', 'data-align': side }, drawAll(children))
    }),
  )
}

function textOf(node: MarkdownNode | undefined): string {
  return node?.children?.map(textOf).join('') ?? node?.content ?? ''
}

/** What a press on it does is the surface's affair. */
function drawLink({ href = '', loading, children }: MarkdownNode): VNode {
  const isUsable = !loading && href !== '' && !isUnsafeHtmlUrl(href, { tagName: 'a', attrName: 'href' })
  return h('a', { href: isUsable ? href : undefined }, drawAll(children))
}

function drawImage({ src = '', alt = '', title, loading }: MarkdownNode): VNode {
  const source = src.trim()
  if (!loading && isSoundOrFilm(source)) {
    return drawLink({ type: 'link', raw: '', href: source, children: [textNode(alt || title || fileNameOf(source))] })
  }
  // A half written address would ask for something else.
  const isLoadable = !loading && isLoadableImage(source)
  const image = h('img', {
    src: isLoadable ? source : undefined,
    'data-source': source,
    alt: alt || (isLoadable ? '' : fileNameOf(source)),
    title: title || undefined,
    loading: 'lazy',
    decoding: 'async',
    referrerpolicy: 'no-referrer',
    onError: showDescription,
  })
  if (!loading && siteOfPicture(source) !== null) {
    return h(WebPicture, { source, name: alt || title || fileNameOf(source) }, () => image)
  }
  const locate = inject(DOCUMENT_IMAGE_LOCATOR, undefined)
  return isLoadable || loading || !locate ? image : withDirectives(image, [[locatedImage, { source, locate }]])
}

/** Agents name them like pictures, which can't play them. */
function isSoundOrFilm(source: string): boolean {
  const { kind } = resolveFileIcon({ fileName: source.replace(/[?#].*$/s, '') })
  return kind === 'audio' || kind === 'video'
}

function textNode(content: string): MarkdownNode {
  return { type: 'text', raw: content, content }
}

function showDescription({ currentTarget: image }: Event) {
  if (image instanceof HTMLImageElement) describeImage(image)
}

const locatedImage: Directive<HTMLImageElement, { source: string; locate: ImageLocator }> = {
  created(image, { value }) {
    showLocatedImage(image, value.source, value.locate)
  },
  updated(image, { value, oldValue }) {
    if (value.source !== oldValue?.source) showLocatedImage(image, value.source, value.locate)
  },
}

/** Other texts on the page may have footnotes of the same name, so an address won't do. */
function drawFootnoteLink(id: string, label: string, target: 'footnote' | 'footnote-reference'): VNode {
  const follow = (event: MouseEvent) => {
    event.preventDefault()
    const surface = (event.currentTarget as Element).closest('.quillstead-markdown-surface')
    surface?.querySelector(`[data-${target}="${CSS.escape(id)}"]`)?.scrollIntoView({ block: 'center' })
  }
  return h('a', { class: 'markdown-footnote-link', href: '#', onClick: follow }, label)
}

/** Keeps the links that the text has got, and the user's selection in it. */
const growingText: Directive<HTMLElement, string> = {
  created(element, { value }) {
    element.textContent = value
  },
  updated(element, { value, oldValue }) {
    if (value === oldValue) return
    if (!oldValue || !value.startsWith(oldValue)) element.textContent = value
    else if (element.lastChild instanceof Text) element.lastChild.appendData(value.slice(oldValue.length))
    else element.append(value.slice(oldValue.length))
  },
}
