import { readFile } from 'node:fs/promises'
import { type FontFace, indexFonts } from '@quillstead/office-engine/deck/font-index'
import { openInstalledResvg } from '@quillstead/office-engine/installed-resvg'
import { Resvg } from '@resvg/resvg-wasm'

/** Good enough to be printed over the width of a page. */
const LONG_SIDE = 1600

/** A PNG of a drawing, for office programs that know none. Its texts get fonts of this computer. */
export async function drawSvg(bytes: Uint8Array): Promise<Uint8Array> {
  await openInstalledResvg()
  const svg = Buffer.from(bytes).toString()
  const faces = facesFor(svg.replace(/<[^>]*>/g, ''))
  const fontBuffers = await Promise.all([...new Set(faces.map(({ file }) => file))].map((file) => readFile(file)))
  const family = faces[0]?.families[0]
  const font = { fontBuffers, ...(family && { defaultFontFamily: family, sansSerifFamily: family }) }
  const { width, height } = new Resvg(svg, { font })
  const fitTo = { mode: width > height ? 'width' : 'height', value: LONG_SIDE } as const
  return new Resvg(svg, { fitTo, font }).render().asPng()
}

/** The fewest that have all signs. */
function facesFor(text: string): FontFace[] {
  const fonts = indexFonts()
  const faces: FontFace[] = []
  for (const sign of new Set(text.replace(/\s/g, ''))) {
    const codePoint = sign.codePointAt(0)!
    if (faces.some((face) => face.has(codePoint))) continue
    const face = fonts.findWith(codePoint, { isBold: false, isItalic: false })
    if (face) faces.push(face)
  }
  return faces
}
