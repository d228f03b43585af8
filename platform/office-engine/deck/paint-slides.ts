import { createHash } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import { openInstalledResvg } from '../installed-resvg.ts'
import type { ScenePage } from '../scene-format.ts'
import { indexFonts } from './font-index.ts'
import { outlineTexts } from './outline-text.ts'
import { renderSvg } from '../render-svg.ts'
import { sceneOf } from './scenes.ts'
import { createShaper } from './shaper.ts'
import { parseSvg, writeSvg } from './svg-tree.ts'

/** What a painting thread gets with its start. */
export interface PaintingData {
  folder: string
  /** Of the pictures, when they shall be smaller than usual. */
  width?: number | undefined
  /** By their paths in the presentation, in memory that all threads share. */
  pictures: ReadonlyMap<string, Uint8Array>
}

export interface PaintingJob {
  id: string
  svg: string
  /** The slide itself. */
  xml: string
}

export interface PaintedSlide {
  id: string
  /** Within the folder. */
  file: string
  width: number
  height: number
  byteLength: number
  sha256: string
  scene: ScenePage
  simplified: readonly string[]
}

const WIDTH = 1600
const MAX_HEIGHT = 8192

/** Runs in threads of its own: draws slides as they come, and answers each. */
export async function paintSlides(): Promise<void> {
  const port = parentPort
  if (!port) throw new Error('Slides are painted in threads')
  const { folder, width, pictures } = workerData as PaintingData
  await openInstalledResvg()
  const shaper = createShaper(indexFonts())

  async function paint({ id, svg, xml }: PaintingJob): Promise<PaintedSlide> {
    const drawing = parseSvg(svg)
    outlineTexts(drawing, shaper)
    const { page: scene, simplified } = sceneOf(id, drawing, xml)
    const { png, ...size } = draw(writeSvg(drawing), scene, pictures, width)
    const sha256 = createHash('sha256').update(png).digest('hex')
    const file = `${id}.png`
    await writeFile(path.join(folder, file), png)
    return { id, file, ...size, byteLength: png.length, sha256, scene, simplified }
  }

  port.on('message', (job: PaintingJob) => void paint(job).then((slide) => port.postMessage(slide)))
}

function draw(svg: string, page: ScenePage, pictures: ReadonlyMap<string, Uint8Array>, wanted = WIDTH) {
  const width = Math.max(1, Math.floor(Math.min(wanted, (MAX_HEIGHT * page.width) / page.height)))
  return renderSvg(svg, { mode: 'width', value: width }, pictures, (image) => ({
    width: image.width,
    height: image.height,
    png: image.asPng(),
  }))
}
