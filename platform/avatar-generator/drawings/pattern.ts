/*
 * Lays four square tiles in a two by two grid over a coloured ground. For each tile it picks a
 * cut, a paper and a quarter turn, and the cut function draws within a 48 by 48 square at the
 * origin. A group transform then turns the tile and moves it to its place.
 */
import * as colours from '../colours.ts'
import type { Choose } from '../seeded-choice.ts'
import { area, disc, ground } from '../shapes.ts'

const { MARIGOLD, CORAL, AZURITE, VERDIGRIS, VERDIGRIS_DEEP, MINT } = colours
const { PALE_VERDIGRIS, PALE_MARIGOLD, PALE_AZURITE, PALE_CORAL } = colours

/**
 * The ground comes first and three papers after it. The fixed length lets the rest of the tuple
 * still count as a list that isn't empty.
 */
type Palette = [string, string, string, string]

/** Four tiles of cut paper. */
export function drawPattern(choose: Choose): string {
  const [back, ...papers] = choose<Palette>('colours', [
    [VERDIGRIS_DEEP, MINT, MARIGOLD, PALE_VERDIGRIS],
    [PALE_VERDIGRIS, VERDIGRIS, MARIGOLD, CORAL],
    [AZURITE, MARIGOLD, PALE_AZURITE, CORAL],
    [MARIGOLD, VERDIGRIS_DEEP, PALE_MARIGOLD, CORAL],
    [MINT, VERDIGRIS_DEEP, CORAL, PALE_MARIGOLD],
    [PALE_CORAL, AZURITE, CORAL, MARIGOLD],
    [VERDIGRIS, MARIGOLD, PALE_CORAL, CORAL],
  ])
  const tiles = [0, 1, 2, 3].map((index) => {
    // The index gives each tile its own names for its picks. The doubled quarter has two of the
    // seven places.
    const cut = choose(`cut ${index}`, [quarter, quarter, half, circle, triangle, leaf, ring])
    const paper = choose(`paper ${index}`, papers)
    const turn = choose(`turn ${index}`, [0, 90, 180, 270])
    // Index 2 gives 0 and 48, the lower left tile; index 3 gives 48 and 48, the lower right.
    const [x, y] = [(index % 2) * 48, Math.floor(index / 2) * 48]
    // The turn is applied before the move and goes round the tile's middle, 24 24, so a turned
    // tile still fills the same square.
    return `<g transform="translate(${x} ${y}) rotate(${turn} 24 24)">${cut(paper, back)}</g>`
  })
  return ground(back) + tiles.join('')
}

const quarter = (paper: string) => area(paper, 'M0 0h48a48 48 0 0 1-48 48z')
const half = (paper: string) => area(paper, 'M0 0h48a24 24 0 0 1-48 0z')
const circle = (paper: string) => disc(paper, 24, 24, 17)
const triangle = (paper: string) => area(paper, 'M0 0h48L0 48z')
const leaf = (paper: string) => area(paper, 'M0 0a48 48 0 0 1 48 48A48 48 0 0 1 0 0z')
/**
 * The hole is a disc in the ground's colour, not a real cut. That is why cuts are handed the
 * ground as well, which the others ignore.
 */
const ring = (paper: string, back: string) => disc(paper, 24, 24, 24) + disc(back, 24, 24, 10)
