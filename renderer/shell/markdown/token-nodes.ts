/*
 * Turns the parser's flat list of tokens into a tree of nodes. `nodesOf` keeps a stack of open
 * levels: an opening token adds one, and its closing token takes it off and has `CONTAINERS` make
 * a node of what has gathered there. Tokens without nesting go through `LEAVES`, and inline ones
 * send their children through `nodesOf` again. Nodes enter their level by `addNode`, which joins
 * neighbouring texts.
 */
import type { MarkdownIt } from 'markstream-vue'
import type { MarkdownNode } from './markdown-node.ts'
import { closeUnfinishedText } from './unfinished-text.ts'

/** Formulas come with their source. */
export type MarkdownToken = ReturnType<MarkdownIt['parse']>[number] & { raw?: string }

/** The tree that the tokens describe. Of a text that grows, its end is shown as what it will probably become. */
export function nodesOf(tokens: readonly MarkdownToken[], isGrowing = false): MarkdownNode[] {
  const lastText = isGrowing ? tokens.findLast(({ type }) => type === 'inline') : undefined
  const levels: { opening?: MarkdownToken; nodes: MarkdownNode[] }[] = [{ nodes: [] }]
  // Looks up the top level at each call, so after a `pop` the nodes go to the parent.
  const add = (nodes: MarkdownNode[]) => nodes.forEach((node) => addNode(levels.at(-1)!.nodes, node))

  for (const token of tokens) {
    if (token.nesting === 1) {
      levels.push({ opening: token, nodes: [] })
    } else if (token.nesting === -1) {
      // The href, the start of a list and the alignment stand on the opening token, hence it is
      // kept until here.
      const { opening, nodes } = levels.pop()!
      const close = opening && CONTAINERS[opening.type.replace(/_open$/, '')]
      // A container without an entry, such as thead or tbody, dissolves into its parent. That is
      // why the rows of both arrive together at `table`, the header first.
      add(close ? [{ raw: '', ...close(nodes, opening) }] : nodes)
    } else if (token.type === 'inline') {
      const nodes = nodesOf(token.children ?? [])
      add(token === lastText ? closeUnfinishedText(nodes) : nodes)
    } else {
      add([{ raw: token.content, ...(LEAVES[token.type] ?? readText)(token, isGrowing) }])
    }
  }
  return levels[0]!.nodes
}

export function plainText(nodes: readonly MarkdownNode[]): string {
  // An empty `content` counts, too: only a missing one lets `code`, `alt` or the children speak.
  return nodes.map(({ content, code, alt, children }) => content ?? code ?? alt ?? plainText(children ?? [])).join('')
}

type NodeFields = Partial<MarkdownNode> & { type: string }

const CONTAINERS: Partial<Record<string, (children: MarkdownNode[], opening: MarkdownToken) => NodeFields>> = {
  paragraph: (children) => ({ type: 'paragraph', children }),
  heading: (children, { tag }) => ({ type: 'heading', level: Number(tag.slice(1)), children }),
  blockquote: (children) => ({ type: 'blockquote', children }),
  bullet_list: (items) => ({ type: 'list', ordered: false, items }),
  ordered_list: (items, list) => ({ type: 'list', ordered: true, start: Number(list.attrGet('start') ?? 1), items }),
  list_item: (children) => ({ type: 'list_item', children: readTaskMark(children) }),
  table: ([header, ...rows]) => ({ type: 'table', header, rows }),
  tr: (cells) => ({ type: 'table_row', cells }),
  th: readCell,
  td: readCell,
  footnote: (children, { meta }) => ({ type: 'footnote', id: footnoteId(meta), children }),
  strong: (children) => ({ type: 'strong', children }),
  em: (children) => ({ type: 'emphasis', children }),
  s: (children) => ({ type: 'strikethrough', children }),
  link(children, opening) {
    const href = opening.attrGet('href') ?? ''
    return { type: 'link', raw: `[${plainText(children)}](${href})`, href, title: opening.attrGet('title'), children }
  },
}

const LEAVES: Partial<Record<string, (token: MarkdownToken, isGrowing: boolean) => NodeFields>> = {
  // A fence without an end is loading only while the text grows. In a finished text it counts as
  // complete.
  fence: ({ content, info, meta }, isGrowing) => ({
    type: 'code_block',
    code: content,
    language: readLanguage(info),
    loading: isGrowing && meta?.['unclosed'] === true,
  }),
  code_block: ({ content }) => ({ type: 'code_block', code: content, language: '' }),
  hr: () => ({ type: 'thematic_break' }),
  // `addNode` joins it to its neighbours: "a", a soft break and "b" become one text.
  softbreak: () => ({ type: 'text', content: '\n' }),
  hardbreak: () => ({ type: 'hardbreak' }),
  code_inline: ({ content }) => ({ type: 'inline_code', code: content }),
  math_inline: ({ content, raw = content }) => ({ type: 'math_inline', content, raw }),
  math_block: ({ content, raw = content }) => ({ type: 'math_block', content, raw }),
  footnote_ref: ({ meta }) => ({ type: 'footnote_reference', id: footnoteId(meta) }),
  footnote_anchor: ({ meta }) => ({ type: 'footnote_anchor', id: footnoteId(meta) }),
  image(token) {
    const src = token.attrGet('src') ?? ''
    // Read from the child tokens, so that marks in a description fall away: "a *b*" becomes "a b".
    const alt = plainText(nodesOf(token.children ?? []))
    return { type: 'image', raw: `![${alt}](${src})`, src, alt, title: token.attrGet('title') }
  },
}

function readText({ content }: MarkdownToken): NodeFields {
  return { type: 'text', content }
}

/** The renderer looks a language up in a plain object, and would take "constructor" for a component. */
function readLanguage(info: string): string {
  const [language = ''] = info.trim().split(/\s/)
  return language.toLowerCase() in Object.prototype ? '' : language
}

function readCell(children: MarkdownNode[], opening: MarkdownToken): NodeFields {
  // Without an alignment in the style it stays undefined, which leaves the side to the drawing of
  // the table.
  return { type: 'table_cell', align: /text-align:(\w+)/.exec(opening.attrGet('style') ?? '')?.[1], children }
}

function footnoteId(meta: MarkdownToken['meta']): string {
  // Without a label the id, which counts from 0, gives the number: 0 becomes "1". A reference and
  // its footnote find each other by this name, so both must get it here.
  const { label, id } = meta ?? {}
  return typeof label === 'string' ? label : String(Number(id) + 1)
}

/** "[x] done" */
function readTaskMark(children: MarkdownNode[]): MarkdownNode[] {
  const [paragraph, ...others] = children
  const [text, ...rest] = paragraph?.children ?? []
  // "[x] done" gives the mark with its space, so 4 letters are cut off and "done" remains. Without
  // a space after it, the mark stays text.
  const [mark] = /^\[[ x]\]\s/i.exec(text?.type === 'text' ? text.content! : '') ?? []
  if (!mark) return children
  const checkbox = { type: 'checkbox_input', raw: mark.trim(), checked: mark[1] !== ' ' }
  const remaining = { ...text!, content: text!.content!.slice(mark.length) }
  return [{ ...paragraph!, children: [checkbox, remaining, ...rest] }, ...others]
}

/** Texts that follow one another are one. */
function addNode(nodes: MarkdownNode[], node: MarkdownNode): void {
  const last = nodes.at(-1)
  // The last node is changed in place, so it must belong to this tree alone. An empty text never
  // becomes a node of its own.
  if (node.type === 'text' && last?.type === 'text') last.content = `${last.content}${node.content}`
  else if (node.type !== 'text' || node.content) nodes.push(node)
}
