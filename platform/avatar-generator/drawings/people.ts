/*
 * Draws head and shoulders for several avatar styles, which differ in the paints and headdress
 * they hand in. A headdress is a pair of painters, one run before the body and one after the face,
 * so hair can lie on both sides of the head. Shapes are kept as path data, because piece needs the
 * same outline twice, for the fill and for the pen line. Coordinates are absolute and shared:
 * hair, hats, beards and glasses are cut to fit the one head in drawPerson.
 */
import type { Choose } from '../seeded-choice.ts'
import { area, disc, stroke } from '../shapes.ts'

/** What a person is painted with. */
export interface Paints {
  skin: string
  /**
   * Colours the neck and the nose, so it has to stand out from the skin.
   */
  shade: string
  hair: string
  cloth: string
  trim: string
  /**
   * Used for eyes, mouth and glasses, and for the pen line where there is one.
   */
  ink: string
  /**
   * Left out, the face gets no cheeks.
   */
  cheeks?: string
  /** Width of the pen line around every piece; 0 draws none. */
  outline: number
}

/** A head of hair, or what is worn over it. */
export interface Headdress {
  /**
   * Painted before the neck and shoulders, so they cover it. Left out when nothing shows behind
   * the head.
   */
  behind?(paints: Paints): string
  /**
   * Painted over the finished face, so its path must leave the eyes free.
   */
  before(paints: Paints): string
}

/** Head and shoulders. The eyes are large and the lines thick enough for 24 pixels. */
export function drawPerson(choose: Choose, paints: Paints, headdress: Headdress): string {
  const { skin, shade, cloth, ink, cheeks } = paints
  // Later pieces cover earlier ones. The shirt hides the foot of the neck, the head hides the
  // inner half of each ear, and a beard hides the mouth. Glasses come last so that hair doesn't
  // cover them.
  return [
    headdress.behind?.(paints) ?? '',
    piece(paints, shade, 'M38 64h20v26H38z'),
    piece(paints, cloth, 'M8 99C8 84 20 79 37 77C40 88 56 88 59 77C76 79 88 84 88 99z'),
    choose('clothes', CLOTHES)(paints),
    piece(paints, skin, circle(25, 48, 6)),
    piece(paints, skin, circle(71, 48, 6)),
    piece(paints, skin, 'M25 42C25 26 35 18 48 18S71 26 71 42V50C71 64 61 73 48 73S25 64 25 50z'),
    cheeks ? disc(cheeks, 32, 57, 4.5) + disc(cheeks, 64, 57, 4.5) : '',
    choose('eyes', EYES)(ink),
    choose('nose', NOSES)(shade),
    choose('mouth', MOUTHS)(ink),
    headdress.before(paints),
    choose('glasses', [noGlasses, noGlasses, noGlasses, glasses])(ink),
  ].join('')
}

/** One piece of cut paper, with the pen line around it if there is one. */
function piece({ ink, outline }: Paints, colour: string, d: string): string {
  // The line follows the fill, which would otherwise cover the inner half of its width.
  return area(colour, d) + (outline ? stroke(ink, outline, d) : '')
}

function circle(x: number, y: number, radius: number): string {
  // Two half turns, as a single SVG arc can't end where it began. For 25, 48 and 6 the path starts
  // at 19 48, goes 12 to the right and then 12 back.
  return `M${x - radius} ${y}a${radius} ${radius} 0 1 0 ${2 * radius} 0a${radius} ${radius} 0 1 0-${2 * radius} 0z`
}

function hair(...pieces: string[]): (paints: Paints) => string {
  // Paints are taken later than shapes, so the lists below can be built once and serve every
  // person. Each shape becomes a piece with its own outline.
  return (paints) => pieces.map((d) => piece(paints, paints.hair, d)).join('')
}

/**
 * These caps of hair run over the top of the head from left to right and come back along the
 * hairline, which leaves the face open.
 */
const CROP = 'M22 46C18 24 31 11 48 11S78 24 74 46L70 44C71 36 67 31 61 29C51 33 39 33 33 29C28 32 26 37 26 44z'
const PARTED = 'M22 48C17 24 31 11 50 11S79 24 74 48L70 45C70 37 66 32 61 28C51 36 37 39 27 37L26 45z'
const QUIFF =
  'M23 44C19 32 22 22 28 19C27 8 50 2 70 9C80 14 78 30 73 44L70 42C70 34 66 29 61 27' +
  'C49 31 38 29 32 26C28 30 27 36 26 42z'
