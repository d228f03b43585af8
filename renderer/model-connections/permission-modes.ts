import type { IconName } from '../shell/kit/icons.ts'
import { translate } from '../shell/text/translate.ts'

/** How far the agent may go without asking, from the most careful on. */
export const AGENT_PERMISSION_MODES = ['request_approval', 'approve_for_me', 'full_access'] as const

export type AgentPermissionMode = (typeof AGENT_PERMISSION_MODES)[number]

/** The mode that a stored value names, if it names one. */
export function normalizeAgentPermissionMode(value: unknown): AgentPermissionMode | undefined {
  const wanted = typeof value === 'string' ? value.trim() : ''
  return AGENT_PERMISSION_MODES.find((mode) => mode === wanted)
}

/** What the user reads of a mode. */
export function describeAgentPermissionMode(mode: AgentPermissionMode): {
  label: string
  description: string
  icon: IconName
} {
  const name = TEXTS[mode]
  return {
    label: translate(`desktop.vnext.conversation.permissionModes.${name}.label`),
    description: translate(`desktop.vnext.conversation.permissionModes.${name}.description`),
    icon: mode === 'full_access' ? 'shield-alert' : 'shield-check',
  }
}

const TEXTS = {
  request_approval: 'requestApproval',
  approve_for_me: 'approveForMe',
  full_access: 'fullAccess',
} as const satisfies Record<AgentPermissionMode, string>
