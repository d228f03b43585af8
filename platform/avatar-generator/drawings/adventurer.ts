/*
 * Draws a coloured figure by picking its paints and headdress, then leaves the shapes to
 * drawPerson. The colour row comes first because it also decides which hair colours are on offer.
 */
import * as colours from '../colours.ts'
import type { Choose } from '../seeded-choice.ts'
import { ground } from '../shapes.ts'
import { drawPerson, HAIRSTYLES, HATS } from './people.ts'

const { MARIGOLD, CORAL, AZURITE, VERDIGRIS, VERDIGRIS_DEEP, MINT, PAPER } = colours

/** Somebody on the road, in full colour. */
export function drawAdventurer(choose: Choose): string {
  const { back, cloth, trim, hairs } = choose('colours', [
    { back: VERDIGRIS, cloth: MARIGOLD, trim: PAPER, hairs: colours.HAIRS },
    { back: MARIGOLD, cloth: VERDIGRIS_DEEP, trim: CORAL, hairs: colours.DARK_HAIRS },
    { back: AZURITE, cloth: CORAL, trim: colours.PALE_MARIGOLD, hairs: colours.HAIRS },
    { back: MINT, cloth: AZURITE, trim: MARIGOLD, hairs: colours.HAIRS },
    { back: CORAL, cloth: AZURITE, trim: colours.PALE_CORAL, hairs: colours.DARK_HAIRS },
    { back: colours.PALE_AZURITE, cloth: VERDIGRIS, trim: MARIGOLD, hairs: colours.HAIRS },
  ])
  // One hat and one hairstyle are picked first, then one of those two. Hats so hold one of two
  // places in the last pick, though their list has 7 entries against 15.
  const headdress = choose('head', [choose('hat', HATS), choose('hair', HAIRSTYLES)])
  const { skin, shade } = choose('skin', colours.SKINS)
  const hair = choose('hair colour', hairs)
  return ground(back) + drawPerson(choose, { skin, shade, hair, cloth, trim, ink: colours.INK, outline: 0 }, headdress)
}
