/** Why a run waits. */
export type RunWaitReason =
  | 'approval'
  | 'input'
  | 'device'
  | 'retry_backoff'
  | 'delegation'
  | 'external_operation'
  | 'delegation_group'
  | 'recovery_required'
  | 'execution_recovery'
