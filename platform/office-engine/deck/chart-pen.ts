/*
 * Gives the chart code one way to make SVG elements and to measure text. createPen ties the fonts
 * to a measuring function, so that measuring, breaking and writing agree on the lettering. All
 * elements go through `shape`, which turns numbers into short strings.
 */
import type { TextLook } from './chart-data.ts'
import type { SvgElement } from './svg-tree.ts'
import { breakLines } from './text-lines.ts'
import type { MeasureText } from './text-width.ts'

/** What is left for the parts of a chart that come next. In pixels. */
export interface Area {
  left: number
  top: number
  right: number
  bottom: number
}

export interface ChartPen {
  /**
   * `y` is the line the letters stand on, not their top.
   */
  write(text: string, x: number, y: number, look: TextLook, anchor?: 'start' | 'middle' | 'end'): SvgElement
  widthOf(text: string, look: TextLook): number
  /** Breaks a text into lines that are no wider than this. */
  linesOf(text: string, look: TextLook, width: number): string[]
}

export function createPen(fonts: string, measure: MeasureText): ChartPen {
  const lettering = ({ size, isBold }: TextLook) => ({ fonts, size, isBold, isItalic: false })
  return {
    write: (text, x, y, look, anchor = 'start') =>
      shape(
        'text',
        {
          x,
          y,
          'text-anchor': anchor,
          'font-family': fonts,
          'font-size': look.size,
          ...(look.isBold && { 'font-weight': 'bold' }),
          fill: look.colour,
        },
        [text],
      ),
    widthOf: (text, look) => measure(text, lettering(look)),
    // Only one run goes in, so each line has a single look and its pieces can be joined to plain
    // text.
    linesOf: (text, look, width) =>
      breakLines([{ text, look, lettering: lettering(look) }], [width, width], measure).map((line) =>
        line.map((run) => run.text).join(''),
      ),
  }
}

export function shape(
  name: string,
  attributes: Record<string, string | number>,
  children: SvgElement['children'] = [],
): SvgElement {
  // Strings pass through as they are; only numbers are rounded.
  const texts = Object.entries(attributes).map(([key, value]) => [
    key,
    typeof value === 'number' ? round(value) : value,
  ])
  return { name, attributes: Object.fromEntries(texts) as Record<string, string>, children }
}

export function round(value: number): string {
  // Two decimals at most: 12.3456 becomes 12.35, and 3 stays 3.
  return String(Math.round(value * 100) / 100)
}
