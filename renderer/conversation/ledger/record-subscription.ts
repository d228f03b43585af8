/*
 * Keeps a conversation up to date by reading its records one after another from the cursor that is
 * shown, applying them to the shared DurableState and emitting what has changed. One loop runs
 * between start and stop: #follow subscribes, and whatever breaks the subscription goes to
 * #comeBack, which chooses between waiting, reading the conversation anew and giving up. A new
 * reading replaces the shown state in one commit, after which the loop subscribes again from the
 * new cursor. The abort signal is checked after the waits, so that a stopped loop changes nothing
 * more.
 */
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { AgentRuntimeProductPort } from '@quillstead/types/product-port'
import { AgentRuntimeStreamError } from '../../agent-runtime/port/errors.ts'
import { WorkPauses } from '../../shell/support/work-pauses.ts'
import { applyRecordTo, type ColdRead, type RereadOptions } from './cold-read.ts'
import type { DurableState } from './durable-state.ts'
import {
  assertReplacementCoversRecord,
  isHistoryRewritingRecord,
  readCursorRecoveryAuthority,
} from './projection-authority.ts'
import {
  AgentRuntimeAuthorityReadSkewError,
  AgentRuntimeLiveProjectionError,
  isExpiredTicketStreamEnd,
  isTerminalProjectionFailure,
  isUnreachableContentError,
  streamEndDetails,
  suspensionReasonOf,
  toError,
} from './projection-errors.ts'
import type { RetryPauses } from './retry-pauses.ts'

export interface RecordSource extends Pick<AgentRuntimeProductPort, 'subscribeRecords'> {
  /** Ports that need other papers after a recovery get them here. */
  prepareCursorRecoveryTransport?(authority: {
    tenantId: string
    conversationId: string
    homeEpoch: string
    snapshotId: string
    resumeCursor: string
  }): Promise<void>
}

export interface RecordSubscriptionOptions {
  state: DurableState
  client: RecordSource
  coldRead: ColdRead
  pauses: RetryPauses
  /** The conversation can't be followed any more. */
  onEnd: (error: Error) => void
}

/** Follows the conversation's ledger, and finds back to it after every failure that may pass. */
export class RecordSubscription {
  readonly #options: RecordSubscriptionOptions
  #loop: { controller: AbortController; end: Promise<void> } | undefined
  /**
   * Failures in a row. The number sets the length of the next pause, and any sign of life puts it
   * back to zero.
   */
  #failures = 0

  constructor(options: RecordSubscriptionOptions) {
    this.#options = options
  }

