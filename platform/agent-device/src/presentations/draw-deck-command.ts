import type { Readable, Writable } from 'node:stream'
import { text } from 'node:stream/consumers'
import { watchOverProcess } from '@quillstead/desktop-host-storage/helper-process'
import { DeckError } from '@quillstead/office-engine/deck/open-deck'
import { PackageError } from '@quillstead/office-package/package-error'
import type { DeckAnswer } from '@quillstead/office-engine/deck/deck-drawer'
import { type DeckRequest, drawDeck } from '@quillstead/office-engine/deck/draw-deck'

const LIMITS = { ms: 60_000, bytes: 3 * 1024 * 1024 * 1024 }
/** Most take a tenth of a second, but not while the computer is busy. */
const MS_PER_SLIDE = 5000

/** Whoever has made the deck may want to stop the device, so it is drawn apart from it, and not for long. */
export async function answerDrawnDeck(program: string, input: Readable, output: Writable): Promise<void> {
  const watch = watchOverProcess(LIMITS)
  const request = JSON.parse(await text(input)) as DeckRequest
  const answer: DeckAnswer = await drawDeck(request, program, (slides) =>
    watch.allow(LIMITS.ms + slides * MS_PER_SLIDE),
  ).then(
    (deck) => ({ deck }),
    (error: Error) => ({ error: reasonOf(error) }),
  )
  output.end(JSON.stringify(answer))
}

/** In a sentence for the user and the model. */
function reasonOf(error: Error): string {
  const isKnown = error instanceof DeckError || error instanceof PackageError
  return isKnown ? error.message : `The slides can’t be drawn (${error.message})`
}
