/*
 * Builds the state of a conversation by installing a projection snapshot and applying the ledger
 * records after it, up to the head that was read along with it. `first` and `again` share that
 * path: read view and projection, check them against each other, stage a new state, replay the
 * tail. `again` must also match what is shown, and then fetches older windows. View, cursor and
 * next sequence move together, record by record, in `applyRecordTo`. A reading that fails throws
 * and hands over nothing half filled.
 */
import { decodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import type { ProductConversation } from '@quillstead/types/conversations'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { AgentRuntimeProductPort } from '@quillstead/types/product-port'
import type { ProductProjection, ProductProjectionWindow, ProductReadBootstrap } from '@quillstead/types/projection'
import { AgentRuntimeDataAuthorityError } from '../../agent-runtime/port/errors.ts'
import { WorkPauses } from '../../shell/support/work-pauses.ts'
import { applyRecordToConversationView } from './conversation-view.ts'
import type { PreparedProjection, ProjectionLogger } from './durable-state.ts'
import {
  admitSessionRecord,
  assertHistoryWindow,
  assertNotBehind,
  assertRecordPageAuthority,
  assertSnapshotMatchesHead,
  eventTypeOf,
  type RecoveryAuthority,
  rememberRecordId,
} from './projection-authority.ts'
import {
  AgentRuntimeProjectionIntegrityError,
  isTerminalProjectionFailure,
  isUnimplementedRead,
} from './projection-errors.ts'
import type { DurableProjector, LedgerProjectionChange } from './projection-types.ts'

/** So many messages a conversation opens with. */
export const HISTORY_WINDOW_LIMIT = 40
/** The shell reads no more messages at a time. */
export const MAX_WINDOW_MESSAGES = 100
/**
 * The most records asked for at once. With 2500 missing and full pages, the requests are for 1000,
 * 1000 and 500.
 */
const RECORD_PAGE_LIMIT = 1000

/** Older services lack some of the ways to read a conversation. */
export type ConversationReads = Pick<AgentRuntimeProductPort, 'getConversation' | 'listRecords'> &
  Partial<
    Pick<
      AgentRuntimeProductPort,
      'getConversationProjection' | 'getConversationProjectionWindow' | 'getConversationReadBootstrap'
    >
  >

export interface ColdReadOptions {
  conversationId: string
  client: ConversationReads
  /**
   * Called once for each reading, after the snapshot has passed its checks.
   */
  createProjection: () => DurableProjector
  logger: ProjectionLogger
  /** Hands over what somebody has read already, once. */
  takeInitialReadBootstrap?: () => ProductReadBootstrap | undefined
}

/** What is shown now, when a conversation is read anew. */
export interface RereadOptions {
  /**
   * Only read here, for its tenant, its epoch and how far back it goes. A failed reading therefore
   * leaves it as it was.
   */
  shown: PreparedProjection
  /** The runtime names the projection by which the page can go on. */
  recovery?: RecoveryAuthority
  /** The conversation may have moved to another home. */
  allowsEpochChange?: boolean
}

/** Reads a whole conversation: a projection, and the records that have come since. */
export class ColdRead {
  readonly #options: ColdReadOptions
  /**
   * Counts the calls of `first`, so that the log lines of one try can be told from those of the
   * next.
   */
  #attempts = 0

  constructor(options: ColdReadOptions) {
    this.#options = options
  }

  /** When nothing shows yet. */
  async first(signal: AbortSignal): Promise<PreparedProjection> {
    const { conversationId, logger } = this.#options
    const attempt = ++this.#attempts
    const clock = new StageClock()
    // Declared outside the `try` so that the failure log can include it. It stays `undefined` when
    // the fetch or its checks fail.
    let summary: object | undefined
    logger.info?.('Agent Runtime durable cold read started', { conversationId, attempt })
    try {
      clock.begin('authority.fetch')
      const { view, projection, window } = await this.#readAuthority(undefined, signal)
      clock.begin('authority.validate')
      assertSnapshotMatchesHead(conversationId, view, projection)
      // No tenant is passed, since nothing is shown yet that could name the expected one.
      if (window) assertHistoryWindow(window, conversationId, undefined)
      summary = summarizeProjectionSnapshot(projection)
      logger.debug?.('Agent Runtime durable cold read authority loaded', {
        conversationId,
        attempt,
        durationMs: clock.total,
        historyWindowed: window !== undefined,
        hasOlder: window?.has_older ?? false,
        summary,
      })
      clock.begin('projection.install')
      const prepared = await this.#stage(view, projection, window?.older_cursor, signal)
      clock.begin('tail.replay')
      await this.#replayTail(prepared, signal)
      // An abort during the last step may go unnoticed by the replay, and would otherwise be
      // logged as a completed reading.
      signal.throwIfAborted()
      logger.info?.('Agent Runtime durable cold read completed', {
        conversationId,
        attempt,
        timings: clock.end(),
        durationMs: clock.total,
        cursor: prepared.cursor,
        activeRunCount: prepared.projection.activeRunIds.size,
        summary,
      })
      return prepared
    } catch (error) {
      // The clock still names the stage that was running, which tells where the reading broke off.
      const data = { conversationId, attempt, stage: clock.stage, durationMs: clock.total, summary }
      // Whoever aborts gets the error without a log entry. For the others, only terminal failures
      // count as errors, and the rest are warnings.
      if (signal.aborted) throw error
      if (isTerminalProjectionFailure(error)) logger.error?.('Agent Runtime durable cold read failed', error, data)
      else logger.warn?.('Agent Runtime durable cold read interrupted', { ...data, error: String(error) })
      throw error
    }
  }

  /** In place of what shows, which it has to continue. */
  async again({ shown, recovery, allowsEpochChange }: RereadOptions, signal: AbortSignal): Promise<PreparedProjection> {
    const { conversationId } = this.#options
    // A recovery insists on its named snapshot, so the reading takes that one and no window of its
    // own choice.
    const { view, projection, window } = await this.#readAuthority(recovery?.snapshotId, signal)
    if (window) assertHistoryWindow(window, conversationId, shown.tenantId)
    const snapshot = decodeAgentLedgerCursor(projection.snapshot_cursor)
    const head = decodeAgentLedgerCursor(view.latest_cursor)
    // Even when the epoch may change, these three must agree with the view's. `allowsEpochChange`
    // only lifts the comparison with what was shown, so an answer mixed from two homes is refused
    // either way.
    const epochs = [projection.home_epoch, snapshot.home_epoch, head.home_epoch]
    const isOwned =
      [projection, view, snapshot, head].every(({ conversation_id }) => conversation_id === conversationId) &&
      [projection, view].every(({ tenant_id }) => tenant_id === shown.tenantId) &&
      epochs.every((epoch) => epoch === view.home_epoch) &&
      snapshot.after_conversation_seq === projection.through_conversation_seq &&
      (allowsEpochChange || view.home_epoch === shown.view.home_epoch) &&
      (!recovery || isRecoveredFrom(projection, recovery))
    if (!isOwned) {
      throw new AgentRuntimeDataAuthorityError('Agent Runtime Projection Snapshot violates Conversation ownership')
    }
    // By now both are known to be of the same conversation and epoch, so their positions can be
    // compared.
    assertNotBehind(head, projection)
    const prepared = await this.#stage(view, projection, window?.older_cursor, signal)
    await this.#replayTail(prepared, signal)
    // Comes last, and compares by when runs were admitted, because a new window of 40 messages may
    // begin later than the one on screen.
    await this.#reachBack(prepared, firstAdmissionIn(shown.projection), signal)
    return prepared
  }

  /** Adds older messages until as much shows as before: whoever reads far back stays there. */
  async #reachBack(prepared: PreparedProjection, start: number, signal: AbortSignal): Promise<void> {
    const { conversationId, client } = this.#options
    const { projection, tenantId } = prepared
    // If the oldest run shown began at 10:00 and the oldest one read at 12:00, older windows are
    // merged until a run from 10:00 or earlier turns up or no older cursor is left. The merge has
    // to add to `projection.runs`, since the condition looks there again each round.
    while (prepared.olderCursor && start < firstAdmissionIn(projection)) {
      const query = { limit: MAX_WINDOW_MESSAGES, before: prepared.olderCursor, signal }
      const window = await client.getConversationProjectionWindow?.(conversationId, query)
      // Without the window read or the merge, the reading still counts. It just shows less of the
      // past, and keeps its older cursor.
      if (!window || !projection.mergeHistoricalSnapshot) return
      assertHistoryWindow(window, conversationId, tenantId)
      await projection.mergeHistoricalSnapshot(window.projection, signal)
      // The cursor has to move on or go. If it stayed, the loop would ask for the same window
      // again.
      if (window.older_cursor) prepared.olderCursor = window.older_cursor
      else delete prepared.olderCursor
    }
  }

  /**
   * Tries the ways to read from the best to the oldest: a bootstrap at hand, a fetched bootstrap,
   * a window, and at last the whole projection. Only the first two bring view and projection in
   * one answer.
   */
  async #readAuthority(snapshotId: string | undefined, signal: AbortSignal): Promise<ReadAuthority> {
    const { conversationId, client, takeInitialReadBootstrap } = this.#options
    const handedOver = takeInitialReadBootstrap?.()
    // A named snapshot rules out the bootstrap at hand. It has been taken all the same, so a later
    // reading won't find it.
    if (handedOver && !snapshotId) return authorityOf(handedOver)
    const bootstrap = await this.#tryRead(
      'Conversation Bootstrap is unavailable; using ordered compatibility reads',
      () =>
        client.getConversationReadBootstrap?.(conversationId, {
          limit: HISTORY_WINDOW_LIMIT,
          signal,
          ...(snapshotId && { preferredSnapshotId: snapshotId }),
        }),
    )
    if (bootstrap) return authorityOf(bootstrap)

    // In this order, since a view that is older than its projection can't be used.
    const window = snapshotId
      ? undefined
      : await this.#tryRead('Projection Window is unavailable; using full Snapshot compatibility read', () =>
          client.getConversationProjectionWindow?.(conversationId, { limit: HISTORY_WINDOW_LIMIT, signal }),
        )
    // The window is also skipped for a named snapshot, because its query can't ask for a
    // particular one.
    const projection = window?.projection ?? (await this.#readWholeProjection(snapshotId, signal))
    return { projection, window, view: await client.getConversation(conversationId, { signal }) }
  }

  /** Answers nothing when the service lacks the read. */
  async #tryRead<Reply>(warning: string, read: () => Promise<Reply> | undefined): Promise<Reply | undefined> {
    try {
      // The `await` matters: without it, a rejected read would pass by the `catch`. A client that
      // lacks the method gives `undefined` here, without a warning.
      return await read()
    } catch (error) {
      // Only a missing read leads on to the next way. Any other failure ends the reading, so an
      // outage isn't mistaken for an older service.
      if (!isUnimplementedRead(error)) throw error
      const { conversationId, logger } = this.#options
      logger.warn?.(`Agent Runtime ${warning}`, { conversationId })
      return undefined
    }
  }

  async #readWholeProjection(snapshotId: string | undefined, signal: AbortSignal): Promise<ProductProjection> {
    const { conversationId, client } = this.#options
    if (client.getConversationProjection)
      return client.getConversationProjection(conversationId, snapshotId, { signal })
    throw new AgentRuntimeProjectionIntegrityError(
      'Runtime read port requires an authoritative bootstrap or legacy Snapshot reader',
    )
  }

  async #stage(
    view: ProductConversation,
    projection: ProductProjection,
    olderCursor: string | undefined,
    signal: AbortSignal,
  ): Promise<PreparedProjection> {
    const staged = this.#options.createProjection()
    // Has to be finished before any record is applied, as the records build on the snapshot.
    await staged.installSnapshot(projection, signal)
    // The next record expected is the one right after the snapshot: through 120 gives `121n`.
    // Sequences are counted as `BigInt`, so large ones stay exact.
    return {
      projection: staged,
      tenantId: projection.tenant_id,
      view,
      cursor: projection.snapshot_cursor,
      nextSequence: BigInt(projection.through_conversation_seq) + 1n,
      recentRecordIds: new Set(),
      ...(olderCursor && { olderCursor }),
    }
  }

  /** Up to where the conversation ended when it was read. */
  async #replayTail(prepared: PreparedProjection, signal: AbortSignal): Promise<void> {
    const { conversationId, client } = this.#options
    // Fixed before the loop, because each applied record replaces `prepared.view`. Records that
    // arrive meanwhile don't prolong the replay.
    const head = BigInt(decodeAgentLedgerCursor(prepared.view.latest_cursor).after_conversation_seq)
    const pauses = new WorkPauses()
    while (prepared.nextSequence <= head) {
      // With 121 next and the head at 123, this is 3, so the page isn't asked for records beyond
      // the head. When the snapshot already reaches the head, nothing is requested at all.
      const missing = Number(head - prepared.nextSequence) + 1
      // Kept for the whole page, since `prepared.cursor` moves with every record while the check
      // and the log need the one that was asked for.
      const requested = prepared.cursor
      const page = await client.listRecords(conversationId, requested, Math.min(RECORD_PAGE_LIMIT, missing), { signal })
      assertRecordPageAuthority(page, conversationId, prepared.tenantId, requested)
      // Lets the projection fetch what the page refers to before its records are applied in order.
      // The `finally` below ends that also when a record fails.
      const stopReading = prepared.projection.readAhead?.(page.records, signal)
      try {
        for (const record of page.records) {
          await this.#replay(prepared, record, requested, signal)
          await pauses.take()
        }
      } finally {
        stopReading?.()
      }
      // After the loop, the cursor is that of the last record applied. An empty page must
      // therefore give back the cursor it was asked with.
      if (page.next_cursor !== prepared.cursor) refusePage('Cursor disagrees with its Records')
      // Reaching the head comes before the two checks below, so a last page is fine whether or not
      // it says that more follow.
      if (prepared.nextSequence > head) return
      if (!page.has_more) refusePage('ended before the observed Conversation head')
      // An empty page that promises more would otherwise be requested again without end.
      if (page.records.length === 0) refusePage('made no forward progress')
    }
  }

  async #replay(
    prepared: PreparedProjection,
    record: ProductLedgerRecord,
    requestedCursor: string,
    signal: AbortSignal,
  ): Promise<void> {
    const { conversationId, logger } = this.#options
    let change: LedgerProjectionChange | undefined
    try {
      change = await applyRecordTo(prepared, record, conversationId, signal)
    } catch (error) {
      // A record cut short by an abort isn't logged. The error is thrown on in either case, which
      // ends the replay.
      if (!signal.aborted) {
        logger.error?.('Agent Runtime durable Tail record projection failed', error, {
          conversationId,
          recordId: record.record_id,
          conversationSequence: record.conversation_seq,
          runId: record.run_id,
          payloadKind: record.payload.kind,
          eventType: eventTypeOf(record),
          requestedCursor,
        })
      }
      throw error
    }
    // The next reading is newer than the record.
    if (change?.projectionResetRequired)
      throw new Error('Agent Runtime staged Tail requires a newer Projection Snapshot')
  }
}

