/*
 * Builds snapshots and window replies that agree with one another, so that a test can break one
 * field at a time. The snapshot and the head cursor share conversation, epoch 4 and sequence 9,
 * and overrides go in before the checksum is taken.
 */
import { createHash } from 'node:crypto'
import { create, toBinary, type MessageInitShape } from '@bufbuild/protobuf'
import {
  ConversationProjectionSnapshotSchema,
  GetConversationProjectionWindowResponseSchema,
  type ConversationProjectionSnapshot,
} from '@quillstead/agent-protocol/runtime'
import { encode, id, TIME } from './messages.fixture.ts'

export const SNAPSHOT = {
  schemaVersion: 'quillstead.conversation-projection-snapshot.v3',
  snapshotId: id(1),
  tenantId: id(2),
  conversationId: id(3),
  homeEpoch: 4n,
  throughConversationSeq: 9n,
  createdAt: TIME,
} satisfies MessageInitShape<typeof ConversationProjectionSnapshotSchema>

export const HEAD = { conversationId: id(3), homeEpoch: 4n, afterConversationSeq: 9n }

export function checkedSnapshot(part: object = {}): ConversationProjectionSnapshot {
  return withChecksum(create(ConversationProjectionSnapshotSchema, { ...SNAPSHOT, ...part }))
}

/** As the agent runtime does it. */
export function withChecksum(snapshot: ConversationProjectionSnapshot): ConversationProjectionSnapshot {
  // A digest cannot cover itself, so the checksum is left out before encoding. The spread keeps
  // unknown fields, which are therefore hashed too.
  const bytes = toBinary(ConversationProjectionSnapshotSchema, { ...snapshot, checksum: undefined })
  const value = new Uint8Array(createHash('sha256').update(bytes).digest())
  return { ...snapshot, checksum: { $typeName: 'quillstead.agent.v1.Sha256', value } }
}

/**
 * The part comes last in the spread, so an undefined value there removes a field.
 */
export function windowReply(projection: ConversationProjectionSnapshot, part: object = {}): Uint8Array {
  const window = { projection, headCursor: HEAD, authoritySnapshotId: id(1) }
  return encode(GetConversationProjectionWindowResponseSchema, { ...window, ...part })
}
