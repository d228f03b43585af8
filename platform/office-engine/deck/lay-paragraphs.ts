/*
 * Turns one paragraph of a slide's text into lines that are already broken and measured. Its own
 * properties are merged with those of its level, its runs get their final size and fonts, and
 * breakLines splits them by the width that the margins leave. Heights and spaces of a Line are
 * plain values, while span, brokenWord and write work on demand from what layParagraph has found.
 * The caller adds up the heights first and then calls write with the distance from the line
 * before.
 */
import { RIGHT_TO_LEFT } from '@quillstead/office-package/text-direction'
import { childOf, elementsOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { merge, type Origins } from './inherited-looks.ts'
import { FROM_LEFT, FROM_RIGHT } from './line-order.ts'
import { breakLines, type TextRun, widestWord, widthOfLine } from './text-lines.ts'
import type { MeasureText } from './text-width.ts'

/** One line of a text. All lengths are in points. */
export interface Line {
  /** Of its largest letters. */
  size: number
  /**
   * Includes the part below the text, but not spaceBefore and spaceAfter, which callers add
   * between lines.
   */
  height: number
  spaceBefore: number
  spaceAfter: number
  runs: readonly TextRun<XmlElement>[]
  /** Where it stands, seen from the left side of its room. */
  span(): { left: number; width: number }
  /** A word of the paragraph that doesn't fit into a line and breaks in its middle. Its first line knows. */
  brokenWord(): string | undefined
  /** As a paragraph of its own, so far below the text of the line before. */
  write(distance: number): XmlElement
}

export interface Setting {
  origins: Origins
  measure: MeasureText
  /** Nothing for layouts and masters, whose placeholders don't show. */
  slideNumber?: number
}

export interface TextRoom extends Setting {
  /** Whose text it is. */
  shape: XmlElement
  /**
   * What remains between the insets, or Infinity for a text that doesn't wrap. The margins of a
   * paragraph are still to be taken off.
   */
  width: number
  /** Of the letters, and of the space between lines. */
  scale: number
  /**
   * 1 leaves the height of lines as it is, 0.8 takes a fifth off. Exact heights in points ignore
   * it.
   */
  spacing: number
}

export const EMU_PER_POINT = 12_700
/** So high are lines of letters of one point in office programs, whatever the font. */
const LINE_HEIGHT = 1.2
const TOLERANCE = 0.01
const USUAL_SIZE = 18

export function layParagraph(paragraph: XmlElement, room: TextRoom): Line[] {
  const own = childOf(paragraph, 'pPr')
  const levels = room.origins.levelsOf(room.shape, Number(own?.attributes.lvl ?? 0))
  const properties = merge('pPr', own ? [own, ...levels] : levels, BULLET_PARTS)
  const looks = levels.flatMap((level) => childOf(level, 'defRPr') ?? [])
  const runs = elementsOf(paragraph).flatMap((part) => (RUNS.has(part.name) ? runOf(part, looks, room) : []))
  const isEmpty = runs.every(({ text }) => text.trim() === '')
  // An empty paragraph shows no bullet, and buNone or buBlip count as none.
  const hasBullet = !isEmpty && elementsOf(properties).some(({ name }) => SHOWN_BULLET.test(name))

  const { marL = '0', indent = '0', algn = '', rtl = '0' } = properties.attributes
  const isFromRight = isSet(rtl)
  const margin = Number(marL)
  // Without a bullet, it is the text that begins there.
  const firstMargin = hasBullet ? margin : Math.max(0, margin + Number(indent))
  // In points, for the first line and for those after it. With a width of 300, marL 457200 and
  // indent -228600, a text with a bullet has 264 for both, and one without has 282 and then 264.
  const rooms = [firstMargin, margin].map((used) => room.width - used / EMU_PER_POINT) as [number, number]
  // Only the part before the first break can hold the first line, so what follows a break gets the
  // later room from its start.
  const lines = splitAtBreaks(runs).flatMap((part, index) =>
    breakLines(part, index === 0 ? rooms : [rooms[1], rooms[1]], room.measure),
  )
  const end = childOf(paragraph, 'endParaRPr')
  // Lends its look to lines without runs, such as one between two breaks, so that they have a
  // height. If the paragraph has no run at all, the look at its end serves.
  const blank = runs[0] ?? runOf(element('r', {}, end ? [{ ...end, name: 'rPr' }] : []), looks, room)

  return lines.map((line, index) => {
    const shown = line.length > 0 ? line : [{ ...blank, text: '\u00a0' }]
    const size = Math.max(...shown.map(({ lettering }) => lettering.size))
    const isFirst = index === 0
    const ownMargin = isFirst ? firstMargin : margin
    const bullet = isFirst && hasBullet ? bulletOf(properties, shown[0]!) : [element('buNone')]
    const span = (): { left: number; width: number } => {
      const width = widthOfLine(shown, room.measure)
      // A text that doesn't wrap has no far side to align to, and Infinity would spoil its
      // position.
      const free = Number.isFinite(room.width) ? rooms[isFirst ? 0 : 1] - width : 0
      // In a text from the right, the margin lies at the right, and rooms has already left it out.
      const begin = isFromRight ? 0 : ownMargin / EMU_PER_POINT
      return { left: begin + (algn === 'ctr' ? free / 2 : algn === 'r' ? free : 0), width }
    }
    const place = (): XmlElement['attributes'] => {
      const usual = { marL: String(ownMargin), indent: isFirst && hasBullet ? indent : '0' }
      if (!isFromRight || (ownMargin === 0 && !hasBullet) || !Number.isFinite(room.width)) {
        return { ...usual, algn: algn === 'ctr' || algn === 'r' ? algn : 'l' }
      }
      // The library knows margins and bullets at the left only.
      const { left } = span()
      const sign = isFirst && hasBullet ? widthOfBullet(bullet, shown[0]!, room.measure) : 0
      // Where the bullet begins, seen from the left. With a width of 300, a margin of 36, an
      // indent of -18 and a sign 10 wide, that is 300 - 18 - 10 = 272.
      const bulletLeft = room.width - (margin + Number(indent)) / EMU_PER_POINT - sign
      return { marL: emu(left), indent: sign > 0 ? emu(bulletLeft - left) : '0', algn: 'l' }
    }
    const words = shown.map(({ text }) => text).join('')
    // The mark goes before the first run only and isn't part of what span measures. A line from
    // the left gets one just when it holds right-to-left letters.
    const direction = isFromRight ? FROM_RIGHT : RIGHT_TO_LEFT.test(words) ? FROM_LEFT : ''
    return {
      size,
      height: heightOf(childOf(properties, 'lnSpc'), size, room.spacing),
      spaceBefore: isFirst ? spaceOf(childOf(properties, 'spcBef'), size) : 0,
      spaceAfter: index === lines.length - 1 ? spaceOf(childOf(properties, 'spcAft'), size) : 0,
      runs: shown,
      span,
      brokenWord() {
        // Looks through the whole paragraph, so asking one line is enough. A word counts only if
        // even the wider of the two rooms is too narrow for it.
        const widest = isFirst ? widestWord(runs, room.measure) : undefined
        return widest && widest.width > Math.max(...rooms) + TOLERANCE ? widest.text : undefined
      },
      write: (distance) =>
        element('p', {}, [
          element('pPr', place(), [...spacing(distance), ...bullet]),
          ...shown.map(({ text, look }, run) => {
            return element('r', {}, [look, element('t', {}, [run === 0 ? direction + text : text])])
          }),
        ]),
    }
  })
}

export function element(
  name: string,
  attributes: XmlElement['attributes'] = {},
  children: XmlElement['children'] = [],
): XmlElement {
  return { name, attributes, children }
}

const RUNS = new Set(['r', 'fld', 'br'])
const SHOWN_BULLET = /^bu(Char|AutoNum)$/
const BULLET_PARTS = [/^bu(None|Char|AutoNum|Blip)$/, /^buClr/, /^buSz/, /^buFont/]
export const FILL = /^(no|solid|grad|blip|patt|grp)Fill$/

/**
 * Settles the look of a run together with the lettering it is measured by. The two have to agree,
 * or lines would break elsewhere than their drawn width asks for. A sz of 2400 at scale 0.95 gives
 * 22.8 points and is written as 2280.
 */
function runOf(part: XmlElement, looks: readonly XmlElement[], room: TextRoom): TextRun<XmlElement> {
  const own = childOf(part, 'rPr')
  const look = merge('rPr', own ? [own, ...looks] : looks, [FILL])
  const { sz, b, i, cap } = look.attributes
  const size = (sz === undefined ? USUAL_SIZE : Number(sz) / 100) * room.scale
  const fonts = elementsOf(look).flatMap(({ name, attributes: { typeface = '' } }) => {
    const font = name === 'latin' || name === 'ea' ? room.origins.fontOf(typeface) : undefined
    return font ? [element(name, { typeface: font })] : []
  })
  const others = elementsOf(look).filter(({ name }) => name !== 'latin' && name !== 'ea')
  return {
    text: cap === 'all' ? textIn(part, room).toUpperCase() : textIn(part, room),
    look: {
      ...look,
      attributes: { ...look.attributes, sz: String(Math.round(size * 100)) },
      children: [...others, ...fonts],
    },
    lettering: {
      fonts: [...fonts.map(({ attributes }) => attributes.typeface), 'sans-serif'].join(', '),
      size,
      isBold: isSet(b),
      isItalic: isSet(i),
    },
  }
}

function isSet(value: string | undefined): boolean {
  return value === '1' || value === 'true'
}

/** Stands in masters and layouts, which many slides share. No font has this sign. */
export const SLIDE_NUMBER = '\uf8f0'

function textIn(part: XmlElement, { slideNumber }: TextRoom): string {
  if (part.name === 'br') return '\n'
  if (part.name === 'fld' && part.attributes.type === 'slidenum') return String(slideNumber ?? SLIDE_NUMBER)
  // A line feed within the text becomes a blank, since a run of just that sign stands for a break
  // in splitAtBreaks.
  const text = childOf(part, 't')
  return text ? textOf(text).replaceAll('\n', ' ') : ''
}

/**
 * The breaks themselves vanish: two of them give three parts, and two in a row leave an empty part
 * between them.
 */
function splitAtBreaks(runs: readonly TextRun<XmlElement>[]): TextRun<XmlElement>[][] {
  const parts: TextRun<XmlElement>[][] = [[]]
  for (const run of runs) {
    if (run.text === '\n') parts.push([])
    else parts.at(-1)!.push(run)
  }
  return parts
}

/**
 * An exact height wins over size and spacing alike. Otherwise, letters of 18 points at 150% need
 * 18 × 1.2 × 1.5 = 32.4 points.
 */
function heightOf(given: XmlElement | undefined, size: number, spacing: number): number {
  const exact = childOf(given, 'spcPts')
  if (exact) return Number(exact.attributes.val) / 100
  return size * LINE_HEIGHT * (partOf(childOf(given, 'spcPct')) ?? 1) * spacing
}

/**
 * Percentages are of the size of the letters, not of the line's height, and nothing given means no
 * space.
 */
function spaceOf(given: XmlElement | undefined, size: number): number {
  const exact = childOf(given, 'spcPts')
  return exact ? Number(exact.attributes.val) / 100 : size * (partOf(childOf(given, 'spcPct')) ?? 0)
}

/** Written as "90%", or in thousandths of a percent. */
function partOf(percentage: XmlElement | undefined): number | undefined {
  const val = percentage?.attributes.val
  if (val === undefined) return undefined
  return val.endsWith('%') ? Number.parseFloat(val) / 100 : Number(val) / 100_000
}

/**
 * The whole distance goes into an exact line height, in hundredths of a point. The spaces are zero
 * because the distance already contains them.
 */
function spacing(distance: number): XmlElement[] {
  const points = (name: string, length: number): XmlElement =>
    element(name, {}, [element('spcPts', { val: String(Math.round(length * 100)) })])
  return [points('lnSpc', distance), points('spcBef', 0), points('spcAft', 0)]
}

/** It has the size and colour of the text, unless it has its own. */
function bulletOf(properties: XmlElement, { look, lettering }: TextRun<XmlElement>): XmlElement[] {
  const own = elementsOf(properties).filter(
    ({ name }) => name.startsWith('bu') && name !== 'buClrTx' && name !== 'buSzTx',
  )
  // A size in points becomes a share of the text's size: 9 points beside letters of 18 are 0.5,
  // written as 50000.
  const exact = childOf(properties, 'buSzPts')
  const part = exact ? Number(exact.attributes.val) / 100 / lettering.size : partOf(childOf(properties, 'buSzPct'))
  const colour = childOf(look, 'solidFill')
  return [
    ...own.filter(({ name }) => !name.startsWith('buSz')),
    element('buSzPct', { val: String(Math.round((part ?? 1) * 100_000)) }),
    ...(colour && !childOf(properties, 'buClr') ? [{ ...colour, name: 'buClr' }] : []),
  ]
}

/** Numbers are taken to have a single digit. */
function widthOfBullet(
  bullet: readonly XmlElement[],
  { lettering }: TextRun<XmlElement>,
  measure: MeasureText,
): number {
  const attributesOf = (name: string): XmlElement['attributes'] | undefined =>
    bullet.find((part) => part.name === name)?.attributes
  const sign = attributesOf('buChar')?.char ?? '1.'
  const font = attributesOf('buFont')?.typeface
  const fonts = font ? `${font}, ${lettering.fonts}` : lettering.fonts
  const part = Number(attributesOf('buSzPct')?.val ?? 100_000) / 100_000
  return measure(sign, { ...lettering, fonts, size: lettering.size * part })
}

function emu(points: number): string {
  return String(Math.round(points * EMU_PER_POINT))
}
