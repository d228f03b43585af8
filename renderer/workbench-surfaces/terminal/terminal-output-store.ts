/*
 * Keeps terminal output in memory, one record for each pair of conversation and terminal. A
 * refresh asks the device from the record's cursor, sorts out which chunks are new, appends those
 * and moves the cursor on. A snapshot filters the kept chunks without asking the device. Either
 * one makes the record on first use, and a record stays until it is forgotten or the whole store
 * is cleared.
 */
import {
  DEFAULT_READ_BYTES,
  type TerminalClient,
  type TerminalReadDiagnostic,
  type TerminalSessionTarget,
} from './terminal-client.ts'
import type { TerminalOutputChunk, TerminalReadResult } from './terminal-values.ts'

/**
 * Counts the data of one terminal, not of all together.
 */
const MAX_RETAINED_BYTES = 8 * 1024 * 1024

export interface TerminalOutputSnapshot {
  readonly chunks: readonly TerminalOutputChunk[]
  readonly nextCursor: bigint
  /** There was more before these, which is gone. */
  readonly truncatedBeforeCursor: boolean
}

export interface TerminalRefresh {
  readonly output: TerminalReadResult
  readonly reconciliation: TerminalReconciliation
}

/** What of an answer is new. */
export interface TerminalReconciliation {
  readonly chunks: readonly TerminalOutputChunk[]
  /** Never before the one that was asked with. */
  readonly nextCursor: bigint
  readonly staleChunkCount: number
  readonly outOfOrderChunkCount: number
  readonly cursorRegressed: boolean
}

interface OutputRecord {
  chunks: TerminalOutputChunk[]
  nextCursor: bigint
  retainedBytes: number
  refreshing?: Promise<TerminalRefresh>
}

/** The latest output of each terminal, so that a panel that comes back shows at once what was there. */
export class TerminalOutputStore {
  readonly #read: TerminalClient['readTerminalOutput']
  readonly #records = new Map<string, OutputRecord>()

  constructor(read: TerminalClient['readTerminalOutput']) {
    this.#read = read
  }

  /** What has come after that cursor. */
  snapshot(conversationId: string, sessionId: string, afterCursor = 0n): TerminalOutputSnapshot {
    const { chunks, nextCursor } = this.#record(conversationId, sessionId)
    // Cursors count up by one, so the first kept chunk shows a gap. After cursor 4, a first chunk
    // at 5 means nothing is lost, while one at 7 means that 5 and 6 are gone. An empty record
    // reports no gap.
    const [first] = chunks
    return {
      chunks: chunks.filter(({ cursor }) => cursor > afterCursor),
      nextCursor,
      truncatedBeforeCursor: first !== undefined && afterCursor + 1n < first.cursor,
    }
  }

  /** Asks the device for what is new. Whoever asks meanwhile gets the same answer. */
  refresh(
    target: TerminalSessionTarget,
    sessionId: string,
    diagnostic?: TerminalReadDiagnostic,
  ): Promise<TerminalRefresh> {
    const record = this.#record(target.conversationId, sessionId)
    // The slot is emptied after a failure too, or later callers would get the old rejection for
    // good. Whoever joins a running read has no say in its target or diagnostic.
    record.refreshing ??= this.#refresh(record, target, sessionId, diagnostic).finally(() => delete record.refreshing)
    return record.refreshing
  }

  forget(conversationId: string, sessionId: string): void {
    // A read that is still under way ends in its detached record, which later snapshots don't see.
    // The next use begins at cursor 0.
    this.#records.delete(terminalSessionKey(conversationId, sessionId))
  }

  clear(): void {
    this.#records.clear()
  }

  async #refresh(
    record: OutputRecord,
    target: TerminalSessionTarget,
    sessionId: string,
    diagnostic?: TerminalReadDiagnostic,
  ): Promise<TerminalRefresh> {
    // Nothing in the record changes before this succeeds, so after a failure the next refresh asks
    // from the same cursor.
    const answer = await this.#read(target, sessionId, record.nextCursor, DEFAULT_READ_BYTES, diagnostic)
    const reconciliation = reconcileTerminalChunks(record.nextCursor, answer)
    for (const chunk of reconciliation.chunks) append(record, chunk)
    record.nextCursor = reconciliation.nextCursor
    return { output: { ...answer, nextCursor: record.nextCursor }, reconciliation }
  }

  #record(conversationId: string, sessionId: string): OutputRecord {
    const key = terminalSessionKey(conversationId, sessionId)
    const record = this.#records.get(key) ?? { chunks: [], nextCursor: 0n, retainedBytes: 0 }
    this.#records.set(key, record)
    return record
  }
}

/** Keeps each chunk once, in order. */
export function reconcileTerminalChunks(
  afterCursor: bigint,
  output: Pick<TerminalReadResult, 'chunks' | 'nextCursor'>,
): TerminalReconciliation {
  const chunks: TerminalOutputChunk[] = []
  // Asked after 5 and given 5, 6, 8, 7, this keeps 6 and 8, counts 5 as stale and 7 as out of
  // order.
  let latest = afterCursor
  let staleChunkCount = 0
  let outOfOrderChunkCount = 0
  for (const chunk of output.chunks) {
    if (chunk.cursor <= afterCursor) {
      staleChunkCount += 1
    } else if (chunk.cursor <= latest) {
      outOfOrderChunkCount += 1
    } else {
      chunks.push(chunk)
      latest = chunk.cursor
    }
  }
  return {
    chunks,
    nextCursor: output.nextCursor > latest ? output.nextCursor : latest,
    staleChunkCount,
    outOfOrderChunkCount,
    cursorRegressed: output.nextCursor < afterCursor,
  }
}

export function concatTerminalChunks(chunks: readonly TerminalOutputChunk[]): Uint8Array {
  const bytes = new Uint8Array(chunks.reduce((length, { data }) => length + data.length, 0))
  let position = 0
  for (const { data } of chunks) {
    bytes.set(data, position)
    position += data.length
  }
  return bytes
}

export function terminalSessionKey(conversationId: string, sessionId: string): string {
  // The NUL keeps "a" + "bc" apart from "ab" + "c". With an empty sessionId the key is the prefix
  // of the whole conversation, which hasDismissed relies on.
  return `${conversationId}\0${sessionId}`
}

function append(record: OutputRecord, chunk: TerminalOutputChunk): void {
  record.chunks.push(chunk)
  record.retainedBytes += chunk.data.length
  let dropped = 0
  // The oldest go first, but the newest chunk stays even if it exceeds the limit alone. With 5 and
  // 2 MiB kept and 3 MiB added, only the 5 MiB chunk goes.
  while (record.retainedBytes > MAX_RETAINED_BYTES && record.chunks.length - dropped > 1) {
    record.retainedBytes -= record.chunks[dropped]!.data.length
    dropped += 1
  }
  if (dropped > 0) record.chunks.splice(0, dropped)
}
