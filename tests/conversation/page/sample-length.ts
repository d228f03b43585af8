/*
 * Makes a long conversation from a short one by putting older, finished copies before the
 * original. The entries sit in one shallow ref, which `grow` replaces with a changed array to
 * imitate an answer being written.
 */
import { type ShallowRef, shallowRef } from 'vue'
import type { ConversationEntry } from '../../../renderer/conversation/domain/entry.ts'
import { RunId } from '../../../renderer/conversation/domain/identifiers.ts'

export interface LongConversation {
  readonly entries: Readonly<ShallowRef<readonly ConversationEntry[]>>
  /** The agent writes a few more words of its last answer. */
  grow(): void
}

/**
 * In seconds; `earlier` turns it into milliseconds. Three rounds back means 3,000,000 ms, or 50
 * minutes.
 */
const SECONDS_APART = 1000

/** The same conversation over and over, of which only the last one isn't at its end. */
export function lengthen(drawn: readonly ConversationEntry[], times: number): LongConversation {
  // Counts the rounds down so that the oldest copy comes first: for three times, the rounds are 2,
  // 1 and 0.
  const entries = shallowRef(Array.from({ length: times }, (_, index) => earlier(drawn, times - 1 - index)).flat())
  return {
    entries,
    grow() {
      // Entries of other kinds may follow the last message, so it is searched for from the end. At
      // least one message must exist, or reading its text fails.
      const last = entries.value.findLastIndex(({ kind }) => kind === 'message')
      const entry = entries.value[last]!
      const grown = { ...entry, text: `${entry.text} and so on`, updatedAt: entry.updatedAt + 1 }
      // A shallow ref notices only a new value, so the array is copied by `with` and not changed
      // in place.
      entries.value = entries.value.with(last, grown)
    },
  }
}

function earlier(drawn: readonly ConversationEntry[], rounds: number): readonly ConversationEntry[] {
  // The newest round is the original itself, with its ids and unfinished states untouched.
  if (rounds === 0) return drawn
  const ago = rounds * SECONDS_APART * 1000
  return drawn.map((entry): ConversationEntry => {
    const { id, runId, tool, occurredAt, updatedAt } = entry
    // Ids of entries, runs and tool calls get the round as a suffix, so that copies don't collide:
    // `request` becomes `request 2`. Runs and tools are added only where the entry has them.
    return {
      ...entry,
      id: `${id} ${rounds}`,
      status: 'completed',
      ...(runId && { runId: RunId(`${runId} ${rounds}`), runStatus: 'completed' }),
      ...(tool && { tool: { ...tool, toolCallId: `${tool.toolCallId} ${rounds}` } }),
      occurredAt: occurredAt - ago,
      updatedAt: updatedAt - ago,
    }
  })
}
