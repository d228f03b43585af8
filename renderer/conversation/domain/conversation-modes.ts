import type { IconName } from '../../shell/kit/icons.ts'

/** How the agent takes the user's messages from now on, until the user leaves the mode. */
export type ConversationModeId = 'goal' | 'task_discovery'

/** The user has just chosen the mode for this message, or it goes on from earlier ones. */
export type ConversationModePhase = 'selected' | 'active'

export interface ConversationModeState {
  readonly id: ConversationModeId
  readonly phase: ConversationModePhase
  readonly activatedAt: number
}

export interface ConversationModeDefinition {
  readonly id: ConversationModeId
  readonly lifetime: 'conversation'
  /** Whether the message that chooses the mode starts a goal, or is one like any other. */
  readonly submitKind: 'goal' | 'tool_guided'
  readonly icon: IconName
  readonly requiredToolsets: readonly string[]
  /** What a command carries along for the agent, by phase. `admitTurn` leaves it out, so nobody tells the agent yet. */
  readonly selectedSystemContext: string
  readonly activeSystemContext: string
}

export const CONVERSATION_MODES: Readonly<Record<ConversationModeId, ConversationModeDefinition>> = {
  goal: {
    id: 'goal',
    lifetime: 'conversation',
    submitKind: 'goal',
    icon: 'target',
    requiredToolsets: [],
    selectedSystemContext:
      'The user explicitly selected Goal mode. Start and durably pursue the stated goal until it is achieved, paused, ' +
      'cleared, or the user exits Goal mode.',
    activeSystemContext:
      'Goal mode remains active for this conversation. Treat the user message as guidance or additional context for ' +
      'the existing goal; do not replace the goal unless the user explicitly asks to change it.',
  },
  task_discovery: {
    id: 'task_discovery',
    lifetime: 'conversation',
    submitKind: 'tool_guided',
    icon: 'compass',
    requiredToolsets: ['quillstead_task_hub'],
    selectedSystemContext:
      'The user explicitly selected Task Discovery mode. Use the task_hub tools to search, inspect, compare, and ' +
      'prepare user-confirmed task changes.',
    activeSystemContext:
      'Task Discovery mode remains active. Continue the current task discovery workflow and use task_hub tools for ' +
      'task data instead of guessing or answering from general knowledge.',
  },
}

export function isConversationModeId(value: unknown): value is ConversationModeId {
  return typeof value === 'string' && Object.hasOwn(CONVERSATION_MODES, value)
}

export function isConversationModePhase(value: unknown): value is ConversationModePhase {
  return value === 'selected' || value === 'active'
}

export function conversationModeRequiredToolsets({ id }: Pick<ConversationModeState, 'id'>): readonly string[] {
  return CONVERSATION_MODES[id].requiredToolsets
}

export function turnSystemContextOf({ id, phase }: Pick<ConversationModeState, 'id' | 'phase'>): string {
  const { selectedSystemContext, activeSystemContext } = CONVERSATION_MODES[id]
  return phase === 'selected' ? selectedSystemContext : activeSystemContext
}

/** The modes that whoever carries out a conversation's turns can work in. */
export function participantModes(
  participant: { readonly active: boolean; readonly capabilities: readonly string[] } | undefined,
): ConversationModeId[] {
  if (!participant?.active) return []
  const needed: [ConversationModeId, capability: string][] = [
    ['goal', 'goal.manage'],
    ['task_discovery', 'task.discover'],
  ]
  return needed.filter(([, capability]) => participant.capabilities.includes(capability)).map(([id]) => id)
}
