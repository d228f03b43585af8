import { ConversationApplicationError } from '../../conversation/domain/errors.ts'
import type { ConversationDomainEvent } from '../../conversation/domain/events.ts'
import type { ConversationId } from '../../conversation/domain/identifiers.ts'
import { toConversationApplicationError } from '../../conversation/domain/runtime-failure.ts'
import {
  type ConversationSnapshot,
  createEmptyConversationSnapshot,
  listNonTerminalRuns,
  type SyncStatus,
} from '../../conversation/domain/snapshot.ts'
import { WorkbenchConversationProjection } from '../../conversation/domain/workbench-projection.ts'
import type { Cancellation } from '../../shell/support/cancellation-token.ts'
import type {
  ConversationApplicationPort,
  ConversationLoadQuery,
  ConversationLoadResult,
  ConversationSubscription,
} from '../commands/conversation-command.ts'
import { type DelayScheduler, GrowingDelay } from './growing-delay.ts'
import { runIdOfConversationEvent, RunLivenessMonitor } from './run-liveness.ts'
import type { SessionDiagnostics, StartStage } from './session-diagnostics.ts'

export type WorkbenchConnectionState = 'idle' | 'loading' | 'recovering' | 'live' | 'offline' | 'failed'

export interface FollowedConversationOptions {
  application: ConversationApplicationPort
  clock: { now(): number }
  scheduler: DelayScheduler
  diagnostics: SessionDiagnostics
  pageSize: number
  timeoutMs: number
  /** How soon the owner is asked about a run of which nothing is heard. The time doubles up to the second one. */
  reconcileIntervalMs: number
  reconcileMaxIntervalMs: number
  longTaskStallThresholdMs: number
  /** Is waited for before the conversation is read. */
  prepare: () => Promise<void>
  /** Something is different. When one event has made it so, it comes along. */
  onChange: (event?: ConversationDomainEvent) => void
}

/** One conversation as its owner tells it: read, followed, and found again after every failure that may pass. */
export class FollowedConversation {
  readonly id: ConversationId
  readonly #options: FollowedConversationOptions
  readonly #projection: WorkbenchConversationProjection
  readonly #runLiveness: RunLivenessMonitor
  readonly #reconnect: GrowingDelay
  readonly #nextReconciliation: GrowingDelay
  #connection: WorkbenchConnectionState = 'idle'
  #error: ConversationApplicationError | undefined
  #subscription: ConversationSubscription | undefined
  /** Where older history goes on, if there is any. */
  #olderCursor: string | undefined
  #isLoadingOlder = false
  /** Moves with each start and at the end: whatever was begun before counts for nothing then. */
  #generation = 0
  #starting: Promise<void> | undefined
  #recovering: Promise<void> | undefined
  #reconciling: Promise<void> | undefined

