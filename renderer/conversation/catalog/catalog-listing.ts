import type { CatalogReadState, ConversationCatalogCursor, ConversationCatalogPage } from './catalog-records.ts'
import { isAfter } from './catalog-rows.ts'

/** How far a list has been read that the device gives page by page. */
export class CatalogListing {
  readonly #list: (after?: ConversationCatalogCursor) => Promise<ConversationCatalogPage>
  #pages = 0
  #nextCursor: ConversationCatalogCursor | undefined
  #isLoading = false

  constructor(list: (after?: ConversationCatalogCursor) => Promise<ConversationCatalogPage>) {
    this.#list = list
  }

  /** Present while more is known to come. */
  get nextCursor(): ConversationCatalogCursor | undefined {
    return this.#nextCursor
  }

  get state(): CatalogReadState {
    if (this.#pages === 0) return 'unread'
    return this.#nextCursor ? 'partly' : 'whole'
  }

  /** The next page is on its way. */
  get isLoading(): boolean {
    return this.#isLoading
  }

  /** Asks for the first page after those that were read. */
  async next(): Promise<ConversationCatalogPage> {
    this.#isLoading = true
    try {
      return await this.#pageAfter(this.#nextCursor)
    } finally {
      this.#isLoading = false
    }
  }

  /** Asks anew for as many pages as were read, or fewer when there aren't as many any more. */
  async again(isStillWanted: () => boolean): Promise<ConversationCatalogPage[]> {
    const pages = [await this.#pageAfter()]
    for (let after = pages[0]!.next_cursor; after && pages.length < this.#pages && isStillWanted();) {
      const page = await this.#pageAfter(after)
      pages.push(page)
      after = page.next_cursor
    }
    return pages
  }

  /** Goes on from there, where the page came next. */
  extend({ next_cursor: nextCursor }: ConversationCatalogPage): void {
    this.#pages++
    this.#nextCursor = nextCursor
  }

  /** Goes on from the end of these pages, which take the place of all that were read. */
  replace(pages: readonly ConversationCatalogPage[]): void {
    this.#pages = pages.length
    this.#nextCursor = pages.at(-1)?.next_cursor
  }

  async #pageAfter(cursor?: ConversationCatalogCursor): Promise<ConversationCatalogPage> {
    const page = await this.#list(cursor)
    if (cursor && isAfter(cursor.snapshot_position, page.snapshot_position)) {
      throw new Error('Conversation Catalog page watermark moved backwards')
    }
    return page
  }
}
