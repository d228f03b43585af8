import { isCanonicalUuid } from '@quillstead/types/uuid'

/** Commands whose outcome the page doesn't know yet. */
export type SharedCommandRecord = ConversationCommandRecord | PublicationRecord

interface OpenCommand {
  readonly commandId: string
  /** Of the project's context, in decimal digits. */
  readonly contextRevision: string
  readonly createdAt: number
}

export interface ConversationCommandRecord extends OpenCommand {
  readonly kind: (typeof CONVERSATION_COMMANDS)[number]
  readonly conversationId: string
  readonly canonicalCommand: Uint8Array<ArrayBuffer>
}

export interface PublicationRecord extends OpenCommand {
  readonly kind: 'publish_workspace'
  /** Of the proposal. */
  readonly requestDigest: Uint8Array<ArrayBuffer>
  /** The home has kept the files, and somebody has to look at them. */
  readonly outcome?: 'conflict'
}

const CONVERSATION_COMMANDS = [
  'create_conversation',
  'start_execution',
  'recover_execution',
  'cancel_run',
  'enqueue_control',
  'respond_interaction',
  'cancel_interaction',
  'set_conversation_title',
  'archive_conversation',
  'fork_context',
  'activate_context',
  'retract_message',
] as const

const MAX_PAYLOAD_BYTES = 256 * 1024
const DIGEST_BYTES = 32

/** The bytes by which a command is recognised. */
export function payloadOf(record: SharedCommandRecord): Uint8Array<ArrayBuffer> {
  return record.kind === 'publish_workspace' ? record.requestDigest : record.canonicalCommand
}

/** Takes over the members that a record has, with bytes of its own. */
export function copyRecord(record: SharedCommandRecord): SharedCommandRecord {
  return structuredClone(record)
}

/** Also of what was stored, whatever has become of it since. */
export function isSharedCommandRecord(record: SharedCommandRecord): boolean {
  const { commandId, contextRevision, createdAt } = record
  const isDated = Number.isSafeInteger(createdAt) && createdAt > 0
  const hasRevision = /^[1-9]\d{0,18}$/.test(contextRevision) && BigInt(contextRevision) < 2n ** 63n
  const payload = payloadOf(record)
  const hasPayload = payload instanceof Uint8Array && payload.length > 0 && payload.length <= MAX_PAYLOAD_BYTES
  return isCanonicalUuid(commandId) && isDated && hasRevision && hasPayload && hasItsMembers(record)
}

function hasItsMembers(record: SharedCommandRecord): boolean {
  if (record.kind === 'publish_workspace') {
    const isOther = 'conversationId' in record || 'canonicalCommand' in record
    const { requestDigest, outcome } = record
    return !isOther && requestDigest.length === DIGEST_BYTES && (outcome === undefined || outcome === 'conflict')
  }
  const isOther = 'requestDigest' in record || 'outcome' in record
  return !isOther && CONVERSATION_COMMANDS.includes(record.kind) && isCanonicalUuid(record.conversationId)
}
