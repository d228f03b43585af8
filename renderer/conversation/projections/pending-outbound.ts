import type { ConversationEntry, PendingOutbound } from '../domain/entry.ts'

/** Shows messages that are on their way, each before the answer to it. */
export function mergePendingOutboundEntries(
  entries: readonly ConversationEntry[],
  pending: Iterable<PendingOutbound>,
): readonly ConversationEntry[] {
  let merged = entries
  for (const message of pending) {
    if (merged.some((entry) => confirmsPendingOutbound(entry, message))) continue
    const { runId } = message.entry
    const answer = runId ? merged.findIndex((entry) => entry.participantKind !== 'user' && entry.runId === runId) : -1
    merged = merged.toSpliced(answer < 0 ? merged.length : answer, 0, message.entry)
  }
  return merged
}

/** Whether an entry is the message itself, as the agent has taken it in. */
export function confirmsPendingOutbound(entry: ConversationEntry, { entry: sent }: PendingOutbound): boolean {
  if (entry.participantKind !== 'user') return false
  const isShared = (name: 'messageId' | 'clientMessageId' | 'turnId') => !!sent[name] && sent[name] === entry[name]
  return isShared('messageId') || isShared('clientMessageId') || isShared('turnId')
}
