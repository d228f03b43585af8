/*
 * Does one piece of work on presentation files: it reads a request as JSON, answers as JSON, and
 * turns a failure of the work into a sentence in that answer. Reading and looking leave the file
 * as it is; a change goes to an output of its own. For a change, the edits are applied in order,
 * charts are calculated, and the result is saved before slides are checked and drawn. Edits that
 * can't be done are reported beside those that could.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { text } from 'node:stream/consumers'
import { replaceFile } from '@quillstead/desktop-host-storage/durable-files'
import { watchOverProcess } from '@quillstead/desktop-host-storage/helper-process'
import { DeckError } from '@quillstead/office-engine/deck/open-deck'
import { drawDeck } from '@quillstead/office-engine/deck/draw-deck'
import { checkSlides } from '@quillstead/office-engine/writing/check-slides'
import { originOf } from '@quillstead/office-engine/writing/deck-origin'
import {
  type EditableDeck,
  type EditableDeckSources,
  openEditableDeck,
} from '@quillstead/office-engine/writing/editable-deck'
import type { DeckOrigin } from '@quillstead/office-engine/writing/page'
import { WritingError } from '@quillstead/office-engine/writing/writing-error'
import { PackageError } from '@quillstead/office-package/package-error'
import type { ChangedDeck, DeckAnswer, DeckRequest, DrawnSlide, SeenDeck, SlideEdit } from './deck-work.ts'
import { drawSheets } from './slide-sheets.ts'

/**
 * Two minutes and 3 GiB for the whole process, which gets a single request.
 */
const LIMITS = { ms: 120_000, bytes: 3 * 1024 * 1024 * 1024 }

/** One piece of work, then the process ends. */
export async function answerDeckWork(program: string, input: Readable, output: Writable): Promise<void> {
  watchOverProcess(LIMITS)
  // Outside the handling below: input that isn't JSON makes this function fail instead of giving
  // an answer with an error.
  const request = JSON.parse(await text(input)) as DeckRequest
  const reply = await workOn(request, program).then(
    (answer) => ({ answer }),
    (error: Error) => ({ error: reasonOf(error) }),
  )
  // The reader tells success from failure by which key is there, “answer” or “error”.
  output.end(JSON.stringify(reply))
}

/** In this very process. */
export async function workOn(request: DeckRequest, program: string): Promise<DeckAnswer<DeckRequest['work']>> {
  switch (request.work) {
    case 'read': {
      const deck = openEditableDeck(await readFile(request.file))
      return { pages: deck.pages(), origin: deck.origin }
    }
    case 'layouts':
      return { layouts: openEditableDeck(await readFile(request.file)).layouts() }
    case 'origins':
      return { origins: await originsOf(request.files) }
    case 'change':
      return changeDeck(request, program)
    case 'look':
      return lookAt(request, program)
  }
}

type Request<Work extends DeckRequest['work']> = Extract<DeckRequest, { work: Work }>

async function changeDeck(request: Request<'change'>, program: string): Promise<ChangedDeck> {
  const { file, isNew, template, pictures = {}, edits, origin, output, drawings } = request
  const named = Object.entries(pictures).map(async ([name, place]) => [name, await readFile(place)] as const)
  const sources: EditableDeckSources = {
    ...(template !== undefined && { template: await readFile(template) }),
    pictures: new Map(await Promise.all(named)),
    changeWorkbook: async (workbook, cells) => {
      // Few presentations need it.
      const { changeChartWorkbook } = await import('./chart-workbook.ts')
      return changeChartWorkbook(workbook, cells)
    },
  }
  const deck = openEditableDeck(await readFile(file), sources)
  // Goes before the edits are applied, so these find no slide to name, and a “set” is refused with
  // “there is none yet”.
  if (isNew) for (const { id } of deck.pages()) deck.remove(id)
  const { changed, refused } = applyEdits(deck, edits)
  // Edits are applied synchronously, but changing a chart's workbook takes a promise. Saving
  // earlier would miss the results of its formulas.
  await deck.calculate()
  const bytes = deck.save(origin)
  // Written even if every edit was refused. An unexpected error up to here leaves the output
  // untouched; one while checking or drawing comes after it is written.
  await replaceFile(output, bytes, { mode: 0o600 })
  const pages = deck.pages()
  if (drawings === undefined || changed.length === 0) return { pages, refused, changed, findings: [], drawn: [] }
  // Others than these take time, and nobody wants to see them again.
  for (const { id } of pages) if (!changed.includes(id)) deck.remove(id)
  // Places in the whole presentation, not in the cut-down one. With five slides of which the
  // second and the fifth have changed, two are drawn and the numbers are [2, 5].
  const numbers = pages.flatMap(({ id }, index) => (changed.includes(id) ? [index + 1] : []))
  // The check gets the whole presentation as saved, the drawing only the slides that are left.
  const [findings, drawn] = await Promise.all([
    checkSlides(bytes, changed, sources.template),
    drawSlides(deck.save(), drawings, program, numbers),
  ])
  return { pages, refused, changed, findings, drawn }
}

