/*
 * Turns a position in a conversation's ledger into an opaque text and back. The text is a prefix
 * followed by the base64url form of a compact JSON list that starts with a format version.
 * Decoding reverses these steps and then encodes the result again, so that each position has just
 * one accepted text per prefix. The checks in `assertCursor` therefore guard both directions.
 */
import type { LedgerCursor } from '@quillstead/agent-protocol/common'
import type { LedgerPosition } from '@quillstead/types/product-record'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { decimal, DECIMAL_U64_PATTERN, id, MAX_U64, positive, POSITIVE_DECIMAL_U64_PATTERN } from './scalars.ts'

export const AGENT_LEDGER_CURSOR_PREFIX = 'quillstead-ledger-v1.'
/** Still read, never written. */
export const LEGACY_TAVEL_AGENT_LEDGER_CURSOR_PREFIX = 'tavel-ledger-v1.'

const PREFIXES = [AGENT_LEDGER_CURSOR_PREFIX, LEGACY_TAVEL_AGENT_LEDGER_CURSOR_PREFIX]
/**
 * Part of every token and compared on reading, so a new number makes all cursors handed out before
 * unreadable.
 */
const FORMAT_VERSION = 1
/**
 * Counts the prefix too, and is checked before any decoding work is done.
 */
const MAX_CURSOR_LENGTH = 512

/** The text of a cursor that the agent runtime handed out. Only a broken reply makes it fail. */
export function encodeCursor(cursor: LedgerCursor): string {
  return cursorText(AGENT_LEDGER_CURSOR_PREFIX, {
    conversation_id: id(cursor.conversationId, 'cursor conversation_id'),
    home_epoch: positive(cursor.homeEpoch, 'cursor home_epoch'),
    after_conversation_seq: decimal(cursor.afterConversationSeq),
  })
}

export function encodeAgentLedgerCursor(position: LedgerPosition): string {
  return encodeAgentLedgerCursorWithPrefix(position, AGENT_LEDGER_CURSOR_PREFIX)
}

/**
 * Checks the position first, and `readCursor` relies on that: a decoded epoch "0" or sequence
 * "007" is refused here, not in `readToken`.
 */
export function encodeAgentLedgerCursorWithPrefix(position: LedgerPosition, prefix: string): string {
  assertCursor(position)
  return cursorText(prefix, position)
}

/** Takes only the very text that the encoder makes, under the current or the legacy prefix. */
export function decodeAgentLedgerCursor(text: string): LedgerPosition {
  const position = readCursor(text)
  if (!position) throw new Error('invalid Agent Runtime cursor')
  return position
}

/**
 * The epoch must be above 0, whereas sequence 0 is valid.
 */
export function assertCursor(position: LedgerPosition): void {
  if (!isCanonicalUuid(position.conversation_id)) throw new Error('invalid conversation id')
  assertDecimalU64(position.home_epoch, true)
  assertDecimalU64(position.after_conversation_seq, false)
}

export function assertDecimalU64(text: string, isPositive: boolean): void {
  const pattern = isPositive ? POSITIVE_DECIMAL_U64_PATTERN : DECIMAL_U64_PATTERN
  // The pattern has to come first, because BigInt alone also takes spellings such as "0x7" or " 7
  // " and throws its own SyntaxError on other text. The comparison then stops
  // 18446744073709551616, one above the largest value.
  if (!pattern.test(text) || BigInt(text) > MAX_U64) throw new Error('invalid uint64 decimal string')
}

export function bytesToBase64Url(bytes: Uint8Array): string {
  // btoa reads each character as one byte, so the bytes become characters with codes 0 to 255
  // instead of being decoded as text.
  return btoa(String.fromCharCode(...bytes))
    .replaceAll('+', '-')
    .replaceAll('/', '_')
    .replaceAll('=', '')
}

/**
 * Throws on empty text as well, since the pattern wants at least one character.
 */
export function base64UrlToBytes(text: string): Uint8Array {
  // The decoder itself also takes padding, white space and the other alphabet.
  if (!/^[A-Za-z0-9_-]+$/.test(text)) throw new Error('invalid base64url')
  // atob does without the padding, but it drops unused bits in the last character silently.
  // Callers that need one spelling per value must compare the text themselves, as `readCursor`
  // does.
  const characters = atob(text.replaceAll('-', '+').replaceAll('_', '/'))
  return Uint8Array.from(characters, (character) => character.charCodeAt(0))
}

/**
 * The order of the list is the format, and `readToken` takes it apart in the same order. Epoch and
 * sequence stay texts because a JSON number loses precision above 2^53.
 */
function cursorText(prefix: string, position: LedgerPosition): string {
  const { conversation_id, home_epoch, after_conversation_seq } = position
  const json = JSON.stringify([FORMAT_VERSION, conversation_id, home_epoch, after_conversation_seq])
  return prefix + bytesToBase64Url(new TextEncoder().encode(json))
}

function readCursor(text: string): LedgerPosition | null {
  const prefix = PREFIXES.find((candidate) => text.startsWith(candidate))
  if (!prefix || text.length > MAX_CURSOR_LENGTH) return null
  try {
    const position = readToken(text.slice(prefix.length))
    // Strict equality catches what parsing forgives, such as spaces in the JSON or `1.0` as the
    // version. The found prefix is used again, or a legacy cursor could never match.
    return encodeAgentLedgerCursorWithPrefix(position, prefix) === text ? position : null
  } catch {
    // Errors of base64, UTF-8, JSON and the position checks all end as null, which the caller
    // turns into one message.
    return null
  }
}

function readToken(token: string): LedgerPosition {
  // Without `fatal`, broken bytes would turn into replacement characters instead of an error.
  const json = new TextDecoder('utf-8', { fatal: true }).decode(base64UrlToBytes(token))
  // A payload that can't be iterated, such as null or an object, throws right here. Further
  // elements gather in `rest` and are refused below.
  const [version, conversation_id, home_epoch, after_conversation_seq, ...rest] = JSON.parse(json) as unknown[]
  if (
    version !== FORMAT_VERSION ||
    typeof conversation_id !== 'string' ||
    typeof home_epoch !== 'string' ||
    typeof after_conversation_seq !== 'string' ||
    rest.length > 0
  ) {
    throw new Error('invalid cursor payload')
  }
  return { conversation_id, home_epoch, after_conversation_seq }
}
