import { childOf, descendants, elementsOf, textOf, type XmlElement } from './xml.ts'

/** The nearest elements of these names within another one, whatever controls and marks lie between. */
export function* nearest(element: XmlElement, names: readonly string[]): Generator<XmlElement> {
  for (const child of shownIn(element)) {
    if (names.includes(child.name)) yield child
    else yield* nearest(child, names)
  }
}

/** What readers of a written document see of an element: no properties, and nothing that was deleted. */
export function shownIn(element: XmlElement): XmlElement[] {
  if (element.name === 'AlternateContent') return chooseForm(element)
  return elementsOf(element).filter(({ name }) => !HIDDEN.has(name))
}

/** The letters that an element stands for. Undefined when its text, if there is any, lies deeper. */
export function lettersOf(element: XmlElement): string | undefined {
  const { name, attributes } = element
  switch (name) {
    case 't':
      return textOf(element)
    case 'tab':
    case 'ptab':
      return '\t'
    case 'br':
    case 'cr':
      return '\n'
    case 'noBreakHyphen':
      return '-'
    case 'sym':
      return symbolOf(element)
    case 'checkBox':
      return isTicked(element) ? '☒' : '☐'
    case 'ddList':
      return chosenEntry(element)
    // Texts that are drawn, such as "Draft" across a page.
    case 'textpath':
      return attributes['string'] ?? ''
    default:
      return undefined
  }
}

/** By its local name, since documents choose their own prefixes. */
export function attributeOf({ attributes }: XmlElement, name: string): string {
  const own = attributes[`w:${name}`] ?? attributes[name]
  return own ?? Object.entries(attributes).find(([key]) => key.endsWith(`:${name}`))?.[1] ?? ''
}

/** What a property of a written document says. */
export function valueOf(element: XmlElement | undefined): string {
  return element ? attributeOf(element, 'val') : ''
}

/** Whether a property that is either on or off is on. */
export function isOn(property: XmlElement | undefined): boolean {
  return property !== undefined && !/^(0|false|off|none)$/.test(valueOf(property))
}

const HIDDEN = new Set(['pPr', 'rPr', 'sdtPr', 'del', 'moveFrom'])
const CONTENT = ['t', 'blip', 'imagedata', 'relIds']

/** The same drawing comes in several forms, of which older programs take the last. */
function chooseForm(element: XmlElement): XmlElement[] {
  const forms = elementsOf(element)
  const full = forms.find((form) => CONTENT.some((name) => !descendants(form, name).next().done))
  return (full ? [full] : forms.slice(0, 1)).flatMap(shownIn)
}

function isTicked(box: XmlElement): boolean {
  return isOn(childOf(box, 'checked') ?? childOf(box, 'default'))
}

function chosenEntry(list: XmlElement): string {
  const entries = elementsOf(list).filter(({ name }) => name === 'listEntry')
  return valueOf(entries[Number(valueOf(childOf(list, 'result') ?? childOf(list, 'default')))])
}

/** What people tick and tell with the fonts of Windows that hold pictures instead of letters. */
const SYMBOLS: Partial<Record<string, Readonly<Record<number, string>>>> = {
  wingdings: {
    0x28: '☎',
    0x2a: '✉',
    0x4a: '☺',
    0x4c: '☹',
    0x6c: '●',
    0x6e: '■',
    0x6f: '☐',
    0x71: '❑',
    0x72: '❒',
    0xa7: '▪',
    0xa8: '☐',
    0xd8: '➢',
    0xe0: '→',
    0xfb: '✘',
    0xfc: '✔',
    0xfd: '☒',
    0xfe: '☑',
  },
  'wingdings 2': { 0x4f: '✗', 0x50: '✓', 0x51: '☒', 0x52: '☑', 0x54: '☒', 0xa3: '☐' },
  symbol: { 0xb0: '°', 0xb1: '±', 0xb4: '×', 0xb7: '•', 0xb8: '÷', 0xa3: '≤', 0xb3: '≥', 0xb9: '≠', 0x6d: 'μ' },
}

function symbolOf(element: XmlElement): string {
  const code = Number.parseInt(attributeOf(element, 'char'), 16)
  if (!(code > 0 && code <= 0xffff)) return ''
  // Such fonts lie where Unicode has no letters of its own.
  const isPrivate = code < 0x100 || (code >= 0xf000 && code <= 0xf0ff)
  const known = SYMBOLS[attributeOf(element, 'font').toLowerCase()]?.[code & 0xff]
  return (isPrivate ? known : undefined) ?? String.fromCharCode(code)
}
