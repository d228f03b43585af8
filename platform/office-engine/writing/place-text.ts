import { withFirmBlanks } from '@quillstead/office-package/figures'
import { runsFromRight } from '@quillstead/office-package/text-direction'
import { childOf, elementsOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { merge, type Origins } from '../deck/inherited-looks.ts'

/**
 * The text of a shape as the agent reads it: a line for each paragraph, "- " or "1. " before a point, two more blanks
 * before that for each level below, and `**` around what is bold.
 */
export function readText(shape: XmlElement, origins: Origins): string {
  return readLines(shape, origins).join('\n')
}

/** For each paragraph with a text. */
export function readLines(shape: XmlElement, origins: Origins): string[] {
  const paragraphs = paragraphsOf(shape)
  const looks = paragraphs.map((paragraph) => lookOf(shape, paragraph, origins))
  const highest = Math.min(...looks.filter(({ isPoint }) => isPoint).map(({ level }) => level))
  const numbers = new Map<number, number>()
  return paragraphs.map((paragraph, index) => {
    const { isPoint, isNumbered, level } = looks[index]!
    if (!isPoint) numbers.clear()
    const number = (numbers.get(level) ?? 0) + 1
    numbers.set(level, number)
    const mark = isPoint ? `${'  '.repeat(level - highest)}${isNumbered ? `${number}.` : '-'} ` : ''
    return mark + readRuns(paragraph)
  })
}

/** Line n looks like paragraph n of `sample`, further lines like its last. */
export function writeText(shape: XmlElement, text: string, sample: readonly XmlElement[], origins: Origins): void {
  const looks = sample.map((paragraph) => lookOf(shape, paragraph, origins))
  const points = looks.filter(({ isPoint }) => isPoint).toSorted((one, other) => one.level - other.level)
  const highest = points[0]?.level ?? 0
  const lines = linesOf(text)
  // Where points are usual, several lines without any sign are meant to be some.
  const arePoints = lines.length > 1 && !lines.some(({ isPoint }) => isPoint)
  // Figures stand where the words beside them begin.
  const isFromRight = runsFromRight(text)
  const write = (line: Line, look: Look, below: number): XmlElement =>
    writeParagraph(line, look, below, runsFromRight(line.text) ?? isFromRight)
  const written = lines.map((line, index) => {
    const usual = looks[Math.min(index, looks.length - 1)] ?? PLAIN
    if (!line.isPoint) return write({ ...line, isPoint: arePoints && usual.isPoint }, usual, 0)
    const isAlike = (look: Look): boolean => look.isPoint && look.level === highest + line.level
    const look = isAlike(usual) ? usual : (points.find(isAlike) ?? points[0] ?? usual)
    return write(line, look, highest + line.level - look.level)
  })
  const body = childOf(shape, 'txBody')
  // Strict programs want one at least.
  const content = written.length > 0 ? written : [drawn('p')]
  if (body) body.children = [...elementsOf(body).filter(({ name }) => name !== 'p'), ...content]
}

/** Those with a text. */
export function paragraphsOf(shape: XmlElement): XmlElement[] {
  const body = childOf(shape, 'txBody')
  return body ? elementsOf(body).filter((part) => part.name === 'p' && textOf(part).trim() !== '') : []
}

interface Line {
  text: string
  isPoint: boolean
  isNumbered: boolean
  /** How far below the highest points. */
  level: number
}

/** How the lines are shown that continue a paragraph. */
interface Look {
  properties: XmlElement | undefined
  run: XmlElement | undefined
  isPoint: boolean
  isNumbered: boolean
  level: number
  isFromRight: boolean
  alignment: string
}

const PLAIN: Look = {
  properties: undefined,
  run: undefined,
  isPoint: false,
  isNumbered: false,
  level: 0,
  isFromRight: false,
  alignment: 'l',
}
const BULLET = /^bu(None|Char|AutoNum|Blip)$/
const LOWEST_LEVEL = 8

const POINT = /^(\s*)([-•*](?=\s))?\s*(.*)$/
const NUMBER_OR_POINT = /^(\s*)((?:[-•*]|\d{1,2}[.)])(?=\s))?\s*(.*)$/

