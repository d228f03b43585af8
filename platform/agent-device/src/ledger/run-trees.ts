import { RunWaitReason } from '@quillstead/agent-protocol/run_records'
import type { Store } from '../storage/store.ts'
import type { RunRow } from './tables.ts'

/** The sub-agents that still have to do with a run, in the order in which it has begun them. */
export function openChildren(store: Store, runId: string): RunRow[] {
  return store.all<RunRow>('SELECT * FROM run WHERE parent = ? AND ended_revision IS NULL ORDER BY first_seq', runId)
}

/** Such a run isn't worked on, also when it has been called off meanwhile. */
export function hasWaitedForChildren({ wait_reason }: Pick<RunRow, 'wait_reason'>): boolean {
  return wait_reason === RunWaitReason.DELEGATION || wait_reason === RunWaitReason.DELEGATION_GROUP
}
