import { readFileSync } from 'node:fs'
import { Blob, Buffer, Direction, Face, Font, shape } from 'harfbuzzjs'
import type { FontFace, FontIndex, FontStyle } from './font-index.ts'

/** Glyphs in a row, in units of one em. */
export interface ShapedText {
  glyphs: readonly { outline: readonly OutlineStep[]; x: number; y: number }[]
  width: number
}

/** A step of an outline: a letter as in paths, and its points. */
export interface OutlineStep {
  type: string
  values: readonly number[]
}

export interface Shaper {
  /** Cuts a text where another font has to draw it. */
  runs(text: string, families: readonly string[], style: FontStyle): FontRun[]
  /** Without a direction it is that of the run's letters. */
  shape(run: FontRun, isFromRight?: boolean): ShapedText
}

export interface FontRun {
  text: string
  /** Nothing when no font of this computer has the signs. */
  face: FontFace | undefined
  script: string
}

export function createShaper(index: FontIndex): Shaper {
  const files = new Map<string, Blob>()
  const loaded = new Map<FontFace, LoadedFont>()
  const buffer = new Buffer()

  function load(face: FontFace): LoadedFont {
    const known = loaded.get(face)
    if (known) return known
    const blob = files.get(face.file) ?? new Blob(readFileSync(face.file))
    files.set(face.file, blob)
    const hbFace = new Face(blob, face.index)
    const font = { font: new Font(hbFace), unit: hbFace.upem, outlines: new Map() }
    loaded.set(face, font)
    return font
  }

  return {
    runs(text, families, style) {
      const wanted = families.flatMap((family) => {
        const face = index.find(family, style)
        return face ?? []
      })
      const found: FontRun[] = []
      for (const sign of text) {
        const codePoint = sign.codePointAt(0)!
        const last = found.at(-1)
        // Blanks and marks belong to the signs before them.
        if (last && STAYS.test(sign)) last.text += sign
        else {
          const face = wanted.find((one) => one.has(codePoint)) ?? index.findWith(codePoint, style)
          const script = scriptOf(sign)
          if (last && last.face === face && last.script === script) last.text += sign
          else found.push({ text: sign, face, script })
        }
      }
      return found
    },

    shape({ text, face }, isFromRight) {
      if (!face) return { glyphs: [], width: 0 }
      const { font, unit, outlines } = load(face)
      buffer.reset()
      buffer.addText(text)
      buffer.guessSegmentProperties()
      if (isFromRight !== undefined) buffer.setDirection(isFromRight ? Direction.RTL : Direction.LTR)
      shape(font, buffer)
      let width = 0
      const glyphs = buffer.getGlyphInfosAndPositions().map(({ codepoint, xAdvance = 0, xOffset = 0, yOffset = 0 }) => {
        const outline = outlines.get(codepoint) ?? outlineOf(font, codepoint, unit)
        outlines.set(codepoint, outline)
        const glyph = { outline, x: width + xOffset / unit, y: yOffset / unit }
        width += xAdvance / unit
        return glyph
      })
      return { glyphs, width }
    },
  }
}

interface LoadedFont {
  font: Font
  /** So many units of the font are an em. */
  unit: number
  outlines: Map<number, OutlineStep[]>
}

/** Signs of these join or move, by rules that each of them has. */
const SCRIPTS = 'Arabic Hebrew Devanagari Bengali Gurmukhi Gujarati Tamil Telugu Kannada Malayalam Thai Khmer Myanmar'
  .split(' ')
  .map((name) => ({ name, sign: new RegExp(`\\p{Script=${name}}`, 'u') }))

function scriptOf(sign: string): string {
  return sign < '\u0590' ? '' : (SCRIPTS.find((script) => script.sign.test(sign))?.name ?? '')
}

const STAYS = /[\s\p{M}\p{Cf}\ufe0f]/u

function outlineOf(font: Font, glyph: number, unit: number): OutlineStep[] {
  return font.glyphToJson(glyph).map(({ type, values }) => ({ type, values: values.map((value) => value / unit) }))
}
