import { RIGHT_TO_LEFT } from '@quillstead/office-package/text-direction'

/** Blocks that begin with an Arabic or Hebrew letter run from right to left, as browsers show them with `dir="auto"`. */
export function withDirections(html: string): string {
  const pieces = html.split(/(<[^>]*>)/)
  /** The open blocks that have had no letter yet. */
  let waiting: number[] = []
  for (const [index, piece] of pieces.entries()) {
    if (BLOCK.test(piece)) waiting.push(index)
    else if (END_OF_BLOCK.test(piece)) waiting.pop()
    else if (!piece.startsWith('<')) {
      const [letter] = /\p{L}/u.exec(piece.replace(/&#?\w+;/g, '')) ?? []
      if (!letter) continue
      if (RIGHT_TO_LEFT.test(letter))
        for (const block of waiting) pieces[block] = pieces[block]!.replace(BLOCK, '$& dir="rtl"')
      waiting = []
    }
  }
  return pieces.join('')
}

const BLOCK = /^<(?:p|div|h[1-6]|ul|ol|li|table|blockquote)\b(?!.*\sdir=)/is
const END_OF_BLOCK = /^<\/(?:p|div|h[1-6]|ul|ol|li|table|blockquote)\b/i
