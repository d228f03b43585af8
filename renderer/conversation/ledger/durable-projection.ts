import type { ProductCommandAck, ProductConversation } from '@quillstead/types/conversations'
import type { ProductReadBootstrap } from '@quillstead/types/projection'
import { ColdRead, type ConversationReads, HISTORY_WINDOW_LIMIT } from './cold-read.ts'
import {
  type DurableProjectionUpdate,
  DurableState,
  type PreparedProjection,
  type ProjectionLogger,
} from './durable-state.ts'
import { loadOlderMessages } from './older-windows.ts'
import { assertReceiptCursorOwnership } from './projection-authority.ts'
import {
  AgentRuntimeAuthorityReadSkewError,
  AgentRuntimeSessionClosedError,
  isTerminalProjectionFailure,
  toError,
} from './projection-errors.ts'
import type { DurableProjector, ProjectionConnectivity } from './projection-types.ts'
import { createDefaultStagingFactory } from './projector-replacement.ts'
import { type RecordSource, RecordSubscription } from './record-subscription.ts'
import { RetryPauses } from './retry-pauses.ts'

export type { DurableProjectionUpdate, ProjectionLogger }

export interface DurableProjectionOptions {
  logger?: ProjectionLogger
  maxReconnectDelayMs?: number
  /** Makes projectors like the live one. */
  createProjection?: () => DurableProjector
  /** Told when the conversation can't be followed any more. */
  onSubscriptionError?: (error: Error) => void
  /** Hands over what somebody has read already, once. */
  takeInitialReadBootstrap?: () => ProductReadBootstrap | undefined
}

/**
 * Keeps an open conversation current: reads it, follows its ledger, and reads it anew whenever that is the only way to go
 * on. What it knows lies in the projector that it was given. Listeners hear of every change.
 */
export class RuntimeDurableProjection {
  readonly #state: DurableState
  readonly #client: ConversationReads
  readonly #coldRead: ColdRead
  readonly #subscription: RecordSubscription
  readonly #pauses: RetryPauses
  readonly #lifecycle = new AbortController()
  #opening: Promise<void> | undefined
  /** The last of those who read everything anew, one after the other. */
  #refreshing: Promise<unknown> = Promise.resolve()
  #isLoadingOlder = false

