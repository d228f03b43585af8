/*
 * Holds the state of one conversation and passes each change to the part that makes it. State
 * comes in by three ways: `installSnapshot` replaces everything, `apply` adds the next record, and
 * `mergeHistoricalSnapshot` brings in older history by way of a second projector. The parts get
 * this object as their host, while methods such as `admitRun` hand it to functions of other
 * modules. Contents are read under the authority of the snapshot or record that names them, and
 * their reading may begin ahead of need.
 */
import type { RuntimeFailureDisplay } from '@quillstead/agent-runtime-product-client/page'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { AgentRuntimeProductPort } from '@quillstead/types/product-port'
import type { ContentRef } from '@quillstead/types/product-record'
import type { ContentAuthority } from '@quillstead/types/product-requests'
import type { ProductProjection } from '@quillstead/types/projection'
import type { ChatMessageStatus } from '../../agent-runtime/messages/chat-message.ts'
import * as lifecycle from './activity-lifecycle.ts'
import { type ExpectedContent, LedgerContentReader } from './content-reader.ts'
import { ContextCompactionProjector } from './context-compactions.ts'
import type { ProjectionLogger } from './durable-state.ts'
import { RuntimeLedgerEventProjection } from './event-projection.ts'
import { bringsNews, mergeOlderState } from './history-merge.ts'
import { InteractionProjector } from './interactions.ts'
import type { LedgerMessage, ProjectedToolCall } from './ledger-message.ts'
import * as messageIndex from './message-index.ts'
import { NotePreviewProjector } from './note-previews.ts'
import type {
  ArtifactPlace,
  CoordinationOrigin,
  DelegationOrigin,
  DurableProjector,
  EventData,
  HistoryMerge,
  LedgerProjectionChange,
  OutputFrameState,
  ProjectedActivity,
  ProjectedRun,
  UserMessageUpdate,
} from './projection-types.ts'
import { ledgerRecordAuthority, listRecordContentRefs } from './record-content.ts'
import { assertOwnSnapshot, contentsOfSnapshot, installSnapshotContent } from './snapshot-installation.ts'

/** Ports that fetch many contents at once offer that, and keep them for as long as they are needed. */
export interface ProjectorPort extends Pick<AgentRuntimeProductPort, 'readContent'> {
  warmContent?(references: ContentRef[], conversationId: string, authority?: ContentAuthority): Promise<void>
  /**
   * The returned function lets the contents go again, so whoever retains them has to call it.
   */
  retainContent?(references: ContentRef[], conversationId: string): () => void
}

export interface LedgerProjectorOptions {
  logger?: ProjectionLogger
  /** SHA-256 in hexadecimal digits. */
  hash?: (bytes: Uint8Array<ArrayBuffer>) => Promise<string>
}

/**
 * Holds the messages of one conversation, and the runs and activities behind them: as a stored projection tells of them,
 * and changed by each record that follows.
 *
 * Another projector's state may move into this one, member by member. The parts then still call the other one, which has
 * the same lists and maps and nothing else in common with this. So everything that changes is in a list or a map.
 */
export class RuntimeLedgerProjector implements lifecycle.WorkState, DurableProjector {
  conversationId: string
  client: ProjectorPort
  options: LedgerProjectorOptions
  messages: LedgerMessage[] = []
  activeRunIds = new Set<string>()
  activities = new Map<string, ProjectedActivity>()
  runs = new Map<string, ProjectedRun>()
  pendingDelegationOrigins = new Map<string, DelegationOrigin>()
  pendingCoordinationOrigins = new Map<string, CoordinationOrigin>()
  messageIndexes = new Map<string, number>()
  /**
   * The numbers are places in `messages`. They go stale when a message is put in front of theirs
   * or one before it is removed, unless they are moved along.
   */
  runMessageIndexes = new Map<string, number>()
  outputStates = new Map<string, OutputFrameState>()
  invocationToolCalls = new Map<string, ProjectedToolCall>()
  invocationRunIds = new Map<string, string>()
  invocationReconciliationRefs = new Map<string, string>()
  artifactMessages = new Map<string, ArtifactPlace>()
  contentReader: LedgerContentReader
  /**
   * Field initializers run before the constructor's body, so `contentReader` and `interactions`
   * are still undefined here. A part made at this point may keep `this`, but its constructor must
   * not use those two.
   */
  contextCompactions = new ContextCompactionProjector(this)
  interactions: InteractionProjector
  notePreviews = new NotePreviewProjector(this)
  eventProjection = new RuntimeLedgerEventProjection(this)

