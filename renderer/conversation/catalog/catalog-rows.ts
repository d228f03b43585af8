import { catalogPositionOrder, catalogRowOrder } from './catalog-order.ts'
import type {
  ConversationCatalogChange,
  ConversationCatalogPage,
  ConversationCatalogPosition,
  ConversationCatalogRow,
} from './catalog-records.ts'

export type CatalogRowChange = Exclude<ConversationCatalogChange, { kind: 'resync_required' }>

const MAX_REMEMBERED_CHANGES = 512

/** Holds each row in the newest state that was heard of, in whatever order pages and changes arrive. */
export class CatalogRows {
  readonly #isListed: (row: ConversationCatalogRow) => boolean
  readonly #rows = new Map<string, ConversationCatalogRow>()
  /** The rows in order, until one changes. */
  #ordered: readonly ConversationCatalogRow[] | undefined = []
  /** The change or page that has decided each row since the list began anew. */
  readonly #decidedAt = new Map<string, ConversationCatalogPosition>()
  /** Where that was. */
  #beginning: ConversationCatalogPosition | undefined
  /** The latest changes, oldest first: pages that were on their way meanwhile lack them. */
  #changes: CatalogRowChange[] = []
  #firstPagePosition: ConversationCatalogPosition | undefined
  #position: ConversationCatalogPosition | undefined

  constructor(isListed: (row: ConversationCatalogRow) => boolean) {
    this.#isListed = isListed
  }

  get size(): number {
    return this.#rows.size
  }

  /** Up to there every change is in the rows. */
  get position(): ConversationCatalogPosition | undefined {
    return this.#position
  }

  /** That of the latest first page. */
  get firstPagePosition(): ConversationCatalogPosition | undefined {
    return this.#firstPagePosition
  }

  get(conversationId: string): ConversationCatalogRow | undefined {
    return this.#rows.get(conversationId)
  }

  inOrder(): readonly ConversationCatalogRow[] {
    return (this.#ordered ??= [...this.#rows.values()].sort(catalogRowOrder))
  }

  /** Begins anew with the first page. */
  replace({ snapshot_position: position, conversations }: ConversationCatalogPage): void {
    this.#rows.clear()
    this.#decidedAt.clear()
    this.#ordered = undefined
    for (const row of conversations) if (this.#isListed(row)) this.#rows.set(row.conversation_id, row)
    this.#beginning = position
    this.#position = position
    this.#beginPagesAt(position)
    this.#applyAgain(position)
  }

  /** Takes a new first page. Whatever lies behind it stays, and is true if no change was missed. */
  renew(page: ConversationCatalogPage): void {
    const { snapshot_position: position, conversations, next_cursor: hasMore } = page
    const listed = new Set(conversations.map((row) => row.conversation_id))
    const last = hasMore && conversations.at(-1)
    for (const row of this.#rows.values()) {
      const isCovered = !last || catalogRowOrder(row, last) < 0
      if (isCovered && !listed.has(row.conversation_id)) this.#decideUnlessNewer(row.conversation_id, position)
    }
    this.add(page)
    this.#beginPagesAt(position)
  }

  /** A later page may be older than changes that have arrived since. */
  add({ snapshot_position: position, conversations }: ConversationCatalogPage): void {
    for (const row of conversations) this.#decideUnlessNewer(row.conversation_id, position, row)
    this.#advance(position)
    this.#applyAgain(position)
  }

  /** Answers a position that a new first page has to reach, if the change leads to a gap that only that can fill. */
  take(change: CatalogRowChange): ConversationCatalogPosition | undefined {
    this.#changes.push(change)
    const forgotten = this.#changes.length > MAX_REMEMBERED_CHANGES ? this.#changes.shift() : undefined
    this.#apply(change)
    const isMissed =
      forgotten && (!this.#firstPagePosition || isAfter(forgotten.latest_position, this.#firstPagePosition))
    return isMissed ? forgotten.latest_position : undefined
  }

  /** The user has seen the conversation up to that revision. */
  markSeen(conversationId: string, seenThrough: string): void {
    const row = this.#rows.get(conversationId)
    if (!row || !isAfter(seenThrough, row.unread.seen_through)) return
    const { latest_visible_revision } = row.unread
    const unread = isAfter(latest_visible_revision, seenThrough) ? row.unread : { latest_visible_revision, count: 0 }
    this.#set({ ...row, unread: { ...unread, seen_through: seenThrough } })
  }

  clear(): void {
    this.#rows.clear()
    this.#decidedAt.clear()
    this.#ordered = []
    this.#changes = []
    this.#beginning = undefined
    this.#firstPagePosition = undefined
    this.#position = undefined
  }

  /** No page that is older will come. */
  #beginPagesAt(position: ConversationCatalogPosition): void {
    this.#firstPagePosition = position
    this.#changes = this.#changes.filter((change) => isAfter(change.latest_position, position))
  }

  #applyAgain(position: ConversationCatalogPosition): void {
    for (const change of this.#changes) if (isAfter(change.latest_position, position)) this.#apply(change)
  }

  #apply(change: CatalogRowChange): void {
    const { latest_position: position } = change
    const row = change.kind === 'upsert' ? change.conversation : undefined
    const conversationId = change.kind === 'upsert' ? change.conversation.conversation_id : change.conversation_id
    const decidedAt = this.#decidedAt.get(conversationId) ?? this.#beginning
    if (decidedAt === undefined || isAfter(position, decidedAt)) this.#decide(conversationId, position, row)
    this.#advance(position)
  }

  /** What a page says, or that it lacks the row. */
  #decideUnlessNewer(
    conversationId: string,
    position: ConversationCatalogPosition,
    row?: ConversationCatalogRow,
  ): void {
    const decidedAt = this.#decidedAt.get(conversationId)
    if (decidedAt === undefined || !isAfter(decidedAt, position)) this.#decide(conversationId, position, row)
  }

  #decide(conversationId: string, position: ConversationCatalogPosition, row?: ConversationCatalogRow): void {
    this.#decidedAt.set(conversationId, position)
    if (row && this.#isListed(row)) this.#set(row)
    else if (this.#rows.delete(conversationId)) this.#ordered = undefined
  }

  /** A row that says what was known stays the same object, so that nobody draws it again. */
  #set(row: ConversationCatalogRow): void {
    const known = this.#rows.get(row.conversation_id)
    if (known && JSON.stringify(row) === JSON.stringify(known)) return
    this.#rows.set(row.conversation_id, row)
    this.#ordered = undefined
  }

  #advance(position: ConversationCatalogPosition): void {
    if (this.#position === undefined || isAfter(position, this.#position)) this.#position = position
  }
}

export function isAfter(one: ConversationCatalogPosition, other: ConversationCatalogPosition): boolean {
  return catalogPositionOrder(one, other) > 0
}
