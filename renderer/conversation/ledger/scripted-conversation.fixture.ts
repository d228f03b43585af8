/*
 * Plays a conversation and its projector for tests, without a runtime. What add writes lands in
 * one list of records, from which the port answers its readings, windows, pages and subscriptions,
 * so they agree with each other. A subscription is a queue that first gets the records behind its
 * cursor and then live ones. The projector keeps a log of what it was given instead of building
 * messages, so a test can compare that log with what it wrote.
 */
import type { ProductConversation } from '@quillstead/types/conversations'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { ProductProjection, ProductReadBootstrap } from '@quillstead/types/projection'
import type { DurableProjector, HistoryMerge, ProjectedRun } from './projection-types.ts'
import { anId, CONVERSATION_ID, cursorAt, Ledger, timeAt } from './records.fixture.ts'

const SCHEMA = { schema_version: 'quillstead.product.agent.v1' } as const

/** A conversation whose ledger grows by hand, and a port that reads it. Each part of it can be made to fail. */
export class ScriptedConversation {
  readonly ledger = new Ledger()
  readonly records: ProductLedgerRecord[] = []
  readonly subscriptions: Subscription[] = []
  /** How often the conversation was read anew, and with which cursor each window. */
  reads = 0
  readonly windows: (string | undefined)[] = []
  /** How far projections have come, when they are behind the ledger. */
  projected: number | undefined
  /** Thrown by the next reading. */
  readonly failures: unknown[] = []
  /** Called before each window is handed over. */
  beforeWindow: () => unknown = () => {}

  /** Writes a record, which everybody hears of who listens. */
  add(event: string, fields: Partial<ProductLedgerRecord> = {}): ProductLedgerRecord {
    // The fields come last, so a record belongs to no run unless they name one.
    const record = this.ledger.event(event, {}, { run_id: undefined, ...fields })
    this.records.push(record)
    // Only the subscription opened last hears of new records. Earlier ones stay in the list, but
    // get nothing more from here.
    this.subscriptions.at(-1)?.push(record)
    return record
  }

  readonly port = {
    getConversation: () => Promise.resolve(this.#view()),
    getConversationReadBootstrap: (): Promise<ProductReadBootstrap> => {
      // A reading counts even when it fails. Each one takes a single entry from the failures, so
      // two entries make two readings fail and the third succeed.
      this.reads += 1
      const failure = this.failures.shift()
      if (failure !== undefined) return Promise.reject(failure as Error)
      // The observed head follows the records, whereas the window ends at the projected number.
      // With 5 records and 3 projected, the reader learns of a head at 5 and has to fetch the last
      // two itself.
      const latest = cursorAt(this.records.length)
      return Promise.resolve({ ...this.#window(3), conversation: this.#view(), observed_head_cursor: latest })
    },
    getConversationProjectionWindow: async (_id: string, { before }: { before?: string }) => {
      this.windows.push(before)
      // The request is noted before the wait and the window built after it. A test can hold a
      // window back here, and records added meanwhile still count in its cursor.
      await this.beforeWindow()
      // The newest window is number 3. Asking before '3' gives 2, and so on down to 0, which has
      // no older one.
      return this.#window(before === undefined ? 3 : Number(before) - 1)
    },
    listRecords: (_id: string, cursor: string, limit = 1000) => {
      // The index behind the record with this cursor. An unknown cursor gives -1 + 1 = 0, so
      // reading starts with the first record.
      const after = this.records.findIndex((record) => record.cursor === cursor) + 1
      const records = this.records.slice(after, after + limit)
      // An empty page hands back the cursor that was asked with, so the reader stays where it is.
      const next_cursor = records.at(-1)?.cursor ?? cursor
      // With 5 records, a limit of 2 and a start at 0, 0 + 2 < 5 says that there is more. From
      // index 3 on, 3 + 2 makes 5, and the page is the last.
      const has_more = after + records.length < this.records.length
      return Promise.resolve({ ...SCHEMA, records, next_cursor, has_more, projection_checkpoint: next_cursor })
    },
    subscribeRecords: (_id: string, cursor: string, signal: AbortSignal, options?: { onConnected?: () => void }) => {
      const subscription = new Subscription(cursor, signal)
      this.subscriptions.push(subscription)
      const after = this.records.findIndex((record) => record.cursor === cursor) + 1
      // Registering and catching up happen without a pause in between, so no record can slip
      // through or come twice. The backlog is queued before the connection is reported.
      for (const record of this.records.slice(after)) subscription.push(record)
      options?.onConnected?.()
      return subscription.stream()
    },
  }

  #view(): ProductConversation {
    return {
      ...SCHEMA,
      tenant_id: anId(3),
      conversation_id: CONVERSATION_ID,
      kind: 'direct',
      title: 'Tea',
      lifecycle: 'active',
      home_epoch: '1',
      latest_cursor: cursorAt(this.records.length),
      active_activity_ids: [],
      active_run_ids: [],
      execution_owner_participant_id: anId(8),
      participants: [],
      context_branches: [],
      created_at: timeAt(0),
      updated_at: timeAt(0),
    }
  }

  /** Windows bear numbers: 0 is the oldest. */
  #window(number: number) {
    // The sequence number is the count of records, so the cursor of the snapshot fits those that
    // listRecords looks up.
    const through = String(this.projected ?? this.records.length)
    const projection: ProductProjection = {
      ...SCHEMA,
      projection_schema_version: 'quillstead.conversation-projection-snapshot.v3',
      snapshot_id: anId(100 + number),
      tenant_id: anId(3),
      conversation_id: CONVERSATION_ID,
      home_epoch: '1',
      through_conversation_seq: through,
      snapshot_cursor: cursorAt(Number(through)),
      messages: [],
      tool_timeline: [],
      context_compactions: [],
      pending_interactions: [],
      activities: [],
      runs: [],
      active_runs: [],
      artifacts: [],
      stream_outputs: [],
      content_manifest: [],
      checksum: '',
      created_at: timeAt(0),
    }
    return {
      ...SCHEMA,
      projection,
      authority_snapshot_id: projection.snapshot_id,
      head_cursor: projection.snapshot_cursor,
      has_older: number > 0,
      ...(number > 0 && { older_cursor: String(number) }),
    }
  }
}

/**
 * A queue between whoever pushes and the one reader of the stream. It takes entries before anybody
 * reads.
 */
class Subscription {
  readonly cursor: string
  readonly #signal: AbortSignal
  /**
   * A failure is wrapped, so it can be told from a record by its key, whatever value is thrown. An
   * undefined entry ends the stream.
   */
  readonly #waiting: (ProductLedgerRecord | { failure: unknown } | undefined)[] = []
  #wake = () => {}

