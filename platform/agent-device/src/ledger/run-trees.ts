import { RunWaitReason } from '@quillstead/agent-protocol/run_records'
import type { Store } from '../storage/store.ts'
import type { RunRow } from './tables.ts'

/** The sub-agents that still have to do with a run, in the order in which it has begun them. */
export function openChildren(store: Store, runId: string): RunRow[] {
  return store.all<RunRow>('SELECT * FROM run WHERE parent = ? AND ended_revision IS NULL ORDER BY first_seq', runId)
}

/** Whether an automation has begun it, or the run that it works for. */
export function isUnattended(store: Store, { id, parent }: Pick<RunRow, 'id' | 'parent'>): boolean {
  if (parent === null) return store.first('SELECT 1 FROM occurrence WHERE run = ?', id) !== undefined
  return isUnattended(store, store.first<RunRow>('SELECT id, parent FROM run WHERE id = ?', parent)!)
}

/** Such a run isn't worked on, also when it has been called off meanwhile. */
export function hasWaitedForChildren({ wait_reason }: Pick<RunRow, 'wait_reason'>): boolean {
  return wait_reason === RunWaitReason.DELEGATION || wait_reason === RunWaitReason.DELEGATION_GROUP
}
