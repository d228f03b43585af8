import type { RunJournal, RunWorker } from '../ledger/run-journal.ts'
import type { DeviceBootstrap, DeviceLog, ModelCredentials } from '../surroundings.ts'
import type { Tool } from '../tools/tool.ts'
import { createModelCalls } from './model-calls.ts'
import { createModelRound } from './model-round.ts'
import { foreseen, runErrorOf } from './run-errors.ts'
import { createToolWork } from './tool-work.ts'
import { createTranscript } from './transcript.ts'
import { createWorkplaces } from './workplaces.ts'

export interface AgentLoopDependencies {
  journal: RunJournal
  credentials: ModelCredentials
  tools: readonly Tool[]
  /** Where the device keeps its own things. */
  ownFolder: string
  log: DeviceLog
}

export interface AgentLoop extends RunWorker {
  /** Must come before any work. */
  update(bootstrap: Pick<DeviceBootstrap, 'workspaceRoots' | 'commandPath'>): void
  /** Stops everything, and leaves the runs as they are. */
  close(): Promise<void>
}

/** Works on runs: asks the model, does what it wants, and tells it what came of that, until it wants nothing more. */
export function createAgentLoop({ journal, credentials, tools, ownFolder, log }: AgentLoopDependencies): AgentLoop {
  const toolsByKey = new Map(tools.map((tool) => [tool.key, tool]))
  const workplaces = createWorkplaces(ownFolder)
  const transcript = createTranscript(journal, toolsByKey)
  const doToolWork = createToolWork({ journal, tools: toolsByKey, workplaces })
  const askModel = createModelRound({
    journal,
    models: createModelCalls(credentials, log),
    transcript,
    tools: toolsByKey,
    workplaces,
  })
  const working = new Map<string, { stop: AbortController; done: Promise<void> }>()
  let isClosed = false

  async function goOn(runId: string, signal: AbortSignal): Promise<void> {
    journal.begin(runId)
    for (;;) {
      const sheet = journal.read(runId)
      for (const call of sheet.toolCalls) {
        signal.throwIfAborted()
        if (call.status === 'requested' && !(await doToolWork(sheet, call, signal))) return
      }
      signal.throwIfAborted()
      if (!(await askModel(journal.read(runId), signal))) return
    }
  }

  async function work(runId: string, signal: AbortSignal): Promise<void> {
    try {
      await goOn(runId, signal)
    } catch (error) {
      if (isClosed) return
      if (signal.aborted) return journal.end(runId, { outcome: 'cancelled' })
      const failure = foreseen(error, log)
      log.info('run_failed', { code: failure.code })
      journal.end(runId, { outcome: 'failed', error: runErrorOf(failure) })
    }
  }

  return {
    update: workplaces.update,

    work(runId) {
      const stop = new AbortController()
      const done = work(runId, stop.signal).catch((error: unknown) => {
        // The ledger can't be written. The next process will mark the run as interrupted.
        foreseen(error, log)
      })
      const entry = { stop, done: done.finally(() => working.get(runId) === entry && working.delete(runId)) }
      working.set(runId, entry)
    },

    cancel: (runId) => working.get(runId)?.stop.abort(),

    async close() {
      isClosed = true
      for (const { stop } of working.values()) stop.abort()
      await Promise.all([...working.values()].map(({ done }) => done))
    },
  }
}
