/*
 * Decodes a ledger record and returns it only if the hash it carries matches its payload and its
 * ids are well formed. The hash is taken over the payload's bytes as they were stored, so encoding
 * them again can't change it.
 */
import { hash } from 'node:crypto'
import { fromBinary } from '@bufbuild/protobuf'
import { BinaryReader } from '@bufbuild/protobuf/wire'
import { type LedgerRecord, LedgerRecordSchema } from '@quillstead/agent-protocol/records'
import { isRuntimeIdentifier } from '@quillstead/types/uuid'

/** Nothing for one that isn't what was written. */
export function soundRecord(bytes: Uint8Array): LedgerRecord | undefined {
  try {
    const record = fromBinary(LedgerRecordSchema, bytes)
    const { recordId, conversationId, participantId, runId, activityId, tenantId, committedAt, payloadHash } = record
    const isWhole =
      hash('sha256', payloadIn(bytes), 'buffer').equals(payloadHash!.value) &&
      [recordId, conversationId, participantId].every((id) => id && isRuntimeIdentifier(id.value)) &&
      [runId, activityId].every((id) => !id || isRuntimeIdentifier(id.value)) &&
      tenantId !== undefined &&
      committedAt !== undefined
    return isWhole ? record : undefined
  } catch {
    // Malformed bytes end here, and so does a record without a payloadHash, since reading its
    // value throws.
    return undefined
  }
}

const { domainEvent, outputFrame } = LedgerRecordSchema.field
const PAYLOADS = [domainEvent.number, outputFrame.number]

function payloadIn(bytes: Uint8Array): Uint8Array {
  const reader = new BinaryReader(bytes)
  // Without a payload field this ends too: reading a tag past the last byte throws, which
  // soundRecord turns into undefined.
  for (;;) {
    const [field, type] = reader.tag()
    if (PAYLOADS.includes(field)) return reader.bytes()
    reader.skip(type, field)
  }
}
