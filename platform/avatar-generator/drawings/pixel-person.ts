/*
 * Turns pictures made of letters into coloured squares. The picked colour row, skin and hair fill
 * a table from letter to colour, and four sprites are stacked with the body at the bottom and hair
 * on top. Each sprite is painted on its own, and its dots paint nothing, so the layer below shows
 * through.
 */
import * as colours from '../colours.ts'
import type { Choose } from '../seeded-choice.ts'
import { SIDE, area, ground } from '../shapes.ts'
import { CLOTHES, FACES, HAIRSTYLES, PERSON, type Sprite } from './pixel-sprites.ts'

const { PAPER, INK, MARIGOLD, CORAL, AZURITE, VERDIGRIS, VERDIGRIS_DEEP, VERDIGRIS_LIGHT } = colours

/** A person in twelve by twelve squares: two pixels each at the smallest size. */
export function drawPixelPerson(choose: Choose): string {
  const { back, cloth, accent, hairs } = choose('colours', [
    { back: colours.PALE_VERDIGRIS, cloth: VERDIGRIS, accent: CORAL, hairs: colours.HAIRS },
    { back: colours.PALE_AZURITE, cloth: AZURITE, accent: MARIGOLD, hairs: colours.HAIRS },
    { back: MARIGOLD, cloth: VERDIGRIS_DEEP, accent: AZURITE, hairs: colours.DARK_HAIRS },
    { back: VERDIGRIS_LIGHT, cloth: PAPER, accent: MARIGOLD, hairs: colours.HAIRS },
    { back: colours.PALE_CORAL, cloth: CORAL, accent: VERDIGRIS, hairs: colours.HAIRS },
    { back: AZURITE, cloth: MARIGOLD, accent: CORAL, hairs: colours.HAIRS },
    { back: VERDIGRIS, cloth: colours.PALE_MARIGOLD, accent: MARIGOLD, hairs: colours.HAIRS },
  ])
  const { skin, shade } = choose('skin', colours.SKINS)
  const hair = choose('hair colour', hairs)
  // A letter used in a sprite needs an entry here, or its squares get an empty colour.
  const inks = { S: skin, N: shade, E: INK, H: hair, C: cloth, A: accent, P: PAPER }
  // The order matters: hair comes after the face, so that a fringe or beard covers what lies
  // beneath.
  const layers = [PERSON, choose('clothes', CLOTHES), choose('face', FACES), choose('hair', HAIRSTYLES)]
  return ground(back) + layers.map((layer) => paint(layer, inks)).join('')
}

const CELL = SIDE / 12

/** One path for each run of equal squares. */
function paint({ top, rows }: Sprite, inks: Record<string, string>): string {
  // Finds stretches of one repeated capital and skips dots. The row ..SSESSESS.. gives five runs,
  // starting in columns 2, 4, 5, 7 and 8. Top is added to the row's number, so row 3 of a sprite
  // with top 2 lands in row 5.
  const runs = rows.flatMap((row, y) =>
    [...row.matchAll(/([A-Z])\1*/g)].map(({ 0: run, index }) => ({ run, x: index * CELL, y: (top + y) * CELL })),
  )
  // Drawing a run as one rectangle leaves no seams between equal squares in a row, and makes the
  // document shorter.
  return runs
    .map(({ run, x, y }) => area(inks[run.charAt(0)] ?? '', `M${x} ${y}h${run.length * CELL}v${CELL}H${x}z`))
    .join('')
}
