import { ParticipantKind } from '@quillstead/agent-protocol/conversation_records'
import { DEFAULT_AGENT_ID } from '@quillstead/types/default-agent'

/** How the two come into each conversation. */
export const AGENT_JOINS = {
  kind: ParticipantKind.AGENT,
  displayName: 'Quillstead',
  agentRef: { value: DEFAULT_AGENT_ID },
}

export function userJoins(principal: string) {
  return { kind: ParticipantKind.USER, displayName: 'User', principalRef: { value: principal } }
}