/** Without the empty ones. */
export function splitLines(text: string): string[] {
  return text.split(/\r\n?|\n/).filter((line) => line.trim() !== '')
}

/** Whether a line would become a point. */
export function hasMark(line: string): boolean {
  return NUMBER_OR_POINT.exec(line)?.[2] !== undefined
}

function linesOf(text: string): Line[] {
  const lines = splitLines(text)
  // A single one may begin with a date.
  const mark = lines.filter((line) => /^\s*\d{1,2}[.)]\s/.test(line)).length > 1 ? NUMBER_OR_POINT : POINT
  return lines.map((line) => {
    const [, blanks = '', sign, rest = ''] = mark.exec(line.replaceAll('\t', '  ')) ?? []
    const isPoint = sign !== undefined
    const level = isPoint ? Math.floor(blanks.length / 2) : 0
    return { text: rest.trim(), isPoint, isNumbered: isPoint && /\d/.test(sign), level }
  })
}

function lookOf(shape: XmlElement, paragraph: XmlElement, origins: Origins): Look {
  const properties = childOf(paragraph, 'pPr')
  const level = Number(properties?.attributes.lvl ?? 0)
  const levels = origins.levelsOf(shape, level)
  const { attributes, children } = merge('pPr', properties ? [properties, ...levels] : levels, [BULLET])
  const bullet = children.find((part) => typeof part !== 'string' && BULLET.test(part.name)) as XmlElement | undefined
  return {
    properties,
    run: lookOfRuns(paragraph),
    level,
    isPoint: bullet !== undefined && bullet.name !== 'buNone',
    isNumbered: bullet?.name === 'buAutoNum',
    isFromRight: /^(1|true)$/.test(attributes.rtl ?? ''),
    alignment: attributes.algn ?? 'l',
  }
}

/** That of the longest run, and bold only if all of them are. */
function lookOfRuns(paragraph: XmlElement): XmlElement | undefined {
  const runs = runsOf(paragraph)
  const [longest] = runs.toSorted((one, other) => textOf(other).length - textOf(one).length)
  const look = longest && childOf(longest, 'rPr')
  if (!look) return undefined
  const plainest = runs.find((run) => !isBoldRun(run)) ?? longest
  const b = childOf(plainest, 'rPr')?.attributes.b
  const { b: _, ...others } = look.attributes
  return {
    ...look,
    attributes: { ...others, ...(b !== undefined && { b }) },
    children: elementsOf(look).filter(({ name }) => !name.startsWith('hlink')),
  }
}

function runsOf(paragraph: XmlElement): XmlElement[] {
  return elementsOf(paragraph).filter((run) => (run.name === 'r' || run.name === 'fld') && textOf(run).trim() !== '')
}

function isBoldRun(run: XmlElement): boolean {
  return /^(1|true|on)$/.test(childOf(run, 'rPr')?.attributes.b ?? '')
}

export function readRuns(paragraph: XmlElement): string {
  const isMixed = new Set(runsOf(paragraph).map(isBoldRun)).size > 1
  const pieces: { text: string; isBold: boolean }[] = []
  for (const part of elementsOf(paragraph)) {
    if (part.name !== 'r' && part.name !== 'fld' && part.name !== 'br') continue
    const text = lettersIn(part)
    const last = pieces.at(-1)
    // Blanks between bold words belong to them.
    const isBold = text.trim() === '' ? (last?.isBold ?? false) : isMixed && isBoldRun(part)
    if (last?.isBold === isBold) last.text += text
    else pieces.push({ text, isBold })
  }
  return pieces
    .map(({ text, isBold }) => (isBold ? text.replace(/^(\s*)(.*?)(\s*)$/s, '$1**$2**$3') : text))
    .join('')
    .replace(/\s+/g, ' ')
    .trim()
}

export function lettersIn(part: XmlElement): string {
  const content = childOf(part, 't')
  return part.name === 'br' ? ' ' : content ? textOf(content) : ''
}

