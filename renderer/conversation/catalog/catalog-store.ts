import type { ProductConversationReadReceiptAck } from '@quillstead/types/conversation-catalog'
import type { ConversationLifecycle } from '@quillstead/types/conversations'
import { normalizeUiError, type NormalizedUiError } from '../../shell/diagnostics/ui-error.ts'
import { CatalogListing } from './catalog-listing.ts'
import type {
  CatalogConnection,
  ConversationCatalogChange,
  ConversationCatalogPage,
  ConversationCatalogPort,
  ConversationCatalogPosition,
  ConversationCatalogRow,
  ConversationCatalogScope,
  ConversationCatalogSnapshot,
  ConversationRenderedAcknowledgement,
} from './catalog-records.ts'
import { CatalogRows, isAfter } from './catalog-rows.ts'

export interface CatalogScheduler {
  /** Ends early when the signal aborts. */
  delay(milliseconds: number, signal: AbortSignal): Promise<void>
}

export interface ConversationCatalogStoreOptions {
  port: ConversationCatalogPort
  scheduler: CatalogScheduler
  lifecycle?: ConversationLifecycle
  pageSize?: number
  scope?: ConversationCatalogScope
  /** Numbers from 0 up to 1. */
  random?: () => number
}

type CatalogListener = (snapshot: ConversationCatalogSnapshot) => void

const MAX_PAGE_SIZE = 100
const FIRST_RETRY_MS = 500
const MAX_RETRY_MS = 10_000
const RETRY_JITTER = 0.2

/**
 * The user's conversations of one lifecycle. Those of a workspace can be read on by themselves, since among all others
 * they may lie far back. As long as somebody listens it follows what the device says of them, and lists them anew
 * whenever that has a gap.
 */
export class ConversationCatalogStore {
  readonly #port: ConversationCatalogPort
  readonly #scheduler: CatalogScheduler
  readonly #lifecycle: ConversationLifecycle
  readonly #pageSize: number
  readonly #scope: ConversationCatalogScope
  readonly #random: () => number

  readonly #listeners = new Set<CatalogListener>()
  readonly #rows: CatalogRows
  #all: CatalogListing
  /** By workspace, for those that were asked for by themselves. */
  readonly #ofWorkspaces = new Map<string, CatalogListing>()
  /** Set while there is a gap: only a first page from there on closes it. */
  #requiredPosition: ConversationCatalogPosition | undefined
  /** No change was missed since the rows were listed. */
  #isFollowed = false
  #connection: CatalogConnection = 'stale'
  #error: NormalizedUiError | undefined
  #isAvailable = true

  #observation: AbortController | undefined
  #refreshing: Promise<void> | undefined
  readonly #loadingMore = new Map<CatalogListing, Promise<boolean | undefined>>()
  /** Receipts on their way, by what they say. */
  #receipts = new Map<string, Promise<ProductConversationReadReceiptAck | undefined>>()

  /** Each `reset` begins another one. What was asked before it doesn't count any more. */
  #identity = 0
  /** How often everything was listed anew. */
  #replacements = 0
  #gaps = 0

  constructor(options: ConversationCatalogStoreOptions) {
    const {
      port,
      scheduler,
      lifecycle = 'active',
      pageSize = MAX_PAGE_SIZE,
      scope = {},
      random = Math.random,
    } = options
    if (!Number.isInteger(pageSize) || pageSize < 1 || pageSize > MAX_PAGE_SIZE) {
      throw new Error('Conversation Catalog page size must be within 1..=100')
    }
    this.#port = port
    this.#scheduler = scheduler
    this.#lifecycle = lifecycle
    this.#pageSize = pageSize
    this.#scope = structuredClone(scope)
    this.#random = random
    this.#rows = new CatalogRows((row) => row.lifecycle === lifecycle && isInScope(row, this.#scope))
    this.#all = this.#createListing()
  }

