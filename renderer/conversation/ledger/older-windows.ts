import { type ConversationReads, MAX_WINDOW_MESSAGES } from './cold-read.ts'
import type { DurableState } from './durable-state.ts'
import { assertHistoryWindow } from './projection-authority.ts'
import { AgentRuntimeProjectionIntegrityError } from './projection-errors.ts'

const MAX_ATTEMPTS = 3

/**
 * Adds older messages to what shows. Windows that bring nothing new are passed over: there are some whenever the history
 * was rewritten, since it is then read from its end again.
 */
export async function loadOlderMessages(
  state: DurableState,
  client: ConversationReads,
  limit: number,
  signal: AbortSignal,
): Promise<void> {
  const { conversationId, projection, logger } = state
  const start = performance.now()
  let superseded = 0
  let outcome
  while (outcome !== 'merged' && state.historyCursor !== undefined) {
    const { tenantId, olderCursor } = state.shown
    if (!client.getConversationProjectionWindow || !projection.mergeHistoricalSnapshot) {
      passOver(state, undefined)
      break
    }
    const revision = state.historyRevision
    const isCurrent = () => state.historyRevision === revision
    const before = state.needsRebase ? undefined : olderCursor
    const window = await client.getConversationProjectionWindow(conversationId, {
      limit: Math.min(limit, MAX_WINDOW_MESSAGES),
      signal,
      ...(before && { before }),
    })
    assertHistoryWindow(window, conversationId, tenantId)
    // The newest window may know more than what shows: what is new in it would be taken for old.
    if (!before) await state.reach(BigInt(window.projection.through_conversation_seq), signal)
    outcome = isCurrent()
      ? await projection.mergeHistoricalSnapshot(window.projection, signal, isCurrent)
      : 'superseded'
    if (outcome !== 'superseded') passOver(state, window.older_cursor)
    else if (++superseded === MAX_ATTEMPTS) {
      throw new AgentRuntimeProjectionIntegrityError(
        'Agent Runtime history changed continuously while loading an older window',
      )
    }
  }
  state.emit({ kind: 'history' })
  logger.info?.('Agent Runtime older Projection Window merged', {
    conversationId,
    durationMs: performance.now() - start,
    hasOlder: state.historyCursor !== undefined,
  })
}

/** The next window stands in front of this one. */
function passOver(state: DurableState, olderCursor: string | undefined): void {
  state.shown.olderCursor = olderCursor
  state.needsRebase = false
}
