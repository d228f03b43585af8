import { PermissionMode } from '@quillstead/agent-protocol/snapshot'
import type { RunSheet } from '../ledger/run-journal.ts'
import type { Leave } from '../tool-contract/leave.ts'

export type Verdict = 'run' | 'ask' | 'refuse'

/** How far a call goes. "known" is an address that the user has named, or that stands on a page of theirs. */
type Reach = Leave['reach'] | 'known'

/** What becomes of a call in the mode that the user has chosen, unless they have allowed it before. */
export function verdictOn({ features, isUnattended, chat, isShared }: Situation, reach: Reach): Verdict {
  // Members can't give leave for what isn't theirs, and nobody waits for the owner.
  if (isShared) return FOR_MEMBERS[reach]
  const { permissionMode: mode } = features
  // What somebody wants by messenger is looked at each time, also when the user has it done again.
  if (chat && mode !== PermissionMode.DENY) return 'ask'
  // The user has allowed an automation whatever is risky, since nobody is there to say "yes".
  return VERDICTS[isUnattended && mode === PermissionMode.TRUSTED ? PermissionMode.FULL_ACCESS : mode][reach]
}

type Situation = Pick<RunSheet, 'features' | 'isUnattended' | 'chat' | 'isShared'>

const everywhere = (verdict: Verdict): Record<Reach, Verdict> => ({
  outside: verdict,
  terminal: verdict,
  web: verdict,
  known: verdict,
  server: verdict,
  browser: verdict,
  computer: verdict,
  paid: verdict,
})

const FOR_MEMBERS: Record<Reach, Verdict> = { ...everywhere('refuse'), known: 'run' }

const VERDICTS: Record<PermissionMode, Record<Reach, Verdict>> = {
  [PermissionMode.UNSPECIFIED]: everywhere('ask'),
  [PermissionMode.SUPERVISED]: everywhere('ask'),
  [PermissionMode.TRUSTED]: { ...everywhere('ask'), known: 'run', browser: 'run' },
  [PermissionMode.FULL_ACCESS]: everywhere('run'),
  [PermissionMode.DENY]: everywhere('refuse'),
}