/** `below` is how far its level lies below that of the look. */
function writeParagraph(
  { text, isPoint, isNumbered, level }: Line,
  look: Look,
  below: number,
  isFromRight = look.isFromRight,
): XmlElement {
  const properties = look.properties ?? drawn('pPr')
  const attributes = { ...properties.attributes }
  if (isFromRight !== look.isFromRight) {
    attributes.rtl = isFromRight ? '1' : '0'
    // Where a line begins is told from left to right, whatever its direction.
    if (look.alignment !== 'ctr') attributes.algn = isFromRight ? 'r' : 'l'
  }
  let children = elementsOf(properties)
  if (isPoint && !look.isPoint) {
    const indent = isNumbered ? NUMBER_INDENT : POINT_INDENT
    Object.assign(attributes, { marL: String(POINT_INDENT * level + indent), indent: String(-indent) })
    if (level > 0) attributes.lvl = String(Math.min(LOWEST_LEVEL, look.level + level))
    children = withBullet(children, [drawn('buFont', { typeface: 'Arial' }), isNumbered ? NUMBERS : POINTS])
  } else if (isPoint && below > 0) {
    attributes.lvl = String(Math.min(LOWEST_LEVEL, look.level + below))
    if (attributes.marL !== undefined) attributes.marL = String(Number(attributes.marL) + POINT_INDENT * below)
  } else if (isPoint && isNumbered && !look.isNumbered) {
    // Numbers are wider than the signs that the place was made for.
    if (look.level === 0) Object.assign(attributes, { marL: String(NUMBER_INDENT), indent: String(-NUMBER_INDENT) })
    children = withBullet(children, [NUMBERS])
  } else if (!isPoint && look.isPoint) {
    Object.assign(attributes, { marL: '0', indent: '0' })
    children = withBullet(children, [drawn('buNone')])
  }
  const isPlain = Object.keys(attributes).length === 0 && children.length === 0
  return drawn('p', {}, [...(isPlain ? [] : [{ ...properties, attributes, children }]), ...writeRuns(text, look.run)])
}

const POINT_INDENT = 228_600
const NUMBER_INDENT = 457_200
const POINTS = drawn('buChar', { char: '•' })
const NUMBERS = drawn('buAutoNum', { type: 'arabicPeriod' })

/** Strict programs want them before these. */
function withBullet(children: readonly XmlElement[], bullet: readonly XmlElement[]): XmlElement[] {
  const others = children.filter(({ name }) => !name.startsWith('bu'))
  const end = others.findIndex(({ name }) => /^(tabLst|defRPr|extLst)$/.test(name))
  return others.toSpliced(end === -1 ? others.length : end, 0, ...bullet)
}

function writeRuns(text: string, look: XmlElement | undefined): XmlElement[] {
  const pieces = withFirmBlanks(text)
    .split(/(\*\*(?!\s).+?\*\*)/)
    .filter((piece) => piece !== '')
  return pieces.map((piece) => {
    const isBold = /^\*\*.+\*\*$/.test(piece)
    const content = isBold ? piece.slice(2, -2) : piece
    const { dirty: _, err: __, ...others } = look?.attributes ?? {}
    const attributes = { ...others, lang: languageOf(content, others.lang), ...(isBold && { b: '1' }) }
    const properties = look ? { ...look, attributes } : drawn('rPr', attributes)
    return drawn('r', {}, [properties, drawn('t', {}, [content])])
  })
}

/** Programs choose fonts and break lines by it. */
export function languageOf(text: string, usual = 'en-US'): string {
  if (/[\u3040-\u30ff]/.test(text)) return 'ja-JP'
  if (/[\u3400-\u9fff]/.test(text)) return 'zh-CN'
  return /^(ja|zh)/.test(usual) ? 'en-US' : usual
}

/** An element of drawings, with the prefix that all office programs use for them. */
export function drawn(
  name: string,
  attributes: XmlElement['attributes'] = {},
  children: XmlElement['children'] = [],
): XmlElement {
  return { name, prefix: 'a', attributes, children }
}
