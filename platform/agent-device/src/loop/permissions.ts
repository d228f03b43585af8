import { PermissionMode } from '@quillstead/agent-protocol/snapshot'
import type { Leave } from '../tools/workplace.ts'

export type Verdict = 'run' | 'ask' | 'refuse'

/** What becomes of a call in the mode that the user has chosen. What needs no leave runs in each of them. */
export function verdictOn(mode: PermissionMode, leave: Leave | null): Verdict {
  return leave ? VERDICTS[mode][leave.reach] : 'run'
}

const SUPERVISED = { outside: 'ask', terminal: 'ask', web: 'ask' } as const

const VERDICTS: Record<PermissionMode, Record<Leave['reach'], Verdict>> = {
  [PermissionMode.UNSPECIFIED]: SUPERVISED,
  [PermissionMode.SUPERVISED]: SUPERVISED,
  [PermissionMode.TRUSTED]: { outside: 'ask', terminal: 'ask', web: 'run' },
  [PermissionMode.FULL_ACCESS]: { outside: 'run', terminal: 'run', web: 'run' },
  [PermissionMode.DENY]: { outside: 'refuse', terminal: 'refuse', web: 'refuse' },
}