const SHAVEN = 'M25 43C23 25 34 16 48 16S73 25 71 43C69 32 64 27 57 27H39C32 27 27 32 25 43z'
const BEARD = 'M25 49C27 57 33 58 39 57C44 55 52 55 57 57C63 58 69 57 71 49C74 68 62 78 48 78S22 68 25 49z'

/** Long hair lies behind the neck and beside the face; the hairline runs from the right cheek to the left. */
const BEHIND_BOB = 'M18 42C16 20 30 10 48 10S80 20 78 42V62C78 71 74 74 69 74H27C22 74 18 71 18 62z'
const BEHIND_LONG = 'M18 42C16 20 30 10 48 10S80 20 78 42L81 90H15z'
/**
 * The hairline is put in where the path stands at 69 74. It must begin with a V that climbs the
 * right cheek and end at x 27, from where the path drops down the left side.
 */
const bob = (hairline: string) =>
  `M18 62C14 24 30 11 48 11S82 24 78 62C78 71 74 74 69 74${hairline}V74C22 74 18 71 18 62z`
/**
 * Takes the same hairlines as the bob, but enters and leaves them at y 99, the hem of the shirt.
 */
const long = (hairline: string) => `M18 62C14 24 30 11 48 11S82 24 78 62L82 99H69${hairline}V99H14z`
const FRINGE = 'V37C60 41 36 41 27 37'
const SWEPT = 'V46C69 37 66 32 61 28C51 36 37 39 27 38'
const CURTAINS = 'V50C69 38 56 35 48 23C40 35 27 38 27 50'

function bearded(style: string): (paints: Paints) => string {
  return (paints) => {
    // The beard covers the mouth drawn earlier, so a new smile goes on top. It is skin coloured,
    // unless the hair has that very colour and the smile would vanish; then it is ink.
    const smile = paints.hair === paints.skin ? paints.ink : paints.skin
    return hair(BEARD, style)(paints) + stroke(smile, 3.5, 'M42 63q6 4 12 0')
  }
}

/**
 * Built while the module loads, so the path constants, bob and long must stand above it. Function
 * declarations such as hair and circle may stand anywhere.
 */
export const HAIRSTYLES: [Headdress, ...Headdress[]] = [
  { before: hair(CROP) },
  { before: hair(PARTED) },
  { before: hair(QUIFF) },
  { before: hair(SHAVEN) },
  { before: bearded(CROP) },
  { before: bearded(QUIFF) },
  { before: bearded(SHAVEN) },
  { behind: hair(BEHIND_BOB), before: hair(bob(FRINGE)) },
  { behind: hair(BEHIND_BOB), before: hair(bob(SWEPT)) },
  { behind: hair(BEHIND_LONG), before: hair(long(CURTAINS)) },
  { behind: hair(BEHIND_LONG), before: hair(long(SWEPT)) },
  { behind: hair(circle(48, 10, 10)), before: hair(CROP) },
  { behind: hair(circle(20, 21, 12), circle(76, 21, 12)), before: hair(PARTED) },
  { behind: hair(circle(48, 36, 34)), before: hair(CROP) },
  { behind: hair('M66 18C92 12 96 42 84 70C80 58 76 46 68 42z'), before: hair(PARTED) },
]

/**
 * The hat painters further down are named here before their place in the module. That works
 * because they are function declarations; as constants they would fail at load.
 */
export const HATS: [Headdress, ...Headdress[]] = [
  { before: beanie },
  { behind: hair(BEHIND_BOB), before: beanie },
  { before: cap },
  { behind: hair(BEHIND_LONG), before: sunHat },
  { before: sunHat },
  { behind: hood, before: hoodRim },
  {
    behind: hair(BEHIND_LONG),
    // Long hair first, then a band of trim across the forehead on top of it.
    before: (paints) =>
      hair(long(CURTAINS))(paints) + piece(paints, paints.trim, 'M20 36C34 27 62 27 76 36L75 27C62 17 34 17 21 27z'),
  },
]

