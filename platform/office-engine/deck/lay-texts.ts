import { childOf, elementsOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { merge, placeholderOf } from './inherited-looks.ts'
import { layBody } from './lay-body.ts'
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
