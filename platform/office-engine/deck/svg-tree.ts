/*
 * Turns SVG text into a tree of plain objects and back into text, so that other code can change a
 * drawing in between. Texts stay among the children as strings, in their place between elements.
 */
import { parseXml, type XmlElement } from '@quillstead/office-package/xml'

/** A drawing as a tree that can be changed. */
export interface SvgElement {
  name: string
  attributes: Record<string, string>
  children: (SvgElement | string)[]
}

export function parseSvg(svg: string): SvgElement {
  return copyOf(parseXml(svg))
}

export function writeSvg(node: SvgElement | string): string {
  if (typeof node === 'string') return escape(node)
  const attributes = Object.entries(node.attributes).map(([name, value]) => ` ${name}="${escape(value)}"`)
  const start = `<${node.name}${attributes.join('')}`
  return node.children.length === 0 ? `${start}/>` : `${start}>${node.children.map(writeSvg).join('')}</${node.name}>`
}

export function childrenOf(element: SvgElement): SvgElement[] {
  return element.children.filter((child) => typeof child !== 'string')
}

/** Each element below `element`, with itself in front. */
export function* everyElement(element: SvgElement): Generator<SvgElement> {
  yield element
  for (const child of childrenOf(element)) yield* everyElement(child)
}

/**
 * Copies attributes and child lists at every depth, so changes to the drawing don't reach the
 * parsed tree.
 */
function copyOf(element: XmlElement): SvgElement {
  const children = element.children.map((child) => (typeof child === 'string' ? child : copyOf(child)))
  return { name: element.name, attributes: { ...element.attributes }, children }
}

/**
 * Numbers need no named entities: `a<b` becomes `a&#60;b`. Quotes are included because attributes
 * are written between them.
 */
function escape(text: string): string {
  return text.replace(/[&<>"]/g, (sign) => `&#${sign.codePointAt(0)};`)
}