/**
 * Answers what the record has changed, or nothing when it was applied before. One that only a new reading can show isn't
 * applied: when that fails, the record comes again.
 */
export async function applyRecordTo(
  state: PreparedProjection,
  record: ProductLedgerRecord,
  conversationId: string,
  signal: AbortSignal,
): Promise<LedgerProjectionChange | undefined> {
  // Refuses or recognizes the record before anything changes. `undefined` means that it was
  // applied before, and then the state is left alone.
  const sequence = admitSessionRecord(state, record, conversationId)
  if (sequence === undefined) return undefined
  // Worked out first but stored only after the projection has taken the record. If `apply` throws
  // or asks for a reset, view, cursor and sequence still stand before this record.
  const view = applyRecordToConversationView(state.view, record)
  const change = await state.projection.apply(record, signal)
  if (change.projectionResetRequired) return change
  state.view = view
  state.cursor = record.cursor
  state.nextSequence = sequence + 1n
  // Remembered only once applied, so a record that failed isn't taken for a known one when it
  // comes again.
  rememberRecordId(state.recentRecordIds, record.record_id)
  return change
}

/** When the oldest work that it knows of has begun. */
function firstAdmissionIn({ runs }: DurableProjector): number {
  // Without runs the answer is infinity. If nothing shown has a run, `#reachBack` thus has nothing
  // to do. If only the new reading has none, it goes on to older windows.
  let first = Number.POSITIVE_INFINITY
  for (const { admitted_at } of runs.values()) first = Math.min(first, Date.parse(admitted_at))
  return first
}

