/*
 * Puts a robot together from parts picked one by one: antenna, head, ears, eyes and mouth, on a
 * fixed neck and body. The picks return drawing functions that are given the row's metal and trim
 * where they need them. What makes the parts interchangeable is a common frame: each head reaches
 * from y 23 to 73, and eyes and mouths stay inside it. The order of painting hides the joints.
 */
import * as colours from '../colours.ts'
import type { Choose } from '../seeded-choice.ts'
import { area, box, disc, ground, stroke } from '../shapes.ts'

const { PAPER, INK, MARIGOLD, CORAL, AZURITE, VERDIGRIS, VERDIGRIS_DEEP, VERDIGRIS_LIGHT, MINT } = colours

/** A robot's head and shoulders on a pale ground. */
export function drawRobot(choose: Choose): string {
  const { back, metal, trim } = choose('colours', [
    { back: colours.PALE_VERDIGRIS, metal: VERDIGRIS, trim: MARIGOLD },
    { back: colours.PALE_MARIGOLD, metal: VERDIGRIS_DEEP, trim: CORAL },
    { back: colours.PALE_AZURITE, metal: AZURITE, trim: CORAL },
    { back: colours.PALE_CORAL, metal: CORAL, trim: VERDIGRIS_DEEP },
    { back: colours.SAND, metal: MARIGOLD, trim: AZURITE },
    { back: MINT, metal: VERDIGRIS_DEEP, trim: MARIGOLD },
    { back: colours.PALE_AZURITE, metal: VERDIGRIS_LIGHT, trim: INK },
  ])
  const antenna = choose('antenna', [ballAntenna, twoAntennas, dishAntenna, finAntenna, lampAntenna])
  const head = choose('head', [squareHead, roundHead, domeHead, wideHead])
  const ears = choose('ears', [bolts, discs, noEars])
  const eyes = choose('eyes', [twoLamps, visor, oneEye, squareLamps, smilingLamps])
  const mouth = choose('mouth', [grille, smileSlot, dots, grin])
  // Runs from y 70 to 84, so the head covers its upper end and the body, which starts at 80, its
  // lower one.
  const neck = box(trim, 40, 70, 16, 14)
  const body = area(metal, 'M14 96a18 18 0 0 1 18-16h32a18 18 0 0 1 18 16z') + disc(trim, 48, 90, 4)
  // Antenna and ears go before the head, which hides their inner ends. Eyes and mouth must follow
  // it, or the metal would cover them.
  return ground(back) + neck + body + antenna(metal, trim) + ears(trim) + head(metal) + eyes() + mouth()
}

const ballAntenna = (metal: string, trim: string) => stroke(metal, 4, 'M48 24V12') + disc(trim, 48, 11, 5.5)
const twoAntennas = (metal: string, trim: string) =>
  stroke(metal, 4, 'M36 26L29 12M60 26l7-14') + disc(trim, 29, 11, 4.5) + disc(trim, 67, 11, 4.5)
const dishAntenna = (metal: string, trim: string) =>
  stroke(metal, 4, 'M60 24v-8') + area(trim, 'M48 8h24a12 10 0 0 1-24 0z')
/**
 * Has no use for the metal, but keeps its place, since antennas are called with metal first and
 * trim second.
 */
const finAntenna = (_metal: string, trim: string) => area(trim, 'M40 26V16a8 8 0 0 1 16 0v10z')
const lampAntenna = (metal: string, trim: string) =>
  area(trim, 'M38 22a10 10 0 0 1 20 0z') + box(metal, 34, 19, 28, 6, 3)

/**
 * The same box as the round head; only the corner radius differs, 12 against 25.
 */
const squareHead = (metal: string) => box(metal, 21, 23, 54, 50, 12)
const roundHead = (metal: string) => box(metal, 21, 23, 54, 50, 25)
/**
 * Half a circle of radius 27 on straight sides, from y 23 at the top to 73 at the bottom like the
 * boxes.
 */
const domeHead = (metal: string) => area(metal, 'M21 50a27 27 0 0 1 54 0v15a8 8 0 0 1-8 8H29a8 8 0 0 1-8-8z')
const wideHead = (metal: string) => area(metal, 'M29 23h38l10 42a7 7 0 0 1-7 8H26a7 7 0 0 1-7-8z')

/**
 * A single bar from x 13 to 83 behind the head. The square head spans 21 to 75, which leaves 8
 * showing on each side.
 */
const bolts = (trim: string) => box(trim, 13, 40, 70, 14, 4)
const discs = (trim: string) => disc(trim, 20, 48, 8) + disc(trim, 76, 48, 8)
const noEars = () => ''

/**
 * The pupils come after both whites in the string, so they lie on top.
 */
const twoLamps = () => disc(PAPER, 37, 44, 8) + disc(PAPER, 59, 44, 8) + disc(INK, 37, 44, 3.6) + disc(INK, 59, 44, 3.6)
const squareLamps = () =>
  box(PAPER, 29, 37, 15, 14, 3) + box(PAPER, 52, 37, 15, 14, 3) + box(INK, 35, 41, 6, 6, 1) + box(INK, 58, 41, 6, 6, 1)
const visor = () => box(INK, 27, 35, 42, 17, 8.5) + disc(MINT, 38, 43.5, 4) + disc(MINT, 58, 43.5, 4)
/**
 * The small paper disc sits up and to the right of the middle and reads as a glint.
 */
const oneEye = () => disc(PAPER, 48, 44, 12) + disc(INK, 48, 44, 5.5) + disc(PAPER, 50.5, 41.5, 1.8)
const smilingLamps = () => stroke(PAPER, 5, 'M30 47q7-11 14 0M52 47q7-11 14 0')

/**
 * Bars at 41, 48 and 55 divide the width from 34 to 62 into four slots of 7.
 */
const grille = () => box(PAPER, 34, 59, 28, 8, 2) + stroke(INK, 2, 'M41 59v8M48 59v8M55 59v8')
const smileSlot = () => stroke(PAPER, 4.5, 'M38 60q10 7 20 0')
const dots = () => disc(PAPER, 39, 62, 2.8) + disc(PAPER, 48, 62, 2.8) + disc(PAPER, 57, 62, 2.8)
const grin = () => area(PAPER, 'M37 59h22a11 9 0 0 1-22 0z')
