import { isPositiveU64, isWholeU64, type LedgerGuard, refuse, type WireId, wireId } from './primitives.ts'

/** A position of a conversation's ledger as the protocol has it. */
export interface WireLedgerCursor extends LedgerGuard {
  conversationId: WireId
}

export function decodeCursor(cursor: unknown, conversationId: string): WireLedgerCursor {
  const position = readLedgerCursor(cursor, conversationId) ?? refuse('INVALID_CURSOR')
  return { conversationId: wireId(conversationId, 'cursor conversation id'), ...position }
}

const PREFIXES = ['quillstead-ledger-v1.', 'tavel-ledger-v1.']
const MAX_CURSOR_LENGTH = 512

/** Takes only the very text that was handed out for this conversation; anything else gives null. */
export function readLedgerCursor(cursor: unknown, conversationId: string): LedgerGuard | null {
  if (typeof cursor !== 'string' || cursor.length > MAX_CURSOR_LENGTH) return null
  const prefix = PREFIXES.find((candidate) => cursor.startsWith(candidate))
  const payload = prefix === undefined ? null : readCanonicalJson(cursor.slice(prefix.length))
  if (!Array.isArray(payload) || payload.length !== 4) return null
  const [version, id, homeEpoch, afterConversationSeq] = payload as unknown[]
  if (version !== 1 || id !== conversationId || !isPositiveU64(homeEpoch) || !isWholeU64(afterConversationSeq)) {
    return null
  }
  return { homeEpoch: BigInt(homeEpoch), afterConversationSeq: BigInt(afterConversationSeq) }
}

/** Each value has one text only, so that is what tells a cursor apart from an imitation. */
function readCanonicalJson(token: string): unknown {
  try {
    const value: unknown = JSON.parse(Buffer.from(token, 'base64url').toString())
    return Buffer.from(JSON.stringify(value)).toString('base64url') === token ? value : null
  } catch {
    return null
  }
}
