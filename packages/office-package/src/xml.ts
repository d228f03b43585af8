import { SAXParser } from 'sax'
import { PackageError } from './package-error.ts'

export interface XmlElement {
  /** Without its prefix. */
  name: string
  /** As the document has it, such as "w"; only for whoever writes the element again. */
  prefix?: string | undefined
  /** By their full names, such as "r:id". */
  attributes: Readonly<Record<string, string>>
  children: (XmlElement | string)[]
}

/** Where an element stands in its document, which must have been read from a string. */
export interface XmlPlace {
  /** From its "<" to behind its last ">". */
  start: number
  end: number
  /** What is between its tags. Both are the end of an element that has only one. */
  contentStart: number
  contentEnd: number
}

/** Filled while a document is read, for whoever changes a part of it and copies the rest. */
export type XmlPlaces = Map<XmlElement, XmlPlace>

/** Decoded at a time. */
const PORTION = 64 * 1024
/** Documents that people write never get so deep. */
const MAX_DEPTH = 200

/** The root, with everything in it. */
export function parseXml(xml: string | Uint8Array, places?: XmlPlaces): XmlElement {
  let root: XmlElement | undefined
  read(
    xml,
    (_, depth) => depth === 0,
    (element) => void (root = element),
    places,
  )
  if (root) return root
  throw new PackageError('unreadable', 'The document is empty')
}

/** Elements of these names, whole, one after the other: so a long document never stands in memory. */
export function eachElement(
  xml: string | Uint8Array,
  names: readonly string[],
  visit: (element: XmlElement) => void,
  places?: XmlPlaces,
): void {
  read(xml, (element) => names.includes(element.name), visit, places)
}

/** Calls `visit` with each element that is chosen and within no other such element. */
function read(
  xml: string | Uint8Array,
  isChosen: (element: XmlElement, depth: number) => boolean,
  visit: (element: XmlElement) => void,
  places: XmlPlaces | undefined,
): void {
  const parser = new SAXParser(true)
  /** From the chosen element to the one that is being read. */
  const open: XmlElement[] = []
  let depth = 0

  parser.onopentag = ({ name, attributes }) => {
    const prefix = name.includes(':') ? name.slice(0, name.indexOf(':')) : undefined
    const element: XmlElement = { name: localName(name), prefix, attributes, children: [] }
    if (depth > MAX_DEPTH) throw new PackageError('unreadable', 'The document is nested too deeply')
    if (open.length > 0 || isChosen(element, depth)) {
      open.at(-1)?.children.push(element)
      open.push(element)
      if (places) {
        const { position } = parser
        places.set(element, {
          start: parser.startTagPosition - 1,
          end: position,
          contentStart: position,
          contentEnd: position,
        })
      }
    }
    depth += 1
  }
  parser.onclosetag = () => {
    depth -= 1
    const element = open.pop()
    const place = element && places?.get(element)
    if (place && parser.position > place.end) {
      place.contentEnd = parser.startTagPosition - 1
      place.end = parser.position
    }
    if (element && open.length === 0) visit(element)
  }
  parser.ontext = parser.oncdata = (text) => void open.at(-1)?.children.push(text)
  try {
    for (let start = 0; start < xml.length; start += PORTION) parser.write(xml.slice(start, start + PORTION))
    parser.close()
  } catch (error) {
    if (error instanceof PackageError) throw error
    throw new PackageError('unreadable', 'The document is no XML')
  }
}

export function localName(name: string): string {
  return name.slice(name.indexOf(':') + 1)
}

export function elementsOf({ children }: XmlElement): XmlElement[] {
  return children.filter((child) => typeof child !== 'string')
}

export function childOf(element: XmlElement | undefined, name: string): XmlElement | undefined {
  return element && elementsOf(element).find((child) => child.name === name)
}

/** In the order of the document, at any depth. */
export function* descendants(element: XmlElement, name: string): Generator<XmlElement> {
  for (const child of elementsOf(element)) {
    if (child.name === name) yield child
    yield* descendants(child, name)
  }
}

/** All texts in it, as they stand. */
export function textOf({ children }: XmlElement): string {
  return children.map((child) => (typeof child === 'string' ? child : textOf(child))).join('')
}
