/*
 * Parses Markdown into a tree, either whole for a document with its blocks or piece by piece to
 * find what the visual editor can't hold. Both ways share parseTree, so they see the same syntax:
 * GFM, frontmatter and math. The check first asks knownSafety and parses only when that gives no
 * answer; the places it finds in a piece are moved by the piece's own offset and line.
 */
import type { Nodes, Root } from 'mdast'
import { fromMarkdown } from 'mdast-util-from-markdown'
import { frontmatterFromMarkdown } from 'mdast-util-frontmatter'
import { gfmFromMarkdown } from 'mdast-util-gfm'
import { mathFromMarkdown } from 'mdast-util-math'
import { frontmatter } from 'micromark-extension-frontmatter'
import { gfm } from 'micromark-extension-gfm'
import { math } from 'micromark-extension-math'
import { splitMarkdown } from './markdown-pieces.ts'
import { knownSafety, type VisualEditingSafety } from './visual-editing-safety.ts'

export interface MarkdownDocument {
  profile: 'gfm-frontmatter-math/1'
  /** As it came: what reads and writes files has put the line breaks in order. */
  source: string
  ast: Root
  blocks: MarkdownBlock[]
  diagnostics: { severity: 'error'; code: string; message: string; offset: number }[]
}

export interface MarkdownBlock {
  index: number
  type: string
  /** Its own letters. */
  text: string
}

const MAX_ISSUES = 20
/** Each can only come about in a text with a colon, "<" or "[^". */
const UNSUPPORTED_TYPES: ReadonlySet<string> = new Set([
  'yaml',
  'html',
  'definition',
  'linkReference',
  'imageReference',
])
const LINE_BREAK = /^<br\s*\/?>$/i

export function parseMarkdownDocument(source: string): MarkdownDocument {
  const ast = parseTree(source)
  const blocks = ast.children.map(({ type, position }, index) => {
    return { index, type, text: source.slice(position?.start.offset, position?.end.offset) }
  })
  const diagnostics = isEditorJson(source) ? [EDITOR_JSON] : []
  return { profile: 'gfm-frontmatter-math/1', source, ast, blocks, diagnostics }
}

export function checkVisualEditingSafety(text: string): VisualEditingSafety {
  const known = knownSafety(text)
  if (known) return known
  const types = new Set<string>()
  const issues: VisualEditingSafety['issues'] = []
  // A reference parted from its definition goes unseen, but the definition is itself unsupported,
  // so safe comes out false all the same.
  for (const piece of splitMarkdown(text)) {
    visit(parseTree(piece.text), (node) => {
      if (!UNSUPPORTED_TYPES.has(node.type)) return
      // A br tag passes with or without a slash, but not with attributes.
      if (node.type === 'html' && LINE_BREAK.test(node.value.trim())) return
      types.add(node.type)
      const { line = 1, column = 1, offset = 0 } = node.position?.start ?? {}
      // Only the list of places is capped. The type was added above, so the types stay complete
      // while the walk goes on.
      if (issues.length === MAX_ISSUES) return
      // Lines within a piece count from 1 and piece.line from 0, so the sum counts from 1 again.
      issues.push({ type: node.type, line: piece.line + line, column, offset: piece.offset + offset })
    })
  }
  return { safe: types.size === 0, unsupportedNodeTypes: [...types].toSorted(), issues }
}

function parseTree(source: string): Root {
  return fromMarkdown(source, {
    extensions: [gfm(), frontmatter(), math()],
    mdastExtensions: [gfmFromMarkdown(), frontmatterFromMarkdown(), mathFromMarkdown()],
  })
}

function visit(node: Nodes, look: (node: Nodes) => void): void {
  look(node)
  if ('children' in node) for (const child of node.children) visit(child, look)
}

/** A document that an editor has stored in a form of its own. */
function isEditorJson(source: string): boolean {
  // Spares a text that can't be a JSON object the parsing, and makes sure that the value below is
  // an object.
  if (!source.trimStart().startsWith('{')) return false
  try {
    const value = JSON.parse(source) as { type?: unknown; content?: unknown }
    return value.type === 'doc' && Array.isArray(value.content)
  } catch {
    return false
  }
}

const EDITOR_JSON = {
  severity: 'error',
  code: 'legacy_editor_json_not_markdown',
  message: 'Editor JSON cannot be stored or interpreted as canonical Markdown.',
  offset: 0,
} as const
