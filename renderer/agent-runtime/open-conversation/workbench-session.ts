import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import type { ConversationEntry } from '../../conversation/domain/entry.ts'
import { ConversationApplicationError } from '../../conversation/domain/errors.ts'
import type { ConversationDomainEvent } from '../../conversation/domain/events.ts'
import { ConversationId, RunId } from '../../conversation/domain/identifiers.ts'
import type { ConversationSnapshot } from '../../conversation/domain/snapshot.ts'
import { type ConversationAttention, projectConversationAttention } from '../../conversation/projections/attention.ts'
import { projectChatEntries } from '../../conversation/projections/chat-entries.ts'
import { projectConversationEntries } from '../../conversation/projections/conversation-entries.ts'
import { mergePendingOutboundEntries } from '../../conversation/projections/pending-outbound.ts'
import type { Cancellation } from '../../shell/support/cancellation-token.ts'
import type {
  ConversationApplicationPort,
  ConversationCommand,
  ConversationCommandAck,
} from '../commands/conversation-command.ts'
import type { KeepDraft } from '../session/turn-recall.ts'
import {
  FollowedConversation,
  type FollowedConversationOptions,
  type WorkbenchConnectionState,
} from './followed-conversation.ts'
import type { PendingCommandStore } from './pending-command-store.ts'
import {
  createPendingOutboundEntry,
  draftOf,
  isTurnCommand,
  type OutboundReference,
  type PendingOutboundEntry,
  PendingOutbox,
  type TurnCommand,
} from './pending-outbound.ts'
import { NO_DIAGNOSTICS, SessionDiagnostics, type WorkbenchDiagnostics } from './session-diagnostics.ts'
import type { TurnModelChoice } from './turn-input.ts'

export type { WorkbenchConnectionState }

type FollowingOptions = Omit<FollowedConversationOptions, 'application' | 'diagnostics' | 'prepare' | 'onChange'>

/** A clock and the two schedulers are needed. The page's session has its own. */
export interface ConversationWorkbenchSessionOptions extends Partial<FollowingOptions> {
  presentationScheduler?: FrameScheduler
  /** Without it messages on their way are forgotten with the page. */
  pendingStore?: PendingCommandStore<PendingOutboundEntry>
  diagnostics?: WorkbenchDiagnostics
}

/** Calls back when the page draws next. Answers how to cancel. */
export interface FrameScheduler {
  schedule(callback: () => void): () => void
}

export interface ConversationWorkbenchSessionSnapshot {
  readonly conversation: ConversationSnapshot
  readonly entries: readonly ConversationEntry[]
  /** The entries as a chat shows them. */
  readonly chatEntries: readonly ConversationEntry[]
  readonly attention: ConversationAttention
  readonly connection: WorkbenchConnectionState
  readonly hasOlder: boolean
  readonly loadingOlder: boolean
  readonly error?: ConversationApplicationError
}

/**
 * One conversation as the page has it open. What the user says shows at once, and stays until the agent has confirmed it,
 * whatever happens to the page meanwhile.
 */
export class ConversationWorkbenchSession {
  readonly id: ConversationId
  readonly #application: ConversationApplicationPort
  readonly #clock: { now(): number }
  readonly #frames: FrameScheduler
  readonly #diagnostics: SessionDiagnostics
  readonly #conversation: FollowedConversation
  readonly #outbox: PendingOutbox
  readonly #listeners = new Set<(snapshot: ConversationWorkbenchSessionSnapshot) => void>()
  #restoring: Promise<void> | undefined
  #closings = 0
  #cancelFrame: (() => void) | undefined
  /** Events that show with the next frame. */
  #deferredEvents = 0