  constructor(conversationId: string, client: ProjectorPort, options: LedgerProjectorOptions = {}) {
    this.conversationId = conversationId
    this.client = client
    this.options = options
    const { hash } = options
    // The logger is looked up at each error, and calling through it keeps its `this`. Without a
    // logger the error goes unlogged.
    const error = (...details: [string, unknown, unknown]) => options.logger?.error?.(...details)
    this.contentReader = new LedgerContentReader({ conversationId, client, hash, logger: { error } })
    this.interactions = new InteractionProjector(this)
  }

  /** In place of everything that it holds. */
  async installSnapshot(snapshot: ProductProjection, signal: AbortSignal): Promise<void> {
    // Has to come before the reset, so that a snapshot which is refused here leaves the present
    // messages as they are.
    assertOwnSnapshot(this.conversationId, snapshot)
    const authority = { kind: 'projection_snapshot', snapshot_id: snapshot.snapshot_id } as const
    const contents = contentsOfSnapshot(snapshot)
    const release = this.client.retainContent?.(contents, this.conversationId)
    const stopReading = this.#readAhead(
      contents.map((reference) => ({ reference, authority })),
      signal,
    )
    try {
      // The earlier state is gone from here on. If the installation fails, it doesn't come back,
      // and the caller gets the error.
      this.reset()
      await this.contentReader.withAuthority(authority, () => installSnapshotContent(this, snapshot, signal))
    } finally {
      // Runs after a failure too, so neither the reading ahead nor the hold on the contents
      // outlasts the installation.
      stopReading()
      release?.()
    }
  }

  /** Adds what an older part of the conversation holds, unless `isCurrent` no longer says so by then. */
  async mergeHistoricalSnapshot(
    snapshot: ProductProjection,
    signal: AbortSignal,
    isCurrent: () => boolean = () => true,
  ): Promise<HistoryMerge> {
    // Asked first, because everything below costs a whole installation with its reads.
    if (!bringsNews(this, snapshot)) return 'nothing_new'
    // The older part is built up apart from this projector. Records can be applied here while it
    // loads, and a failure leaves this state untouched.
    const older = new RuntimeLedgerProjector(this.conversationId, this.client, this.options)
    await older.installSnapshot(snapshot, signal)
    // Asked only after the wait, since the page may have moved on during it. Nothing is awaited
    // between this check and the merge, so the answer still holds when the merge begins.
    if (!isCurrent()) return 'superseded'
    mergeOlderState(this, older)
    return 'merged'
  }

  /** Records come one at a time, and in their order. */
  async apply(record: ProductLedgerRecord, signal: AbortSignal): Promise<LedgerProjectionChange> {
    if (record.conversation_id !== this.conversationId) {
      throw new Error('Ledger record crossed its Conversation projection')
    }
    const { payload } = record
    return this.contentReader.withAuthority(ledgerRecordAuthority(record), () =>
      payload.kind === 'output_frame'
        ? this.eventProjection.applyFrame(record, payload, signal)
        : this.eventProjection.applyEvent(record, payload.event_type, payload.data, signal),
    )
  }

  readAhead(records: readonly ProductLedgerRecord[], signal: AbortSignal): () => void {
    const contents = records.flatMap((record) => {
      // Taken once for each record, so that its references share one authority object and
      // `#readAhead` can put them in one group.
      const authority = ledgerRecordAuthority(record)
      return listRecordContentRefs(record).map((reference) => ({ reference, authority }))
    })
    return this.#readAhead(contents, signal)
  }

  reset(): void {
    // Empties the list in place. Others hold the same array, and a new one would leave them with
    // the old messages.
    this.messages.length = 0
    // Clears each map and set in a public field, so a new field of that sort needs no line here.
    // Private `#` fields and plain values are not reached; the parts keep private state and are
    // therefore reset by name below.
    for (const member of Object.values(this)) if (member instanceof Map || member instanceof Set) member.clear()
    this.contextCompactions.reset()
    this.interactions.reset()
    this.notePreviews.reset()
  }

  ensureAssistantMessage(messageId: string | undefined, runId: string | undefined, occurredAt: string): number {
    return messageIndex.ensureAssistantMessage(this, messageId, runId, occurredAt)
  }

  ensureSystemMessage(id: string, occurredAt: string): number {
    return messageIndex.ensureSystemMessage(this, id, occurredAt)
  }

  upsertUserMessage(update: UserMessageUpdate): number {
    return messageIndex.upsertUserMessage(this, update)
  }

  /**
   * Look the place up again after each wait instead of keeping the number, as
   * `InteractionProjector.close` does.
   */
  runMessageIndex(runId: string | undefined): number | undefined {
    return this.runMessageIndexes.get(runId ?? '')
  }

  removeRetractedTurn(messageId: string, runId: string | undefined): LedgerProjectionChange {
    return messageIndex.removeRetractedTurn(this, messageId, runId)
  }

  /**
   * Goes from the run to its activity and looks at the kind: a run whose `activity_id` leads to an
   * 'evaluation' activity is private. If the run or its activity isn't known yet, the answer is
   * false.
   */
  isPrivateModelRun(runId: string | undefined): boolean {
    return this.activities.get(this.runs.get(runId ?? '')?.activity_id ?? '')?.kind === 'evaluation'
  }

  startActivity(record: ProductLedgerRecord, data: EventData): void {
    lifecycle.startActivity(this, record, data)
  }

  finishActivity(record: ProductLedgerRecord, status: 'completed' | 'failed' | 'cancelled'): void {
    lifecycle.finishActivity(this, record, status)
  }

  admitRun(record: ProductLedgerRecord, data: EventData): void {
    lifecycle.admitRun(this, record, data)
  }

  updateRun(runId: string, fields: Partial<ProjectedRun>): void {
    lifecycle.updateRun(this, runId, fields)
  }

  finishRun(
    record: ProductLedgerRecord,
    status: ChatMessageStatus,
    failure?: RuntimeFailureDisplay,
  ): LedgerProjectionChange {
    return lifecycle.finishRun(this, record, status, failure)
  }

  projectCoordinationOrigin(
    record: ProductLedgerRecord,
    data: EventData,
    signal: AbortSignal,
  ): Promise<number | undefined> {
    return lifecycle.projectCoordinationOrigin(this, record, data, signal)
  }

  projectDelegationOrigin(record: ProductLedgerRecord, data: EventData, signal: AbortSignal): Promise<void> {
    return lifecycle.projectDelegationOrigin(this, record, data, signal)
  }

  /** One after the other, the contents of a long conversation would take a second. */
  #readAhead(contents: readonly ExpectedContent[], signal: AbortSignal): () => void {
    const { warmContent } = this.client
    // Taken out of the client just to see whether it exists. The call below goes through
    // `this.client`, so that the method keeps its `this`.
    if (!warmContent) return this.contentReader.readAhead(contents, signal)
    // Groups by the identity of the authority object. All contents of one snapshot share one
    // object and go out in a single request; equal but separate objects make separate requests.
    for (const [authority, ofAuthority] of Map.groupBy(contents, (content) => content.authority)) {
      const references = ofAuthority.map(({ reference }) => reference)
      // Not awaited, so the projection starts at once. The failure must be caught here, or it
      // would become an unhandled rejection; it costs only the head start.
      this.client.warmContent!(references, this.conversationId, authority).catch((error: unknown) => {
        const message = 'Agent Runtime content prefetch failed; projection continues with singular reads'
        this.options.logger?.warn?.(message, { conversationId: this.conversationId, error: String(error) })
      })
    }
    // `warmContent` takes no signal and offers no way to stop, so there is nothing to do here. The
    // caller can still call the result without asking which way was taken.
    return () => {}
  }
}
