import type { ConversationEntry } from '../../../domain/entry.ts'
import { ConversationId } from '../../../domain/identifiers.ts'
import type { ConversationAttention, ConversationAttentionItem } from '../../../projections/attention.ts'

/** The questions among the entries of a preview. The plan of a team has a dock of its own. */
export function previewAttention(entries: readonly ConversationEntry[]): ConversationAttention {
  const pending = entries.flatMap((entry) => questionOf(entry) ?? [])
  return { ...(pending[0] && { active: pending[0] }), pending, history: [], pendingCount: pending.length }
}

function questionOf(entry: ConversationEntry): ConversationAttentionItem | undefined {
  const { approvalId, approvalKind = 'approval', approvalResponseMode = 'decision', interaction } = entry
  const common = {
    conversationId: ConversationId('preview'),
    ownerStatus: 'pending',
    operation: { status: 'idle' },
    requestedAt: entry.occurredAt,
    title: entry.text,
    allowedActions: [],
  } as const
  if (interaction?.status === 'pending') {
    return { ...common, id: interaction.id, kind: 'selection', source: { type: 'interaction', interaction } }
  }
  if (entry.approvalStatus !== 'pending' || entry.activityKind === 'mission') return undefined
  return {
    ...common,
    id: approvalId ?? entry.id,
    kind: 'approval',
    source: {
      type: 'approval',
      approvalKind,
      responseMode: approvalResponseMode,
      choices: entry.approvalChoices,
    },
  }
}
