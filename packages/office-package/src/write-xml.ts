import type { XmlElement } from './xml.ts'

/** A part of an office document, out of an element that was read with its prefixes. */
export function writeXml(root: XmlElement): string {
  return `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${elementXml(root)}`
}

/** An element as text. Attributes without a value are left out; children are texts of elements, or escaped. */
export function tag(
  name: string,
  attributes: Record<string, string | number | undefined> = {},
  ...children: string[]
): string {
  const written = Object.entries(attributes).flatMap(([key, value]) =>
    value === undefined ? [] : [` ${key}="${escapeXml(String(value))}"`],
  )
  return `<${name}${written.join('')}${children.length === 0 ? '/>' : `>${children.join('')}</${name}>`}`
}

/** For texts and attributes. Signs that no document may have are left out. */
export function escapeXml(text: string): string {
  return text
    .toWellFormed()
    .replace(FORBIDDEN, '')
    .replace(/[&<>"\r]/g, (sign) => `&#${sign.codePointAt(0)};`)
}

// oxlint-disable-next-line no-control-regex
const FORBIDDEN = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g

/** The same without the beginning of a document, for a place within one. */
export function elementXml(node: XmlElement | string): string {
  if (typeof node === 'string') return escapeXml(node)
  const name = node.prefix === undefined ? node.name : `${node.prefix}:${node.name}`
  const attributes = Object.entries(node.attributes).map(
    ([key, value]) => ` ${key}="${escapeXml(value).replace(/[\n\t]/g, (sign) => `&#${sign.codePointAt(0)};`)}"`,
  )
  const start = `<${name}${attributes.join('')}`
  return node.children.length === 0 ? `${start}/>` : `${start}>${node.children.map(elementXml).join('')}</${name}>`
}
