import { RunWaitReason } from '@quillstead/agent-protocol/run_records'
import type { RunWaitReason as WaitReason } from '@quillstead/types/run-records'
import { invalid } from './scalars.ts'

/** Two values share a word, and a wait for the budget has none. */
const WAIT_REASONS = new Map<RunWaitReason, WaitReason | undefined>([
  [RunWaitReason.UNSPECIFIED, undefined],
  [RunWaitReason.APPROVAL, 'approval'],
  [RunWaitReason.INPUT, 'input'],
  [RunWaitReason.DEVICE, 'device'],
  [RunWaitReason.RETRY_BACKOFF, 'retry_backoff'],
  [RunWaitReason.BUDGET, undefined],
  [RunWaitReason.DELEGATION, 'delegation'],
  [RunWaitReason.EXTERNAL_OPERATION, 'external_operation'],
  [RunWaitReason.DELEGATION_GROUP, 'delegation_group'],
  [RunWaitReason.DELEGATION_COMPLETIONS, 'delegation'],
  [RunWaitReason.RECOVERY_REQUIRED, 'recovery_required'],
  [RunWaitReason.EXECUTION_RECOVERY, 'execution_recovery'],
])

export function waitReason(value: RunWaitReason): WaitReason | undefined {
  return WAIT_REASONS.has(value) ? WAIT_REASONS.get(value) : invalid('run wait reason')
}
