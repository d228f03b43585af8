import { withUsualBlanks } from '@quillstead/office-package/figures'
import { childOf, elementsOf, textOf, type XmlElement } from '@quillstead/office-package/xml'

export function runsIn(paragraph: XmlElement): XmlElement[] {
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

/** `usual` is the size of a run that doesn't say its own, in points. */
export function shrink(run: XmlElement, part: number, usual: number): void {
  const own = Number(childOf(run, 'rPr')?.attributes.sz ?? usual * 100) / 100
  writeSize(run, String(Math.floor(own * part + ROUNDING) * 100 - SHRUNK))
}

/** Sizes such as 17.9 are ours: people choose whole ones. So a shorter text can have its own size again. */
export function isShrunk(run: XmlElement): boolean {
  return Number(childOf(run, 'rPr')?.attributes.sz ?? 0) % 100 === 100 - SHRUNK
}

const SHRUNK = 10
const ROUNDING = 1e-6

export function writeSize(run: XmlElement, size: string | undefined): void {
  const look = childOf(run, 'rPr')
  if (!look) return
  const { sz: _, ...others } = look.attributes
  look.attributes = { ...others, ...(size !== undefined && { sz: size }) }
}

export function writeScale(shape: XmlElement, scale: number): void {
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

/** How the text of a shape is made to fit into it. */
export function fittingOf(shape: XmlElement): XmlElement | undefined {
  const frame = childOf(childOf(shape, 'txBody'), 'bodyPr')
  return frame && elementsOf(frame).find(({ name }) => FITTING.test(name))
}

const FITTING = /^(no|norm|sp)Autofit$/i
