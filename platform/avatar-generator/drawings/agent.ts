/*
 * Builds a round paper face with a folded corner, a pair of eyes, a mouth and perhaps something
 * worn. The picks return small drawing functions, which run while the string is put together. SVG
 * paints in the order of that string, so the ground comes first and the worn thing last. The parts
 * below share fixed coordinates: the face is centred near x 49, with the eyes around x 36 and 62,
 * so a moved eye needs the glasses moved too.
 */
import * as colours from '../colours.ts'
import type { Choose } from '../seeded-choice.ts'
import { area, box, disc, ground, stroke } from '../shapes.ts'

const { PAPER, INK, MARIGOLD, CORAL, AZURITE, VERDIGRIS, VERDIGRIS_DEEP, MINT } = colours

/** An agent is the product's mark come to life: a round sheet with a folded corner and a face. */
export function drawAgent(choose: Choose): string {
  const { back, fold, extra } = choose('colours', [
    { back: VERDIGRIS_DEEP, fold: MARIGOLD, extra: MINT },
    { back: VERDIGRIS, fold: MARIGOLD, extra: INK },
    { back: AZURITE, fold: MARIGOLD, extra: CORAL },
    { back: MARIGOLD, fold: VERDIGRIS, extra: VERDIGRIS_DEEP },
    { back: CORAL, fold: VERDIGRIS_DEEP, extra: AZURITE },
    { back: MINT, fold: CORAL, extra: VERDIGRIS_DEEP },
    { back: colours.PALE_AZURITE, fold: CORAL, extra: AZURITE },
  ])
  // Worn things lie over the finished face and take the third colour of the row; nothing ignores
  // it and returns an empty string.
  const wears = choose('wears', [nothing, headphones, feather, cap, sprout, glasses, beret, bow])
  // The doubled entry gives plain eyes two of six places in the list.
  const eyes = choose('eyes', [openEyes, openEyes, tallEyes, smilingEyes, sidewaysEyes, winkingEyes])
  const mouth = choose('mouth', [smile, smallSmile, openMouth])
  // A left half circle, then a straight cut from 59 84 up to 80 63 where the lower right corner is
  // missing.
  const sheet = area(PAPER, 'M48 20a32 32 0 0 0 0 64h11l21-21V52A32 32 0 0 0 48 20z')
  // Closes along the same diagonal from 80 63 to 59 84, so the fold fills up to the cut in the
  // sheet without a gap.
  const corner = area(fold, 'M59 84V70a7 7 0 0 1 7-7h14z')
  return ground(back) + sheet + corner + eyes() + mouth() + wears(extra)
}

const nothing = () => ''
/**
 * The band ends at x 15 and 81, and each pad is 12 wide and centred on one of those ends.
 */
const headphones = (colour: string) =>
  stroke(colour, 6, 'M15 50a33 33 0 0 1 66 0') + box(colour, 9, 44, 12, 22, 6) + box(colour, 75, 44, 12, 22, 6)
const feather = (colour: string) =>
  area(colour, 'M60 36C56 18 66 3 88 2C91 16 84 32 66 33z') + stroke(PAPER, 2.5, 'M62 34L80 11')
const cap = (colour: string) => area(colour, 'M17 36C18 20 32 11 48 11S78 20 79 36z') + box(colour, 46, 29, 45, 7, 3.5)
const sprout = (colour: string) =>
  stroke(colour, 4, 'M48 22V12') +
  area(colour, 'M48 15C48 6 41 3 32 4C33 12 39 16 48 15z') +
  area(colour, 'M48 13C49 5 55 2 63 3C62 10 57 14 48 13z')
/**
 * Both rings are centred on the open eyes, at 36 48 and 62 48, with a small bridge from 46 to 52.
 */
const glasses = (colour: string) =>
  stroke(colour, 4, 'M46 48a10 10 0 1 0-20 0a10 10 0 1 0 20 0q3-3 6 0a10 10 0 1 0 20 0a10 10 0 1 0-20 0')
const beret = (colour: string) =>
  area(colour, 'M16 34C14 18 34 10 52 11C72 12 84 22 80 32C64 26 34 26 16 34z') + stroke(colour, 4, 'M52 12l3-6')
const bow = (colour: string) => area(colour, 'M60 22L44 13v19zM60 22l16-9v19z') + disc(colour, 60, 22, 5)

const openEyes = () => disc(INK, 36, 48, 4.8) + disc(INK, 62, 48, 4.8)
const tallEyes = () => box(INK, 32, 40, 8, 15, 4) + box(INK, 58, 40, 8, 15, 4)
const smilingEyes = () => stroke(INK, 4.5, 'M30 51q6-9 12 0M56 51q6-9 12 0')
/**
 * The open eyes moved 5 to the right and 1 up.
 */
const sidewaysEyes = () => disc(INK, 41, 47, 4.8) + disc(INK, 67, 47, 4.8)
const winkingEyes = () => disc(INK, 36, 48, 4.8) + stroke(INK, 4.5, 'M56 50q6-5 12 0')

const smile = () => stroke(INK, 4.5, 'M40 63q9 8 18 0')
const smallSmile = () => stroke(INK, 4.5, 'M44 64q5 4 10 0')
const openMouth = () => area(INK, 'M40 62h18a9 9 0 0 1-18 0z')
