import { PermissionMode } from '@quillstead/agent-protocol/snapshot'
import type { RunSheet } from '../ledger/run-journal.ts'
import type { Leave } from '../tools/workplace.ts'

export type Verdict = 'run' | 'ask' | 'refuse'

/** What becomes of a call in the mode that the user has chosen. What needs no leave runs in each of them. */
export function verdictOn({ features, isUnattended, chat, isShared }: Situation, leave: Leave | null): Verdict {
  if (!leave) return 'run'
  // Members can't give leave for what isn't theirs, and nobody waits for the owner.
  if (isShared) return FOR_MEMBERS[leave.reach]
  const { permissionMode: mode } = features
  // What somebody wants by messenger is looked at each time, also when the user has it done again.
  if (chat && mode !== PermissionMode.DENY) return 'ask'
  // The user has allowed an automation whatever is risky, since nobody is there to say "yes".
  return VERDICTS[isUnattended && mode === PermissionMode.TRUSTED ? PermissionMode.FULL_ACCESS : mode][leave.reach]
}

type Situation = Pick<RunSheet, 'features' | 'isUnattended' | 'chat' | 'isShared'>

const everywhere = (verdict: Verdict): Record<Leave['reach'], Verdict> => ({
  outside: verdict,
  terminal: verdict,
  web: verdict,
  server: verdict,
  browser: verdict,
  computer: verdict,
})

const FOR_MEMBERS: Record<Leave['reach'], Verdict> = { ...everywhere('refuse'), web: 'run' }

const VERDICTS: Record<PermissionMode, Record<Leave['reach'], Verdict>> = {
  [PermissionMode.UNSPECIFIED]: everywhere('ask'),
  [PermissionMode.SUPERVISED]: everywhere('ask'),
  [PermissionMode.TRUSTED]: { ...everywhere('ask'), web: 'run', browser: 'run' },
  [PermissionMode.FULL_ACCESS]: everywhere('run'),
  [PermissionMode.DENY]: everywhere('refuse'),
}
