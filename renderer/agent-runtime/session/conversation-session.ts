import { decodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import type { AgentRuntimeProductPort } from '@quillstead/types/product-port'
import type { AttachmentRef } from '@quillstead/types/projection'
import { ConversationApplicationError } from '../../conversation/domain/errors.ts'
import type { ConversationId } from '../../conversation/domain/identifiers.ts'
import { readRuntimeFailure } from '../../conversation/domain/runtime-failure.ts'
import { validateConversationSnapshot } from '../../conversation/domain/snapshot-check.ts'
import type { ConversationSnapshot } from '../../conversation/domain/snapshot.ts'
import { type DurableProjectionUpdate, RuntimeDurableProjection } from '../../conversation/ledger/durable-projection.ts'
import {
  AgentRuntimeProjectionIntegrityError,
  isTerminalProjectionFailure,
  toError,
} from '../../conversation/ledger/projection-errors.ts'
import type { Cancellation } from '../../shell/support/cancellation-token.ts'
import { nextTask } from '../../shell/support/work-pauses.ts'
import { translate } from '../../shell/text/translate.ts'
import type {
  CommandExecutionContext,
  ConversationCommand,
  ConversationCommandAck,
  ConversationCommandPort,
  ConversationEventObserver,
  ConversationLoadQuery,
  ConversationLoadResult,
  ConversationReadPort,
  ConversationSubscribeQuery,
  ConversationSubscription,
} from '../commands/conversation-command.ts'
import { RuntimeProductProjector } from './product-projector.ts'
import { executeSessionCommand } from './session-commands.ts'
import type { RuntimeConversationSessionOptions, SessionContext } from './session-context.ts'
import { isFileSourceChange, type SnapshotChange, snapshotReplacedEvent } from './snapshot-event.ts'
import {
  branchAtTurn,
  type KeepDraft,
  listOtherWays,
  type OtherWay,
  recallTurn,
  takeOtherWay,
  type TurnTarget,
} from './turn-recall.ts'

const DEFAULT_LABEL = 'Agent Runtime'

/** Keeps one conversation open, and tells its observers of each change by the whole conversation. */
export class RuntimeConversationSession implements ConversationReadPort, ConversationCommandPort {
  readonly #conversationId: string
  readonly #client: AgentRuntimeProductPort
  readonly #options: RuntimeConversationSessionOptions
  readonly #label: string
  readonly #observers = new Set<ConversationEventObserver>()
  readonly #knownAttachmentRefs = new Map<string, AttachmentRef>()
  #reading: Reading
  #lastProjection: ConversationSnapshot | undefined
  /** Records that observers haven't heard of yet. */
  #unpublished: RecordUpdate[] = []

  constructor(conversationId: string, client: AgentRuntimeProductPort, options: RuntimeConversationSessionOptions) {
    this.#conversationId = conversationId
    this.#client = client
    this.#options = options
    this.#label = options.diagnosticLabel ?? DEFAULT_LABEL
    this.#reading = this.#startReading()
  }

  async load(query: ConversationLoadQuery, { cancellation }: CommandExecutionContext): Promise<ConversationLoadResult> {
    this.#guard(query, cancellation)
    // What has failed for good can only be read by somebody else.
    if (this.#reading.durable.failure) this.#restartReading()
    const { durable } = this.#reading
    const start = performance.now()
    let stage = 'durable.open'
    try {
      await durable.open()
      this.#guard(query, cancellation)
      if (query.direction === 'older') {
        stage = 'history.cursor.validate'
        if (query.pageCursor !== durable.historyCursor) {
          const message = 'Conversation history cursor is stale'
          throw new ConversationApplicationError('invalid_input', message, { retryable: true })
        }
        stage = 'history.window.load'
        await durable.loadOlder(query.limit)
        this.#guard(query, cancellation)
      }
      stage = 'product_projection'
      const snapshot = this.projection()
      const { cursor } = snapshot.replay
      this.#options.logger?.info?.(`${this.#label} conversation cold read completed`, {
        conversationId: this.#conversationId,
        durationMs: performance.now() - start,
        cursor,
        timelineItemCount: snapshot.timeline.size,
        durableConnectivity: durable.connectivity,
      })
      const { hasOlder: hasMore, historyCursor: olderCursor } = durable
      return { snapshot, events: [], cursor, hasMore, ...(olderCursor !== undefined && { olderCursor }) }
    } catch (error) {
      this.#options.logger?.error?.(`${this.#label} conversation cold read failed`, error, {
        conversationId: this.#conversationId,
        stage,
        durationMs: performance.now() - start,
        durableConnectivity: durable.connectivity,
        durableOpen: durable.isOpen,
        queryDirection: query.direction,
      })
      throw asFinalIfSo(error)
    }
  }

  async subscribe(
    query: ConversationSubscribeQuery,
    observer: ConversationEventObserver,
    { cancellation }: CommandExecutionContext,
  ): Promise<ConversationSubscription> {
    this.#guard(query, cancellation)
    const { durable } = this.#reading
    try {
      await durable.open()
      this.#guard(query, cancellation)
      const snapshot = this.projection()
      if (query.afterCursor < snapshot.replay.cursor) observer.next(this.#eventOf(snapshot, { kind: 'record' }))
    } catch (error) {
      throw asFinalIfSo(error)
    }
    this.#observers.add(observer)
    return { close: () => void this.#observers.delete(observer) }
  }

  async execute(command: ConversationCommand, context: CommandExecutionContext): Promise<ConversationCommandAck> {
    return executeSessionCommand(this.#context, command, context)
  }

  /** Takes a message back. Answers it as a draft, with the conversation as it is without it. */
  async recall(target: TurnTarget, keep: KeepDraft): Promise<ConversationSnapshot> {
    return recallTurn(this.#context, target, keep)
  }

  /** Has the conversation go on from there. */
  async branch(target: TurnTarget): Promise<void> {
    return branchAtTurn(this.#context, target)
  }

  async otherWays(): Promise<OtherWay[]> {
    return listOtherWays(this.#context)
  }

  async takeOtherWay(way: OtherWay): Promise<void> {
    return takeOtherWay(this.#context, way)
  }

  /** The conversation as it is now. */
  projection(): ConversationSnapshot {
    const { durable, projector } = this.#reading
    const { view, conversationSequence, connectivity } = durable
    const previous = this.#lastProjection
    const snapshot = projector.projectConversation({
      view,
      conversationSequence,
      connectivity,
      ...(previous && { previous }),
    })
    this.#check(snapshot, previous)
    this.#lastProjection = snapshot
    for (const { extra_data } of projector.messages) {
      for (const attachment of extra_data?.attachment_refs ?? []) {
        this.#knownAttachmentRefs.set(attachment.content_ref.content_id, attachment)
      }
    }
    return snapshot
  }

  close(): void {
    this.#observers.clear()
    this.#reading.end()
  }

  #startReading(): Reading {
    const { logger, takeInitialReadBootstrap } = this.#options
    const createProjection = () =>
      new RuntimeProductProjector(this.#conversationId, this.#client, { ...(logger && { logger }) })
    const projector = createProjection()
    const durable = new RuntimeDurableProjection(this.#conversationId, this.#client, projector, {
      createProjection,
      onSubscriptionError: (error) => this.#publishError(error),
      ...(logger && { logger }),
      ...(takeInitialReadBootstrap && { takeInitialReadBootstrap }),
    })
    const stopListening = durable.subscribe((update) => this.#publish(update))
    const end = () => {
      stopListening()
      durable.close()
    }
    return { durable, projector, end }
  }

  #restartReading(): void {
    this.#reading.end()
    this.#unpublished = []
    this.#reading = this.#startReading()
  }

  /** For the commands. */
  get #context(): SessionContext {
    const { durable, projector } = this.#reading
    return {
      conversationId: this.#conversationId,
      port: this.#client,
      options: this.#options,
      label: this.#label,
      durable,
      projector,
      knownAttachmentRefs: this.#knownAttachmentRefs,
      projection: () => this.projection(),
      lastProjection: () => this.#lastProjection ?? this.projection(),
      expectedCursor: () => decodeAgentLedgerCursor(durable.cursor),
      guard: (command, cancellation) => this.#guard(command, cancellation),
    }
  }

  #guard({ conversationId }: { readonly conversationId: ConversationId }, cancellation: Cancellation): void {
    if (conversationId !== this.#conversationId) {
      const message = 'Command conversation does not match the active Runtime conversation'
      throw new ConversationApplicationError('invalid_input', message)
    }
    if (cancellation.cancelled) throw new ConversationApplicationError('cancelled', 'Operation was cancelled')
  }

  #publish(update: DurableProjectionUpdate): void {
    if (!this.#reading.durable.isOpen) return
    if (isFileSourceChange(update)) this.#tellFileSources()
    if (update.kind === 'record') {
      // After an outage there may be thousands of them: those that come in one go are shown at once.
      if (this.#unpublished.push(update) === 1) void nextTask().then(() => this.#publishRecords())
      return
    }
    this.#publishRecords()
    this.#send(update)
  }

  #publishRecords(): void {
    const updates = this.#unpublished
    this.#unpublished = []
    const last = updates.at(-1)
    if (!last || !this.#reading.durable.isOpen) return
    this.#send(last, updates)
  }

  #send(change: SnapshotChange, updates: readonly RecordUpdate[] = []): void {
    try {
      const snapshot = this.projection()
      if (change.kind === 'record' && snapshot.replay.cursor <= 0) return
      for (const update of updates) this.#reading.projector.observeResponse(update)
      const event = this.#eventOf(snapshot, change)
      for (const observer of this.#observers) observer.next(event)
    } catch (error) {
      this.#publishError(toError(error))
    }
  }

  #eventOf(snapshot: ConversationSnapshot, change: SnapshotChange) {
    return snapshotReplacedEvent(snapshot, change, this.#reading.durable.view.updated_at)
  }

  #publishError(error: Error): void {
    const conversationId = this.#conversationId
    this.#options.logger?.error?.(`${this.#label} subscription failed`, error, { conversationId })
    const failure = subscriptionError(error)
    for (const observer of this.#observers) observer.error(failure)
  }

  #tellFileSources(): void {
    try {
      this.#options.onFileSourcesChanged?.(this.#conversationId)
    } catch (error) {
      const conversationId = this.#conversationId
      this.#options.logger?.error?.(`${this.#label} file sources refresh failed`, error, { conversationId })
    }
  }

  #check(snapshot: ConversationSnapshot, faultless: ConversationSnapshot | undefined): void {
    const violations = validateConversationSnapshot(snapshot, faultless)
    if (violations.length === 0) return
    const first = violations.slice(0, 8).map(({ code, path }) => `${code}:${path}`)
    const error = new AgentRuntimeProjectionIntegrityError(
      `Agent Runtime product Conversation violates ${violations.length} invariant(s): ${first.join(', ')}`,
    )
    const shown = violations.slice(0, 20)
    this.#options.logger?.error?.(`${this.#label} product projection invariant validation failed`, error, {
      conversationId: this.#conversationId,
      violationCount: violations.length,
      violationCodes: shown.map(({ code }) => code),
      violationPaths: shown.map(({ path }) => path),
      timelineItemCount: snapshot.timeline.size,
      participantCount: snapshot.participants.size,
      activityCount: snapshot.activities.size,
      runCount: snapshot.runs.size,
      approvalCount: snapshot.approvals.size,
      artifactCount: snapshot.artifacts.size,
    })
    throw error
  }
}

