/*
 * Keeps one data object for each context compaction and shows it as a stream item in the assistant
 * message of its run. Live events pass through start, noteFailure and resolve, while install does
 * the same for a stored projection in one step. The map and the stream item share the data object,
 * so later changes are made in place and need no search through the messages. A compaction has to
 * be started or installed before an update can reach it.
 */
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { ContextCompactionStatus, ProjectedContextCompaction } from '@quillstead/types/projection'
import { compactionItemStatus, decodeCompactionOutcome } from './document-decoders.ts'
import { failureCodeOf, failureTextOf, keyOf } from './event-data.ts'
import type { ContextCompactionData } from './ledger-message.ts'
import type { ContextCompactionProjection, EventData, LedgerProjectionHost } from './projection-types.ts'
import { addStreamItem, messageAt } from './stream-items.ts'
import { decimalOf, identifierOf } from './wire-readers.ts'

type Host = Pick<LedgerProjectionHost, 'messages' | 'ensureAssistantMessage' | 'runMessageIndex'>

/** Shows in answers how the runtime sums up what has been said, to make room. */
export class ContextCompactionProjector implements ContextCompactionProjection {
  readonly #host: Host
  readonly #compactions = new Map<string, ContextCompactionData>()

  constructor(host: Host) {
    this.#host = host
  }

  /** Of a stored projection. */
  install(compaction: ProjectedContextCompaction): number {
    const { invocation_id, run_id, input_tokens_after, finished_at, error_code } = compaction
    // Without an outcome, the counts are zeros that say nothing.
    const hasCounts = input_tokens_after !== undefined
    // The spread order matters: the running defaults come first and the stored status then
    // replaces their outcome. With status "succeeded" the item ends up as "completed".
    return this.#upsert(
      {
        ...running(invocation_id, run_id, compaction.started_at),
        ...outcomeFields(compaction.status),
        loop_iteration: compaction.loop_iteration,
        model_route_ref: compaction.model_route_ref,
        input_tokens_before: compaction.input_tokens_before,
        ...(hasCounts && {
          input_tokens_after,
          summarized_record_count: compaction.summarized_record_count,
          retained_record_count: compaction.retained_record_count,
        }),
        ...(finished_at && { end_time: finished_at }),
        ...(error_code && { error: error_code, error_code }),
      },
      Number(compaction.started_conversation_seq),
    )
  }

  /**
   * Returns the index of the message that shows the compaction, or undefined when the invocation
   * or the run is missing, in which case nothing is stored.
   */
  start(record: ProductLedgerRecord, data: EventData): number | undefined {
    const invocationId = identifierOf(data.invocation_id)
    if (!invocationId || !record.run_id) return undefined
    return this.#upsert(
      {
        ...running(invocationId, record.run_id, record.occurred_at),
        loop_iteration: Number(decimalOf(data.loop_iteration) ?? 0),
        model_route_ref: keyOf(data.model_route_ref, 'route_key'),
        input_tokens_before: decimalOf(data.input_tokens_before),
      },
      Number(record.conversation_seq),
    )
  }

  /**
   * Only the error is noted here. The compaction stays "running" until resolve or finishRun
   * settles it.
   */
  noteFailure(data: EventData): number | undefined {
    return this.#update(data, () => ({ error: failureTextOf(data), error_code: failureCodeOf(data) }))
  }

  resolve(record: ProductLedgerRecord, data: EventData): number | undefined {
    // Values the event leaves out fall back to those from the start or from an earlier failure.
    // The counts after compaction have no earlier source, so they are taken as they come.
    return this.#update(data, (old) => ({
      ...outcomeFields(decodeCompactionOutcome(data.outcome)),
      loop_iteration: Number(decimalOf(data.loop_iteration) ?? old.loop_iteration),
      input_tokens_before: decimalOf(data.input_tokens_before) ?? old.input_tokens_before,
      input_tokens_after: decimalOf(data.input_tokens_after),
      summarized_record_count: decimalOf(data.summarized_record_count),
      retained_record_count: decimalOf(data.retained_record_count),
      end_time: record.occurred_at,
      error: failureTextOf(data) ?? old.error,
      error_code: failureCodeOf(data) ?? old.error_code,
    }))
  }

  /** Nobody will tell how it ended. */
  finishRun(runId: string, time: string): void {
    for (const data of this.#compactions.values()) {
      // Compactions that already have an outcome keep it, along with their end time.
      if (data.run_id === runId && data.outcome === 'running') {
        Object.assign(data, outcomeFields('interrupted'), { end_time: time })
      }
    }
  }

  reset(): void {
    // Forgets the entries but leaves stream items in messages alone. Later updates for a forgotten
    // compaction are ignored.
    this.#compactions.clear()
  }

  #upsert(data: ContextCompactionData, order: number): number {
    const { compression_id, run_id, start_time } = data
    const messageIndex = this.#host.ensureAssistantMessage(undefined, run_id, start_time)
    const known = this.#compactions.get(compression_id)
    // A known compaction is merged into its existing object, so a repeated start adds no second
    // stream item. Replacing the object instead would cut the item off from later updates.
    if (known) {
      Object.assign(known, data)
      return messageIndex
    }
    const segmentId = `context-compaction:${compression_id}`
    addStreamItem(messageAt(this.#host.messages, messageIndex), {
      type: 'compression',
      timestamp: start_time,
      order,
      segmentId,
      compressionData: data,
    })
    this.#compactions.set(compression_id, data)
    return messageIndex
  }

  #update(data: EventData, change: (old: ContextCompactionData) => Partial<ContextCompactionData>): number | undefined {
    const known = this.#compactions.get(identifierOf(data.invocation_id) ?? '')
    if (!known) return undefined
    // The change is computed in full before anything is assigned, so an outcome that cannot be
    // decoded throws and leaves the entry as it was.
    Object.assign(known, change(known))
    return this.#host.runMessageIndex(known.run_id)
  }
}

function running(compression_id: string, run_id: string, start_time: string): ContextCompactionData {
  return { compression_id, run_id, ...outcomeFields('running'), content: '', loop_iteration: 0, start_time }
}

/**
 * Outcome and status are set together, so the status on display cannot drift from the outcome it
 * is derived from.
 */
function outcomeFields(outcome: ContextCompactionStatus): Pick<ContextCompactionData, 'outcome' | 'status'> {
  return { outcome, status: compactionItemStatus(outcome) }
}
