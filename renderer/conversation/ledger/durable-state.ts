import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import type { ProductConversation } from '@quillstead/types/conversations'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import { abortableRead } from '../../shell/support/abortable-read.ts'
import type { LedgerProgress } from './projection-authority.ts'
import type { DurableProjector, LedgerProjectionChange, ProjectionConnectivity } from './projection-types.ts'
import { replaceProjectorState } from './projector-replacement.ts'

export interface ProjectionLogger {
  debug?(message: string, data?: unknown): void
  info?(message: string, data?: unknown): void
  warn?(message: string, data?: unknown): void
  error?(message: string, error?: unknown, data?: unknown): void
}

/** What has changed. A record comes with what it has changed in the messages. */
export type DurableProjectionUpdate = DurableProjectionChange & {
  conversationId: string
  cursor: string
  connectivity: ProjectionConnectivity
  previousActiveRunCount: number
  activeRunCount: number
}

export type DurableProjectionChange =
  | { kind: 'record'; change: LedgerProjectionChange; record: ProductLedgerRecord }
  | { kind: 'snapshot' | 'history' | 'admission' }
  | { kind: 'connectivity'; error?: Error }

/** A conversation as it was read, and how far: the one that shows, or another that may take its place. */
export interface PreparedProjection extends LedgerProgress {
  projection: DurableProjector
  view: ProductConversation
  /** Where older history goes on. */
  olderCursor?: string
}

/** Asks for the newest window again: behind it stands what has become of older history. */
const REBASE_CURSOR = 'quillstead-projection-window-rebase'

/** The conversation that shows, and everybody who hears of its changes. */
export class DurableState {
  readonly conversationId: string
  /** Stays the same object, whatever comes into it. */
  readonly projection: DurableProjector
  readonly logger: ProjectionLogger
  /** Moves when older history that is being read no longer fits. */
  historyRevision = 0
  needsRebase = false
  #shown: PreparedProjection | undefined
  #connectivity: ProjectionConnectivity = 'closed'
  #failure: Error | undefined
  /** As last told. */
  #activeRunCount = 0
  readonly #listeners = new Set<(update: DurableProjectionUpdate) => void>()

  constructor(conversationId: string, projection: DurableProjector, logger: ProjectionLogger) {
    this.conversationId = conversationId
    this.projection = projection
    this.logger = logger
  }

  get isOpen(): boolean {
    return this.#shown !== undefined && !this.#failure
  }

  /** Why nothing shows any more, if that is for good. */
  get failure(): Error | undefined {
    return this.#failure
  }

  get shown(): PreparedProjection {
    if (this.#failure) throw this.#failure
    return this.#shown ?? fail('Agent Runtime durable session is not open')
  }

  get connectivity(): ProjectionConnectivity {
    return this.#connectivity
  }

  /** Where older history goes on, if there is any. */
  get historyCursor(): string | undefined {
    return this.#shown?.olderCursor ?? (this.needsRebase ? REBASE_CURSOR : undefined)
  }

  subscribe(listener: (update: DurableProjectionUpdate) => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** Comes back when the record with that place shows. */
  async reach(sequence: bigint, signal: AbortSignal): Promise<void> {
    while (this.shown.nextSequence <= sequence) {
      const { promise: changed, resolve } = Promise.withResolvers<unknown>()
      const stopListening = this.subscribe(resolve)
      await abortableRead(changed, signal).finally(stopListening)
    }
  }

  /** In one step, so that nobody ever sees half of it. */
  commit(prepared: PreparedProjection): void {
    replaceProjectorState(this.projection, prepared.projection)
    this.#shown = { ...prepared, projection: this.projection }
    this.needsRebase = false
    this.historyRevision += 1
  }

  emit(change: DurableProjectionChange): void {
    const activeRunCount = this.projection.activeRunIds.size
    const update: DurableProjectionUpdate = {
      ...change,
      conversationId: this.conversationId,
      cursor: this.#shown?.cursor ?? '',
      connectivity: this.#connectivity,
      previousActiveRunCount: this.#activeRunCount,
      activeRunCount,
    }
    this.#activeRunCount = activeRunCount
    for (const listener of this.#listeners) {
      try {
        listener(update)
      } catch (error) {
        const { kind: updateKind, connectivity } = update
        this.logger.error?.('Agent Runtime durable session observer failed', error, { updateKind, connectivity })
      }
    }
  }

  connect(next: ProjectionConnectivity, error?: Error): void {
    const previous = this.#connectivity
    if (next === previous && !error) return
    this.#connectivity = next
    if (next === 'offline' || next === 'recovering' || (next === 'live' && INTERRUPTED.has(previous))) {
      this.logger.info?.('Agent Runtime transport connectivity changed', {
        conversationId: this.conversationId,
        previousConnectivity: previous,
        connectivity: next,
        cursor: this.#shown?.cursor ?? '',
        errorName: error?.name,
        error: error?.message,
      })
    }
    this.emit(withoutAbsent<DurableProjectionChange>({ kind: 'connectivity', error }))
  }

  /** Nothing can mend it. Only the first failure counts. */
  end(error: Error): void {
    if (this.#failure) return
    this.#failure = error
    this.connect('failed', error)
    this.#forget()
  }

  close(): void {
    this.#forget()
    this.connect('closed')
    this.#listeners.clear()
  }

  #forget(): void {
    this.#shown = undefined
    this.needsRebase = false
  }
}

const INTERRUPTED: ReadonlySet<ProjectionConnectivity> = new Set(['offline', 'recovering'])

function fail(message: string): never {
  throw new Error(message)
}
