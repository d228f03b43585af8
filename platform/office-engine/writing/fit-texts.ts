import { childOf, elementsOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import type { Origins } from '../deck/inherited-looks.ts'
import { fittingLines, heightOf, roomIn } from '../deck/lay-body.ts'
import { element, type Line } from '../deck/lay-paragraphs.ts'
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
/** Of a line: other programs measure a little differently. */
export const SAFE_PART = 0.98

/** Texts beside each other shrink together, if one of them is new. `usual` are the places of the slide's sample. */
export function fitTexts(
  { title, others }: SlidePlaces,
  usual: SlidePlaces | undefined,
  origins: Origins,
  measure: MeasureText,
  isNew: (place: Place) => boolean = () => true,
): void {
  const isShown = ({ shape, parent }: Place): boolean => parent.children.includes(shape)
  const shown = others.filter(isShown)
  const rows = [...new Set(shown.map(({ box }) => Math.round(box.y)))].map((y) =>
    shown.filter(({ box }) => Math.round(box.y) === y),
  )
  if (title && isShown(title)) rows.push([title])
  for (const row of rows.filter((places) => places.some(isNew))) {
    if (row[0] !== title) fitFigures(row, usual?.others[0], origins, measure)
    const samples = row.map((place) => (place === title ? usual?.title : usual?.others[others.indexOf(place)]))
    fitWords(row, samples, origins, measure)
    const scale = Math.min(...row.map(({ shape }) => scaleToFit(shape, origins, measure) ?? MIN_SCALE))
    for (const { shape } of row) writeScale(shape, scale)
  }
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
  if (paragraphs.length < 2 || !given) return undefined
  const { width } = roomIn(given.frame, given.size)
  const linesIn = (room: number) =>
    fittingLines(element('txBody', {}, [paragraphs[0]!]), undefined, 0, { origins, measure, shape, width: room })
  const [whole] = linesIn(Infinity)
  const least = /\d/.test(textOf(paragraphs[0]!)) ? SMALLEST_FIGURE : FIGURE_SIZE
  if (!whole || whole.size < least) return undefined
  const runs = elementsOf(paragraphs[0]!).filter(({ name }) => name === 'r')
  return { lines: linesIn(width * SAFE_PART).length, size: whole.size, part: whole.span().width / width, runs }
}

const TOLERANCE = 1

/**
 * Figures shrink until the longest of them fits. Their size has to be written: some programs shrink a text only when it
 * gets too high.
 */
function fitFigures(row: readonly Place[], usual: Place | undefined, origins: Origins, measure: MeasureText): void {
  const [usualRun] = usual ? elementsOf(paragraphsOf(usual.shape)[0] ?? usual.shape) : []
  const usualSize = childOf(usualRun, 'rPr')?.attributes.sz
  for (const { shape } of row) {
    const runs = figureOf(shape, origins, measure)?.runs ?? []
    if (usual) for (const run of runs) writeSize(run, usualSize)
  }
  const figures = row.flatMap(({ shape }) => figureOf(shape, origins, measure) ?? [])
  const size = Math.min(...figures.map((figure) => figure.size))
  const longest = Math.max(...figures.map(({ part }) => part)) / SAFE_PART
  if (size < FIGURE_SIZE || longest <= 1) return
  const fitting = Math.max(SMALLEST_FIGURE, Math.floor(size / longest))
  for (const run of figures.flatMap(({ runs }) => runs)) writeSize(run, String(fitting * 100))
}

/**
 * Texts shrink until their longest word fits into a line; what doesn't even fit then stays as small. Their size has to be
 * written, as for figures.
 */
function fitWords(
  row: readonly Place[],
  samples: readonly (Place | undefined)[],
  origins: Origins,
  measure: MeasureText,
): void {
  row.forEach(({ shape }, index) => restoreSizes(shape, samples[index]))
  // Figures have shrunk already.
  const texts = row.flatMap(({ shape }) =>
    paragraphsOf(shape)
      .slice(figureOf(shape, origins, measure) ? 1 : 0)
      .map((paragraph) => ({ paragraph, shape: { ...shape, children: shape.children.map(onlyWith(paragraph)) } })),
  )
  const breaksAt = (scale: number): boolean =>
    texts.some(({ shape }) => linesAt(shape, scale, origins, measure).some((line) => line.brokenWord() !== undefined))
  let scale = 1
  while (scale > MIN_SCALE + STEP / 2 && breaksAt(scale)) scale -= STEP
  if (scale === 1) return
  for (const { paragraph, shape } of texts) {
    const runs = elementsOf(paragraph).filter(({ name }) => name === 'r')
    const [line] = linesAt(shape, 1, origins, measure)
    const size = Math.floor((line?.size ?? 0) * scale) * 100 - SHRUNK
    if (size > 0) for (const run of runs) writeSize(run, String(size))
  }
}

function linesAt(shape: XmlElement, scale: number, origins: Origins, measure: MeasureText): readonly Line[] {
  const [body, given] = [childOf(shape, 'txBody'), textFrameOf(shape, origins)]
  if (!body || !given) return []
  const width = roomIn(given.frame, given.size).width * SAFE_PART
  const fitting = element('normAutofit', { fontScale: String(Math.round(scale * 100_000)) })
  return fittingLines(body, fitting, Infinity, { origins, measure, shape, width })
}

/** Sizes such as 17.9 are ours: people choose whole ones. So a shorter text can have its own size again. */
const SHRUNK = 10

function restoreSizes(shape: XmlElement, sample: Place | undefined): void {
  const usual = sample ? paragraphsOf(sample.shape) : []
  if (usual.length === 0) return
  for (const [index, paragraph] of paragraphsOf(shape).entries()) {
    const [usualRun] = elementsOf(usual[index] ?? usual.at(-1)!).filter(({ name }) => name === 'r')
    for (const run of elementsOf(paragraph)) {
      const size = Number(childOf(run, 'rPr')?.attributes.sz ?? 0)
      if (size % 100 === 100 - SHRUNK) writeSize(run, childOf(usualRun, 'rPr')?.attributes.sz)
    }
  }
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
  const known = elementsOf(frame).find(({ name }) => FITTING.test(name))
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

const FITTING = /^(no|norm|sp)Autofit$/i
