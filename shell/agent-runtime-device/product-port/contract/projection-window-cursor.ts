/*
 * Turns the text cursor that a page hands back into the protocol's message, and refuses whatever
 * can't be one with the single code INVALID_CURSOR.
 */
import { decodeReply } from '@quillstead/agent-protocol/codec'
import {
  type ConversationProjectionWindowCursor,
  ConversationProjectionWindowCursorSchema,
} from '@quillstead/agent-protocol/runtime'
import { refuse } from './primitives.ts'

/** Where older history goes on. Only the device reads what is inside. */
export function decodeProjectionWindowCursor(cursor: unknown): ConversationProjectionWindowCursor {
  const bytes = typeof cursor === 'string' ? Buffer.from(cursor, 'base64url') : Buffer.alloc(0)
  // Node's decoder tolerates padding and stray characters, so only text that encodes back to
  // itself passes: `YQ==` comes back as `YQ` and is refused.
  if (bytes.length === 0 || bytes.toString('base64url') !== cursor) return refuse('INVALID_CURSOR')
  try {
    return decodeReply(ConversationProjectionWindowCursorSchema, bytes)
  } catch {
    return refuse('INVALID_CURSOR')
  }
}
