import { childOf, descendants, elementsOf, parseXml, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { type OpenDeck, targetsOf } from './open-deck.ts'
import { type ColourOf, createColourReader } from './theme-colours.ts'

/** What the shapes of one part continue: a slide its layout's and master's, a layout its master's. */
export interface Origins {
  /** The paths of that layout and master. */
  parts: readonly string[]
  /** Elements of this name from the shape outwards, so the nearer ones come first. */
  chainOf(shape: XmlElement, name: 'bodyPr' | 'spPr'): XmlElement[]
  /** How the paragraphs of a level look where they say nothing themselves. */
  levelsOf(shape: XmlElement, level: number): XmlElement[]
  /** The name behind "+mj-lt" and its like; nothing when the theme leaves it open. */
  fontOf(typeface: string): string | undefined
  colourOf: ColourOf
  /** Whether the layout has numbers for steps, which it counts from the left. */
  countsSteps: boolean
}

/** Reads each layout, master and theme once. */
export function createOriginsReader(parts: OpenDeck['parts']): (path: string) => Origins {
  const read = new Map<string, XmlElement | undefined>()
  const root = (path: string | undefined): XmlElement | undefined => {
    if (path === undefined) return undefined
    if (!read.has(path)) read.set(path, parts.has(path) ? parseXml(parts.get(path)!) : undefined)
    return read.get(path)
  }
  const presentation = targetsOf(parts, '').find(({ type }) => type === 'officeDocument')?.path
  const target = (path: string | undefined, wanted: string): string | undefined =>
    path === undefined ? undefined : targetsOf(parts, path).find(({ type }) => type === wanted)?.path

  return (path) => {
    const layout = target(path, 'slideLayout')
    const master = target(layout ?? path, 'slideMaster') ?? (layout === undefined ? path : undefined)
    const outer = [layout, master].map((one) => placeholdersOf(root(one)))
    const usual = childOf(root(presentation), 'defaultTextStyle')
    const theme = childOf(root(target(master, 'theme')), 'themeElements')
    const fonts = childOf(theme, 'fontScheme')
    const otherColours = childOf(childOf(root(layout), 'clrMapOvr'), 'overrideClrMapping')

    const shapesFrom = (shape: XmlElement): XmlElement[] => {
      const own = placeholderOf(shape)
      return [shape, ...(own ? outer.flatMap((shapes) => continued(own, shapes) ?? []) : [])]
    }
    const stylesFrom = (shape: XmlElement): (XmlElement | undefined)[] => {
      const own = placeholderOf(shape)
      const styles = childOf(root(master), 'txStyles')
      return [
        ...shapesFrom(shape).map((one) => childOf(childOf(one, 'txBody'), 'lstStyle')),
        own && childOf(styles, `${kindOf(own)}Style`),
        usual,
      ]
    }
    return {
      countsSteps: [...descendantsOf(root(layout), 'sp')].filter(isNumber).length > 1,
      colourOf: createColourReader(childOf(theme, 'clrScheme'), otherColours ?? childOf(root(master), 'clrMap')),
      parts: [layout, master].filter((one) => one !== undefined && one !== path) as string[],
      chainOf: (shape, name) =>
        shapesFrom(shape).flatMap((one) => childOf(name === 'bodyPr' ? childOf(one, 'txBody') : one, name) ?? []),
      levelsOf: (shape, level) =>
        stylesFrom(shape).flatMap((style) => childOf(style, `lvl${level + 1}pPr`) ?? childOf(style, 'defPPr') ?? []),
      fontOf(typeface) {
        const [, group, script] = /^\+(mj|mn)-(lt|ea|cs)$/.exec(typeface) ?? []
        if (group === undefined) return typeface
        const scheme = childOf(fonts, group === 'mj' ? 'majorFont' : 'minorFont')
        return childOf(scheme, script === 'lt' ? 'latin' : script!)?.attributes.typeface || undefined
      },
    }
  }
}

/**
 * One element that says what all of them say together. Where two say the same, the first one holds; `alike` names
 * children of which there can be only one.
 */
export function merge(name: string, chain: readonly XmlElement[], alike: readonly RegExp[] = []): XmlElement {
  const kindOfChild = (child: XmlElement): string => alike.find((kind) => kind.test(child.name))?.source ?? child.name
  const children: XmlElement[] = []
  for (const element of chain) {
    const known = new Set(children.map(kindOfChild))
    children.push(...elementsOf(element).filter((child) => !known.has(kindOfChild(child))))
  }
  return { name, attributes: Object.assign({}, ...chain.map(({ attributes }) => attributes).reverse()), children }
}

export function placeholderOf(shape: XmlElement): XmlElement | undefined {
  return childOf(childOf(childOf(shape, 'nvSpPr'), 'nvPr'), 'ph')
}

/** Such as that of a step or a chapter. */
export function isNumber(shape: XmlElement): boolean {
  const body = childOf(shape, 'txBody')
  return body !== undefined && placeholderOf(shape) === undefined && /^\d{1,2}\.?$/.test(textOf(body).trim())
}

function placeholdersOf(part: XmlElement | undefined): XmlElement[] {
  return [...descendantsOf(part, 'sp')].filter((shape) => placeholderOf(shape) !== undefined)
}

function descendantsOf(element: XmlElement | undefined, name: string): Iterable<XmlElement> {
  return element ? descendants(element, name) : []
}

/** The number names it, and if none has that, the kind does. */
function continued({ attributes }: XmlElement, shapes: readonly XmlElement[]): XmlElement | undefined {
  const find = (test: (other: XmlElement) => boolean) => shapes.find((shape) => test(placeholderOf(shape)!))
  const kind = kindOf({ attributes })
  return (
    find(
      (other) => attributes.idx !== undefined && other.attributes.idx === attributes.idx && kindOf(other) === kind,
    ) ??
    find((other) => other.attributes.type === attributes.type && attributes.type !== undefined) ??
    find((other) => kindOf(other) === kind && kind !== 'other')
  )
}

function kindOf({ attributes: { type = 'obj' } }: Pick<XmlElement, 'attributes'>): 'title' | 'body' | 'other' {
  if (type === 'title' || type === 'ctrTitle') return 'title'
  return ['sldNum', 'dt', 'ftr', 'hdr'].includes(type) ? 'other' : 'body'
}
