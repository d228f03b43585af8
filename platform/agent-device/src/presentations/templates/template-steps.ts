import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { writeNewFile } from '@quillstead/desktop-host-storage/durable-files'
import { type DrawnPage, drawDeck } from '@quillstead/office-engine/deck/draw-deck'
import { checkSlides } from '@quillstead/office-engine/writing/check-slides'
import { type EditableDeck, openEditableDeck } from '@quillstead/office-engine/writing/editable-deck'
import { takeTemplate, withoutLayouts } from '@quillstead/office-engine/writing/foreign-template'
import type { Finding, Layout, Page } from '@quillstead/office-engine/writing/page'
import { WritingError } from '@quillstead/office-engine/writing/writing-error'
import { fillToTheBrim } from './fill-to-the-brim.ts'
import { pictureOf, TEMPLATE_FILE } from './template-folders.ts'
import type { TellNews, TemplateStepRequest } from './template-process.ts'

/** Carries out one step, and leaves its outcome in the folder for the next. */
export function takeTemplateStep(request: TemplateStepRequest, program: string, tell: TellNews): Promise<void> {
  return STEPS[request.step](request, program, tell)
}

type Step = (request: TemplateStepRequest, program: string, tell: TellNews) => Promise<void>

/** The template with a slide for each layout, for people to look at. */
const SAMPLES_FILE = 'samples.pptx'
/** What stands on its slides. Reading that takes time. */
const PAGES_FILE = 'pages.json'
/** The same with as much text as there is room for. */
const FILLED_FILE = 'filled.pptx'
/** Nobody has ever used these layouts. One whose few words already get into each other's way is left out. */
const UNFIT: ReadonlySet<Finding['code']> = new Set(['overlap', 'outside'])
/** So many pages are checked and drawn before anybody hears of them. */
const AT_ONCE = 8

const STEPS: Record<TemplateStepRequest['step'], Step> = {
  async parsing({ upload, folder }) {
    await write(folder, TEMPLATE_FILE, takeTemplate(await readFile(upload)))
  },

  async rendering({ folder }, program, tell) {
    const template = await readFile(path.join(folder, TEMPLATE_FILE))
    const deck = openEditableDeck(template)
    const used = new Set(deck.pages().map(({ layout }) => layout))
    const others = new Map<string, string>()
    for (const layout of deck.layouts()) {
      const id = used.has(layout.layout) ? undefined : showLayout(deck, layout)
      if (id !== undefined) others.set(id, layout.layout)
    }
    const unfit = (await checkSlides(deck.save(), [...others.keys()])).filter(({ code }) => UNFIT.has(code))
    if (unfit.length > 0) {
      for (const id of new Set(unfit.map(({ page_id }) => page_id))) deck.remove(id)
      const names = unfit.map(({ page_id }) => others.get(page_id)!)
      await rm(path.join(folder, TEMPLATE_FILE))
      await write(folder, TEMPLATE_FILE, withoutLayouts(template, names))
    }
    const samples = deck.save()
    await write(folder, SAMPLES_FILE, samples)
    const pages = await draw(samples, program, (index) => pictureOf(folder, index + 1, 'original'))
    tell({ pages: pages.length, aspectRatio: pages[0]!.width / pages[0]!.height })
  },

  async parameterizing({ folder }) {
    const deck = openEditableDeck(await readFile(path.join(folder, SAMPLES_FILE)))
    const layouts = deck.layouts()
    const pages = deck.pages()
    for (const page of pages) deck.set(page.id, fillToTheBrim(page, roomOf(page, layouts)))
    await write(folder, FILLED_FILE, deck.save())
    await write(folder, PAGES_FILE, Buffer.from(JSON.stringify(pages)))
  },

  async verifying({ folder }, program, tell) {
    const [template, filled, read] = await Promise.all(
      [TEMPLATE_FILE, FILLED_FILE, PAGES_FILE].map((name) => readFile(path.join(folder, name))),
    )
    const pages = JSON.parse(read!.toString()) as ReturnType<EditableDeck['pages']>
    for (let first = 0; first < pages.length; first += AT_ONCE) {
      const some = pages.slice(first, first + AT_ONCE)
      const deck = openEditableDeck(filled!)
      const failing = async (ids: string[]): Promise<string[]> =>
        ids.length === 0 ? [] : (await checkSlides(deck.save(), ids, template)).map(({ page_id }) => page_id)
      const tooFull = await failing(some.map(({ id }) => id))
      // Where a text runs freely, nobody knows its room: it may be as long as the one that stood there.
      for (const page of some) if (tooFull.includes(page.id)) deck.set(page.id, fillToTheBrim(page, {}))
      const failed = await failing(tooFull)
      for (const page of pages) if (!some.includes(page)) deck.remove(page.id)
      await draw(deck.save(), program, (index) => pictureOf(folder, first + index + 1, 'converted'))
      for (const [index, { id }] of some.entries()) {
        tell({ verifiedPage: first + index + 1, passed: !failed.includes(id) })
      }
    }
    await Promise.all([SAMPLES_FILE, PAGES_FILE, FILLED_FILE].map((name) => rm(path.join(folder, name))))
  },
}

/** Nothing for a layout without texts, and for one that is made for a chart or a picture. */
function showLayout(deck: EditableDeck, { layout, sample }: Layout): string | undefined {
  if (Object.keys(sample).length === 0) return undefined
  try {
    return deck.add({ ...sample, layout })
  } catch (error) {
    if (error instanceof WritingError) return undefined
    throw error
  }
}

function write(folder: string, name: string, bytes: Uint8Array): Promise<void> {
  return writeNewFile(path.join(folder, name), bytes, { mode: 0o600 })
}

/** Puts the picture of each slide where it belongs. */
async function draw(pptx: Uint8Array, program: string, placeOf: (index: number) => string): Promise<DrawnPage[]> {
  const around = `${placeOf(0)}.drawn`
  await mkdir(around, { mode: 0o700 })
  try {
    const file = path.join(around, 'slides.pptx')
    await writeFile(file, pptx)
    const { pages } = await drawDeck({ file, folder: around }, program)
    for (const [index, page] of pages.entries()) await rename(page.file, placeOf(index))
    return pages
  } finally {
    await rm(around, { recursive: true, force: true })
  }
}

/** What fits where. Slides with fewer items share the name of the one with the most. */
function roomOf({ id: _, layout, ...page }: Page & { id: string }, layouts: readonly Layout[]): Layout['room'] {
  const own = layouts.find(({ sample }) => isDeepStrictEqual(sample, page))
  return (own ?? layouts.find((one) => one.layout === layout))?.room ?? {}
}
