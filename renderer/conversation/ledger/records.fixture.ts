/*
 * Builds ledger records, contents and references for tests, all of them predictable. Identifiers,
 * times and cursors are derived from small numbers, so that a test can work out what a record
 * holds. Ledger numbers its records as they are made, while Contents stores bytes under an
 * identifier taken from their digest and notes which were read.
 */
import { encodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import type { ProductLedgerRecord, ProductOutputFrame } from '@quillstead/types/ledger-records'
import type { ContentRef } from '@quillstead/types/product-record'

export const CONVERSATION_ID = anId(1)
export const RUN_ID = anId(2)
export const ACTIVITY_ID = anId(5)
/**
 * Its controller isn't kept, so this signal is never aborted.
 */
export const SIGNAL = new AbortController().signal

/** The same identifier for the same number. */
export function anId(number: number): string {
  // anId(5) ends in '000000000005'. The fixed identifiers use small numbers, frames count from 900
  // and records from 1001, which keeps them apart in short ledgers.
  return `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`
}

/** A second of the same minute. */
export function timeAt(second: number): string {
  return new Date(Date.UTC(2026, 0, 1, 0, 0, second)).toISOString()
}

/** Records get the next place in the ledger, and its number as their second. */
export class Ledger {
  #sequence = 0

  /**
   * The fields come last in the record and override its defaults, for instance to give it another
   * run.
   */
  event(event_type: string, data: Record<string, unknown> = {}, fields: Partial<ProductLedgerRecord> = {}) {
    return this.#record({ kind: 'domain_event', event_type, data }, fields)
  }

  frame(fields: Partial<ProductOutputFrame>) {
    // The end offset counts UTF-8 bytes, not characters: 'é' starting at '3' ends at '5'. An end
    // given in the fields wins over this one.
    const text = fields.inline_utf8 ?? ''
    const start = fields.byte_offset_start ?? '0'
    return this.#record({
      kind: 'output_frame',
      frame_id: anId(900 + this.#sequence),
      output_id: 'output',
      channel: 'assistant_text',
      frame_index: '0',
      byte_offset_start: start,
      byte_offset_end: String(Number(start) + encoded(text).length),
      content_hash: '',
      final_for_output: false,
      ...fields,
    })
  }

  #record(payload: ProductLedgerRecord['payload'], fields: Partial<ProductLedgerRecord> = {}): ProductLedgerRecord {
    // Raised before use, so the first record has sequence 1. A frame's identifier is made before
    // that and uses the old number: a first frame is 900 in record 1001.
    const sequence = ++this.#sequence
    return {
      schema_version: 'quillstead.product.agent.v1',
      record_schema_version: '1',
      record_id: anId(1000 + sequence),
      cursor: cursorAt(sequence),
      tenant_id: anId(3),
      conversation_id: CONVERSATION_ID,
      conversation_seq: String(sequence),
      home_epoch: '1',
      activity_id: ACTIVITY_ID,
      run_id: RUN_ID,
      occurred_at: timeAt(sequence),
      committed_at: timeAt(sequence),
      correlation_id: anId(4),
      payload_hash: '',
      payload,
      ...fields,
    }
  }
}

export function cursorAt(sequence: number): string {
  return encodeAgentLedgerCursor({
    conversation_id: CONVERSATION_ID,
    home_epoch: '1',
    after_conversation_seq: String(sequence),
  })
}

/** Contents that can be referred to, and a port that reads them. */
export class Contents {
  /**
   * In the order of the requests, with repeated and failed ones included, so that tests can tell
   * what was read twice or not at all.
   */
  readonly reads: string[] = []
  readonly #bytes = new Map<string, Uint8Array>()

  refer(content: string | object, media_type = typeof content === 'string' ? 'text/plain' : 'application/json') {
    const bytes = encoded(typeof content === 'string' ? content : JSON.stringify(content))
    const sha256 = digestOf(bytes)
    // Eight hexadecimal digits give at most ten decimal ones, which fit into the twelve of anId.
    // The same bytes get the same identifier, whatever their media type.
    const content_id = anId(Number.parseInt(sha256.slice(0, 8), 16))
    this.#bytes.set(content_id, bytes)
    return { content_id, media_type, byte_length: String(bytes.length), sha256 } satisfies ContentRef
  }

  /**
   * An arrow function, so that it still finds its contents when it is handed on without the
   * object.
   */
  readonly readContent = (reference: ContentRef): Promise<Uint8Array> => {
    this.reads.push(reference.content_id)
    const bytes = this.#bytes.get(reference.content_id)
    return bytes ? Promise.resolve(bytes) : Promise.reject(new Error('no such content'))
  }
}

/** Tells contents from one another as a real digest does, but at once. */
export function digestOf(bytes: Uint8Array): string {
  // Math.imul keeps the product within 32 bits and the shift makes it unsigned. That gives eight
  // digits, repeated to the 64 that a SHA-256 has in hexadecimal.
  const sum = bytes.reduce((hash, byte) => Math.imul(hash ^ byte, 16_777_619) >>> 0, 2_166_136_261)
  return sum.toString(16).padStart(8, '0').repeat(8)
}

/** As events write it: identifiers wrapped, the digest in base64, and no length of zero. */
export function wireRef({ content_id, media_type, byte_length, sha256 }: ContentRef) {
  return {
    content_id: { value: content_id },
    media_type,
    ...(byte_length !== '0' && { byte_length }),
    sha256: { value: base64Of(sha256) },
  }
}

export function base64Of(digits: string): string {
  // Two digits make one byte: '4142' becomes 'AB' and then 'QUI='.
  return btoa(digits.replaceAll(/../g, (byte) => String.fromCharCode(Number.parseInt(byte, 16))))
}

function encoded(text: string): Uint8Array {
  return new TextEncoder().encode(text)
}
