import type { MarkdownIt } from 'markstream-vue'

/** What rules for the inside of a paragraph read and write. */
export interface InlineState {
  readonly src: string
  readonly posMax: number
  pos: number
  push(type: string, tag: string, nesting: number): SyntaxToken
}

interface BlockState {
  readonly src: string
  readonly bMarks: number[]
  readonly eMarks: number[]
  readonly tShift: number[]
  readonly sCount: number[]
  readonly blkIndent: number
  line: number
  getLines(begin: number, end: number, indent: number, keepLastBreak: boolean): string
  push(type: string, tag: string, nesting: number): SyntaxToken
}

interface SyntaxToken {
  content: string
  markup: string
  raw?: string
  map: [number, number] | null
}

/** Formulas stand between "$", "$$", "\(" and "\)", or "\[" and "\]". A price isn't one. */
export function addFormulas(markdown: MarkdownIt): void {
  markdown.inline.ruler.before('escape', 'formula', readInlineFormula)
  markdown.block.ruler.before('lheading', 'formula_block', readFormulaBlock, {
    alt: ['paragraph', 'reference', 'blockquote', 'list'],
  })
}

/** Looking further for the end of each formula that has none would take forever in some texts. */
const MAX_CHARACTERS = 2000
const MAX_LINES = 200

const CLOSING: Record<string, string> = { $$: '$$', $: '$', '\\(': '\\)', '\\[': '\\]' }

function readInlineFormula(state: InlineState, silent: boolean): boolean {
  const { src, pos, posMax } = state
  const opening = openingAt(src, pos)
  if (!opening) return false
  const closing = CLOSING[opening]!
  const begin = pos + opening.length
  const end = findUnescaped(src, closing, begin, Math.min(posMax, begin + MAX_CHARACTERS))
  const content = src.slice(begin, end)
  if (end === -1 || !content.trim()) return false
  // "$5 or $6", "$5-$10"
  if (opening === '$' && (/^\s|\s$/.test(content) || /\w/.test(src.charAt(end + 1)))) return false
  if (!silent) {
    const token = state.push('math_inline', 'math', 0)
    token.content = content.trim()
    token.markup = opening
    token.raw = src.slice(pos, end + closing.length)
  }
  state.pos = end + closing.length
  return true
}

/** A formula that has its lines to itself. */
function readFormulaBlock(state: BlockState, startLine: number, endLine: number, silent: boolean): boolean {
  const begin = state.bMarks[startLine]! + state.tShift[startLine]!
  const opening = openingAt(state.src, begin)
  if (opening !== '$$' && opening !== '\\[') return false
  if (state.sCount[startLine]! - state.blkIndent >= 4) return false
  const closing = CLOSING[opening]!
  const lastLine = Math.min(endLine, startLine + MAX_LINES)
  for (let line = startLine; line < lastLine; line++) {
    if (line > startLine && state.sCount[line]! < state.blkIndent) return false
    const lineBegin = line === startLine ? begin + opening.length : state.bMarks[line]!
    const text = state.src.slice(lineBegin, state.eMarks[line]).trimEnd()
    const end = text.indexOf(closing)
    if (end === -1) continue
    if (end !== text.length - closing.length) return false
    if (silent) return true
    const raw = state.getLines(startLine, line + 1, state.blkIndent, false).trim()
    const token = state.push('math_block', 'math', 0)
    token.content = raw.slice(opening.length, -closing.length).trim()
    token.markup = opening
    token.raw = raw
    token.map = [startLine, line + 1]
    state.line = line + 1
    return true
  }
  return false
}

function openingAt(text: string, position: number): string | undefined {
  return Object.keys(CLOSING).find((opening) => text.startsWith(opening, position))
}

function findUnescaped(text: string, mark: string, from: number, limit: number): number {
  const searched = text.slice(0, limit)
  for (let at = searched.indexOf(mark, from); at !== -1; at = searched.indexOf(mark, at + 1)) {
    if (mark.startsWith('\\') || searched[at - 1] !== '\\') return at
  }
  return -1
}
