/*
 * Lays pictures of slides out in a grid, at most six to a sheet, and writes each sheet as a PNG
 * into the given folder. Each sheet is put together as an SVG that holds its pictures, which resvg
 * then renders. The files are answered in the order of the slides, whichever is written first.
 */
import { readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { openInstalledResvg } from '@quillstead/office-engine/installed-resvg'
import { Resvg } from '@resvg/resvg-wasm'
import { imageSize } from 'image-size'

const WIDTH = 640
const COLUMNS = 3
const ROWS = 2
const GAP = 8

/** Puts the pictures of slides beside each other, large enough for a model to see faults. Answers the sheets' files. */
export async function drawSheets(slides: readonly string[], folder: string): Promise<string[]> {
  if (slides.length === 0) return []
  await openInstalledResvg()
  const perSheet = COLUMNS * ROWS
  // Seven slides make two sheets, one of six and one of a single slide.
  const sheets = Array.from({ length: Math.ceil(slides.length / perSheet) }, (_, index) =>
    slides.slice(index * perSheet, (index + 1) * perSheet),
  )
  return Promise.all(
    sheets.map(async (files, index) => {
      const file = path.join(folder, `sheet-${index + 1}.png`)
      await writeFile(file, drawSheet(await Promise.all(files.map((one) => readFile(one)))))
      return file
    }),
  )
}

function drawSheet(slides: readonly Buffer[]): Uint8Array {
  const { width, height } = imageSize(slides[0]!)
  // The first slide sets the shape of every cell: 1280 by 720 gives a height of 360.
  const slideHeight = Math.round((WIDTH * height) / width)
  const images = slides.map((slide, index) => {
    const x = (index % COLUMNS) * (WIDTH + GAP)
    const y = Math.floor(index / COLUMNS) * (slideHeight + GAP)
    const source = `data:image/png;base64,${slide.toString('base64')}`
    return `<image x="${x}" y="${y}" width="${WIDTH}" height="${slideHeight}" href="${source}"/>`
  })
  // A sheet that isn't full shrinks to its slides: two are 2 * 648 - 8 = 1288 wide, and one row
  // high.
  const columns = Math.min(COLUMNS, slides.length)
  const rows = Math.ceil(slides.length / COLUMNS)
  const size = `width="${columns * (WIDTH + GAP) - GAP}" height="${rows * (slideHeight + GAP) - GAP}"`
  const ground = '<rect width="100%" height="100%" fill="#808080"/>'
  const sheet = `<svg xmlns="http://www.w3.org/2000/svg" ${size}>${ground}${images.join('')}</svg>`
  const drawing = new Resvg(sheet, { font: { loadSystemFonts: false } })
  // Memory of WebAssembly has to be given back by hand, also when rendering fails.
  try {
    const image = drawing.render()
    try {
      return image.asPng()
    } finally {
      image.free()
    }
  } finally {
    drawing.free()
  }
}