  constructor(id: ConversationId, options: FollowedConversationOptions) {
    const { scheduler, reconcileIntervalMs, reconcileMaxIntervalMs } = options
    this.id = id
    this.#options = options
    this.#projection = new WorkbenchConversationProjection(createEmptyConversationSnapshot(id))
    this.#runLiveness = new RunLivenessMonitor(options.longTaskStallThresholdMs)
    this.#reconnect = new GrowingDelay(scheduler, { firstMs: 250, longestMs: 5000 })
    this.#nextReconciliation = new GrowingDelay(scheduler, {
      firstMs: reconcileIntervalMs,
      longestMs: reconcileMaxIntervalMs,
    })
  }

  get snapshot(): ConversationSnapshot {
    return this.#projection.snapshot.conversation
  }

  get connection(): WorkbenchConnectionState {
    return this.#connection
  }

  get error(): ConversationApplicationError | undefined {
    return this.#error
  }

  get hasOlder(): boolean {
    return this.#olderCursor !== undefined
  }

  get isLoadingOlder(): boolean {
    return this.#isLoadingOlder
  }

  get activeRunIds(): string[] {
    return listNonTerminalRuns(this.snapshot).map(({ id }) => id)
  }

  async start(cancellation?: Cancellation): Promise<void> {
    if (this.#connection === 'live' && this.#subscription) return
    await (this.#starting ?? this.restart({ cancellation }))
  }

  /** Whatever else is under way. */
  async restart(options: StartOptions = {}): Promise<void> {
    this.#reconnect.cancel()
    this.#generation += 1
    const isCurrent = this.#followGeneration()
    const open = async () => {
      try {
        await this.#options.prepare()
      } catch (cause) {
        if (isCurrent()) this.#fail(toConversationApplicationError(cause, LOAD_FAILED))
        throw cause
      }
      if (isCurrent()) await this.#open(isCurrent, options)
    }
    const starting = open().finally(() => {
      if (this.#starting === starting) this.#starting = undefined
    })
    this.#starting = starting
    await starting
  }

  async loadOlder(cancellation?: Cancellation): Promise<void> {
    if (this.#isLoadingOlder || this.#olderCursor === undefined) return
    const isCurrent = this.#followGeneration()
    this.#isLoadingOlder = true
    this.#options.onChange()
    try {
      const result = await this.#readOlder(this.#olderCursor, cancellation)
      if (!isCurrent()) return
      this.#projection.mergeOlderSnapshot(result.snapshot)
      this.#rememberHistory(result)
      this.#error = undefined
    } catch (error) {
      if (!isCurrent()) return
      this.#error = toConversationApplicationError(error, 'Older messages failed to load')
      throw this.#error
    } finally {
      if (isCurrent()) {
        this.#isLoadingOlder = false
        this.#options.onChange()
      }
    }
  }

  /** Shows the conversation as somebody else has read it, unless more is known here. Answers whether it does. */
  install(snapshot: ConversationSnapshot): boolean {
    if (snapshot.replay.cursor < this.snapshot.replay.cursor) return false
    this.#projection.replaceSnapshot(snapshot)
    this.#error = undefined
    this.#options.onChange()
    this.scheduleReconciliation()
    return true
  }

  /** While a run is active its owner is asked from time to time whether the page has missed anything. */
  scheduleReconciliation(): void {
    const { clock, diagnostics } = this.#options
    const { activeRunIds } = this
    for (const { runId, stalledForMs } of this.#runLiveness.inspect(activeRunIds, clock.now())) {
      diagnostics.runStalls(runId, stalledForMs)
    }
    if (this.#connection !== 'live' || activeRunIds.length === 0) return this.#nextReconciliation.reset()
    if (this.#reconciling) return
    const isCurrent = this.#followGeneration()
    this.#nextReconciliation.schedule(() => {
      if (!isCurrent()) return
      const reconciling = this.#reconcile(isCurrent)
        // The next one tries again.
        .catch(() => {})
        .finally(() => {
          if (this.#reconciling === reconciling) this.#reconciling = undefined
          if (isCurrent()) this.scheduleReconciliation()
        })
      this.#reconciling = reconciling
    })
  }

  /** It may start again. */
  close(): void {
    this.#generation += 1
    this.#closeSubscription()
    this.#connection = 'idle'
    this.#isLoadingOlder = false
    this.#starting = undefined
    this.#recovering = undefined
    this.#reconciling = undefined
    this.#runLiveness.reset()
    this.#reconnect.reset()
    this.#nextReconciliation.reset()
  }

  async #open(isCurrent: () => boolean, { isRecovery = false, cancellation }: StartOptions): Promise<void> {
    const { diagnostics } = this.#options
    const end = diagnostics.startSpan('conversation.load')
    diagnostics.loadStarts()
    this.#closeSubscription()
    this.#isLoadingOlder = false
    this.#show(isRecovery ? 'recovering' : 'loading')
    let stage: StartStage = 'owner.load'
    try {
      const result = await this.#read({ direction: 'initial' }, cancellation)
      if (!isCurrent()) return
      stage = 'snapshot.replace'
      this.#projection.replaceSnapshot(result.snapshot)
      stage = 'event.replay'
      this.#replay(result.events)
      this.#rememberHistory(result)
      stage = 'subscription.open'
      const subscription = await this.#subscribe(isCurrent, cancellation)
      if (!isCurrent()) return subscription.close()
      this.#subscription = subscription
      this.#reconnect.reset()
      const timelineItemCount = this.snapshot.timeline.size
      end({ labels: { outcome: 'live' }, metrics: { eventCount: result.events.length, timelineItemCount } })
      diagnostics.isLive(timelineItemCount)
      this.#show('live')
      this.scheduleReconciliation()
    } catch (cause) {
      if (!isCurrent()) return
      const error = toConversationApplicationError(cause, LOAD_FAILED)
      end({ severity: 'error', labels: { outcome: 'failed', reasonCode: error.code } })
      diagnostics.loadFailed(error, stage, cause)
      this.#fail(error)
      throw error
    }
  }

  #replay(events: readonly ConversationDomainEvent[]): void {
    const { length } = this.#projection.applyAll(events).flatMap(({ rejections }) => rejections)
    if (length === 0) return
    const message = `Owner snapshot replay rejected ${length} event(s)`
    throw new ConversationApplicationError('owner_rejected', message, { retryable: true })
  }

  #subscribe(isCurrent: () => boolean, cancellation?: Cancellation): Promise<ConversationSubscription> {
    const { application, diagnostics, timeoutMs } = this.#options
    diagnostics.subscribes()
    const observer = {
      next: (event: ConversationDomainEvent) => void (isCurrent() && this.#accept(event)),
      error: (error: ConversationApplicationError) => {
        if (!isCurrent()) return
        this.#closeSubscription()
        this.#fail(error)
      },
    }
    const query = { conversationId: this.id, afterCursor: this.snapshot.replay.cursor, timeoutMs }
    return application.subscribe(query, observer, cancellation)
  }

  /** Whatever may pass is tried again. */
  #fail(error: ConversationApplicationError): void {
    this.#show(error.retryable ? 'offline' : 'failed', error)
    if (!error.retryable) return
    const isCurrent = this.#followGeneration()
    this.#reconnect.schedule(() => {
      this.#reconnect.grow()
      // A start that fails sees to the next one itself.
      if (isCurrent()) this.restart().catch(() => {})
    })
  }

  #accept(event: ConversationDomainEvent): void {
    const { clock, diagnostics, onChange } = this.#options
    const runId = runIdOfConversationEvent(event)
    const now = clock.now()
    const lagMs = Math.max(0, now - event.occurredAt)
    diagnostics.eventReceived(event, lagMs, runId)
    const [oldestItem] = this.snapshot.timelineOrder
    const end = diagnostics.startSpan('conversation.projection.apply')
    const { disposition, rejections, conversation } = this.#projection.apply(event)
    end({
      ...(rejections.length > 0 && { severity: 'error' }),
      labels: { disposition },
      metrics: { timelineItemCount: conversation.timeline.size },
    })
    if (rejections.length > 0) {
      diagnostics.eventRejected(event, rejections)
      return this.#recover()
    }
    // What the agent writes down comes as the whole conversation, whatever run it is of.
    const isWrittenDown = event.type === 'conversation.snapshot.replaced' && event.delivery === 'durable'
    for (const id of isWrittenDown ? this.activeRunIds : [runId]) {
      if (id) diagnostics.runProgresses(event, id, { ...this.#runLiveness.observeProgress(id, now), lagMs })
    }
    this.#connection = connectionOf(conversation.sync.status) ?? this.#connection
    this.#error = undefined
    onChange(event)
    this.#nextReconciliation.reset()
    this.scheduleReconciliation()
    const isReadAnew = event.delivery === 'transient' && conversation.timelineOrder[0] !== oldestItem
    if (isReadAnew && !this.#isLoadingOlder) void this.#relearnHistory()
  }

  /** An event that doesn't fit shows that the page has missed something. */
  #recover(): void {
    if (this.#recovering) return
    this.#nextReconciliation.cancel()
    this.#reconciling = undefined
    this.#options.diagnostics.recovers()
    this.#show('recovering')
    const recovering = this.restart({ isRecovery: true })
      // The state tells how it went.
      .catch(() => {})
      .finally(() => {
        if (this.#recovering === recovering) this.#recovering = undefined
      })
    this.#recovering = recovering
  }

  async #reconcile(isCurrent: () => boolean): Promise<void> {
    const { cursor } = this.snapshot.replay
    const { events } = await this.#read({ direction: 'events', afterCursor: cursor })
    for (const event of events) if (isCurrent()) this.#accept(event)
    if (!isCurrent()) return
    this.#error = undefined
    if (this.snapshot.replay.cursor === cursor) this.#nextReconciliation.grow()
    else this.#nextReconciliation.reset()
    this.#options.onChange()
  }

  async #readOlder(pageCursor: string, cancellation?: Cancellation): Promise<ConversationLoadResult> {
    try {
      return await this.#read({ direction: 'older', pageCursor }, cancellation)
    } catch (error) {
      const isStale = error instanceof ConversationApplicationError && error.code === 'invalid_input' && error.retryable
      if (!isStale) throw error
      // The owner has read the conversation anew. Its first page tells where older history goes on now.
      const first = await this.#read({ direction: 'initial' }, cancellation)
      const { olderCursor } = first
      return olderCursor ? this.#read({ direction: 'older', pageCursor: olderCursor }, cancellation) : first
    }
  }

  /** Of a conversation that was read anew only the newest messages show: there is older history again. */
  async #relearnHistory(): Promise<void> {
    const isCurrent = this.#followGeneration()
    // When the owner can't answer now, its subscription tells.
    const first = await this.#read({ direction: 'initial' }).catch(() => undefined)
    if (!first || !isCurrent()) return
    this.#rememberHistory(first)
    this.#options.onChange()
  }

  #rememberHistory({ hasMore, olderCursor }: ConversationLoadResult): void {
    this.#olderCursor = (hasMore && olderCursor) || undefined
  }

  #read(
    query: Pick<ConversationLoadQuery, 'direction' | 'pageCursor'> & { afterCursor?: number },
    cancellation?: Cancellation,
  ): Promise<ConversationLoadResult> {
    const { application, pageSize: limit, timeoutMs } = this.#options
    return application.load({ afterCursor: 0, ...query, conversationId: this.id, limit, timeoutMs }, cancellation)
  }

  #closeSubscription(): void {
    this.#subscription?.close()
    this.#subscription = undefined
  }

  #show(connection: WorkbenchConnectionState, error?: ConversationApplicationError): void {
    this.#connection = connection
    this.#error = error
    this.#options.onChange()
  }

  #followGeneration(): () => boolean {
    const generation = this.#generation
    return () => generation === this.#generation
  }
}

const LOAD_FAILED = 'Conversation failed to load'

interface StartOptions {
  isRecovery?: boolean
  cancellation?: Cancellation | undefined
}

/** What a conversation says of its owner, if it says anything. */
function connectionOf(status: SyncStatus): WorkbenchConnectionState | undefined {
  if (status === 'idle') return undefined
  return status === 'syncing' ? 'loading' : status
}
