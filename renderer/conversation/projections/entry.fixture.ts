import type { ConversationEntry } from '../domain/entry.ts'
import { ParticipantId, RunId } from '../domain/identifiers.ts'

/** A finished message of the agent, unless told otherwise. */
export function anEntry(id: string, fields: Partial<ConversationEntry> = {}): ConversationEntry {
  return {
    id,
    kind: 'message',
    status: 'completed',
    text: id,
    participantId: ParticipantId('agent'),
    participantName: 'Assistant',
    participantKind: 'agent',
    runId: RunId('run'),
    approvalChoices: [],
    artifacts: [],
    occurredAt: 1,
    updatedAt: 1,
    ...fields,
  }
}

export function aQuestion(id: string, fields: Partial<ConversationEntry> = {}): ConversationEntry {
  return anEntry(id, {
    participantId: ParticipantId('user'),
    participantName: 'Mara',
    participantKind: 'user',
    ...fields,
  })
}
