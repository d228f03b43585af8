import { isDeepStrictEqual } from 'node:util'
import { withUsualBlanks } from '@quillstead/office-package/figures'
import { childOf, elementsOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import type { Origins } from '../deck/inherited-looks.ts'
import { fittingLines, heightOf, roomIn } from '../deck/lay-body.ts'
import { element, type Line, type Setting } from '../deck/lay-paragraphs.ts'
import { textFrameOf } from '../deck/lay-texts.ts'
import type { MeasureText } from '../deck/text-width.ts'
import { paragraphsOf, writeText } from './place-text.ts'
import type { Place, SlidePlaces } from './slide-places.ts'

/** Texts that are somewhat too long are shown smaller, down to this. Their own size stays what the template says. */
export const MIN_SCALE = 0.75
const STEP = 0.05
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

/** What somebody has written into a slide that was there before. */
export interface Edit {
  /** The changed shapes as they were. */
  former: ReadonlyMap<Place, XmlElement>
  /** The places of the slide's sample. */
  usual: SlidePlaces | undefined
  /** Whether the slide is still arranged as that. On others, texts that nobody has changed keep their sizes. */
  isArrangedAsUsual: boolean
}

/** Fits what had room until the edit and has none now, and gives back what was taken for a longer text. */
export function refitTexts(places: SlidePlaces, edit: Edit, origins: Origins, measure: MeasureText): void {
  const { former, usual, isArrangedAsUsual } = edit
  const setting = { origins, measure }
  for (const row of rowsIn(places).filter((some) => some.some((place) => former.has(place)))) {
    const isTitle = row[0] === places.title
    const before = row.map((place) => former.get(place) ?? place.shape)
    if (before.some(hasOurSizes)) {
      const samples = row.map((place) => (isTitle ? usual?.title : usual?.others[places.others.indexOf(place)]))
      const [was, is] = [before, row.map(({ shape }) => shape)].map((shapes) => {
        const fitted = shapes.map((shape, index) => withUsualSizes(shape, samples[index]))
        return { fitted, fitting: fitRow(fitted, isTitle, setting) }
      }) as [FittedRow, FittedRow]
      if (isDeepStrictEqual(was.fitting, is.fitting)) continue
      for (const [index, { shape }] of row.entries()) shape.children = is.fitted[index]!.children
    } else {
      const tight = row.filter((place) => {
        const known = former.get(place)
        return known && hasRoom(known, setting) && !hasRoom(place.shape, setting)
      })
      const shrinking = tight.length > 0 && isArrangedAsUsual ? row : tight
      if (shrinking.length > 0) {
        fitRow(
          shrinking.map(({ shape }) => shape),
          isTitle,
          setting,
        )
      }
    }
  }
}

interface FittedRow {
  fitted: XmlElement[]
  fitting: Fitting
}

/** The title alone, and the others that stand beside each other. */
function rowsIn({ title, others }: SlidePlaces): Place[][] {
  const isShown = ({ shape, parent }: Place): boolean => parent.children.includes(shape)
  const shown = others.filter(isShown)
  const rows = [...new Set(shown.map(({ box }) => Math.round(box.y)))].map((y) =>
    shown.filter(({ box }) => Math.round(box.y) === y),
  )
  return title && isShown(title) ? [...rows, [title]] : rows
}

type FitSetting = Pick<Setting, 'origins' | 'measure'>

/** What shrinks: figures, down to this size, and words and whole texts, to these parts of theirs. */
interface Fitting {
  figures: number | undefined
  words: number
  texts: number
}

function fitRow(row: readonly XmlElement[], isTitle: boolean, { origins, measure }: FitSetting): Fitting {
  const figures = isTitle ? undefined : fitFigures(row, origins, measure)
  const words = fitWords(row, origins, measure)
  const texts = Math.min(...row.map((shape) => scaleToFit(shape, origins, measure) ?? MIN_SCALE))
  for (const shape of row) writeScale(shape, texts)
  return { figures, words, texts }
}

/** In the size that it has. */
function hasRoom(shape: XmlElement, { origins, measure }: FitSetting): boolean {
  const [body, given] = [childOf(shape, 'txBody'), textFrameOf(shape, origins)]
  if (!body || !given) return true
  const { width, height } = roomIn(given.frame, given.size)
  const room = { origins, measure, shape, width: width * SAFE_PART }
  const lines = fittingLines(body, childOf(given.frame, 'normAutofit'), Infinity, room)
  const grows = childOf(given.frame, 'spAutoFit') !== undefined
  const isWhole = lines.every((line) => line.brokenWord() === undefined)
  const isBrokenFigure = (figureOf(shape, origins, measure)?.lines ?? 1) > 1
  return isWhole && !isBrokenFigure && (grows || heightOf(lines) <= height + TOLERANCE)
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

const TOLERANCE = 1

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
    for (const run of runs) writeSize(run, ourSize(fitting))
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
    const size = Math.floor((line?.size ?? 0) * scale)
    if (size > 0) for (const run of runsIn(paragraph)) writeSize(run, ourSize(size))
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

/** Sizes such as 17.9 are ours: people choose whole ones. So a shorter text can have its own size again. */
function ourSize(size: number): string {
  return String(size * 100 - SHRUNK)
}

const SHRUNK = 10

function isOurSize(run: XmlElement): boolean {
  return Number(childOf(run, 'rPr')?.attributes.sz ?? 0) % 100 === 100 - SHRUNK
}

function hasOurSizes(shape: XmlElement): boolean {
  const { fontScale, lnSpcReduction } = fittingOf(shape)?.attributes ?? {}
  const isOurScale =
    fontScale !== undefined && lnSpcReduction === undefined && Number(fontScale) % (STEP * 100_000) === 0
  return isOurScale || paragraphsOf(shape).some((paragraph) => runsIn(paragraph).some(isOurSize))
}

/** A copy in which texts that we have made smaller are as large as those of the sample. */
function withUsualSizes(shape: XmlElement, sample: Place | undefined): XmlElement {
  const copy = structuredClone(shape)
  const usual = sample ? paragraphsOf(sample.shape) : []
  if (usual.length === 0) return copy
  for (const [index, paragraph] of paragraphsOf(copy).entries()) {
    const [usualRun] = runsIn(usual[index] ?? usual.at(-1)!)
    for (const run of runsIn(paragraph)) if (isOurSize(run)) writeSize(run, childOf(usualRun, 'rPr')?.attributes.sz)
  }
  return copy
}

function runsIn(paragraph: XmlElement): XmlElement[] {
  return elementsOf(paragraph).filter(({ name }) => name === 'r')
}

/** Lets a line end where a number parts from its unit. Answers whether that wasn't so before. */
export function loosen(run: XmlElement): boolean {
  const text = childOf(run, 't')
  const loose = text && withUsualBlanks(textOf(text))
  if (!text || loose === textOf(text)) return false
  text.children = [loose!]
  return true
}

/** The text of a shape with a single paragraph. */
function onlyWith(paragraph: XmlElement): (child: XmlElement | string) => XmlElement | string {
  return (child) => (typeof child !== 'string' && child.name === 'txBody' ? { ...child, children: [paragraph] } : child)
}

function writeSize(run: XmlElement, size: string | undefined): void {
  const look = childOf(run, 'rPr')
  if (!look) return
  const { sz: _, ...others } = look.attributes
  look.attributes = { ...others, ...(size !== undefined && { sz: size }) }
}

function writeScale(shape: XmlElement, scale: number): void {
  const frame = childOf(childOf(shape, 'txBody'), 'bodyPr')
  if (!frame) return
  const known = fittingOf(shape)
  const isScaled = known?.attributes.fontScale !== undefined
  if (scale === 1 && !isScaled) return
  const fitting: XmlElement = {
    name: 'normAutofit',
    prefix: 'a',
    attributes: scale === 1 ? {} : { fontScale: String(Math.round(scale * 100_000)) },
    children: [],
  }
  const others = elementsOf(frame).filter((child) => child !== known)
  // Strict programs want it behind this one.
  const warp = others.filter(({ name }) => name === 'prstTxWarp')
  frame.children = [...warp, fitting, ...others.filter((child) => !warp.includes(child))]
}

function fittingOf(shape: XmlElement): XmlElement | undefined {
  const frame = childOf(childOf(shape, 'txBody'), 'bodyPr')
  return frame && elementsOf(frame).find(({ name }) => FITTING.test(name))
}

const FITTING = /^(no|norm|sp)Autofit$/i
