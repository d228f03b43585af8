import { RIGHT_TO_LEFT } from '@quillstead/office-package/text-direction'
import bidiFactory, { type Bidi } from 'bidi-js'

/** At the beginning of a line they say in which direction its paragraph runs, and are never seen. */
export const FROM_RIGHT = '\u200f'
export const FROM_LEFT = '\u200e'

export interface LinePiece {
  text: string
}

let bidi: Bidi | undefined

/** The pieces of a line from left to right, by Unicode's rules; each then runs in one direction. */
export function inOrderOfPlaces<Piece extends LinePiece>(
  pieces: readonly Piece[],
): (Piece & { isFromRight: boolean })[] {
  const line = pieces.map(({ text }) => text).join('')
  if (!RIGHT_TO_LEFT.test(line) && !line.startsWith(FROM_RIGHT)) {
    return pieces.map((piece) => ({ ...piece, isFromRight: false }))
  }
  bidi ??= bidiFactory()
  const { levels } = bidi.getEmbeddingLevels(line)
  let ordered = cutWhereLevelsChange(pieces, levels)
  const highest = Math.max(...ordered.map(({ level }) => level))
  for (let level = highest; level > 0; level -= 1) ordered = withTurnedRows(ordered, level)
  return ordered.map(({ piece, level }) => ({ ...piece, isFromRight: level % 2 === 1 }))
}

interface Levelled<Piece> {
  piece: Piece
  /** How deep it lies in texts of another direction. Odd ones run from the right. */
  level: number
}

function cutWhereLevelsChange<Piece extends LinePiece>(
  pieces: readonly Piece[],
  levels: Uint8Array,
): Levelled<Piece>[] {
  let position = 0
  return pieces.flatMap((piece) => {
    const parts: Levelled<Piece>[] = []
    for (const sign of piece.text) {
      const level = levels[position]!
      const last = parts.at(-1)
      if (last?.level === level) last.piece.text += sign
      else parts.push({ piece: { ...piece, text: sign }, level })
      position += sign.length
    }
    return parts
  })
}

/** What stands together at this level or deeper comes in the other order. */
function withTurnedRows<Piece>(pieces: readonly Levelled<Piece>[], least: number): Levelled<Piece>[] {
  const ordered: Levelled<Piece>[] = []
  let end = 0
  for (const piece of pieces) {
    if (piece.level >= least) ordered.splice(end, 0, piece)
    else end = ordered.push(piece)
  }
  return ordered
}