interface ReadAuthority {
  view: ProductConversation
  projection: ProductProjection
  /** Absent when the projection is the whole conversation. */
  window?: ProductProjectionWindow
}

/**
 * The bootstrap serves as its own window, so the window checks and the older cursor apply to it
 * too.
 */
function authorityOf(bootstrap: ProductReadBootstrap): ReadAuthority {
  return { view: bootstrap.conversation, projection: bootstrap.projection, window: bootstrap }
}

/**
 * All four must match. The same snapshot id with another cursor, epoch or position isn't the point
 * from which the page was told to go on.
 */
function isRecoveredFrom(projection: ProductProjection, { snapshotId, resumeCursor, position }: RecoveryAuthority) {
  return (
    projection.snapshot_id === snapshotId &&
    projection.snapshot_cursor === resumeCursor &&
    projection.home_epoch === position.home_epoch &&
    projection.through_conversation_seq === position.after_conversation_seq
  )
}

function refusePage(reason: string): never {
  throw new AgentRuntimeProjectionIntegrityError(`Agent Runtime record page ${reason}`)
}

/** How much there is of everything, for logs. */
export function summarizeProjectionSnapshot(projection: ProductProjection): Record<string, unknown> {
  // Holds ids, a position and counts, but no text of a message.
  return {
    snapshotId: projection.snapshot_id,
    throughConversationSequence: projection.through_conversation_seq,
    messageCount: projection.messages.length,
    toolTimelineCount: projection.tool_timeline.length,
    pendingInteractionCount: projection.pending_interactions.length,
    activityCount: projection.activities.length,
    runCount: projection.runs.length,
    activeRunCount: projection.active_runs.length,
    artifactCount: projection.artifacts.length,
    streamOutputCount: projection.stream_outputs.length,
    contentManifestCount: projection.content_manifest.length,
  }
}

type Stage = 'authority.fetch' | 'authority.validate' | 'projection.install' | 'tail.replay'

/** How long each part of a reading takes. */
class StageClock {
  /**
   * Stays set after `end`, so a failure can still be placed.
   */
  stage: Stage | undefined
  readonly #start = performance.now()
  readonly #timings: Partial<Record<Stage, number>> = {}
  /**
   * When the running stage began. Time before the first `begin` belongs to no stage, though
   * `total` includes it.
   */
  #begun = this.#start

  get total(): number {
    return performance.now() - this.#start
  }

  begin(stage: Stage): void {
    // Closes the stage before, so stages follow without a gap: begun at 0 and 30 and ended at 50,
    // they take 30 and 20.
    this.end()
    this.stage = stage
  }

  end(): Partial<Record<Stage, number>> {
    const now = performance.now()
    // Call this once for each stage. A second call would measure the same stage from the first
    // call on and replace its figure.
    if (this.stage) this.#timings[this.stage] = now - this.#begun
    this.#begun = now
    return this.#timings
  }
}
