/*
 * Whenever the time of the newest entry or the number of rows changes, one sample of the list goes
 * to the diagnostics. Without diagnostics nothing is watched.
 */
import { nextTick, watch } from 'vue'
import { useConversationUiContext } from '../../../shell/state/conversation-ui-context.ts'
import type { ConversationEntry } from '../../domain/entry.ts'

export interface TimelineCommitOptions {
  conversationId(): string
  entries(): readonly ConversationEntry[]
  totalRows(): number
  rowElements: ReadonlyMap<string, HTMLElement>
}

/** Tells the diagnostics how changes of the conversation have come to the screen. */
export function useTimelineCommitSamples(options: TimelineCommitOptions): void {
  const { diagnostics } = useConversationUiContext()
  if (!diagnostics) return
  let sequence = 0
  watch(
    () => [options.entries().at(-1)?.updatedAt ?? 0, options.totalRows()] as const,
    async ([latestUpdatedAt, totalRows]) => {
      const { runId } = options.entries().at(-1) ?? {}
      const sample = { runId, sequence: ++sequence, latestUpdatedAt, totalRows, domRows: options.rowElements.size }
      // Everything in the sample is read before this wait, so a change that comes meanwhile can't
      // alter it. Only the conversation id is read afterwards.
      await nextTick()
      diagnostics.recordTimelineCommit({ conversationId: options.conversationId(), ...sample })
    },
    { flush: 'post' },
  )
}