/** Numbers mean the slides as they stood before, as whoever has written them knows them. */
function applyEdits(deck: EditableDeck, edits: readonly SlideEdit[]): Pick<ChangedDeck, 'changed' | 'refused'> {
  const before = deck.pages().map(({ id }) => id)
  const changed = new Set<string>()
  const refused: ChangedDeck['refused'] = []

  function slideOf({ action, page_id: name }: SlideEdit): string {
    // An id goes before a number. “2” means before[1]; “0”, “abc” or a number past the end finds
    // nothing and is refused. Slides added by these same edits aren't in the list, so they can't
    // be named.
    const id = name === undefined ? undefined : before.includes(name) ? name : before[Number(name) - 1]
    if (id !== undefined) return id
    const known = before.length === 0 ? 'there is none yet' : `there are 1 to ${before.length}`
    throw new WritingError('unknown_page', `“${action}” needs the page_id of a slide, or its number: ${known}`)
  }

  function apply(edit: SlideEdit): void {
    const { action, at, page = {} } = edit
    // Counts from 1 outside and from 0 in the deck; anything below 1 means the front. Unlike
    // page_id, it refers to the deck as the earlier edits have left it.
    const place = at === undefined ? undefined : Math.max(0, at - 1)
    if (action === 'add') return void changed.add(deck.add(page, place))
    const id = slideOf(edit)
    if (action === 'remove') {
      deck.remove(id)
      // A slide that was set and then removed must not be checked or drawn.
      changed.delete(id)
    } else if (action === 'move') {
      // Without a place it goes to the last one of the deck as it was before the edits. Its
      // contents are the same, so it doesn't count as changed.
      deck.move(id, place ?? before.length - 1)
    } else {
      deck.set(id, page)
      changed.add(id)
    }
  }

  for (const [edit, one] of edits.entries()) {
    try {
      apply(one)
    } catch (error) {
      // Errors that tell the user something cost only their own edit, and the next one is tried.
      // Any other ends the whole request before anything is written.
      if (!isTelling(error)) throw error
      refused.push({ edit, message: error.message })
    }
  }
  return { changed: [...changed], refused }
}

async function lookAt(request: Request<'look'>, program: string): Promise<SeenDeck> {
  const { file, template, drawings, checked, sheetsFrom } = request
  const bytes = await readFile(file)
  const samples = template === undefined ? undefined : await readFile(template)
  const [findings, drawn] = await Promise.all([
    checkSlides(bytes, checked, samples),
    drawSlides(bytes, drawings, program),
  ])
  // Counts from 0: with 18, the sheets show slides 19 to 36. Past the end, or without a number,
  // there are none. The sheets are made from the drawn pictures, so they have to wait for them.
  const shown =
    sheetsFrom === undefined ? [] : drawn.slice(sheetsFrom, sheetsFrom + SLIDES_SHOWN).map((slide) => slide.file)
  return { findings, drawn, sheets: await drawSheets(shown, drawings) }
}

/** One after the other, since they may be large. */
async function originsOf(files: readonly string[]): Promise<(DeckOrigin | null)[]> {
  // Keeps the order of the files, with null holding a place. A file that can't be read fails the
  // whole request.
  const origins: (DeckOrigin | null)[] = []
  for (const file of files) origins.push(originOf(await readFile(file)))
  return origins
}

const PICTURE_WIDTH = 800
/** Models get to see three sheets at once. */
const SLIDES_SHOWN = 18

async function drawSlides(
  deck: Uint8Array,
  folder: string,
  program: string,
  numbers?: number[],
): Promise<DrawnSlide[]> {
  // Drawing starts from a file, so the bytes are put beside the pictures. Another drawing in the
  // same folder replaces it.
  const file = path.join(folder, 'slides.pptx')
  await replaceFile(file, deck, { mode: 0o600 })
  const { pages } = await drawDeck({ file, folder, width: PICTURE_WIDTH, ...(numbers && { numbers }) }, program)
  return pages.map((page) => ({ id: page.id, file: page.file }))
}

function isTelling(error: unknown): error is WritingError | DeckError | PackageError {
  return error instanceof WritingError || error instanceof DeckError || error instanceof PackageError
}

/** In a sentence for the user and the model. */
function reasonOf(error: Error): string {
  // Messages of the three known kinds are sentences already. Others, such as that of a failed
  // read, are put in brackets behind one.
  return isTelling(error) ? error.message : `This presentation can’t be worked on (${error.message})`
}
