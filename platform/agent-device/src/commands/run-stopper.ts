import { RunStatus } from '@quillstead/agent-protocol/runtime'
import type { Ledger } from '../ledger/ledger.ts'
import type { RunSchedule } from '../ledger/run-schedule.ts'
import type { Runs } from '../ledger/runs.ts'
import type { RunRow } from '../ledger/tables.ts'
import type { CommandOrigin } from './command-executor.ts'

export interface RunStopper {
  stop(run: RunRow, origin: CommandOrigin): void
}

/** Ends a run at once if nobody works on it. Otherwise the agent stops first, and says what became of its calls. */
export function createRunStopper(ledger: Ledger, runs: Runs, schedule: RunSchedule): RunStopper {
  return {
    stop(run, origin) {
      if (run.status === RunStatus.CANCELLING) return
      ledger.append({ ...origin, runId: run.id }, { case: 'runCancelRequested', value: {} })
      if (schedule.isWorkedOn(run.id)) ledger.store.afterCommit(() => schedule.cancel(run.id))
      else runs.end(run, { outcome: 'cancelled' })
    },
  }
}