  getSnapshot(): ConversationCatalogSnapshot {
    return {
      lifecycle: this.#lifecycle,
      rows: this.#rows.inOrder(),
      snapshotPosition: this.#rows.position,
      nextCursor: this.#all.nextCursor,
      loading: this.#refreshing !== undefined,
      loadingMore: this.#all.isLoading,
      workspaces: new Map(Array.from(this.#ofWorkspaces, ([id, { state }]) => [id, state])),
      connection: this.#connection,
      error: this.#error,
    }
  }

  /** Calls the listener at once, too. Answers how to stop. */
  subscribe(listener: CatalogListener): () => void {
    this.#listeners.add(listener)
    listener(this.getSnapshot())
    this.#start()
    return () => {
      if (this.#listeners.delete(listener) && this.#listeners.size === 0) this.#stop()
    }
  }

  /** Lists the latest ones anew, and all others too if changes were missed. All who ask meanwhile share one load. */
  refresh(): Promise<void> {
    if (!this.#isAvailable) return Promise.resolve()
    if (this.#refreshing) return this.#refreshing
    const refreshing = this.#finish(this.#listAnew(), () => (this.#refreshing = undefined))
    this.#refreshing = refreshing
    this.#error = undefined
    this.#publish()
    return refreshing
  }

  /**
   * Adds the next page, of all conversations or of those in a workspace. Answers whether there was one. All who ask
   * meanwhile share one load.
   */
  async loadMore(workspaceId?: string): Promise<boolean> {
    if (!this.#isAvailable) return false
    const listing = workspaceId === undefined ? this.#all : this.#listingOf(workspaceId)
    const settle = () => void this.#loadingMore.delete(listing)
    const loading = this.#loadingMore.get(listing) ?? this.#finish(this.#listMore(listing), settle)
    this.#loadingMore.set(listing, loading)
    return (await loading) ?? false
  }

  /** Marks an unread conversation as seen. Answers nothing when there was nothing to mark. */
  async acknowledgeRendered(
    rendered: ConversationRenderedAcknowledgement,
  ): Promise<ProductConversationReadReceiptAck | undefined> {
    const row = this.#rows.get(rendered.conversationId)
    if (!row || row.unread.count === 0) return undefined
    if (!showsAllOf(row, rendered)) {
      throw new Error('Conversation read receipt rejected: rendered coverage is not authoritative')
    }
    // While an answer streams, the same is seen with every frame.
    const receipts = this.#receipts
    const key = [rendered.conversationId, rendered.expectedHomeEpoch, rendered.seenThrough].join()
    const sent = receipts.get(key) ?? this.#sendReceipt(rendered).finally(() => receipts.delete(key))
    receipts.set(key, sent)
    return sent
  }

  /** Forgets everything. An unavailable catalog stays empty and asks nobody. */
  reset(isAvailable = true): void {
    this.#stop()
    this.#isAvailable = isAvailable
    this.#identity++
    this.#gaps++
    this.#refreshing = undefined
    this.#loadingMore.clear()
    this.#receipts = new Map()
    this.#rows.clear()
    this.#all = this.#createListing()
    this.#ofWorkspaces.clear()
    this.#requiredPosition = undefined
    this.#error = undefined
    this.#connection = isAvailable ? 'stale' : 'offline'
    this.#publish()
    if (this.#listeners.size > 0) this.#start()
  }

  setOffline(): void {
    this.#connection = 'offline'
    this.#publish()
  }

  #start(): void {
    if (!this.#isAvailable || this.#observation) return
    this.#observation = new AbortController()
    void this.#observe(this.#observation.signal)
    // The snapshot tells of its failure.
    this.refresh().catch(() => {})
  }

  #stop(): void {
    this.#observation?.abort()
    this.#observation = undefined
    this.#isFollowed = false
    if (this.#rows.size > 0) this.#connection = 'stale'
  }

  /** Lets the snapshot tell how a load went. One that a `reset` has overtaken has nothing to say. */
  async #finish<Answer>(load: Promise<Answer>, settle: () => void): Promise<Answer | undefined> {
    const identity = this.#identity
    try {
      return await load
    } catch (error) {
      if (identity !== this.#identity) return undefined
      this.#fail(error)
      throw error
    } finally {
      if (identity === this.#identity) {
        settle()
        this.#publish()
      }
    }
  }

  async #listAnew(): Promise<void> {
    const identity = this.#identity
    for (;;) {
      const gaps = this.#gaps
      const { first, show } = await (this.#isFollowed ? this.#listLatest() : this.#listEverything())
      if (identity !== this.#identity) return
      const { snapshot_position: position } = first
      if (this.#requiredPosition && isAfter(this.#requiredPosition, position)) {
        if (gaps !== this.#gaps) continue
        throw new Error('Conversation Catalog snapshot did not reach the resync watermark')
      }
      if (this.#rows.firstPagePosition && isAfter(this.#rows.firstPagePosition, position)) {
        throw new Error('Conversation Catalog snapshot watermark moved backwards')
      }
      if (!show()) continue
      this.#requiredPosition = undefined
      this.#connection = 'fresh'
      return
    }
  }

  async #listLatest(): Promise<NewList> {
    const first = await this.#createListing().next()
    return {
      first,
      show: () => {
        // What lies behind the page may no longer be true.
        if (!this.#isFollowed) return false
        this.#rows.renew(first)
        if (!first.next_cursor) this.#all.replace([first])
        return true
      },
    }
  }

  /** As many pages as there were: no row that is listed may vanish because of a refresh. */
  async #listEverything(): Promise<NewList> {
    const identity = this.#identity
    const isStillWanted = () => identity === this.#identity
    this.#replacements++
    const all = await this.#all.again(isStillWanted)
    const ofWorkspaces = await Promise.all(
      Array.from(
        this.#ofWorkspaces.values(),
        async (listing) => [listing, await listing.again(isStillWanted)] as const,
      ),
    )
    return {
      first: all[0]!,
      show: () => {
        this.#rows.replace(all[0]!)
        for (const page of [...all.slice(1), ...ofWorkspaces.flatMap(([, pages]) => pages)]) this.#rows.add(page)
        this.#all.replace(all)
        for (const [listing, pages] of ofWorkspaces) listing.replace(pages)
        return true
      },
    }
  }

  async #listMore(listing: CatalogListing): Promise<boolean> {
    const identity = this.#identity
    await this.#refreshing
    const hasMore =
      listing === this.#all ? listing.nextCursor : listing.state !== 'whole' && this.#all.state !== 'whole'
    if (identity !== this.#identity || !hasMore) return false
    const replacements = this.#replacements
    this.#error = undefined
    const next = listing.next()
    this.#publish()
    const page = await next
    if (identity !== this.#identity) return false
    // The page continues a list that has been replaced meanwhile.
    if (replacements !== this.#replacements) {
      await this.#refreshing
      return false
    }
    this.#rows.add(page)
    listing.extend(page)
    this.#connection = 'fresh'
    return true
  }

  #listingOf(workspaceId: string): CatalogListing {
    const listing = this.#ofWorkspaces.get(workspaceId) ?? this.#createListing(workspaceId)
    this.#ofWorkspaces.set(workspaceId, listing)
    return listing
  }

  #createListing(workspaceId = this.#scope.workspaceId): CatalogListing {
    const { conversationId } = this.#scope
    return new CatalogListing((after) =>
      this.#port.listConversationCatalogV2({
        lifecycle: this.#lifecycle,
        page_size: this.#pageSize,
        ...(after && { after }),
        ...(conversationId && { conversation_id: conversationId }),
        ...(workspaceId && { workspace_id: workspaceId }),
      }),
    )
  }

  async #observe(signal: AbortSignal): Promise<void> {
    let retryMs = FIRST_RETRY_MS
    while (!signal.aborted) {
      try {
        for await (const change of this.#port.subscribeConversationCatalogV2(this.#lifecycle, signal)) {
          if (signal.aborted) return
          if (!this.#requiredPosition) this.#connection = 'fresh'
          this.#error = undefined
          this.#take(change)
          while (this.#requiredPosition && !signal.aborted) await this.refresh()
          // What was listed since the device began to tell of changes can't lack any.
          if (change.kind === 'resync_required' && !signal.aborted) this.#isFollowed = true
          retryMs = FIRST_RETRY_MS
        }
        if (signal.aborted) return
        this.#fail()
      } catch (error) {
        if (signal.aborted) return
        this.#fail(error)
      }
      this.#isFollowed = false
      this.#publish()
      await this.#scheduler.delay(retryMs * (1 + RETRY_JITTER * (2 * this.#random() - 1)), signal)
      retryMs = Math.min(2 * retryMs, MAX_RETRY_MS)
    }
  }

  #take(change: ConversationCatalogChange): void {
    if (change.kind === 'resync_required') this.#isFollowed = false
    const missed = change.kind === 'resync_required' ? change.latest_position : this.#rows.take(change)
    if (missed) {
      this.#gaps++
      if (!this.#requiredPosition || isAfter(missed, this.#requiredPosition)) this.#requiredPosition = missed
      this.#connection = 'stale'
    }
    this.#publish()
  }

  async #sendReceipt(
    rendered: ConversationRenderedAcknowledgement,
  ): Promise<ProductConversationReadReceiptAck | undefined> {
    const identity = this.#identity
    const { conversationId, expectedHomeEpoch, seenThrough, renderedAt } = rendered
    const receipt = await this.#port.acknowledgeConversationSeenThrough(conversationId, {
      expected_home_epoch: expectedHomeEpoch,
      seen_through: seenThrough,
      rendered_at: renderedAt,
    })
    if (identity !== this.#identity) return undefined
    this.#rows.markSeen(conversationId, receipt.seen_through)
    this.#publish()
    return receipt
  }

  #fail(error?: unknown): void {
    if (error !== undefined) this.#error = normalizeUiError(error)
    // Whoever knows that nobody can be asked is right until somebody answers.
    if (this.#connection !== 'offline') this.#connection = this.#rows.size > 0 ? 'degraded' : 'offline'
  }

  #publish(): void {
    const snapshot = this.getSnapshot()
    for (const listener of new Set(this.#listeners)) listener(snapshot)
  }
}

interface NewList {
  first: ConversationCatalogPage
  /** Answers whether it could. */
  show(): boolean
}

/** The device narrows by conversation and workspace too, but not what it tells of changes. */
function isInScope(row: ConversationCatalogRow, scope: ConversationCatalogScope): boolean {
  const { conversationId, workspaceId, tenantId, controlHome } = scope
  const home = row.control_home
  const isAtHome =
    !controlHome ||
    (controlHome.kind === 'cloud'
      ? home.kind === 'cloud'
      : home.kind === 'device' && home.device_id === controlHome.device_id)
  return (
    isAtHome &&
    (!conversationId || row.conversation_id === conversationId) &&
    (!workspaceId || row.workspace_id === workspaceId) &&
    (!tenantId || row.tenant_id === tenantId)
  )
}

/** Only a reader who has seen the latest of the row as it stands may mark it. */
function showsAllOf(row: ConversationCatalogRow, rendered: ConversationRenderedAcknowledgement): boolean {
  return (
    rendered.snapshotTailComplete &&
    rendered.conversationVisible &&
    rendered.renderCommitted &&
    rendered.expectedHomeEpoch === row.home_epoch &&
    rendered.catalogRevision === row.catalog_revision &&
    rendered.seenThrough === row.unread.latest_visible_revision
  )
}
