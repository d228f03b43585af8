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
  withoutThose(
    entries,
    (entry) => isOfQuestion(entry) && entry.approvalStatus !== 'pending' && entry.interaction?.status !== 'pending',
  ),
)

/** For panels: whatever anybody asks is answered below the conversation. */
export const withoutQuestions = oncePer((entries: readonly ConversationEntry[]) => withoutThose(entries, isOfQuestion))

function isOfQuestion({ kind }: ConversationEntry): boolean {
  return kind === 'approval' || kind === 'interaction'
}

/** The last thing in a run brings what the run has made. When that goes, the step before gets it. */
function withoutThose(
  entries: readonly ConversationEntry[],
  goes: (entry: ConversationEntry) => boolean,
): readonly ConversationEntry[] {
  const shown: ConversationEntry[] = []
  for (const entry of entries) {
    if (!goes(entry)) {
      shown.push(entry)
      continue
    }
    const { artifacts, runId } = entry
    if (artifacts.length === 0) continue
    const place = shown.findLastIndex((one) => one.runId === runId && one.participantKind === 'agent')
    if (place >= 0) shown[place] = withArtifacts(shown[place]!, artifacts)
  }
  return shown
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