  /**
   * Does nothing while a loop is held, even one that has already ended through onEnd: stop has to
   * clear it first. The state must be ready by now, since #follow runs up to its first wait within
   * this call and reads the cursor there.
   */
  start(): void {
    if (this.#loop) return
    const controller = new AbortController()
    this.#failures = 0
    this.#loop = { controller, end: this.#follow(controller.signal) }
  }

  /** Comes back when nothing more is applied. */
  async stop(): Promise<void> {
    const loop = this.#loop
    this.#loop = undefined
    // The abort must come before the wait: without it the loop would go on subscribing, and its
    // end might never come.
    loop?.controller.abort()
    await loop?.end
  }

  /**
   * A subscription that comes back normally is followed by the next one without a pause. Pauses
   * are taken in #comeBack, and so after a failure.
   */
  async #follow(signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      try {
        await this.#subscribe(signal)
      } catch (thrown) {
        if (signal.aborted) return
        try {
          await this.#comeBack(toError(thrown), signal)
        } catch (error) {
          if (signal.aborted) return
          // Nobody waits for this loop: what can't be mended is told, and it ends.
          return this.#options.onEnd(toError(error))
        }
      }
    }
  }

  /** Comes back when another subscription is needed at once. */
  async #subscribe(signal: AbortSignal): Promise<void> {
    const { state, client } = this.#options
    // The port may report a connection late. Without this flag, a subscription that is already
    // over could clear the failure count and show 'live' while the loop is recovering.
    let isCurrent = true
    const onConnected = () => {
      if (isCurrent && !signal.aborted) this.#isAlive()
    }
    const pauses = new WorkPauses()
    try {
      // Read afresh for each subscription, because a new reading may have moved the cursor since
      // the last one.
      const { cursor } = state.shown
      for await (const record of client.subscribeRecords(state.conversationId, cursor, signal, { onConnected })) {
        const isReplaced = await this.#apply(record, signal)
        // Applying takes time, and a stop may have come meanwhile. Then the state must not be set
        // to 'live' again.
        if (signal.aborted) return
        this.#isAlive()
        // This stream began at the cursor of the old state. After a replacement it is left, and
        // #follow opens another from the new cursor.
        if (isReplaced) return
        await pauses.take()
      }
    } finally {
      isCurrent = false
    }
    // A stream that ends by itself counts as a failure. Coming back quietly instead would make
    // #follow subscribe again without any pause.
    if (!signal.aborted) throw new Error('Conversation subscription ended before cancellation')
  }

  #isAlive(): void {
    this.#failures = 0
    this.#options.state.connect('live')
  }

  /** Answers whether the whole conversation was read anew instead. */
  async #apply(record: ProductLedgerRecord, signal: AbortSignal): Promise<boolean> {
    const { state } = this.#options
    const { shown, conversationId } = state
    const change = await applyRecordTo(shown, record, conversationId, signal).catch((thrown: unknown) => {
      const error = toError(thrown)
      // Content that can't be reached is worth another try even where the error otherwise counts
      // as terminal. The wrapper carries the record along, so that #rereadAfter knows which
      // sequence a new reading has to reach. Other terminal errors, and those after an abort, go
      // on unwrapped.
      const mayPass = !isTerminalProjectionFailure(error) || isUnreachableContentError(error)
      throw mayPass && !signal.aborted ? new AgentRuntimeLiveProjectionError(record, error) : error
    })
    if (!change) return false
    if (change.projectionResetRequired) {
      await this.#reread({ shown }, signal, record)
      return true
    }
    // Revision and rebase mark are set before the event goes out, so that whoever handles it finds
    // them already changed.
    if (isHistoryRewritingRecord(record)) {
      state.historyRevision += 1
      state.needsRebase = true
    }
    state.emit({ kind: 'record', change, record })
    return false
  }

  /** Answers how far the conversation is shown now, unless nobody wants it any more. */
  async #reread(
    options: RereadOptions,
    signal: AbortSignal,
    reason?: ProductLedgerRecord,
  ): Promise<bigint | undefined> {
    const { state, coldRead } = this.#options
    const prepared = await coldRead.again(options, signal)
    // Checked before the commit: a reading that doesn't cover the record fails here and leaves the
    // shown state as it was.
    if (reason) assertReplacementCoversRecord(prepared, reason)
    // Nothing waits between this check and the commit, so no stop can slip in between them.
    if (signal.aborted) return undefined
    state.commit(prepared)
    state.emit({ kind: 'snapshot' })
    return prepared.nextSequence
  }

  /** Comes back when it is time for the next subscription. Fails with what can't be mended. */
  async #comeBack(error: Error, signal: AbortSignal): Promise<void> {
    const { state } = this.#options
    const suspension = suspensionReasonOf(error)
    // A suspension is no failure of the stream: it neither raises the count nor takes a pause
    // here. Reasons other than 'offline' leave the connectivity as it is.
    if (suspension !== undefined) {
      if (suspension === 'offline') state.connect('offline', error)
    } else if (error instanceof AgentRuntimeLiveProjectionError) {
      await this.#rereadAfter(error, signal)
    } else if (isExpiredTicketStreamEnd(error)) {
      this.#log('info', 'Agent Runtime subscription is rotating its expired data ticket', streamEndDetails(error))
      // An expired ticket is expected. Zero failures give the shortest pause, 250 ms unless the
      // maximum is lower, and the count stays untouched.
      await this.#pause(0, signal)
    } else if (isTerminalProjectionFailure(error)) {
      throw error
    } else {
      await this.#resume(error, signal)
    }
  }

  /** A record couldn't be applied: what it has brought is shown as soon as the conversation can be read with it. */
  async #rereadAfter({ record, projectionError }: AgentRuntimeLiveProjectionError, signal: AbortSignal): Promise<void> {
    const { state } = this.#options
    const { record_id: recordId, conversation_seq: conversationSequence, payload } = record
    const fields = { recordId, conversationSequence, payloadKind: payload.kind, error: projectionError.message }
    try {
      const reached = await this.#reread({ shown: state.shown }, signal)
      if (reached === undefined) return
      // The reading answers the next sequence, so the record is included only when that number is
      // greater than its own: record 41 is shown at 42, but still missing at 41. Sequences are
      // strings and are compared as BigInt, because as text '9' would come after '10'.
      if (reached > BigInt(conversationSequence)) {
        this.#isAlive()
        this.#log('info', 'Agent Runtime live projection recovered from an authoritative snapshot', fields)
        return
      }
    } catch (thrown) {
      const error = toError(thrown)
      if (signal.aborted || isTerminalProjectionFailure(error)) throw error
      // A skew between the runtime's answers leaves the connectivity alone. Other errors are first
      // told with 'offline', which carries the error, and then give way to 'recovering'.
      if (!(error instanceof AgentRuntimeAuthorityReadSkewError)) {
        state.connect('offline', error)
        state.connect('recovering')
      }
      this.#log('warn', 'Agent Runtime live projection recovery will retry', { ...fields, error: error.message })
    }
    // Reached in two ways: the reading failed, or it succeeded but ended before the record. Both
    // count as a failure and wait.
    this.#failures += 1
    this.#log('warn', 'Agent Runtime live projection recovery is waiting for a newer snapshot', {
      ...fields,
      failures: this.#failures,
    })
    await this.#pause(this.#failures, signal)
  }

  /** The stream broke off. It goes on from where it was, or from where the runtime says. */
  async #resume(cause: Error, signal: AbortSignal): Promise<void> {
    const { state } = this.#options
    let error: Error | undefined = cause
    try {
      if (await this.#recoverCursor(cause, signal)) return
    } catch (thrown) {
      error = toError(thrown)
      if (signal.aborted || isTerminalProjectionFailure(error)) throw error
      this.#log('warn', 'Agent Runtime subscription recovery will retry', { error: error.message })
      // Without an error the connection isn't shown as offline below, but the failure is still
      // counted and the pause still taken.
      if (error instanceof AgentRuntimeAuthorityReadSkewError) error = undefined
    }
    if (error) state.connect('offline', error)
    this.#failures += 1
    // Told for the first failure in a row, so that a long outage doesn't repeat the same warning.
    if (this.#failures === 1) {
      this.#log('warn', 'Agent Runtime subscription will resume from its durable cursor', {
        error: cause.message,
        ...streamEndDetails(cause),
      })
    }
    if (state.connectivity === 'offline') state.connect('recovering')
    await this.#pause(this.#failures, signal)
  }

  /** Answers whether the conversation is shown as the runtime has named it. */
  async #recoverCursor(error: Error, signal: AbortSignal): Promise<boolean> {
    if (!(error instanceof AgentRuntimeStreamError)) return false
    const { code } = error.details
    // For any other error the cursor still holds, and #resume goes on from it after a pause.
    if (code !== 'cursor_compacted' && code !== 'cursor_epoch_stale') return false
    const { state, client } = this.#options
    const { shown, conversationId } = state
    const recovery = readCursorRecoveryAuthority(error.details, conversationId)
    const { snapshotId, resumeCursor, position } = recovery
    await client.prepareCursorRecoveryTransport?.({
      tenantId: shown.tenantId,
      conversationId,
      homeEpoch: position.home_epoch,
      snapshotId,
      resumeCursor,
    })
    // A new epoch is accepted just when the runtime has called the old one stale. After a
    // compacted cursor the reading has to stay in the same epoch.
    const allowsEpochChange = code === 'cursor_epoch_stale'
    const reached = await this.#reread({ shown, recovery, allowsEpochChange }, signal)
    // Stopped meanwhile. True keeps #resume from counting a failure and pausing for a loop that is
    // ending.
    if (reached === undefined) return true
    this.#isAlive()
    this.#log('info', 'Agent Runtime subscription installed an authoritative recovery snapshot', { recovery: code })
    return true
  }

  /**
   * With the default maximum, one failure waits 500 ms, two 1,000 ms and five 8,000 ms. Six would
   * give 16,000 ms and are cut to 15,000 ms.
   */
  #pause(failures: number, signal: AbortSignal): Promise<void> {
    return this.#options.pauses.take(failures, signal)
  }

  #log(level: 'info' | 'warn', message: string, fields: object): void {
    const { conversationId, logger, shown } = this.#options.state
    logger[level]?.(message, { conversationId, cursor: shown.cursor, ...fields })
  }
}
