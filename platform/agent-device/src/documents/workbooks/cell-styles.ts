import { spliceXml, type XmlSplice } from '@quillstead/office-package/splice-xml'
import { tag } from '@quillstead/office-package/write-xml'
import { childOf, descendants, elementsOf, parseXml, type XmlPlaces } from '@quillstead/office-package/xml'
import type { TypedValue } from './typed-value.ts'

/** Styles of cells, to which some are added for values that would look like something else. */
export interface CellStyles {
  /** The style that shows a value as it was typed, given the one that the cell has. */
  fitting(style: string | undefined, typed: TypedValue | undefined): string | undefined
  /** The part with the new styles; undefined when there are none. */
  changed(): string | undefined
}

export function openCellStyles(styles: string): CellStyles {
  const places: XmlPlaces = new Map()
  const root = parseXml(styles, places)
  const list = childOf(root, 'cellXfs')
  /** Some programs give the format that shows anything a number of its own. */
  const general = new Set(['', '0'])
  for (const { attributes } of descendants(root, 'numFmt')) {
    if (/^general$/i.test(attributes['formatCode'] ?? '')) general.add(attributes['numFmtId'] ?? '')
  }
  const formats = list ? elementsOf(list) : []
  const added = new Map<string, string>()
  const ownFormats = new Map<string, number>()
  /** Programs know no formats for amounts by their numbers. */
  function formatOfAmount(look: string): number {
    const numbers = Array.from(descendants(root, 'numFmt'), ({ attributes }) => Number(attributes['numFmtId']))
    const format = ownFormats.get(look) ?? Math.max(FIRST_OWN_FORMAT, ...numbers) + ownFormats.size + 1
    ownFormats.set(look, format)
    return format
  }

  function addFormats(): XmlSplice[] {
    if (ownFormats.size === 0) return []
    const named = (name: string): string => (root.prefix === undefined ? name : `${root.prefix}:${name}`)
    const known = childOf(root, 'numFmts')
    const xml = Array.from(ownFormats, ([formatCode, numFmtId]) => tag(named('numFmt'), { numFmtId, formatCode })).join(
      '',
    )
    if (!known) {
      const { contentStart } = places.get(root)!
      return [{ start: contentStart, end: contentStart, xml: tag(named('numFmts'), { count: ownFormats.size }, xml) }]
    }
    const { start, end, contentStart, contentEnd } = places.get(known)!
    const count = elementsOf(known).length + ownFormats.size
    return [{ start, end, xml: tag(named('numFmts'), { count }, styles.slice(contentStart, contentEnd) + xml) }]
  }

  return {
    fitting(style, typed) {
      const look = typed?.kind === 'number' ? typed.look : undefined
      const own = formats[Number(style ?? 0)]
      if (!look || !own || !general.has(own.attributes['numFmtId'] ?? '')) return style
      const format = look.includes('"') ? formatOfAmount(look) : formatOf(look)
      const { start, end } = places.get(own)!
      const xml = styles
        .slice(start, end)
        .replace(/\s(numFmtId|applyNumberFormat)="[^"]*"/g, '')
        .replace(/^<[\w:]+/, `$& numFmtId="${format}" applyNumberFormat="1"`)
      if (!added.has(xml)) added.set(xml, String(formats.length + added.size))
      return added.get(xml)
    },

    changed() {
      if (!list || added.size === 0) return undefined
      const { start, contentStart, contentEnd } = places.get(list)!
      const head = styles.slice(start, contentStart).replace(/\scount="\d+"/, ` count="${formats.length + added.size}"`)
      return spliceXml(styles, [
        ...addFormats(),
        { start, end: contentStart, xml: head },
        { start: contentEnd, end: contentEnd, xml: [...added.keys()].join('') },
      ])
    },
  }
}

const FIRST_OWN_FORMAT = 164

/** By the numbers of formats that every program knows. */
function formatOf(look: string): number {
  if (look.startsWith('yyyy')) return look.includes('h') ? 22 : 14
  if (look.includes('h')) return look.startsWith('[') ? 46 : 20
  if (look.endsWith('%')) return look.includes('.') ? 10 : 9
  return (look.includes('#') ? 3 : 1) + (look.includes('.') ? 1 : 0)
}
