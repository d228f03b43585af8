import type { FontStyle } from './font-index.ts'
import { familiesOf, stretchOf } from './font-names.ts'
import type { Shaper } from './shaper.ts'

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
    const key = `${fonts}\n${isBold} ${isItalic}\n${text}`
    const known = widths.get(key)
    if (known !== undefined) return known * size
    const families = familiesOf(fonts)
    const width = shaper
      .runs(text, families, { isBold, isItalic })
      .reduce((sum, run) => sum + shaper.shape(run).width * stretchOf(run, families[0]), 0)
    widths.set(key, width)
    return width * size
  }
}
