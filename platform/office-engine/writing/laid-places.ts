/*
 * Works out where each line of a place's text stands on the slide, and whether the text fits.
 * `layPlace` breaks the text into lines for the room inside the frame, then walks down them with a
 * running `y` to give each its box and colour. From the same lines it tells how much has room and
 * which figure or word breaks. Boxes are in the slide's coordinates, as they start from the box of
 * the place.
 */
import { childOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { fittingLines, heightOf, roomIn, spaceAbove } from '../deck/lay-body.ts'
import { element, type Setting } from '../deck/lay-paragraphs.ts'
import { textFrameOf } from '../deck/lay-texts.ts'
import { figureOf, MIN_SCALE, scaleToFit } from './fit-texts.ts'
import type { Box, Place } from './slide-places.ts'

/** A text as it stands on its slide, line by line. */
export interface LaidPlace {
  place: Place
  text: string
  lines: LaidLine[]
  /** Around all lines. */
  box: Box
  /** How much of the text has room, when not all of it does. */
  part: number | undefined
  /** Its first line, when that is a figure that breaks. */
  brokenFigure: string | undefined
  /** One that is longer than a line. */
  brokenWord: string | undefined
}

export interface LaidLine extends Box {
  /** Of its letters. */
  size: number
  /** Such as "#1f2933". */
  colour: string | undefined
}

/** Nothing for texts that are turned. */
export function layPlace(place: Place, setting: Setting): LaidPlace | undefined {
  const { shape, box } = place
  const { origins, measure } = setting
  const body = childOf(shape, 'txBody')
  const given = textFrameOf(shape, origins)
  // The turn can stand on the text's frame or on the shape itself, so both are asked.
  if (!body || !given || isTurned(given.frame) || isTurned(childOf(childOf(shape, 'spPr'), 'xfrm'))) return undefined
  const { width, height, left, top } = roomIn(given.frame, given.size)
  const autofit = childOf(given.frame, 'normAutofit')
  const room = { ...setting, shape, width }
  const lines = fittingLines(body, autofit, height, room)
  // Negative when the text is too long. With 100 of height and lines of 130 it is -30: a text
  // anchored at the bottom then starts 30 above its room, a centred one 15 above, and one at the
  // top runs out below.
  const free = height - heightOf(lines)
  const { anchor } = given.frame.attributes
  let y = box.y + top + (anchor === 'b' ? free : anchor === 'ctr' ? free / 2 : 0)
  const laid = lines.map((line, index): LaidLine => {
    // The space above a line moves it down but isn't part of its box.
    const start = y + spaceAbove(lines, index)
    y = start + line.height
    const span = line.span()
    const colour =
      origins.colourOf(line.runs[0] && childOf(line.runs[0].look, 'solidFill')) ?? origins.colourOf(USUAL_FILL)
    return { x: box.x + left + span.left, y: start, width: span.width, height: line.height, size: line.size, colour }
  })

  const grows = childOf(given.frame, 'spAutoFit') !== undefined
  const figure = figureOf(shape, origins, measure)
  // A frame that grows with its text has room for any length. With autofit it counts whether some
  // scale fits, and else the lines may stick out by less than the tolerance.
  const fits = grows || (autofit ? scaleToFit(shape, origins, measure) !== undefined : free > -TOLERANCE)
  const smallest = element('normAutofit', { fontScale: String(MIN_SCALE * 100_000) })
  // Measured without a limit in height, at the smallest scale if the text may shrink and at full
  // size if not. A height of 300 for a needed 400 gives a part of 0.75. The cap of 0.95 keeps a
  // text that doesn't fit from being reported as nearly whole.
  const needed = fits ? 0 : heightOf(fittingLines(body, autofit && smallest, Infinity, room))
  return {
    place,
    text: lines.map(({ runs }) => runs.map(({ text }) => text).join('')).join(' '),
    lines: laid,
    box: around(laid),
    brokenFigure: figure && figure.lines > 1 ? figure.runs.map(textOf).join('') : undefined,
    brokenWord: lines.map((line) => line.brokenWord()).find((word) => word !== undefined),
    part: fits ? undefined : Math.min(0.95, height / needed),
  }
}

const USUAL_FILL = element('solidFill', {}, [element('schemeClr', { val: 'tx1' })])
/** Fonts differ a little between computers. */
const TOLERANCE = 4

/**
 * A missing element or attribute counts as not turned.
 */
function isTurned(element: XmlElement | undefined): boolean {
  const { rot = '0', vert = 'horz' } = element?.attributes ?? {}
  return rot !== '0' || vert !== 'horz'
}

/**
 * Needs at least one box, since `Math.min` of nothing is `Infinity`.
 */
function around(boxes: readonly Box[]): Box {
  const [x, y] = [Math.min(...boxes.map((box) => box.x)), Math.min(...boxes.map((box) => box.y))]
  return {
    x,
    y,
    width: Math.max(...boxes.map((box) => box.x + box.width)) - x,
    height: Math.max(...boxes.map((box) => box.y + box.height)) - y,
  }
}
