import type { ConversationEntry } from '../../conversation/domain/entry.ts'
import type { ActivityKind } from '../../conversation/domain/snapshot.ts'
import { StableResults } from '../../conversation/domain/stable-results.ts'
import type { ModelSelection } from '../../model-connections/model-records.ts'

/** An agent that carries out what the user says in a conversation, and how it is to do that. */
export interface ExecutionParticipant extends ModelChoice {
  readonly id: string
  readonly name: string
  readonly role: string
  readonly executionScopeKey: string
  readonly activityKind: ActivityKind
  readonly capabilities: readonly string[]
  readonly active: boolean
  readonly runtimeExecutor: string
  readonly enabledToolsets: readonly string[]
  /** How far the agent may go without asking, such as "approve_for_me". */
  readonly permission: string
  readonly avatar?: string
}

export interface ModelChoice {
  readonly model: string
  readonly modelSelection?: ModelSelection
  readonly reasoningEffort?: string
  readonly modelDescriptor?: ExecutionModelDescriptor
}

/** How a model is spoken to. */
export interface ExecutionModelDescriptor {
  readonly id: string
  readonly api_format: string
  readonly runtime_owner: string
  readonly model_selection?: { readonly model_id: string }
}

/** Shows an agent's rows under the name that it has here. Rows that have it already stay the same objects. */
export function applyExecutionParticipantNames(
  entries: readonly ConversationEntry[],
  participants: readonly ExecutionParticipant[],
): readonly ConversationEntry[] {
  if (entries.length === 0 || participants.length === 0) return entries
  return namedLists.of(entries, [participants], () => {
    const byId = new Map<string, ExecutionParticipant>(participants.map((participant) => [participant.id, participant]))
    const named = entries.map((entry) => {
      const participant = entry.participantId && byId.get(entry.participantId)
      return participant && entry.participantKind !== 'user' ? withNameOf(entry, participant) : entry
    })
    return named.some((entry, index) => entry !== entries[index]) ? named : entries
  })
}

const namedLists = new StableResults<readonly ConversationEntry[], readonly ConversationEntry[]>()
const namedEntries = new StableResults<ConversationEntry, ConversationEntry>()

function withNameOf(entry: ConversationEntry, participant: ExecutionParticipant): ConversationEntry {
  const name = participant.name.trim() || entry.participantName
  const avatar = participant.avatar?.trim() || entry.participantAvatar
  const { participantNameKey, participantName, participantAvatar, participantKind, ...rest } = entry
  const isNamed = participantNameKey === undefined && participantName === name && participantAvatar === avatar
  if (isNamed && participantKind === 'agent') return entry
  return namedEntries.of(entry, [name, avatar], () => ({
    ...rest,
    participantName: name,
    participantKind: 'agent',
    ...(avatar !== undefined && { participantAvatar: avatar }),
  }))
}
