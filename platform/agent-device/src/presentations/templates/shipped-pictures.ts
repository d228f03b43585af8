import { existsSync } from 'node:fs'
import { contentOf } from '@quillstead/desktop-host-storage/durable-files'
import type { DeckDrawer } from '@quillstead/office-engine/deck/deck-drawer'
import type { DrawnPage } from '@quillstead/office-engine/deck/draw-deck'
import type { KnownTemplate } from '../template-files.ts'

/** Pictures of the templates that come with the application. */
export interface ShippedPictures {
  /** Nothing while they are drawn, which begins when somebody first wants to see them. */
  of(template: KnownTemplate): readonly DrawnPage[] | undefined
}

export function createShippedPictures(decks: DeckDrawer, onFailure: (error: unknown) => void): ShippedPictures {
  const drawn = new Map<string, readonly DrawnPage[]>()
  return {
    of({ reference: { sha256 }, file }) {
      const pages = drawn.get(sha256)
      // Drawn decks give way to others.
      if (pages?.every((page) => existsSync(page.file))) return pages
      decks.draw({ sha256, stream: () => contentOf(file) }).then(
        (deck) => drawn.set(sha256, deck.pages),
        (error: unknown) => {
          drawn.set(sha256, [])
          onFailure(error)
        },
      )
      return undefined
    },
  }
}
