/** How far the agent may go without asking, from the most careful on. */
export const AGENT_PERMISSION_MODES = ['request_approval', 'approve_for_me', 'full_access'] as const

export type AgentPermissionMode = (typeof AGENT_PERMISSION_MODES)[number]

/** The mode that a stored value names, if it names one. */
export function normalizeAgentPermissionMode(value: unknown): AgentPermissionMode | undefined {
  const wanted = typeof value === 'string' ? value.trim() : ''
  return AGENT_PERMISSION_MODES.find((mode) => mode === wanted)
}
