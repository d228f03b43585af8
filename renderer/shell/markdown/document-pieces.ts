import { splitBlocks, type MarkdownBlock } from './markdown-blocks.ts'

/** A part of a long text that is drawn by itself. */
export interface DocumentPiece {
  readonly blocks: readonly MarkdownBlock[]
}

/**
 * Cuts a text that grows. Only its last piece changes, so a page that draws the pieces one by one has little to do for
 * each new word, however long the text is.
 */
export function createPieceCutter(): (content: string) => DocumentPiece[] {
  let settled: DocumentPiece[] = []
  let settledText = ''

  return (content) => {
    if (!content.startsWith(settledText)) {
      settled = []
      settledText = ''
    }
    const { blocks, definesReferences } = splitBlocks(content.slice(settledText.length))
    if (definesReferences) {
      settled = []
      settledText = ''
      return [{ blocks: [{ text: content, isHeading: false }] }]
    }
    let piece: MarkdownBlock[] = []
    let length = 0
    for (const [index, block] of blocks.entries()) {
      // What the last block is may still change with its next characters.
      const mayCut = index < blocks.length - 1 && length >= (block.isHeading ? MIN_LENGTH : GREATEST_LENGTH)
      if (mayCut) {
        settled = [...settled, { blocks: piece }]
        settledText += piece.map(({ text }) => text).join('')
        piece = []
        length = 0
      }
      piece.push(block)
      length += block.text.length
    }
    return [...settled, { blocks: piece }]
  }
}

/** Whether the next piece is about to begin. */
export function isHalfFull({ blocks }: DocumentPiece): boolean {
  return blocks.reduce((length, { text }) => length + text.length, 0) > MIN_LENGTH / 2
}

/** A piece ends before the first heading beyond this length, where nobody can see the cut, */
const MIN_LENGTH = 5000
/** or before whatever else begins beyond this one. */
const GREATEST_LENGTH = 8000