/**
 * The bobble comes first, so the cap hides its lower part, and the turned-up rim then covers the
 * cap's lower edge.
 */
function beanie(paints: Paints): string {
  return (
    piece(paints, paints.trim, circle(48, 8, 6)) +
    piece(paints, paints.cloth, 'M23 34C23 18 33 9 48 9S73 18 73 34z') +
    piece(paints, paints.trim, 'M25 28h46a5 5 0 0 1 0 11H25a5 5 0 0 1 0-11z')
  )
}

/**
 * Two tufts of hair go down first and stick out below the cap at both temples.
 */
function cap(paints: Paints): string {
  return (
    hair('M22 32h7v16h-5z', 'M67 32h7l-2 16h-5z')(paints) +
    piece(paints, paints.cloth, 'M21 35C21 18 32 9 48 9S75 18 75 35z') +
    piece(paints, paints.trim, 'M44 29h42a4 4 0 0 1 0 8H44z')
  )
}

function sunHat(paints: Paints): string {
  return (
    piece(paints, paints.cloth, 'M28 30C28 12 36 6 48 6S68 12 68 30z') +
    piece(paints, paints.trim, 'M28 21h40v10H28z') +
    piece(paints, paints.cloth, 'M11 28h74a4 4 0 0 1 0 8H11a4 4 0 0 1 0-8z')
  )
}

function hood(paints: Paints): string {
  return piece(paints, paints.trim, 'M15 54C11 22 28 5 48 5S85 22 81 54C81 74 74 84 64 90H32C22 84 15 74 15 54z')
}

function hoodRim(paints: Paints): string {
  const opening = 'M27 50C27 64 36 72 48 72S69 64 69 50C69 34 60 27 48 27S27 34 27 50z'
  // The opening runs the other way round than the outer edge. Under SVG's usual nonzero fill rule
  // that makes it a hole; drawn in the same direction it would be filled and hide the face.
  return piece(paints, paints.trim, `M15 54C11 22 28 5 48 5S85 22 81 54C80 74 66 84 48 84S16 74 15 54z${opening}`)
}

type Feature = (ink: string) => string

const EYES: [Feature, ...Feature[]] = [
  (ink) => disc(ink, 38, 48, 3.6) + disc(ink, 58, 48, 3.6),
  (ink) => disc(ink, 38, 49, 3.6) + disc(ink, 58, 49, 3.6) + stroke(ink, 2.5, 'M33 41q5-3 9 0M54 41q5-3 9 0'),
  (ink) => stroke(ink, 3.5, 'M33 50q5-7 10 0M53 50q5-7 10 0'),
]

const NOSES: [Feature, ...Feature[]] = [
  (shade) => stroke(shade, 3, 'M48 50v6h-3'),
  (shade) => stroke(shade, 3, 'M45 56q3 2 6 0'),
]

/**
 * The mouths stay between y 62 and 68, within the part of the chin that a beard covers.
 */
const MOUTHS: [Feature, ...Feature[]] = [
  (ink) => stroke(ink, 3, 'M41 63q7 5 14 0'),
  (ink) => stroke(ink, 3, 'M44 64q4 2 8 0'),
  (ink) => area(ink, 'M41 62h14a7 6 0 0 1-14 0z'),
]

/**
 * Stands three times in the list of four, so glasses hold one place in four.
 */
const noGlasses: Feature = () => ''
/**
 * The rings are centred on 38 48 and 58 48, where the eyes are.
 */
const glasses: Feature = (ink) =>
  stroke(ink, 2.5, 'M46 48a8 8 0 1 0-16 0a8 8 0 1 0 16 0q2-2 4 0a8 8 0 1 0 16 0a8 8 0 1 0-16 0')

/**
 * Details laid over the plain shirt: none, a collar or a stripe. They come before the head, which
 * covers what reaches under the chin.
 */
const CLOTHES: [(paints: Paints) => string, ...((paints: Paints) => string)[]] = [
  () => '',
  (paints) => piece(paints, paints.trim, 'M30 78L42 95L48 87L54 95L66 78L59 76C56 87 40 87 37 76z'),
  ({ trim }) => stroke(trim, 4.5, 'M13 91h70'),
]
