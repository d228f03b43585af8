import { childOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import type { Origins } from '../deck/inherited-looks.ts'
import { fittingLines, heightOf, roomIn } from '../deck/lay-body.ts'
import { element, type Line, type Setting } from '../deck/lay-paragraphs.ts'
import { textFrameOf } from '../deck/lay-texts.ts'
import type { MeasureText } from '../deck/text-width.ts'
import { paragraphsOf, writeText } from './place-text.ts'
import type { Place, SlidePlaces } from './slide-places.ts'
import { loosen, runsIn, shrink, writeScale, writeSize } from './text-sizes.ts'

/** Texts that are somewhat too long are shown smaller, down to this. Their own size stays what the template says. */
export const MIN_SCALE = 0.75
export const STEP = 0.05
/** From this size on, a first line above others is a figure, which must not break. */
const FIGURE_SIZE = 40
const SMALLEST_FIGURE = 32
/** In letters. */
const LONGEST_FIGURE = 20
/** Of a line: other programs measure a little differently. */
export const SAFE_PART = 0.98

/** Texts beside each other shrink together. */
export function fitTexts(places: SlidePlaces, origins: Origins, measure: MeasureText): void {
  for (const row of rowsIn(places)) {
    fitRow(
      row.map(({ shape }) => shape),
      row[0] === places.title,
      { origins, measure },
    )
  }
}

/** The title alone, and the others that stand beside each other. */
export function rowsIn({ title, others }: SlidePlaces): Place[][] {
  const isShown = ({ shape, parent }: Place): boolean => parent.children.includes(shape)
  const shown = others.filter(isShown)
  const rows = [...new Set(shown.map(({ box }) => Math.round(box.y)))].map((y) =>
    shown.filter(({ box }) => Math.round(box.y) === y),
  )
  return title && isShown(title) ? [...rows, [title]] : rows
}

export type FitSetting = Pick<Setting, 'origins' | 'measure'>

/** What shrinks: figures, down to this size, and words and whole texts, to these parts of theirs. */
export interface Fitting {
  figures: number | undefined
  words: number
  texts: number
}

export function fitRow(row: readonly XmlElement[], isTitle: boolean, { origins, measure }: FitSetting): Fitting {
  const figures = isTitle ? undefined : fitFigures(row, origins, measure)
  const words = fitWords(row, origins, measure)
  const texts = Math.min(...row.map((shape) => scaleToFit(shape, origins, measure) ?? MIN_SCALE))
  for (const shape of row) writeScale(shape, texts)
  return { figures, words, texts }
}

/** Nothing when the text is too long at any scale. */
export function scaleToFit(shape: XmlElement, origins: Origins, measure: MeasureText): number | undefined {
  const body = childOf(shape, 'txBody')
  const given = textFrameOf(shape, origins)
  if (!body || !given) return 1
  const { width, height } = roomIn(given.frame, given.size)
  for (let scale = 1; scale > MIN_SCALE - STEP / 2; scale -= STEP) {
    const fitting = element('normAutofit', { fontScale: String(Math.round(scale * 100_000)) })
    const lines = fittingLines(body, fitting, Infinity, { origins, measure, shape, width })
    if (heightOf(lines) <= height + TOLERANCE) return scale
  }
  return undefined
}

/** Whether a text fits into a place for another one, be it smaller than that. */
export function hasRoomFor(text: string, place: XmlElement, origins: Origins, measure: MeasureText): boolean {
  const shape = structuredClone(place)
  writeText(shape, text, paragraphsOf(place), origins)
  const figure = /^\D{0,3}\d/.test(text) ? figureOf(shape, origins, measure) : undefined
  if (figure) {
    if (figure.part * SMALLEST_FIGURE > figure.size * SAFE_PART) return false
    for (const run of figure.runs) writeSize(run, String(SMALLEST_FIGURE * 100))
  }
  const isBroken = linesAt(shape, MIN_SCALE, origins, measure).some((line) => line.brokenWord() !== undefined)
  return !isBroken && scaleToFit(shape, origins, measure) !== undefined
}

/** Of a text that begins with a figure: how many lines that takes, how large it is, and which part of its line it needs. */
export function figureOf(
  shape: XmlElement,
  origins: Origins,
  measure: MeasureText,
): { lines: number; size: number; part: number; runs: XmlElement[] } | undefined {
  const paragraphs = paragraphsOf(shape)
  const given = textFrameOf(shape, origins)
  if (paragraphs.length < 2 || !given || textOf(paragraphs[0]!).length > LONGEST_FIGURE) return undefined
  const { width } = roomIn(given.frame, given.size)
  const linesIn = (room: number) =>
    fittingLines(element('txBody', {}, [paragraphs[0]!]), undefined, 0, { origins, measure, shape, width: room })
  const [whole] = linesIn(Infinity)
  const least = /\d/.test(textOf(paragraphs[0]!)) ? SMALLEST_FIGURE : FIGURE_SIZE
  if (!whole || Math.ceil(whole.size) < least) return undefined
  const runs = runsIn(paragraphs[0]!)
  return { lines: linesIn(width * SAFE_PART).length, size: whole.size, part: whole.span().width / width, runs }
}

export const TOLERANCE = 1

/**
 * Figures shrink until the longest of them fits. Their size has to be written: some programs shrink a text only when it
 * gets too high.
 */
function fitFigures(row: readonly XmlElement[], origins: Origins, measure: MeasureText): number | undefined {
  const figures = row.flatMap((shape) => figureOf(shape, origins, measure) ?? [])
  const size = Math.min(...figures.map((figure) => figure.size))
  const longest = Math.max(...figures.map(({ part }) => part)) / SAFE_PART
  if (size < FIGURE_SIZE || longest <= 1) return undefined
  const fitting = Math.max(SMALLEST_FIGURE, Math.floor(size / longest))
  for (const { runs, part } of figures) {
    for (const run of runs) shrink(run, fitting / size, size)
    // It would break within a word or a number.
    if ((part * fitting) / size > SAFE_PART) runs.forEach(loosen)
  }
  return fitting
}

/**
 * Texts shrink until their longest word fits into a line; what doesn't even fit then stays as small. Their size has to be
 * written, as for figures.
 */
function fitWords(row: readonly XmlElement[], origins: Origins, measure: MeasureText): number {
  // Figures have shrunk already.
  const texts = row.flatMap((shape) =>
    paragraphsOf(shape)
      .slice(figureOf(shape, origins, measure) ? 1 : 0)
      .map((paragraph) => ({ paragraph, shape: { ...shape, children: shape.children.map(onlyWith(paragraph)) } })),
  )
  const brokenAt = (scale: number) =>
    texts.filter(({ shape }) => linesAt(shape, scale, origins, measure).some((line) => line.brokenWord() !== undefined))
  const fittingScale = (): number => {
    let scale = 1
    while (scale > MIN_SCALE + STEP / 2 && brokenAt(scale).length > 0) scale -= STEP
    return scale
  }
  let scale = fittingScale()
  // A line may rather end between a number and its unit than within a word.
  const broken = brokenAt(scale).flatMap(({ paragraph }) => runsIn(paragraph))
  if (broken.map(loosen).includes(true)) scale = fittingScale()
  if (scale === 1) return scale
  for (const { paragraph, shape } of texts) {
    const [line] = linesAt(shape, 1, origins, measure)
    if (line) for (const run of runsIn(paragraph)) shrink(run, scale, line.size)
  }
  return scale
}

function linesAt(shape: XmlElement, scale: number, origins: Origins, measure: MeasureText): readonly Line[] {
  const [body, given] = [childOf(shape, 'txBody'), textFrameOf(shape, origins)]
  if (!body || !given) return []
  const width = roomIn(given.frame, given.size).width * SAFE_PART
  const fitting = element('normAutofit', { fontScale: String(Math.round(scale * 100_000)) })
  return fittingLines(body, fitting, Infinity, { origins, measure, shape, width })
}

/** The text of a shape with a single paragraph. */
function onlyWith(paragraph: XmlElement): (child: XmlElement | string) => XmlElement | string {
  return (child) => (typeof child !== 'string' && child.name === 'txBody' ? { ...child, children: [paragraph] } : child)
}
