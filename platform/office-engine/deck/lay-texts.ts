import { childOf, elementsOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { merge, type Origins, placeholderOf } from './inherited-looks.ts'
import { layBody, USUAL_INSETS } from './lay-body.ts'
import { EMU_PER_POINT, FILL, type Setting } from './lay-paragraphs.ts'
import { layTable } from './lay-tables.ts'
import { parseSvg, type SvgElement, writeSvg } from './svg-tree.ts'

/**
 * A slide as it is drawn: all that its shapes inherit is written into them, and each line of a text is a paragraph of
 * its own at the height where office programs have it. So nothing is left for the drawing library to guess.
 */
export function layTexts(xml: string, setting: Setting): string {
  const slide = parseSvg(xml)
  const visit = (element: SvgElement): void => {
    if (element.name === 'sp') layShape(element, setting)
    else if (element.name === 'tbl') layTable(element, setting)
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
  const properties = propertiesOf(shape, origins)
  if (placeholderOf(shape)) replace(shape, properties)
  const body = childOf(shape, 'txBody')
  const given = textFrameOf(shape, origins, properties)
  if (!body || !given || textOf(body).trim() === '') return
  replace(shape, { ...body, children: layBody(body, given.frame, given.size, { ...setting, shape }) })
}

/** How the text of a shape is framed, and the size of the shape in points. */
export function textFrameOf(
  shape: XmlElement,
  origins: Origins,
  properties = propertiesOf(shape, origins),
): { frame: XmlElement; size: [number, number] } | undefined {
  const size = childOf(childOf(properties, 'xfrm'), 'ext')?.attributes
  if (!size) return undefined
  const frame = narrowed(merge('bodyPr', origins.chainOf(shape, 'bodyPr'), [FITTING]), properties, size)
  return { frame, size: [Number(size.cx) / EMU_PER_POINT, Number(size.cy) / EMU_PER_POINT] }
}

function propertiesOf(shape: XmlElement, origins: Origins): XmlElement {
  return merge('spPr', origins.chainOf(shape, 'spPr').map(withoutPictures), [GEOMETRY, FILL])
}

/** In round and slanted shapes, a text has the largest frame that fits between their sides. */
function narrowed(frame: XmlElement, properties: XmlElement, { cx, cy }: XmlElement['attributes']): XmlElement {
  const [width, height] = [Number(cx), Number(cy)]
  const geometry = childOf(properties, 'prstGeom')
  const given = /\d+/.exec(childOf(childOf(geometry, 'avLst'), 'gd')?.attributes.fmla ?? '')?.[0]
  const corner = Math.min(width, height) * Math.min(0.5, Number(given ?? 16_667) / 100_000) * IN_CIRCLE
  const insets: Record<string, [number, number]> = {
    ellipse: [(width / 2) * IN_CIRCLE, (height / 2) * IN_CIRCLE],
    roundRect: [corner, corner],
    diamond: [width / 4, height / 4],
  }
  const [across, down] = insets[geometry?.attributes.prst ?? ''] ?? [0, 0]
  const more = { lIns: across, rIns: across, tIns: down, bIns: down }
  const sides = Object.entries(USUAL_INSETS).map(([side, usual]) => {
    return [side, String(Math.round(Number(frame.attributes[side] ?? usual) + more[side as keyof typeof more]))]
  })
  return { ...frame, attributes: { ...frame.attributes, ...Object.fromEntries(sides) } }
}

/** So much of its radius lies between a circle and the square in it. */
const IN_CIRCLE = 1 - Math.SQRT1_2

/** Pictures of a layout have names that mean something else in a slide. */
function withoutPictures(properties: XmlElement, index: number): XmlElement {
  if (index === 0) return properties
  return { ...properties, children: elementsOf(properties).filter(({ name }) => name !== 'blipFill') }
}

function replace(shape: SvgElement, element: XmlElement): void {
  const place = shape.children.findIndex((child) => typeof child !== 'string' && child.name === element.name)
  if (place !== -1) shape.children[place] = element
}
