import { childOf, elementsOf, type XmlElement } from '@quillstead/office-package/xml'
import type { Origins } from '../deck/inherited-looks.ts'
import { fittingLines, heightOf, roomIn } from '../deck/lay-body.ts'
import { element } from '../deck/lay-paragraphs.ts'
import { textFrameOf } from '../deck/lay-texts.ts'
import type { MeasureText } from '../deck/text-width.ts'
import type { Place, SlidePlaces } from './slide-places.ts'

/** Texts that are somewhat too long are shown smaller, down to this. Their own size stays what the template says. */
export const MIN_SCALE = 0.75
const STEP = 0.05
/** From this size on, a first line is a figure that must not break. */
const FIGURE_SIZE = 40

/** Texts beside each other shrink together. */
export function fitTexts({ title, others }: SlidePlaces, origins: Origins, measure: MeasureText): void {
  const isShown = ({ shape, parent }: Place): boolean => parent.children.includes(shape)
  const rows = Object.values(Object.groupBy(others.filter(isShown), ({ box }) => Math.round(box.y)))
  if (title && isShown(title)) rows.push([title])
  for (const row of rows as Place[][]) {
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
  const paragraphs = elementsOf(body).filter(({ name }) => name === 'p')
  const linesAt = (scale: number, content: readonly XmlElement[]) => {
    const fitting = element('normAutofit', { fontScale: String(Math.round(scale * 100_000)) })
    return fittingLines(element('txBody', {}, [...content]), fitting, Infinity, { origins, measure, shape, width })
  }
  for (let scale = 1; scale > MIN_SCALE - STEP / 2; scale -= STEP) {
    const figure = paragraphs.length > 1 ? linesAt(scale, paragraphs.slice(0, 1)) : []
    const isBroken = figure.length > 1 && figure[0]!.size >= FIGURE_SIZE * scale
    if (!isBroken && heightOf(linesAt(scale, paragraphs)) <= height + TOLERANCE) return scale
  }
  return undefined
}

const TOLERANCE = 1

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