  constructor(cursor: string, signal: AbortSignal) {
    this.cursor = cursor
    this.#signal = signal
    // Without this, a reader that waits on an empty queue would never notice the abort.
    signal.addEventListener('abort', () => this.#wake())
  }

  push(record: ProductLedgerRecord): void {
    this.#waiting.push(record)
    this.#wake()
  }

  /** Without a failure, the stream just ends. */
  end(failure?: unknown): void {
    // The end queues up behind records pushed earlier, so these are still handed over first.
    this.#waiting.push(failure === undefined ? undefined : { failure })
    this.#wake()
  }

  async *stream(): AsyncGenerator<ProductLedgerRecord> {
    while (!this.#signal.aborted) {
      // The executor runs at once, with no pause after the length was checked, so no push can fall
      // between the check and the new wake.
      if (this.#waiting.length === 0) await new Promise<void>((resolve) => (this.#wake = resolve))
      // After an abort the loop ends quietly, and whatever is still queued is dropped.
      if (this.#signal.aborted || this.#waiting.length === 0) continue
      const next = this.#waiting.shift()
      if (!next) return
      if ('failure' in next) throw next.failure
      yield next
    }
  }
}

/** Notes what happens to it. */
export class ScriptedProjector implements DurableProjector {
  activeRunIds = new Set<string>()
  runs = new Map<string, ProjectedRun>()
  log: string[] = []
  /** Runs that older windows bring, by the id of their snapshot. */
  static readonly olderRuns = new Map<string, ProjectedRun>()
  /** Names events that can't be applied, and windows that bring something. */
  static readonly broken = new Set<string>()
  /**
   * Shared by all instances, as are the two sets of data above. What one test puts in stays until
   * it is taken out.
   */
  static readonly newWindows = new Set<string>()

  async installSnapshot({ through_conversation_seq }: ProductProjection): Promise<void> {
    // The log starts anew with each snapshot, but the runs stay.
    this.log = [`read to ${through_conversation_seq}`]
  }

  async apply({ payload }: ProductLedgerRecord) {
    // Records that are no domain events are logged under an empty name, so they still count.
    const event = payload.kind === 'domain_event' ? payload.event_type : ''
    // A broken event throws before it is logged, and one that asks for a reset isn't logged
    // either: the log holds only what was applied.
    if (ScriptedProjector.broken.has(event)) throw new Error(`${event} is broken`)
    if (event === 'context_branch_activated') return { projectionResetRequired: true } as const
    this.log.push(event)
    return {}
  }

  async mergeHistoricalSnapshot(
    { snapshot_id }: ProductProjection,
    _signal: AbortSignal,
    isCurrent = () => true,
  ): Promise<HistoryMerge> {
    // Asked first, so a window that comes too late leaves neither a log entry nor a run.
    if (!isCurrent()) return 'superseded'
    if (!ScriptedProjector.newWindows.has(snapshot_id)) return 'nothing_new'
    // Undoes the numbering of the windows' snapshots: an id that ends in 102 is logged as 'window
    // 2'.
    this.log.push(`window ${Number(snapshot_id.slice(-3)) - 100}`)
    const run = ScriptedProjector.olderRuns.get(snapshot_id)
    if (run) this.runs.set(run.run_id, run)
    return 'merged'
  }
}
