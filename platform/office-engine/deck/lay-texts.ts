import { childOf, elementsOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { merge, placeholderOf } from './inherited-looks.ts'
import { element, EMU_PER_POINT, FILL, layParagraph, type Line, type TextRoom } from './lay-paragraphs.ts'
import { parseSvg, type SvgElement, writeSvg } from './svg-tree.ts'

interface Setting extends Pick<TextRoom, 'origins' | 'measure'> {
  /** Nothing for layouts and masters, whose placeholders don't show. */
  slideNumber?: number
}

/**
 * A slide as it is drawn: all that its shapes inherit is written into them, and each line of a text is a paragraph of
 * its own at the height where office programs have it. So nothing is left for the drawing library to guess.
 */
export function layTexts(xml: string, setting: Setting): string {
  const slide = parseSvg(xml)
  const visit = (element: SvgElement): void => {
    if (element.name === 'sp') layShape(element, setting)
    else for (const child of element.children) if (typeof child !== 'string') visit(child)
  }
  visit(slide)
  return writeSvg(slide)
}

const GEOMETRY = /^(prst|cust)Geom$/
const FITTING = /^(no|norm|sp)Autofit$/i

function layShape(shape: SvgElement, setting: Setting): void {
  const { origins, slideNumber } = setting
  if (slideNumber === undefined && placeholderOf(shape)) return
  const properties = merge('spPr', origins.chainOf(shape, 'spPr').map(withoutPictures), [GEOMETRY, FILL])
  if (placeholderOf(shape)) replace(shape, properties)
  const body = childOf(shape, 'txBody')
  const size = childOf(childOf(properties, 'xfrm'), 'ext')?.attributes
  if (!body || !size || textOf(body).trim() === '') return
  const frame = merge('bodyPr', origins.chainOf(shape, 'bodyPr'), [FITTING])
  const [width, height] = [Number(size.cx) / EMU_PER_POINT, Number(size.cy) / EMU_PER_POINT]
  replace(shape, { ...body, children: layBody(body, frame, [width, height], { ...setting, shape }) })
}

/** Pictures of a layout have names that mean something else in a slide. */
function withoutPictures(properties: XmlElement, index: number): XmlElement {
  if (index === 0) return properties
  return { ...properties, children: elementsOf(properties).filter(({ name }) => name !== 'blipFill') }
}

function replace(shape: SvgElement, element: XmlElement): void {
  const place = shape.children.findIndex((child) => typeof child !== 'string' && child.name === element.name)
  if (place !== -1) shape.children[place] = element
}

/** The sides of a frame as its text sees them: left, right, top, bottom. */
const SIDES = {
  horizontal: ['lIns', 'rIns', 'tIns', 'bIns'],
  down: ['tIns', 'bIns', 'rIns', 'lIns'],
  up: ['bIns', 'tIns', 'lIns', 'rIns'],
} as const
const USUAL_INSETS = { lIns: 91_440, rIns: 91_440, tIns: 45_720, bIns: 45_720 }

function layBody(
  body: XmlElement,
  frame: XmlElement,
  size: readonly [number, number],
  setting: Setting & Pick<TextRoom, 'shape'>,
): XmlElement[] {
  const { vert = 'horz', anchor, wrap, numCol = '1' } = frame.attributes
  const sides = SIDES[vert === 'horz' ? 'horizontal' : vert === 'vert270' ? 'up' : 'down']
  const [left, right, top, bottom] = sides.map(
    (side) => Number(frame.attributes[side] ?? USUAL_INSETS[side]) / EMU_PER_POINT,
  ) as [number, number, number, number]
  const [across, down] = vert === 'horz' ? size : size.toReversed()
  const width = wrap === 'none' ? Infinity : (across! - left - right) / Number(numCol)
  const lines = fittingLines(body, childOf(frame, 'normAutofit'), down! - top - bottom, { ...setting, width })

  const free = down! - top - bottom - heightOf(lines)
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

/** So much of a line lies below its text. */
const BELOW_BASELINE = 0.2

/** The library places the first line by what it believes of its font. So that one is empty, and as small as can be. */
const FIRST_PARAGRAPH = element('p', {}, [
  element('pPr', { marL: '0', indent: '0' }, [element('buNone')]),
  element('r', {}, [element('rPr', { sz: '100' }), element('t', {}, ['\u00a0'])]),
])
const BASELINE_OF_FIRST = 1

/** What may shrink does so in small steps until it fits, as in office programs. */
function fittingLines(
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

function heightOf(lines: readonly Line[]): number {
  return lines.reduce((sum, { height }, index) => sum + height + spaceAbove(lines, index), 0)
}

/** There is none above the first line. */
function spaceAbove(lines: readonly Line[], index: number): number {
  return index === 0 ? 0 : lines[index - 1]!.spaceAfter + lines[index]!.spaceBefore
}
