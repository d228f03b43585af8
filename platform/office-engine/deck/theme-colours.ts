import { childOf, elementsOf, type XmlElement } from '@quillstead/office-package/xml'

/** Answers the colour that an element such as a "solidFill" holds, as "#1f2933". */
export type ColourOf = (holder: XmlElement | undefined) => string | undefined

/** `scheme` has the colours of a theme, and `map` says which of them are meant by names such as "tx1". */
export function createColourReader(scheme: XmlElement | undefined, map: XmlElement | undefined): ColourOf {
  const read = (colour: XmlElement | undefined, depth = 0): string | undefined => {
    const { val = '', lastClr } = colour?.attributes ?? {}
    if (!colour || depth > 1) return undefined
    if (colour.name === 'srgbClr') return `#${val.toLowerCase()}`
    if (colour.name === 'sysClr') return `#${(lastClr ?? 'ffffff').toLowerCase()}`
    if (colour.name !== 'schemeClr') return undefined
    const named = childOf(scheme, map?.attributes[val] ?? val)
    return named && read(elementsOf(named)[0], depth + 1)
  }
  return (holder) => {
    const colour = holder && elementsOf(holder).find(({ name }) => name.endsWith('Clr'))
    const plain = read(colour)
    return plain && colour ? changed(plain, colour) : plain
  }
}

/** Themes have lighter and darker kinds of each colour. */
function changed(colour: string, { children }: XmlElement): string {
  let parts = [1, 3, 5].map((start) => Number.parseInt(colour.slice(start, start + 2), 16) / 255)
  for (const child of children) {
    if (typeof child === 'string') continue
    const amount = Number(child.attributes.val) / 100_000
    // Moving all parts alike changes how light a colour is, and little else.
    const light = (Math.max(...parts) + Math.min(...parts)) / 2
    if (child.name === 'lumMod' || child.name === 'shade') parts = parts.map((part) => part * amount)
    if (child.name === 'lumOff') parts = parts.map((part) => lighter(part, amount / Math.max(1 - light, amount)))
    if (child.name === 'tint') parts = parts.map((part) => lighter(part, 1 - amount))
  }
  const hex = (part: number): string =>
    Math.round(Math.min(1, Math.max(0, part)) * 255)
      .toString(16)
      .padStart(2, '0')
  return `#${parts.map(hex).join('')}`
}

function lighter(part: number, amount: number): number {
  return part + (1 - part) * amount
}
