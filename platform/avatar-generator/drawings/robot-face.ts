/*
 * Draws two eyes and a mouth straight on a coloured ground that fills the whole picture. One row
 * picks the ground together with a light that stands out from it, and both features are painted in
 * that single light. The features share a layout with the eyes centred at x 30 and 66, each 18
 * from the middle, so any pair of eyes goes with any mouth.
 */
import * as colours from '../colours.ts'
import type { Choose } from '../seeded-choice.ts'
import { area, box, disc, ground, stroke } from '../shapes.ts'

const { PAPER, INK, MARIGOLD, CORAL, AZURITE, VERDIGRIS, VERDIGRIS_DEEP, MINT } = colours

/** Only a robot's face: the ground is its metal. Large features, for the smallest sizes. */
export function drawRobotFace(choose: Choose): string {
  const { metal, light } = choose('colours', [
    { metal: VERDIGRIS, light: PAPER },
    { metal: VERDIGRIS_DEEP, light: MINT },
    { metal: AZURITE, light: PAPER },
    { metal: AZURITE, light: MARIGOLD },
    { metal: MARIGOLD, light: INK },
    { metal: CORAL, light: INK },
    { metal: MINT, light: VERDIGRIS_DEEP },
  ])
  const eyes = choose('eyes', [roundEyes, squareEyes, tallEyes, happyEyes, ringEyes, winkingEyes, domeEyes])
  // The plain smile fills two of the five places in the list.
  const mouth = choose('mouth', [smile, smile, sidewaysSmile, grin, smallSmile])
  return ground(metal) + eyes(light) + mouth(light)
}

const roundEyes = (light: string) => disc(light, 30, 41, 9) + disc(light, 66, 41, 9)
/**
 * Boxes of 18 from 21 32 have their middle at 30 41, the same as the round eyes.
 */
const squareEyes = (light: string) => box(light, 21, 32, 18, 18, 4) + box(light, 57, 32, 18, 18, 4)
const tallEyes = (light: string) => box(light, 24, 27, 12, 25, 6) + box(light, 60, 27, 12, 25, 6)
const happyEyes = (light: string) => stroke(light, 7, 'M20 46q10-15 20 0M56 46q10-15 20 0')
/**
 * Each ring is made of two half turns, because one arc can't close a full circle.
 */
const ringEyes = (light: string) =>
  stroke(light, 6.5, 'M21 41a9 9 0 1 0 18 0a9 9 0 1 0-18 0zM57 41a9 9 0 1 0 18 0a9 9 0 1 0-18 0z')
/**
 * The left eye is the round one unchanged; the right becomes an arc.
 */
const winkingEyes = (light: string) => disc(light, 30, 41, 9) + stroke(light, 7, 'M56 45q10-9 20 0')
const domeEyes = (light: string) => area(light, 'M18 48a12 14 0 0 1 24 0zM54 48a12 14 0 0 1 24 0z')

const smile = (light: string) => stroke(light, 7, 'M32 62q16 14 32 0')
/**
 * Ends at 62 61, higher than its start at 38 68, so one corner of the mouth is raised.
 */
const sidewaysSmile = (light: string) => stroke(light, 7, 'M38 68q14 3 24-7')
const grin = (light: string) => area(light, 'M30 60h36a18 17 0 0 1-36 0z')
const smallSmile = (light: string) => stroke(light, 7, 'M38 64q10 9 20 0')
