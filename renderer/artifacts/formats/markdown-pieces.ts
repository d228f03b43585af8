export interface MarkdownPiece {
  text: string
  /** Where it begins: lines count from 0. */
  offset: number
  line: number
}

const MIN_LENGTH = 16_000
const FENCE = /^\s*(`{3,}|~{3,}|\${2,})(.*)$/
/** After an empty line, such a line ends every list and quotation. */
const FRESH_START = /^[\p{L}#]/u

/**
 * Parsing takes longer than twice as long for a text that is twice as long. Each piece has the blocks that it has in the
 * whole text, but references only find what is in their own piece.
 */
export function splitMarkdown(text: string): MarkdownPiece[] {
  const pieces: MarkdownPiece[] = []
  let start = { offset: 0, line: 0 }
  let offset = 0
  let fence = ''
  let isAfterEmpty = false
  for (const [line, content] of text.split('\n').entries()) {
    if (isAfterEmpty && !fence && offset - start.offset >= MIN_LENGTH && FRESH_START.test(content)) {
      pieces.push({ ...start, text: text.slice(start.offset, offset) })
      start = { offset, line }
    }
    const [, marks = '', behind = ''] = FENCE.exec(content) ?? []
    if (!fence) fence = marks
    else if (marks.startsWith(fence) && !behind.trim()) fence = ''
    isAfterEmpty = !content.trim()
    offset += content.length + 1
  }
  return [...pieces, { ...start, text: text.slice(start.offset) }]
}
