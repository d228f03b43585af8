import { RunStatus } from '@quillstead/agent-protocol/runtime'
import type { EntryOrigin } from '../ledger/entry-place.ts'
import type { Ledger } from '../ledger/ledger.ts'
import type { RunSchedule } from '../ledger/run-schedule.ts'
import { openChildren } from '../ledger/run-trees.ts'
import type { Runs } from '../ledger/runs.ts'
import type { RunRow } from '../ledger/tables/conversations.ts'

export interface RunStopper {
  /** With all its sub-agents. */
  stop(run: RunRow, origin: EntryOrigin): void
}

/** Ends a run at once if nobody works on it. Otherwise the agent stops first, and says what became of its calls. */
export function createRunStopper(ledger: Ledger, runs: Runs, schedule: RunSchedule): RunStopper {
  const { store } = ledger

  const stopper: RunStopper = {
    stop({ id }, origin) {
      const run = ledger.run(id)!
      // One may have ended with another.
      if (run.ended_revision !== null || run.status === RunStatus.CANCELLING) return
      ledger.append({ ...origin, runId: id }, { case: 'runCancelRequested', value: {} })
      const children = openChildren(store, id)
      for (const child of children) stopper.stop(child, origin)
      if (schedule.isWorkedOn(id)) store.afterCommit(() => schedule.cancel(id))
      // A run that waits for others ends with the last of them.
      else if (children.length === 0) runs.end(run, { outcome: 'cancelled' })
    },
  }
  return stopper
}
