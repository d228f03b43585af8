/** Records of the agent runtime as pages get them. Values that are absent are left out, never null. */
export interface ProductRecord {
  schema_version: 'quillstead.product.agent.v1'
}

/** One immutable piece of content that the agent runtime keeps. */
export interface ContentRef {
  content_id: string
  media_type: string
  /** An unsigned 64-bit number in decimal digits, like all of them. */
  byte_length: string
  /** In lower-case hexadecimal digits. */
  sha256: string
}

/** A position in the ledger of a conversation: behind the record with that sequence. */
export interface LedgerPosition {
  conversation_id: string
  home_epoch: string
  after_conversation_seq: string
}
