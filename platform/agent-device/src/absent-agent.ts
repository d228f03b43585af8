import { ErrorCategory, ErrorCode } from '@quillstead/agent-protocol/common'
import type { RunJournal, RunWorker } from './ledger/run-journal.ts'

/** Stands where the agent will work, and says honestly that it doesn't yet. */
export function createAbsentAgent(journal: RunJournal): RunWorker {
  const error = {
    code: ErrorCode.AGENT_NOT_AVAILABLE,
    category: ErrorCategory.GENERAL,
    safeMessage: 'This version has no agent yet that could answer.',
    retryable: false,
  }
  return {
    work(runId) {
      journal.begin(runId)
      journal.end(runId, { outcome: 'failed', error })
    },
    cancel() {},
  }
}
