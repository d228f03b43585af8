import { childOf, elementsOf, type XmlElement } from '@quillstead/office-package/xml'
import { element, EMU_PER_POINT, layParagraph, type Line, type Setting, type TextRoom } from './lay-paragraphs.ts'

/** The sides of a frame as its text sees them: left, right, top, bottom. */
const SIDES = {
  horizontal: ['lIns', 'rIns', 'tIns', 'bIns'],
  down: ['tIns', 'bIns', 'rIns', 'lIns'],
  up: ['bIns', 'tIns', 'lIns', 'rIns'],
} as const
export const USUAL_INSETS = { lIns: 91_440, rIns: 91_440, tIns: 45_720, bIns: 45_720 }

/** Places all lines of a text in a frame of this width and height, in points. */
export function layBody(
  body: XmlElement,
  frame: XmlElement,
  size: readonly [number, number],
  setting: Setting & Pick<TextRoom, 'shape'>,
): XmlElement[] {
  const { anchor } = frame.attributes
  const { width, height, top, bottom, sides } = roomIn(frame, size)
  const lines = fittingLines(body, childOf(frame, 'normAutofit'), height, { ...setting, width })

  const free = height - heightOf(lines)
  let last = top + (anchor === 'b' ? free : anchor === 'ctr' ? free / 2 : 0) - BASELINE_OF_FIRST
  let belowLast = 0
  const paragraphs = lines.map((line, index) => {
    const below = BELOW_BASELINE * line.size
    const distance = last + belowLast + spaceAbove(lines, index) + line.height - below
    last = 0
    belowLast = below
    return line.write(distance)
  })
  const attributes = {
    ...frame.attributes,
    wrap: 'none',
    anchor: 't',
    [sides[2]]: '0',
    // A frame that grows with its text has to see all of it.
    [sides[3]]: String(Math.round((bottom + belowLast) * EMU_PER_POINT)),
  }
  const children = elementsOf(frame).filter(({ name }) => name !== 'normAutofit')
  return [{ ...frame, attributes, children }, FIRST_PARAGRAPH, ...paragraphs]
}

/** What is left for the text of a frame between its sides. */
export function roomIn(frame: XmlElement, size: readonly [number, number]) {
  const { vert = 'horz', wrap, numCol = '1' } = frame.attributes
  const sides = SIDES[vert === 'horz' ? 'horizontal' : vert === 'vert270' ? 'up' : 'down']
  const [left, right, top, bottom] = sides.map(
    (side) => Number(frame.attributes[side] ?? USUAL_INSETS[side]) / EMU_PER_POINT,
  ) as [number, number, number, number]
  const [across, down] = vert === 'horz' ? size : [size[1], size[0]]
  const width = wrap === 'none' ? Infinity : (across - left - right) / Number(numCol)
  return { width, height: down - top - bottom, left, top, bottom, sides }
}

/** So much of a line lies below its text. */
const BELOW_BASELINE = 0.2

/** The library places the first line by what it believes of its font. So that one is empty, and as small as can be. */
const FIRST_PARAGRAPH = element('p', {}, [
  element('pPr', { marL: '0', indent: '0' }, [element('buNone')]),
  element('r', {}, [element('rPr', { sz: '100' }), element('t', {}, ['\u00a0'])]),
])
const BASELINE_OF_FIRST = 1

/** What may shrink does so in small steps until it fits, as in office programs. */
export function fittingLines(
  body: XmlElement,
  fitting: XmlElement | undefined,
  height: number,
  setting: Omit<TextRoom, 'scale' | 'spacing'>,
): Line[] {
  const { fontScale = '100000', lnSpcReduction = '0' } = fitting?.attributes ?? {}
  const spacing = 1 - Number(lnSpcReduction) / 100_000
  const paragraphs = elementsOf(body).filter(({ name }) => name === 'p')
  for (let scale = Number(fontScale) / 100_000; ; scale *= SHRINKING) {
    const lines = paragraphs.flatMap((paragraph) => layParagraph(paragraph, { ...setting, scale, spacing }))
    if (!fitting || scale < MIN_SCALE || heightOf(lines) <= height + 1) return lines
  }
}

const SHRINKING = 0.95
const MIN_SCALE = 0.25

export function heightOf(lines: readonly Line[]): number {
  return lines.reduce((sum, { height }, index) => sum + height + spaceAbove(lines, index), 0)
}

/** There is none above the first line. */
export function spaceAbove(lines: readonly Line[], index: number): number {
  return index === 0 ? 0 : lines[index - 1]!.spaceAfter + lines[index]!.spaceBefore
}
