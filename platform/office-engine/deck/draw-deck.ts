import { createHash, randomUUID } from 'node:crypto'
import { readFile, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { availableParallelism } from 'node:os'
import path from 'node:path'
import { Worker } from 'node:worker_threads'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import type { SlideLeftOut } from '@quillstead/types/file-reference'
import { type DeckScenes, SCENES_VERSION } from '../scene-format.ts'
import { indexFonts } from './font-index.ts'
import { keepRecentDecks, touchDeck } from './kept-decks.ts'
import { DeckError, type OpenDeck, openDeck } from './open-deck.ts'
import type { PaintedSlide, PaintingData, PaintingJob } from './paint-slides.ts'
import { createShaper } from './shaper.ts'
import { drawSlides, type SlideDrawings } from './slide-drawings.ts'
import { createTextMeasure } from './text-width.ts'

export interface DeckRequest {
  /** The .pptx. */
  file: string
  /** Where all drawn decks lie. Never made here: whoever removes it wants none any more. */
  folder: string
  /** Also for playing. */
  scenes?: true
  /** Of the pictures, when they shall be smaller than usual. */
  width?: number
  /** That its slides have in the deck of which it is a part. */
  numbers?: readonly number[]
  /** A longer deck is refused, and never drawn in part. */
  maxPages?: number
}

export interface DrawnDeck {
  sourceSha256: string
  rendererSha256: string
  settingsSha256: string
  pages: DrawnPage[]
  /** A file with `DeckScenes`. */
  scenes?: string
  /** What was drawn otherwise, in words. */
  simplified: string[]
}

export interface DrawnPage {
  id: string
  file: string
  width: number
  height: number
  byteLength: number
  sha256: string
  /** What the slide has, and its picture hasn't. */
  leftOut: SlideLeftOut[]
}

const MAX_PAGES = 256
const MAX_THREADS = 4
/** Another thread starts no sooner than one has painted so many. */
const SLIDES_PER_THREAD = 3
const MAX_REMARKS = 100

/**
 * Draws every slide as a picture, or answers what was drawn before. The program is the device's own, which paints in
 * threads. `onBegin` hears how many slides there are to draw.
 */
export async function drawDeck(
  request: DeckRequest,
  program: string,
  onBegin?: (slides: number) => void,
): Promise<DrawnDeck> {
  const { file, folder, scenes, width, numbers, maxPages = MAX_PAGES } = request
  const bytes = await readFile(file)
  const sourceSha256 = sha256(bytes)
  const rendererSha256 = await engineDigest()
  const fonts = indexFonts()
  const settingsSha256 = sha256(fonts.fingerprint)
  const name = [sourceSha256, rendererSha256, settingsSha256].map((digest) => digest.slice(0, 20))
  const variant = width || numbers ? [sha256(JSON.stringify([width, numbers])).slice(0, 20)] : []
  const place = path.join(folder, [...name, ...variant].join('-'))
  const digests = { sourceSha256, rendererSha256, settingsSha256 }

  const deck = (await findDeck(place)) ?? (await draw())
  if (deck.pages.length > maxPages) throw tooLong(maxPages)
  await touchDeck(place)
  return {
    ...digests,
    pages: deck.pages.map((page) => ({ ...page, file: path.join(place, page.file) })),
    ...(scenes && { scenes: path.join(place, SCENES_FILE) }),
    simplified: deck.simplified,
  }

  async function draw(): Promise<KeptDeck> {
    const opened = openDeck(bytes, numbers)
    if (opened.slides.length > maxPages) throw tooLong(maxPages)
    onBegin?.(opened.slides.length)
    const drawings = await drawSlides(opened, createTextMeasure(createShaper(fonts)))
    // Others see the folder once everything is in it.
    const temporary = `${place}.${randomUUID()}`
    await mkdir(temporary, { mode: 0o700 })
    try {
      const drawn = await paintDeck(opened, drawings, { folder: temporary, width }, program)
      await rename(temporary, place).catch((error: unknown) => {
        // Another process was faster.
        if (!hasCode(error, 'ENOTEMPTY', 'EEXIST', 'EPERM')) throw error
      })
      return drawn
    } finally {
      await rm(temporary, { recursive: true, force: true })
      await keepRecentDecks(folder)
    }
  }
}

type KeptDeck = Pick<DrawnDeck, 'pages' | 'simplified'>

const DECK_FILE = 'deck.json'
const SCENES_FILE = 'scenes.json'

async function findDeck(place: string): Promise<KeptDeck | undefined> {
  try {
    return JSON.parse(await readFile(path.join(place, DECK_FILE), 'utf8')) as KeptDeck
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return undefined
    throw error
  }
}

async function paintDeck(
  deck: OpenDeck,
  { slides: drawings, simplified }: SlideDrawings,
  place: Pick<PaintingData, 'folder' | 'width'>,
  program: string,
): Promise<KeptDeck> {
  const jobs = deck.slides.map(({ id, xml }, index) => ({ id, svg: drawings[index]!.svg, xml }))
  const slides = await paintAll(jobs, { ...place, pictures: shared(deck.pictures) }, program)
  const remarks = slides.flatMap((slide, index) => slide.simplified.map((remark) => `Slide ${index + 1}: ${remark}`))
  const drawn = {
    pages: slides.map(({ scene: _, simplified: __, ...page }, index) => {
      return { ...page, leftOut: drawings[index]!.leftOut }
    }),
    simplified: [...new Set([...deck.leftOut.values(), ...simplified, ...remarks])].slice(0, MAX_REMARKS),
  }
  const scenes: DeckScenes = { version: SCENES_VERSION, pages: slides.map(({ scene }) => scene) }
  await writeFile(path.join(place.folder, SCENES_FILE), JSON.stringify(scenes))
  await writeFile(path.join(place.folder, DECK_FILE), JSON.stringify(drawn))
  return drawn
}

/** Each thread takes the next slide when it is done with one. */
async function paintAll(jobs: readonly PaintingJob[], data: PaintingData, program: string): Promise<PaintedSlide[]> {
  const painted: PaintedSlide[] = []
  let next = 0
  const wanted = Math.ceil(jobs.length / SLIDES_PER_THREAD)
  const threads = Array.from({ length: Math.min(MAX_THREADS, availableParallelism(), wanted) }, () => {
    return new Worker(program, { argv: ['paint-slides'], workerData: data })
  })
  try {
    await Promise.all(
      threads.map(async (thread) => {
        while (next < jobs.length) {
          const index = next
          next += 1
          painted[index] = await paintOne(thread, jobs[index]!)
        }
      }),
    )
    return painted
  } finally {
    await Promise.all(threads.map((thread) => thread.terminate()))
  }
}

function paintOne(thread: Worker, job: PaintingJob): Promise<PaintedSlide> {
  const { promise, resolve, reject } = Promise.withResolvers<PaintedSlide>()
  thread.once('message', resolve)
  thread.once('error', reject)
  thread.postMessage(job)
  return promise.finally(() => thread.off('error', reject))
}

function shared(pictures: ReadonlyMap<string, Uint8Array>): Map<string, Uint8Array> {
  return new Map(
    [...pictures].map(([name, bytes]) => {
      const copy = new Uint8Array(new SharedArrayBuffer(bytes.length))
      copy.set(bytes)
      return [name, copy]
    }),
  )
}

/** Chunks of the built program bear the digests of what they import in their names, so this one stands for all. */
async function engineDigest(): Promise<string> {
  return sha256(await readFile(import.meta.filename))
}

function tooLong(maxPages: number): DeckError {
  return new DeckError('too_long', `This presentation has more than ${maxPages} slides`)
}

function sha256(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex')
}
