/*
 * Reads and writes named text properties in the custom properties part of an office document. Both
 * directions find that part through the references of the whole document, and start from an empty
 * root if there is none. Writing replaces the part as a whole and adds the reference when the part
 * is new.
 */
import type { EditableParts } from './editable-parts.ts'
import { elementsOf, parseXml, textOf, type XmlElement } from './xml.ts'

// What others than the office program note down in a document. Programs keep it when they save.

const NAMES = 'http://schemas.openxmlformats.org/officeDocument/2006/custom-properties'
const VALUES = 'http://schemas.openxmlformats.org/officeDocument/2006/docPropsVTypes'
const TYPE = 'application/vnd.openxmlformats-officedocument.custom-properties+xml'
/** The same for all properties that people make. */
const FORMAT = '{D5CDD505-2E9C-101B-9397-08002B2CF9AE}'
const FIRST_NUMBER = 2

export function readProperty(document: ReadableParts, name: string): string | undefined {
  const property = elementsOf(propertiesIn(document).root).find(({ attributes }) => attributes.name === name)
  return property && textOf(property)
}

export function writeProperty(document: EditableParts, name: string, value: string): void {
  const { path, root } = propertiesIn(document)
  // Leaving out the old property of this name makes writing a replacement; the new one goes to the
  // end.
  const others = elementsOf(root).filter(({ attributes }) => attributes.name !== name)
  const numbers = others.map(({ attributes }) => Number(attributes.pid))
  // One above the highest number in use: 2 and 5 give 6, and without other properties the result
  // is 2.
  const pid = String(Math.max(FIRST_NUMBER - 1, ...numbers) + 1)
  const text: XmlElement = { name: 'lpwstr', prefix: 'vt', attributes: { 'xmlns:vt': VALUES }, children: [value] }
  const property = { name: 'property', prefix: root.prefix, attributes: { fmtid: FORMAT, pid, name }, children: [text] }
  document.write(path ?? NEW_PATH, { ...root, children: [...others, property] }, TYPE)
  // Without a reference the new part would be loose, and propertiesIn couldn't find it again.
  if (path === undefined) document.refer('', { path: NEW_PATH, type: 'custom-properties' })
}

type ReadableParts = Pick<EditableParts, 'parts' | 'targets'>

const NEW_PATH = 'docProps/custom.xml'

function propertiesIn({ parts, targets }: ReadableParts): { path: string | undefined; root: XmlElement } {
  const path = [...targets('').values()].find(({ type }) => type === 'custom-properties')?.path
  const part = path === undefined ? undefined : parts.get(path)
  return { path: part && path, root: parseXml(part ?? `<Properties xmlns="${NAMES}"/>`) }
}