  constructor(
    application: ConversationApplicationPort,
    conversationId: string,
    options: ConversationWorkbenchSessionOptions,
  ) {
    const { clock, scheduler, presentationScheduler, pendingStore, diagnostics = NO_DIAGNOSTICS } = options
    if (!clock || !scheduler || !presentationScheduler) {
      throw new Error('ConversationWorkbenchSession requires clock and scheduler ports')
    }
    this.id = ConversationId(conversationId)
    this.#application = application
    this.#clock = clock
    this.#frames = presentationScheduler
    this.#diagnostics = new SessionDiagnostics(diagnostics, conversationId)
    this.#outbox = new PendingOutbox({
      conversationId: this.id,
      ...(pendingStore && { store: pendingStore }),
      onCleanupFailure: (error) => this.#diagnostics.cleanupFailed(error),
    })
    this.#conversation = new FollowedConversation(this.id, {
      application,
      clock,
      scheduler,
      diagnostics: this.#diagnostics,
      pageSize: options.pageSize ?? 250,
      timeoutMs: options.timeoutMs ?? 30_000,
      reconcileIntervalMs: options.reconcileIntervalMs ?? 1200,
      reconcileMaxIntervalMs: options.reconcileMaxIntervalMs ?? 10_000,
      longTaskStallThresholdMs: options.longTaskStallThresholdMs ?? 30_000,
      prepare: () => this.#restorePending(),
      onChange: (event) => this.#followChange(event),
    })
  }

  get snapshot(): ConversationWorkbenchSessionSnapshot {
    const end = this.#diagnostics.startSpan('conversation.snapshot.build')
    const { snapshot: conversation, connection, hasOlder, isLoadingOlder, error } = this.#conversation
    const entries = projectConversationEntries(conversation)
    const pending = [...this.#outbox.list()]
    const snapshot = withoutAbsent<ConversationWorkbenchSessionSnapshot>({
      conversation,
      entries: mergePendingOutboundEntries(entries, pending),
      chatEntries: mergePendingOutboundEntries(projectChatEntries(conversation, entries), pending),
      attention: projectConversationAttention(conversation),
      connection,
      hasOlder,
      loadingOlder: isLoadingOlder,
      error,
    })
    end({ metrics: this.#sizes })
    return snapshot
  }

  /** Calls the listener at once, too. Answers how to stop. */
  subscribe(listener: (snapshot: ConversationWorkbenchSessionSnapshot) => void): () => void {
    this.#listeners.add(listener)
    listener(this.snapshot)
    return () => void this.#listeners.delete(listener)
  }

  /** Comes back when the conversation is open. */
  start(cancellation?: Cancellation): Promise<void> {
    return this.#conversation.start(cancellation)
  }

  restart(cancellation?: Cancellation): Promise<void> {
    return this.#conversation.restart({ cancellation })
  }

  loadOlder(cancellation?: Cancellation): Promise<void> {
    return this.#conversation.loadOlder(cancellation)
  }

  /** What says something in the user's name shows before it is sent. `onStored`: by then it outlasts the page. */
  async execute(
    command: ConversationCommand,
    cancellation?: Cancellation,
    onStored?: () => void,
  ): Promise<ConversationCommandAck> {
    if (command.conversationId !== this.id) {
      const message = 'Command conversation does not match the active workbench session'
      throw new ConversationApplicationError('invalid_input', message)
    }
    const isOpen = this.#followClosing()
    await this.#restorePending()
    if (isTurnCommand(command)) {
      this.#outbox.put(createPendingOutboundEntry(command))
      this.#publish()
    }
    return this.#dispatch(command, isOpen, cancellation, onStored)
  }

  hasPendingOutbound(commandId: string): boolean {
    return this.#outbox.get(commandId) !== undefined
  }

  /**
   * Sends the message under the same id, so that the agent gets it once even if it had come through before. The model is
   * that of the present choice: the earlier one may be gone for good.
   */
  async retryPendingOutbound(
    commandId: string,
    choice: TurnModelChoice,
    cancellation?: Cancellation,
  ): Promise<ConversationCommandAck> {
    const pending = this.#outbox.get(commandId.trim())
    if (!pending) throw new ConversationApplicationError('invalid_input', 'Pending outbound message does not exist')
    const command = withoutAbsent<TurnCommand>({ ...pending.command, ...choice })
    this.#outbox.put({ ...pending, command })
    this.#outbox.update(pending.commandId, { status: 'pending', updatedAt: this.#clock.now() })
    this.#publish()
    return this.#dispatch(command, this.#followClosing(), cancellation)
  }

  /** Takes back a message that couldn't be sent, after `keep` has got its words. Answers whether there is one. */
  recallPendingOutbound(commandId: string, keep: KeepDraft): boolean {
    const pending = this.#outbox.get(commandId)
    if (pending?.entry.status !== 'failed') return false
    keep(draftOf(pending.command))
    this.#outbox.discard({ clientMessageId: commandId })
    this.#publish()
    return true
  }

  /** Shows a conversation as somebody else has read it, unless it is older than what shows. Answers whether it does. */
  async replaceAuthoritativeSnapshot(snapshot: ConversationSnapshot, reference?: OutboundReference): Promise<boolean> {
    if (snapshot.id !== this.id) {
      const message = `Replacement snapshot ${snapshot.id} does not match conversation ${this.id}`
      throw new ConversationApplicationError('invalid_input', message)
    }
    if (reference) this.#outbox.discard(reference)
    return this.#conversation.install(snapshot)
  }

  activeRunIds(): string[] {
    return this.#conversation.activeRunIds
  }

  hasActiveRun(): boolean {
    return this.activeRunIds().length > 0
  }

  /** Stored messages stay stored. The session may start again. */
  close(): void {
    this.#closings += 1
    this.#conversation.close()
    this.#outbox.clear()
    this.#restoring = undefined
    this.#takeDeferred()
    this.#listeners.clear()
  }

  async #dispatch(
    command: ConversationCommand,
    isOpen: () => boolean,
    cancellation?: Cancellation,
    onStored?: () => void,
  ): Promise<ConversationCommandAck> {
    const { commandId, type } = command
    const isTurn = isTurnCommand(command)
    try {
      if (isTurn) {
        await this.#outbox.save(commandId)
        onStored?.()
        requireOpen(isOpen)
        await this.start()
        requireOpen(isOpen)
      }
      const ack = await this.#application.execute(command, cancellation)
      if (isTurn) this.#confirm(ack)
      // The run has been stopped, even if the conversation can't be read at the moment. Its state tells that.
      if (type === 'run.stop' && isOpen()) await this.restart().catch(() => {})
      return ack
    } catch (error) {
      if (isTurn) {
        this.#outbox.update(commandId, { status: 'failed', updatedAt: this.#clock.now() })
        this.#publish()
      }
      throw error
    }
  }

  #confirm({ commandId, ownerCommandId, acceptedAt }: ConversationCommandAck): void {
    if (!this.#outbox.get(commandId)) return
    this.#outbox.update(commandId, {
      status: 'completed',
      updatedAt: acceptedAt,
      ...(ownerCommandId && { runId: RunId(ownerCommandId) }),
    })
    this.#followChange()
    this.#conversation.scheduleReconciliation()
  }

  /** Once, until the session closes. A failure counts for whoever waits, and the next one tries again. */
  #restorePending(): Promise<void> {
    const isOpen = this.#followClosing()
    const restore = async () => {
      await this.#outbox.restore(isOpen)
      if (isOpen()) this.#followChange()
    }
    this.#restoring ??= restore().catch((error: unknown) => {
      if (isOpen()) this.#restoring = undefined
      throw error
    })
    return this.#restoring
  }

  #followChange(event?: ConversationDomainEvent): void {
    if (event?.type === 'conversation.snapshot.replaced') {
      const { item, run } = event.payload
      this.#outbox.discard(withoutAbsent({ turnId: item?.turnId, runId: run?.id }))
    }
    if (this.#outbox.size > 0) this.#outbox.dropConfirmed(projectConversationEntries(this.#conversation.snapshot))
    if (event && isStreamingOutput(event)) this.#publishWithNextFrame()
    else this.#publish()
  }

  #publishWithNextFrame(): void {
    this.#deferredEvents += 1
    this.#cancelFrame ??= this.#frames.schedule(() => {
      this.#cancelFrame = undefined
      this.#publish()
    })
  }

  #publish(): void {
    const batchSize = Math.max(1, this.#takeDeferred())
    const end = this.#diagnostics.startSpan('conversation.publish')
    const { snapshot } = this
    for (const listener of this.#listeners) listener(snapshot)
    end({ metrics: { batchSize, ...this.#sizes } })
  }

  #takeDeferred(): number {
    const count = this.#deferredEvents
    this.#cancelFrame?.()
    this.#cancelFrame = undefined
    this.#deferredEvents = 0
    return count
  }

  get #sizes() {
    return { timelineItemCount: this.#conversation.snapshot.timeline.size, listenerCount: this.#listeners.size }
  }

  #followClosing(): () => boolean {
    const closings = this.#closings
    return () => closings === this.#closings
  }
}

/** Nothing that was begun before a session closed may open it again. */
function requireOpen(isOpen: () => boolean): void {
  if (!isOpen()) throw new ConversationApplicationError('cancelled', 'The conversation was closed')
}

/** One of many pieces of an answer, from an owner that sends them one by one. `RuntimeConversationSession` doesn't. */
function isStreamingOutput({ type, delivery, payload }: ConversationDomainEvent): boolean {
  return type === 'run.output.observed' && delivery === 'transient' && payload.item.status === 'streaming'
}
