import type { ConversationEntry } from '../../domain/entry.ts'
import { oncePer, StableResults } from '../../domain/stable-results.ts'
import type { ConversationAttentionItem } from '../../projections/attention.ts'

/**
 * The entries that the timeline shows while the question `inDock` stands in place of the composer: all but that one.
 * The same entries give the same list.
 */
export function prepareTimelineEntries(
  entries: readonly ConversationEntry[],
  inDock?: ConversationAttentionItem,
): readonly ConversationEntry[] {
  if (!inDock) return entries
  return prepared.of(entries, [inDock.id, inDock.timelineItemId], () => {
    const index = entries.findLastIndex((entry) => isQuestion(entry, inDock))
    return index < 0 ? entries : entries.toSpliced(index, 1)
  })
}

/** What the user has answered is told by the steps that followed. */
export const withoutAnsweredQuestions = oncePer((entries: readonly ConversationEntry[]) =>
  entries.filter(({ kind, approvalStatus, interaction }) => {
    const isQuestion = kind === 'approval' || kind === 'interaction'
    return !isQuestion || approvalStatus === 'pending' || interaction?.status === 'pending'
  }),
)

const prepared = new StableResults<readonly ConversationEntry[], readonly ConversationEntry[]>()

function isQuestion(entry: ConversationEntry, { id, timelineItemId }: ConversationAttentionItem): boolean {
  const { approvalId, approvalStatus, interaction } = entry
  if (approvalStatus !== 'pending' && interaction?.status !== 'pending') return false
  return timelineItemId ? entry.id === timelineItemId : approvalId === id || interaction?.id === id
}
