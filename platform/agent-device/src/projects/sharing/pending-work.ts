/*
 * Counts and calls off the runs of a workspace that have not ended. Both start from the same
 * query, so what is counted is also what gets stopped. Calling off asks each open run to stop,
 * then follows the ledger's commits until the query finds none.
 */
import { RunStatus, ToolInvocationStatus } from '@quillstead/agent-protocol/runtime'
import type { Conversations } from '../../conversations.ts'
import type { RunRow } from '../../ledger/tables/conversations.ts'

/** What the agent still has to end in a workspace, before it begins or stops being shared. */
export interface PendingWork {
  count(workspaceId: string): PendingCounts
  /** Resolves when nothing works there any more. */
  callOff(workspaceId: string): Promise<void>
}

export interface PendingCounts {
  pendingRuns: number
  pendingAttempts: number
  pendingTools: number
  pendingModels: number
}

export function createPendingWork({ ledger, reader, stopper, store }: Conversations): PendingWork {
  function open(workspaceId: string): RunRow[] {
    const runs = `SELECT run.* FROM run JOIN conversation ON conversation.id = run.conversation
      WHERE workspace = ? AND ended_revision IS NULL ORDER BY first_seq`
    return store.all<RunRow>(runs, workspaceId)
  }

  return {
    count(workspaceId) {
      const runs = open(workspaceId)
      // A run in another status still counts as a pending run, but not as an attempt: one running
      // and one other give 2 and 1.
      const working = runs.filter(({ status }) => status === RunStatus.RUNNING || status === RunStatus.CANCELLING)
      // One number for each working run, not a sum yet: [2, 0] becomes two pending tools and one
      // pending model.
      const tools = working.map(
        (run) => reader.history(run).toolCalls.filter(({ status }) => status === ToolInvocationStatus.RUNNING).length,
      )
      return {
        pendingRuns: runs.length,
        pendingAttempts: working.length,
        pendingTools: tools.reduce((sum, count) => sum + count, 0),
        // Whatever runs without a tool waits for its model.
        pendingModels: tools.filter((count) => count === 0).length,
      }
    },

    async callOff(workspaceId) {
      for (const run of open(workspaceId)) stopper.stop(run, { conversationId: run.conversation })
      // Asking for a stop doesn't end a run, so only an empty query ends the wait.
      while (open(workspaceId).length > 0) await ledger.nextCommit(null, AbortSignal.timeout(LOOK_AGAIN_MS))
    },
  }
}

const LOOK_AGAIN_MS = 1000
