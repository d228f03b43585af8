import { once } from 'node:events'
import path from 'node:path'
import { Worker } from 'node:worker_threads'

/**
 * Draws notes in a thread of their own: Markdown can be written so that it takes minutes, and the service has others to
 * answer meanwhile.
 */
export interface NoteDrawings {
  /** The same copy is drawn once, however many ask for it. Null when that takes too much. */
  draw(copyId: string, readMarkdown: () => string): Promise<string | null>
  close(): Promise<void>
}

const MAX_DRAWING_MS = 3000
const MAX_MEMORY_MB = 1024
/** In UTF-16 code units, of all that is kept. */
const MAX_KEPT = 64 * 1024 * 1024

export function createNoteDrawings({ maxMs = MAX_DRAWING_MS } = {}): NoteDrawings {
  const kept = new Map<string, { drawing: Promise<string | null>; length: number }>()
  let thread: Promise<Worker> | undefined
  let last: Promise<unknown> = Promise.resolve()

  async function draw(markdown: string): Promise<string | null> {
    thread ??= startThread().catch((error: unknown) => {
      thread = undefined
      throw error
    })
    const worker = await thread
    const { promise, resolve } = Promise.withResolvers<string | null>()
    const giveUp = () => resolve(null)
    const timer = setTimeout(giveUp, maxMs)
    // It may also need more memory than a note is worth.
    worker.on('message', resolve).on('exit', giveUp)
    worker.postMessage(markdown)
    const html = await promise
    clearTimeout(timer)
    worker.off('message', resolve).off('exit', giveUp)
    if (html === null) await close()
    return html
  }

  async function close(): Promise<void> {
    const ending = thread
    thread = undefined
    await (await ending)?.terminate()
  }

  /** Those that were asked for last stay. */
  function forgetOldest(): void {
    let length = 0
    for (const [copyId, drawn] of [...kept].toReversed()) {
      length += drawn.length
      if (length > MAX_KEPT) kept.delete(copyId)
    }
  }

  return {
    draw(copyId, readMarkdown) {
      const known = kept.get(copyId)
      if (known) {
        kept.delete(copyId)
        kept.set(copyId, known)
        return known.drawing
      }
      const drawing = last.then(() => draw(readMarkdown()))
      last = drawing.catch(() => {})
      const entry = { drawing, length: 0 }
      kept.set(copyId, entry)
      drawing.then(
        (html) => {
          entry.length = html?.length ?? 0
          forgetOldest()
        },
        () => kept.delete(copyId),
      )
      return drawing
    },
    close,
  }
}

/** Resolves once it can draw: what it takes to start counts for no note. */
async function startThread(): Promise<Worker> {
  const file = path.join(import.meta.dirname, 'draw-notes.ts')
  const worker = new Worker(file, { resourceLimits: { maxOldGenerationSizeMb: MAX_MEMORY_MB } })
  await once(worker, 'message')
  // Its end says the same.
  worker.on('error', () => {}).unref()
  return worker
}
