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

/**
 * What the user has answered is told by the steps that followed. If none has, the question may bring what its run has
 * made, which the step before gets then.
 */
export const withoutAnsweredQuestions = oncePer((entries: readonly ConversationEntry[]) => {
  const shown: ConversationEntry[] = []
  for (const entry of entries) {
    if (!isAnswered(entry)) {
      shown.push(entry)
      continue
    }
    const { artifacts, runId } = entry
    if (artifacts.length === 0) continue
    const place = shown.findLastIndex((one) => one.runId === runId && one.participantKind === 'agent')
    if (place >= 0) shown[place] = withArtifacts(shown[place]!, artifacts)
  }
  return shown
})

function isAnswered({ kind, approvalStatus, interaction }: ConversationEntry): boolean {
  const isQuestion = kind === 'approval' || kind === 'interaction'
  return isQuestion && approvalStatus !== 'pending' && interaction?.status !== 'pending'
}

function withArtifacts(entry: ConversationEntry, artifacts: ConversationEntry['artifacts']): ConversationEntry {
  return delivering.of(entry, artifacts, () => ({ ...entry, artifacts: [...entry.artifacts, ...artifacts] }))
}

const delivering = new StableResults<ConversationEntry, ConversationEntry>()
const prepared = new StableResults<readonly ConversationEntry[], readonly ConversationEntry[]>()

function isQuestion(entry: ConversationEntry, { id, timelineItemId }: ConversationAttentionItem): boolean {
  const { approvalId, approvalStatus, interaction } = entry
  if (approvalStatus !== 'pending' && interaction?.status !== 'pending') return false
  return timelineItemId ? entry.id === timelineItemId : approvalId === id || interaction?.id === id
}
