/*
 * Works out the marker and level of each list item. The numbering part is parsed once into levels
 * for each list; after that, `next` keeps running numbers by list id, so it has to see the items
 * in order and each just once. The numbers are then put into the level's pattern, each in the
 * format of its own level.
 */
import { attributeOf, valueOf } from '@quillstead/office-package/word-text'
import { childOf, elementsOf, parseXml, type XmlElement } from '@quillstead/office-package/xml'
import { readPart } from './office-file.ts'

/** Says what stands before the items of a document's lists, which it only describes. */
export interface ListCounter {
  /** Takes the items in the order of the document. Undefined for what is no item. */
  next(numbering: XmlElement | undefined): { marker: string; level: number } | undefined
}

interface ListLevel {
  format: string
  /** Such as "%1.%2": the numbers of this level and those above it. */
  pattern: string
  start: number
}

const BULLET: ListLevel = { format: 'bullet', pattern: '', start: 1 }
const MAX_LEVEL = 8

export function createListCounter(numbering: Uint8Array | undefined): ListCounter {
  // Without a numbering part no list is described, and items fall back to `BULLET`.
  const lists = numbering ? readPart('DOCX numbering', () => readLists(parseXml(numbering))) : new Map<string, never>()
  const counts = new Map<string, number[]>()
  return {
    next(properties) {
      const id = valueOf(childOf(properties, 'numId'))
      // The id 0 is how a paragraph takes back the numbering that its style would give it.
      if (!properties || id === '0') return undefined
      const level = Math.min(MAX_LEVEL, Number(valueOf(childOf(properties, 'ilvl'))) || 0)
      const levels = lists.get(id) ?? []
      const described = levels[level] ?? BULLET
      const numbers = counts.get(id) ?? []
      // Cutting off the deeper numbers makes them start anew: after [2, 3], an item at level 0
      // leaves [3], and the next one at level 1 begins at its `start`. Starting from `start - 1`
      // makes the first item show `start` itself.
      counts.set(id, [...numbers.slice(0, level), (numbers[level] ?? described.start - 1) + 1])
      if (described.format === 'bullet') return { marker: '•', level }
      // Patterns count levels from 1, the arrays from 0. With the numbers [3, 2] and decimal
      // formats, "%1.%2" becomes "3.2".
      const marker = described.pattern.replace(/%(\d)/g, (_, digit: string) => {
        const above = Number(digit) - 1
        const { format, start } = levels[above] ?? BULLET
        return writeNumber(counts.get(id)?.[above] ?? start, format)
      })
      return { marker, level }
    },
  }
}

/**
 * A `num` looks up its `abstractNum` at once, so that must stand earlier in the part, as the
 * schema orders them. Lists of the same kind share one array of levels, which must not be changed.
 */
function readLists(root: XmlElement): ReadonlyMap<string, ListLevel[]> {
  const kinds = new Map<string, ListLevel[]>()
  const lists = new Map<string, ListLevel[]>()
  for (const element of elementsOf(root)) {
    if (element.name === 'abstractNum') {
      const levels = elementsOf(element).filter(({ name }) => name === 'lvl')
      kinds.set(attributeOf(element, 'abstractNumId'), levels.map(readLevel))
    }
    if (element.name === 'num') {
      const kind = kinds.get(valueOf(childOf(element, 'abstractNumId')))
      lists.set(attributeOf(element, 'numId'), kind ?? [])
    }
  }
  return lists
}

/**
 * A missing start becomes 1, but a written "0" stays 0, since the fallback is applied to the
 * string.
 */
function readLevel(level: XmlElement): ListLevel {
  return {
    format: valueOf(childOf(level, 'numFmt')),
    pattern: valueOf(childOf(level, 'lvlText')),
    start: Number(valueOf(childOf(level, 'start')) || 1),
  }
}

/**
 * Formats other than letters and Roman numerals come out as plain digits.
 */
function writeNumber(number: number, format: string): string {
  const isUpper = format.startsWith('upper')
  const written = format.endsWith('Letter')
    ? letterOf(number)
    : format.endsWith('Roman')
      ? romanOf(number)
      : `${number}`
  return isUpper ? written.toUpperCase() : written
}

/** "a" to "z", then "aa" to "zz". */
function letterOf(number: number): string {
  // 26 gives place 25 and "z"; 27 gives place 26, which is "a" written twice. Zero is treated like
  // 1.
  const place = Math.max(0, number - 1)
  return String.fromCharCode(97 + (place % 26)).repeat(Math.floor(place / 26) + 1)
}

/**
 * Must stay in falling order, with pairs such as "cm" in their place, because `romanOf` takes the
 * largest value that fits first.
 */
const ROMAN: [number, string][] = [
  [1000, 'm'],
  [900, 'cm'],
  [500, 'd'],
  [400, 'cd'],
  [100, 'c'],
  [90, 'xc'],
  [50, 'l'],
  [40, 'xl'],
  [10, 'x'],
  [9, 'ix'],
  [5, 'v'],
  [4, 'iv'],
  [1, 'i'],
]

/**
 * 1994 is taken apart as 1000, 900, 90 and 4, giving "mcmxciv". Zero gives an empty string, and
 * numbers above 3999 are written as 3999.
 */
export function romanOf(number: number): string {
  let rest = Math.min(number, 3999)
  return ROMAN.map(([value, letters]) => {
    const count = Math.floor(rest / value)
    rest -= count * value
    return letters.repeat(count)
  }).join('')
}
