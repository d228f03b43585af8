/*
 * Draws the shared person in ink and paper, with colour left to the ground, the cloth and the
 * cheeks. The result is then enlarged over the ground.
 */
import * as colours from '../colours.ts'
import type { Choose } from '../seeded-choice.ts'
import { ground } from '../shapes.ts'
import { drawPerson, HAIRSTYLES } from './people.ts'

const { PAPER, INK, PALE_CORAL: cheeks } = colours
const SHADE = '#cfd6d2'

/** A face close up, in ink on tinted paper. */
export function drawPortrait(choose: Choose): string {
  const { back, cloth } = choose('colours', [
    { back: colours.PALE_VERDIGRIS, cloth: colours.VERDIGRIS },
    { back: colours.PALE_MARIGOLD, cloth: colours.MARIGOLD },
    { back: colours.PALE_AZURITE, cloth: colours.AZURITE },
    { back: colours.PALE_CORAL, cloth: colours.CORAL },
    { back: colours.MINT, cloth: colours.VERDIGRIS_DEEP },
  ])
  // Hair is ink and skin is paper, so a bearded smile comes out in paper. The trim is paper too.
  const paints = { skin: PAPER, shade: SHADE, hair: INK, cloth, trim: PAPER, ink: INK, cheeks, outline: 0 }
  const person = drawPerson(choose, paints, choose('hair', HAIRSTYLES))
  // Scaling comes before the move: x 48 becomes 55.68 and then 47.68, so the head stays near the
  // middle while the shoulders run out of the picture.
  return `${ground(back)}<g transform="translate(-8 -4) scale(1.160)">${person}</g>`
}
