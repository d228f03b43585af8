/*
 * Estimates how many letters a shape can hold by laying out text, not from its area. The last
 * paragraph is filled with sample words, everything is broken into lines at the width of the
 * shape, and the lines that fit its height are turned back into letters. The caller passes the
 * measure and so decides which fonts count.
 */
import { childOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { indexFonts } from '../deck/font-index.ts'
import type { Origins } from '../deck/inherited-looks.ts'
import { fittingLines, heightOf, roomIn } from '../deck/lay-body.ts'
import { element } from '../deck/lay-paragraphs.ts'
import { textFrameOf } from '../deck/lay-texts.ts'
import { createShaper } from '../deck/shaper.ts'
import { createTextMeasure, type MeasureText } from '../deck/text-width.ts'
import { paragraphsOf } from './place-text.ts'

/** Measures with the fonts of this computer, which are read when they are first needed. */
export function createInstalledMeasure(): MeasureText {
  // Kept between calls, so that the fonts are indexed once for each measure created here.
  let measure: MeasureText | undefined
  return (text, lettering) => (measure ??= createTextMeasure(createShaper(indexFonts())))(text, lettering)
}

/** How many letters fit into a shape with the look of its text; the last paragraph may be longer than it is. */
export function lettersFor(shape: XmlElement, origins: Origins, measure: MeasureText): number {
  const paragraphs = paragraphsOf(shape)
  const given = textFrameOf(shape, origins)
  const last = paragraphs.at(-1)
  if (!last || !given) return 0
  const { width, height } = roomIn(given.frame, given.size)
  const linesOf = (content: readonly XmlElement[]) =>
    fittingLines(element('txBody', {}, [...content]), undefined, 0, { origins, measure, shape, width })

  const others = paragraphs.slice(0, -1)
  const filled = linesOf([...others, filledParagraph(last)])
  const before = others.length === 0 ? 0 : linesOf(others).length
  // Only the filler's own lines count. If its 839 letters take 10 lines, that is 83.9 a line; with
  // 20 letters in one line before it and 4 lines fitting, the answer is 20 + 3 * 83.9, rounded
  // down to 271.
  const lettersInLine = FILLER.length / (filled.length - before)
  // Counts the beginnings of the text that fit, with one point of tolerance.
  const fitting = filled.filter((_, index) => heightOf(filled.slice(0, index + 1)) <= height + 1).length
  const lettersBefore = others.reduce((sum, paragraph) => sum + textOf(paragraph).length, 0)
  return Math.floor(lettersBefore + Math.max(0, fitting - before) * lettersInLine)
}

/** Words of usual length. */
const FILLER = 'Those who come early find a table at the window, and all others wait. '.repeat(12).trim()

/**
 * The first run gives its look to the whole filler. The result is a new paragraph, so the one in
 * the shape keeps its text.
 */
function filledParagraph(paragraph: XmlElement): XmlElement {
  const run = paragraph.children.find((child) => typeof child !== 'string' && child.name === 'r')
  const look = typeof run === 'object' ? childOf(run, 'rPr') : undefined
  const properties = childOf(paragraph, 'pPr')
  const text = element('r', {}, [...(look ? [look] : []), element('t', {}, [FILLER])])
  return element('p', {}, [...(properties ? [properties] : []), text])
}
