/*
 * Builds an SVG fragment: a coloured ground first, then the person on top of it, in paper and ink.
 * Choices hang on their feature names, so renaming one redraws existing seeds.
 */
import * as colours from '../colours.ts'
import type { Choose } from '../seeded-choice.ts'
import { ground } from '../shapes.ts'
import { drawPerson, HAIRSTYLES } from './people.ts'

const { PAPER, INK } = colours

/** A person sketched with a thick pen, before one colour. */
export function drawSketch(choose: Choose): string {
  const back = choose('colour', [
    colours.MARIGOLD,
    colours.MINT,
    colours.CORAL,
    colours.PALE_AZURITE,
    colours.VERDIGRIS_LIGHT,
    colours.PALE_MARIGOLD,
  ])
  const { cloth, trim } = choose('cloth', [
    { cloth: PAPER, trim: INK },
    { cloth: INK, trim: PAPER },
  ])
  // Repeats act as weights: about three seeds in four get INK.
  const hair = choose('hair colour', [INK, INK, INK, PAPER])
  const paints = { skin: PAPER, shade: INK, hair, cloth, trim, ink: INK, outline: 3 }
  return ground(back) + drawPerson(choose, paints, choose('hair', HAIRSTYLES))
}
