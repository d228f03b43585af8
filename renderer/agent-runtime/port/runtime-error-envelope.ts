/*
 * Turns a stream failure reported by the shell into an error to throw. Two cursor failures become
 * a stream error that carries a snapshot and a cursor to resume from, provided that all their
 * parts are there. Any other failure becomes a plain error with a code.
 */
import { encodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/page'
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { isJsonObject, type JsonObject, type Untested } from '@quillstead/types/json-object'
import type { LedgerPosition } from '@quillstead/types/product-record'
import { AgentRuntimeStreamError, type ProductStreamErrorDetails } from './errors.ts'
import { PRODUCT_AGENT_SCHEMA_VERSION } from './product-constants.ts'

/** Makes an error of what the shell says of a stream that has failed. Some of these say where to go on. */
export function streamErrorFrom(failure: JsonObject): Error {
  const message = String(failure.message)
  const details = recoveryDetails(failure, message)
  if (details) return new AgentRuntimeStreamError(details)
  // The runtime's code comes first, and the shell's own is used only if that is absent or empty.
  return Object.assign(new Error(message), { code: failure.runtimeCode || failure.code })
}

function recoveryDetails(failure: JsonObject, message: string): ProductStreamErrorDetails | undefined {
  // An absent code becomes the text "undefined", which matches neither code below. Lower case lets
  // "CURSOR_COMPACTED" match too.
  const code = String(failure.runtimeCode).toLowerCase()
  const { correlationId, runtimeCategory, retryable, retryAfterMs } = failure
  const { resumeCursor, snapshotId } = isJsonObject(failure.details) ? failure.details : {}
  if (code !== 'cursor_compacted' && code !== 'cursor_epoch_stale') return undefined
  const resume_cursor = cursorText(resumeCursor)
  if (!resume_cursor || typeof snapshotId !== 'string' || typeof correlationId !== 'string') return undefined
  return withoutAbsent<ProductStreamErrorDetails>({
    schema_version: PRODUCT_AGENT_SCHEMA_VERSION,
    code,
    category: typeof runtimeCategory === 'string' ? runtimeCategory.toLowerCase() : 'conflict',
    message,
    retryable: retryable === true,
    retry_after_ms: typeof retryAfterMs === 'number' ? retryAfterMs : undefined,
    correlation_id: correlationId,
    snapshot_id: snapshotId,
    resume_cursor,
  })
}

/** Nothing, if it is no place in a ledger. */
function cursorText(value: unknown): string | undefined {
  const { conversationId, homeEpoch, afterConversationSeq } = isJsonObject(value) ? value : {}
  // Numbers become text here, so an epoch of 7 is encoded as "7". If the encoder throws, the
  // caller falls back to the plain error.
  const position: Untested<LedgerPosition> = {
    conversation_id: conversationId,
    home_epoch: String(homeEpoch),
    after_conversation_seq: String(afterConversationSeq),
  }
  try {
    return encodeAgentLedgerCursor(position as LedgerPosition)
  } catch {
    return undefined
  }
}