  constructor(
    conversationId: string,
    client: ConversationReads & RecordSource,
    projection: DurableProjector,
    { logger = {}, maxReconnectDelayMs, onSubscriptionError, ...options }: DurableProjectionOptions = {},
  ) {
    const createProjection = options.createProjection ?? createDefaultStagingFactory(projection, conversationId, client)
    this.#client = client
    this.#state = new DurableState(conversationId, projection, logger)
    this.#coldRead = new ColdRead({ ...options, conversationId, client, createProjection, logger })
    this.#pauses = new RetryPauses(maxReconnectDelayMs)
    this.#subscription = new RecordSubscription({
      state: this.#state,
      client,
      coldRead: this.#coldRead,
      pauses: this.#pauses,
      onEnd: (error) => {
        this.#state.end(error)
        logger.error?.('Agent Runtime durable subscription stopped', error, { conversationId })
        onSubscriptionError?.(error)
      },
    })
  }

  /** The place in the ledger that shows. Like the next two, it fails while nothing is open. */
  get cursor(): string {
    return this.#state.shown.cursor
  }

  get view(): ProductConversation {
    return this.#state.shown.view
  }

  get conversationSequence(): string {
    return String(this.#state.shown.nextSequence - 1n)
  }

  get isOpen(): boolean {
    return this.#state.isOpen
  }

  /** Why it can never be opened again, if that is so. */
  get failure(): Error | undefined {
    return this.#state.failure
  }

  get connectivity(): ProjectionConnectivity {
    return this.#state.connectivity
  }

  get loadingOlder(): boolean {
    return this.#isLoadingOlder
  }

  get hasOlder(): boolean {
    return this.historyCursor !== undefined
  }

  get historyCursor(): string | undefined {
    return this.#state.historyCursor
  }

  subscribe(listener: (update: DurableProjectionUpdate) => void): () => void {
    return this.#state.subscribe(listener)
  }

  /** Goes on until the conversation has been read, however long that takes. */
  async open(): Promise<void> {
    if (this.#lifecycle.signal.aborted) throw new Error('Agent Runtime durable session is closed')
    if (this.#state.failure) throw this.#state.failure
    // Whoever asks for it won't wait for the next attempt.
    this.#pauses.end()
    if (this.#state.isOpen) return
    this.#opening ??= this.#openFirst().finally(() => (this.#opening = undefined))
    await this.#opening
  }

  /** Reads everything anew. */
  async refresh(): Promise<void> {
    await this.open()
    const refreshed = this.#refreshing.then(() => this.#refresh())
    this.#refreshing = refreshed.catch(() => {})
    await refreshed
  }

  async loadOlder(limit = HISTORY_WINDOW_LIMIT): Promise<void> {
    await this.open()
    if (this.#isLoadingOlder || !this.hasOlder) return
    this.#isLoadingOlder = true
    try {
      await loadOlderMessages(this.#state, this.#client, limit, this.#lifecycle.signal)
    } finally {
      this.#isLoadingOlder = false
    }
  }

  /** The runtime has taken a command: what it has begun counts as active before its records arrive. */
  recordAdmission({ last_cursor, resources }: Pick<ProductCommandAck, 'last_cursor' | 'resources'>): void {
    const { runs, activeRunIds } = this.#state.shown.projection
    if (last_cursor) assertReceiptCursorOwnership(last_cursor, this.#state.conversationId)
    for (const { kind, id } of resources) {
      if (kind === 'run' && !runs.get(id)?.finished_at) activeRunIds.add(id)
    }
    this.#pauses.end()
    this.#state.emit({ kind: 'admission' })
  }

  close(): void {
    if (this.#lifecycle.signal.aborted) return
    this.#lifecycle.abort(new AgentRuntimeSessionClosedError())
    void this.#subscription.stop()
    this.#state.close()
  }

  async #openFirst(): Promise<void> {
    const { signal } = this.#lifecycle
    this.#state.connect(this.#state.connectivity === 'offline' ? 'recovering' : 'opening')
    try {
      this.#commit(await this.#readUntilItWorks(signal))
    } catch (thrown) {
      if (signal.aborted) throw new AgentRuntimeSessionClosedError()
      this.#state.end(toError(thrown))
      throw thrown
    }
  }

  /** Gives up only when no repetition can help. */
  async #readUntilItWorks(signal: AbortSignal): Promise<PreparedProjection> {
    for (let failures = 1; ; failures++) {
      try {
        return await this.#coldRead.first(signal)
      } catch (thrown) {
        const error = toError(thrown)
        if (signal.aborted || isTerminalProjectionFailure(error)) throw error
        if (!(error instanceof AgentRuntimeAuthorityReadSkewError)) {
          this.#state.connect('offline', error)
          this.#state.connect('recovering')
        }
        this.#state.logger.warn?.('Agent Runtime cold read will retry', {
          conversationId: this.#state.conversationId,
          failures,
          retryDelayMs: this.#pauses.delayAfter(failures),
          error: error.message,
        })
        await this.#pauses.take(failures, signal)
        if (signal.aborted) throw error
      }
    }
  }

  async #refresh(): Promise<void> {
    const { signal } = this.#lifecycle
    const { shown } = this.#state
    await this.#subscription.stop()
    try {
      const prepared = await this.#coldRead.again({ shown }, signal)
      signal.throwIfAborted()
      this.#commit(prepared)
      this.#state.emit({ kind: 'snapshot' })
    } catch (thrown) {
      const error = toError(thrown)
      if (signal.aborted) throw new AgentRuntimeSessionClosedError()
      if (isTerminalProjectionFailure(error)) this.#state.end(error)
      else if (!(error instanceof AgentRuntimeAuthorityReadSkewError)) this.#state.connect('offline', error)
      throw error
    } finally {
      if (this.#state.isOpen) this.#subscription.start()
    }
  }

  #commit(prepared: PreparedProjection): void {
    this.#state.commit(prepared)
    this.#state.connect('live')
    this.#subscription.start()
  }
}