type RecordUpdate = Extract<DurableProjectionUpdate, { kind: 'record' }>

interface Reading {
  durable: RuntimeDurableProjection
  projector: RuntimeProductProjector
  end(): void
}

/** What no repetition can mend says so: whoever loads would otherwise try again for ever. */
function asFinalIfSo(error: unknown): unknown {
  const tellsItself = error instanceof ConversationApplicationError || readRuntimeFailure(error) !== undefined
  return !tellsItself && isTerminalProjectionFailure(error) ? subscriptionError(toError(error)) : error
}

function subscriptionError(error: Error): ConversationApplicationError {
  if (error instanceof ConversationApplicationError) return error
  if (error.name === 'AgentRuntimeConversationUnavailableError') {
    const { conversationId, body } = error as { conversationId?: unknown; body?: unknown }
    return new ConversationApplicationError('not_found', 'Conversation no longer exists or is not accessible', {
      publicMessage: translate(`${FAILURES}.conversationGone`, {}, '该会话已不存在或你已无权访问。'),
      diagnostics: { phase: 'transport', ownerCode: error.name, resourceRef: { conversationId }, details: body },
      cause: error,
    })
  }
  const message = error.message || 'Quillstead 本地服务暂时不可用'
  return new ConversationApplicationError('owner_unavailable', message, {
    retryable: !isTerminalProjectionFailure(error),
    publicMessage: translate(`${FAILURES}.serviceUnavailable`, {}, 'Quillstead 本地服务暂时不可用'),
    cause: error,
  })
}

const FAILURES = 'desktop.vnext.conversation.failures'
