import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { writeNewFile } from '@quillstead/desktop-host-storage/durable-files'
import { helperArguments } from '@quillstead/desktop-host-storage/helper-process'
import { createTurns } from '@quillstead/desktop-host-storage/turns'
import { unlessAborted } from '@quillstead/desktop-host-storage/unless-aborted'
import type { DeckRequest, DrawnDeck } from './draw-deck.ts'
import { isKept, touchDeck } from './kept-decks.ts'

/** Has presentations drawn by the device's program, each in a process of its own. */
export interface DeckDrawer {
  /**
   * All who want the same deck share its drawing. An aborted signal ends the waiting only: the next one finds the
   * pictures. Fails when the deck can't be drawn.
   */
  draw(deck: DeckSource, options?: { maxPages?: number; signal?: AbortSignal }): Promise<DrawnDeck>
}

export interface DeckSource {
  /** Of the whole .pptx, in hexadecimal digits. */
  sha256: string
  stream(): AsyncIterable<Uint8Array>
}

/** What the sub-command "draw-deck" answers. */
export type DeckAnswer = { deck: DrawnDeck } | { error: string }

const MAX_REMEMBERED = 100

export function createDeckDrawer(program: string, folder: string): DeckDrawer {
  /** One process at a time: each may take much memory. */
  const takeTurn = createTurns()
  const drawings = new Map<string, Promise<DrawnDeck>>()

  async function drawOnce({ stream }: DeckSource, maxPages: number | undefined): Promise<DrawnDeck> {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const file = path.join(folder, `${randomUUID()}.pptx`)
    try {
      await writeNewFile(file, stream(), { mode: 0o600 })
      return await runDrawDeck(program, { file, folder, scenes: true, maxPages })
    } finally {
      await rm(file, { force: true })
    }
  }

  return {
    async draw(deck, { maxPages, signal } = {}) {
      const key = `${deck.sha256} ${maxPages}`
      const known = drawings.get(key)
      const isGone =
        known !== undefined &&
        !(await known.then(
          ({ pages }) => isKept(path.dirname(pages[0]!.file)),
          () => true,
        ))
      if (isGone && drawings.get(key) === known) drawings.delete(key)
      const drawing = drawings.get(key) ?? takeTurn(() => drawOnce(deck, maxPages))
      drawings.set(key, drawing)
      // Another try may succeed, when there is more memory or time.
      drawing.catch(() => drawings.delete(key))
      if (drawings.size > MAX_REMEMBERED) drawings.delete(drawings.keys().next().value!)
      const drawn = await unlessAborted(signal, drawing)
      await touchDeck(path.dirname(drawn.pages[0]!.file))
      return drawn
    },
  }
}

const HEAP_MB = 1024
const MAX_ANSWER = 16 * 1024 * 1024

/** The request goes to the program's input, the answer comes from its output. It ends itself when it takes too long. */
export async function runDrawDeck(program: string, request: DeckRequest): Promise<DrawnDeck> {
  await mkdir(request.folder, { recursive: true, mode: 0o700 })
  const args = helperArguments(program, 'draw-deck', HEAP_MB)
  return new Promise((resolve, reject) => {
    const child = execFile(process.execPath, args, { maxBuffer: MAX_ANSWER, windowsHide: true }, (error, output) => {
      if (error)
        return reject(new Error('Drawing this presentation takes too long, or too much memory', { cause: error }))
      const answer = JSON.parse(output) as DeckAnswer
      if ('deck' in answer) resolve(answer.deck)
      else reject(new Error(answer.error))
    })
    // It may end without having read everything.
    child.stdin?.on('error', () => {})
    child.stdin?.end(JSON.stringify(request))
  })
}
