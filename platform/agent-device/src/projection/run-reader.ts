/*
 * Reads runs and their messages back out of a device's ledger store. Rows come as encoded bytes,
 * pass through decode into ledger records, and foldRun then turns a run's records into its
 * history. The reader keeps nothing between calls, so each one queries the store again.
 */
import { fromBinary } from '@bufbuild/protobuf'
import { type LedgerRecord, LedgerRecordSchema } from '@quillstead/agent-protocol/records'
import type { Ledger } from '../ledger/ledger.ts'
import type { RunRow } from '../ledger/tables.ts'
import { foldRun, type PlacedMessage, type RunHistory } from './run-history.ts'

export interface RunReader {
  history(run: RunRow): RunHistory
  /** What the user said that the run is about, also when it repeats an earlier one. */
  userMessage(run: RunRow): PlacedMessage
  /** Runs that began before a record of their conversation. */
  newestFirst(conversationId: string, beforeSeq: number): Iterable<RunRow>
  /** The events of a conversation that belong to no run. */
  conversationEvents(conversationId: string): LedgerRecord[]
  record(conversationId: string, seq: number): LedgerRecord
}

export function createRunReader({ store }: Ledger): RunReader {
  // The condition is spliced into the SQL as it stands, so callers pass fixed text there and hand
  // over ids as bound values.
  const records = (condition: string, ...values: string[]): LedgerRecord[] =>
    store
      .all<Encoded>(`SELECT bytes FROM record WHERE ${condition} AND is_frame = 0 ORDER BY seq`, ...values)
      .map(decode)

  const reader: RunReader = {
    history: ({ id, conversation }) => foldRun(records('run = ? AND conversation = ?', id, conversation)),

    // message_seq has to point at a record from which foldRun makes a message; otherwise the
    // result is undefined in spite of its type.
    userMessage: ({ conversation, message_seq }) => foldRun([reader.record(conversation, message_seq)]).messages[0]!,

    *newestFirst(conversationId, beforeSeq) {
      const previous = (seq: number): RunRow | undefined =>
        store.first<RunRow>(
          'SELECT * FROM run WHERE conversation = ? AND first_seq < ? ORDER BY first_seq DESC LIMIT 1',
          conversationId, seq,
        )
      // Each row is fetched only when the consumer asks for it, so stopping early saves the
      // remaining queries. With runs at 3, 8 and 15 and beforeSeq 15, it yields 8, then 3.
      for (let run = previous(beforeSeq); run; run = previous(run.first_seq)) yield run
    },

    conversationEvents: (conversationId) => records('run IS NULL AND conversation = ?', conversationId),

    record: (conversationId, seq) =>
      decode(store.first<Encoded>('SELECT bytes FROM record WHERE conversation = ? AND seq = ?', conversationId, seq)!),
  }
  return reader
}

interface Encoded {
  bytes: Uint8Array
}

function decode({ bytes }: Encoded): LedgerRecord {
  return fromBinary(LedgerRecordSchema, bytes)
}
