import { RunWaitReason } from '@quillstead/agent-protocol/run_records'
import type { Store } from '../storage/store.ts'
import type { RunRow } from './tables/conversations.ts'

/** The sub-agents that still have to do with a run, in the order in which it has begun them. */
export function openChildren(store: Store, runId: string): RunRow[] {
  return store.all<RunRow>('SELECT * FROM run WHERE parent = ? AND ended_revision IS NULL ORDER BY first_seq', runId)
}

/** The run that a sub-agent works for in the end. Any other is its own. */
export function rootOf(store: Store, run: RunRow): RunRow {
  return run.parent === null ? run : rootOf(store, store.first<RunRow>('SELECT * FROM run WHERE id = ?', run.parent)!)
}

/** The automation that has begun it, or the run that it works for. */
export function automationOf(store: Store, run: RunRow): string | undefined {
  return store.first<{ automation: string }>('SELECT automation FROM occurrence WHERE run = ?', rootOf(store, run).id)
    ?.automation
}

/** Such a run isn't worked on, also when it has been called off meanwhile. */
export function hasWaitedForChildren({ wait_reason }: Pick<RunRow, 'wait_reason'>): boolean {
  return wait_reason === RunWaitReason.DELEGATION || wait_reason === RunWaitReason.DELEGATION_GROUP
}
