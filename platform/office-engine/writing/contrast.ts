import { renderSvg } from '../render-svg.ts'
import { everyElement, parseSvg, writeSvg } from '../deck/svg-tree.ts'
import { openInstalledResvg } from '../installed-resvg.ts'
import type { LaidPlace } from './laid-places.ts'
import type { Box } from './slide-places.ts'

/** What lies behind the texts of a slide. */
export interface Ground {
  /** The contrast of the line of a text that is hardest to read, and what it should have. */
  contrastOf(text: Pick<LaidPlace, 'lines'>): { is: number; needed: number } | undefined
  /** Whether what has this colour can't be told from what lies around the box. */
  isLike(colour: string, around: Box): boolean
}

const WIDTH = 320
/** Large letters can be read with less. */
const LARGE = 24
const STEP = 6
/** A few bright spots of a photograph do no harm. */
const SPOTS = 0.1
/** So far from a chart there is only its ground. */
const BESIDE = 3
/** Between colours, of which each part goes up to 255. */
const ALIKE = 75

/** Looks at a small picture of the slide without its texts. */
export async function readGround(
  svg: string,
  pictures: ReadonlyMap<string, Uint8Array>,
  slideWidth: number,
): Promise<Ground> {
  await openInstalledResvg()
  const drawing = parseSvg(svg)
  for (const element of everyElement(drawing)) {
    element.children = element.children.filter((child) => typeof child === 'string' || child.name !== 'text')
  }
  const { pixels, width, height } = renderSvg(
    writeSvg(drawing),
    { mode: 'width', value: WIDTH },
    pictures,
    (image) => ({
      pixels: image.pixels,
      width: image.width,
      height: image.height,
    }),
  )
  const scale = width / slideWidth
  const colourAt = (x: number, y: number): number[] | undefined => {
    const [column, row] = [Math.round(x * scale), Math.round(y * scale)]
    if (column < 0 || row < 0 || column >= width || row >= height) return undefined
    const start = (row * width + column) * 4
    return [...pixels.subarray(start, start + 3)]
  }
  const lightAt = (x: number, y: number): number | undefined => {
    const colour = colourAt(x, y)
    return colour && lightOf(colour)
  }

  return {
    contrastOf({ lines }) {
      const contrasts = lines.flatMap(({ x, y, width: length, height: high, size, colour }) => {
        if (colour === undefined || length === 0) return []
        const ink = lightOf(partsOf(colour))
        const found: number[] = []
        for (let across = x; across < x + length; across += STEP) {
          for (const down of [0.3, 0.6]) {
            const ground = lightAt(across, y + high * down)
            if (ground !== undefined) found.push((Math.max(ground, ink) + 0.05) / (Math.min(ground, ink) + 0.05))
          }
        }
        const is = found.toSorted((one, other) => one - other)[Math.floor(found.length * SPOTS)]
        return is === undefined ? [] : [{ is, needed: size >= LARGE ? 3 : 4.5 }]
      })
      return contrasts.toSorted((one, other) => one.is / one.needed - other.is / other.needed)[0]
    },

    isLike(colour, { x, y, width: length, height: high }) {
      const ink = partsOf(colour)
      const places = [0.1, 0.3, 0.5, 0.7, 0.9].flatMap((part) => [
        [x - BESIDE, y + high * part] as const,
        [x + length + BESIDE, y + high * part] as const,
        [x + length * part, y + high + BESIDE] as const,
      ])
      const grounds = places.flatMap((place) => {
        const ground = colourAt(...place)
        return ground ? [ground] : []
      })
      const alike = grounds.filter((ground) => Math.hypot(...ground.map((part, index) => part - ink[index]!)) < ALIKE)
      return alike.length > grounds.length / 2
    },
  }
}

/** Written as "#1f2933". */
function partsOf(colour: string): number[] {
  return [1, 3, 5].map((start) => Number.parseInt(colour.slice(start, start + 2), 16))
}

/** How bright a colour looks, from 0 to 1. */
function lightOf(parts: readonly number[]): number {
  const [red, green, blue] = parts.map((part) => {
    const share = part / 255
    return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
  })
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!
}
