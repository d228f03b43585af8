/*
 * Reads one conversation's record rows and repairs them in the store on the way, so a call writes
 * as well as reads. Bytes that yield no sound record cost the row its place in the table; for the
 * rest, the conversation, position and run named inside the record are held against the row's
 * columns. Records that stay in this conversation and carry a domain event are handed back, sorted
 * by position.
 */
import { toBinary } from '@bufbuild/protobuf'
import { type LedgerRecord, LedgerRecordSchema } from '@quillstead/agent-protocol/records'
import type { Store } from '../../storage/store.ts'
import { soundRecord } from '../sound-record.ts'

interface RecordRow {
  seq: number
  run: string | null
  is_frame: number
  bytes: Uint8Array
}

/**
 * The events of a conversation in their order. Records that aren't what was written go. Where a record and its row name
 * different places, the one that others know is right.
 */
export function soundEvents(store: Store, conversation: string): LedgerRecord[] {
  const isKnown = (table: 'conversation' | 'run', id: string | null) =>
    id !== null && store.first(`SELECT 1 FROM ${table} WHERE id = ?`, id) !== undefined
  const hasRecord = (id: string, seq: number) =>
    store.first('SELECT 1 FROM record WHERE conversation = ? AND seq = ?', id, seq) !== undefined

  /** Nothing when it belongs elsewhere. */
  function settled(row: RecordRow, record: LedgerRecord): LedgerRecord | undefined {
    const [id, seq, run] = [record.conversationId!.value, Number(record.conversationSeq), record.runId?.value ?? null]
    const isElsewhere = id !== conversation || seq !== row.seq
    // The record's own place wins if its conversation exists and the position there is free. A row
    // at 7 whose record says 9 moves to 9 when nothing lies there; if 9 is taken, the row stays
    // and its record is rewritten below to say 7.
    if (isElsewhere && (id === conversation || isKnown('conversation', id)) && !hasRecord(id, seq)) {
      const move = 'UPDATE record SET conversation = ?, seq = ? WHERE conversation = ? AND seq = ?'
      store.run(move, id, seq, conversation, row.seq)
      return id === conversation ? record : undefined
    }
    // The row's run wins when it exists and the record's does not. In any other disagreement the
    // record's run goes into the column.
    const isRunTorn = run !== row.run && isKnown('run', row.run) && !isKnown('run', run)
    const isFrame = Number(record.payload.case === 'outputFrame')
    if (!isElsewhere && !isRunTorn && run === row.run && isFrame === row.is_frame) return record
    const right = {
      ...record,
      conversationId: { ...record.conversationId!, value: conversation },
      conversationSeq: BigInt(row.seq),
      runId: isRunTorn ? { ...record.runId!, value: row.run! } : record.runId,
    }
    store.run(
      'UPDATE record SET run = ?, is_frame = ?, bytes = ? WHERE conversation = ? AND seq = ?',
      right.runId?.value ?? null,
      isFrame,
      toBinary(LedgerRecordSchema, right),
      conversation,
      row.seq,
    )
    return right
  }

  const rows = store.all<RecordRow>(
    'SELECT seq, run, is_frame, bytes FROM record WHERE conversation = ? ORDER BY seq',
    conversation,
  )
  const events = rows.flatMap((row) => {
    const record = soundRecord(row.bytes)
    if (!record) store.run('DELETE FROM record WHERE conversation = ? AND seq = ?', conversation, row.seq)
    const right = record && settled(row, record)
    return right?.payload.case === 'domainEvent' ? [right] : []
  })
  // A row moved within the conversation still comes in its old turn, so the query's order may no
  // longer hold. Positions are bigints, while a comparator has to return a number.
  return events.toSorted((one, other) => Number(one.conversationSeq - other.conversationSeq))
}
