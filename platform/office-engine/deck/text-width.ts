import type { FontStyle } from './font-index.ts'
import { familiesOf, stretchOf } from './font-names.ts'
import type { ShapedText, Shaper } from './shaper.ts'

export interface Lettering extends FontStyle {
  /** Names of fonts as in drawings: the wanted one first, with commas between them. */
  fonts: string
  size: number
}

/** Answers how wide a text gets in a line, in the unit of its size. */
export type MeasureText = (text: string, lettering: Lettering) => number

/** Measures with the letters that are painted later, and each word once. */
export function createTextMeasure(shaper: Shaper): MeasureText {
  const widths = new Map<string, number>()
  return (text, { fonts, size, isBold, isItalic }) => {
    const key = `${fonts}\n${size} ${isBold} ${isItalic}\n${text}`
    const known = widths.get(key)
    if (known !== undefined) return known
    const families = familiesOf(fonts)
    const width = shaper
      .runs(text, families, { isBold, isItalic })
      .reduce((sum, run) => sum + widthOf(shaper.shape(run), size) * stretchOf(run, families[0]), 0)
    widths.set(key, width)
    return width
  }
}

/**
 * Office programs lay texts out as if for a printer, where each letter takes a whole number of dots. The letters' size is
 * a whole number of hundredths of a millimetre.
 */
function widthOf({ glyphs, width }: ShapedText, size: number): number {
  const dots = (Math.round(size * HUNDREDTHS_IN_POINT) / HUNDREDTHS_IN_POINT) * DOTS_IN_POINT
  const letters = glyphs.map(({ x }, index) => Math.round(((glyphs[index + 1]?.x ?? width) - x) * dots))
  return letters.reduce((sum, letter) => sum + letter, 0) / DOTS_IN_POINT
}

const DOTS_IN_POINT = 600 / 72
const HUNDREDTHS_IN_POINT = 2540 / 72
