import type { DeckOrigin, Layout, Page } from './page.ts'

/** A presentation whose slides are changed one by one. What isn't touched keeps its bytes. */
export interface EditableDeck {
  /** Null in files that aren't ours. */
  readonly origin: DeckOrigin | null
  /** A slide's id is that of the presentation's own list, which survives other programs. */
  pages(): (Page & { id: string })[]
  layouts(): Layout[]
  /** Answers the new slide's id. */
  add(page: Page, at?: number): string
  set(id: string, changes: Partial<Page>): void
  move(id: string, to: number): void
  remove(id: string): void
  save(origin?: DeckOrigin): Uint8Array
}

export interface EditableDeckSources {
  /** A .pptx whose slides new ones are copied from; without one they are copied from the deck's own. */
  template?: Uint8Array
  /** The files that pages name as their pictures. */
  pictures?: ReadonlyMap<string, Uint8Array>
}
