import type { Ledger } from './ledger.ts'
import { MAX_PAUSE_MS, type RunWorker } from './run-journal.ts'
import type { InteractionRow, RunRow } from './tables/conversations.ts'

/**
 * Hands runs to the agent when their time has come: of each conversation one at a time, in the order of messages, and a
 * few sub-agents of that one beside it.
 */
export interface RunSchedule {
  assign(worker: RunWorker): void
  isWorkedOn(runId: string): boolean
  /** Stops the agent on a run that it works on. */
  cancel(runId: string): void
  /** The agent has let go of the run. */
  release(runId: string): void
  close(): void
}

const MAX_SUB_AGENTS = 4

/** A run stays due until the agent has begun with it. */
const MIN_SLEEP_MS = 20
/** After a look around that has failed, since the disk is full. */
const SLEEP_AFTER_FAILURE_MS = 5000

export function createRunSchedule(
  ledger: Ledger,
  expire: (question: InteractionRow) => void,
  onUnobserved: (error: unknown) => void,
): RunSchedule {
  const { store } = ledger
  const workedOn = new Set<string>()
  let worker: RunWorker | null = null
  let timer: NodeJS.Timeout | undefined

  /** A pause that seems longer than any was begun before the clock was set back. */
  function isDue({ wake_at }: Pick<RunRow, 'wake_at'>): boolean {
    if (wake_at === null) return false
    const pause = wake_at - ledger.now()
    return pause <= 0 || pause > MAX_PAUSE_MS
  }

  function handOut(conversationId: string): void {
    if (!worker) return
    const open = store.all<OpenRun>(OPEN_RUNS, conversationId)
    const isReady = (run: OpenRun): boolean => isDue(run) && !workedOn.has(run.id)
    const subAgents = open.filter(isSubAgent)
    const room = MAX_SUB_AGENTS - subAgents.filter(({ id }) => workedOn.has(id)).length
    const first = open.find((run) => !isSubAgent(run))
    const next = [...(first && isReady(first) ? [first] : []), ...subAgents.filter(isReady).slice(0, room)]
    // All of them first, since what the agent does at once leads here again.
    for (const { id } of next) workedOn.add(id)
    for (const { id } of next) worker.work(id)
  }

  function lookAround(): void {
    for (const question of store.all<InteractionRow>(
      'SELECT * FROM interaction WHERE settled_seq IS NULL AND expires_at <= ?',
      ledger.now(),
    )) {
      expire(question)
    }
    const toWake = 'SELECT conversation, wake_at FROM run WHERE wake_at IS NOT NULL'
    for (const run of store.all<Pick<RunRow, 'conversation' | 'wake_at'>>(toWake)) {
      if (isDue(run)) handOut(run.conversation)
    }
    sleep()
  }

  function wakeUp(): void {
    try {
      lookAround()
    } catch (error) {
      onUnobserved(error)
      clearTimeout(timer)
      timer = setTimeout(wakeUp, SLEEP_AFTER_FAILURE_MS)
    }
  }

  function sleep(): void {
    clearTimeout(timer)
    if (!worker) return
    const { at } = store.first<{ at: number | null }>(
      `SELECT min(at) AS at FROM (
        SELECT min(wake_at) AS at FROM run WHERE wake_at > 0
        UNION ALL SELECT min(expires_at) FROM interaction WHERE settled_seq IS NULL)`,
    )!
    if (at === null) return
    // No longer than that, since a clock may be changed meanwhile.
    timer = setTimeout(wakeUp, Math.min(Math.max(at - ledger.now(), MIN_SLEEP_MS), MAX_PAUSE_MS))
  }

  ledger.onEvent((conversationId) => {
    handOut(conversationId)
    sleep()
  })

  return {
    assign(newWorker) {
      worker = newWorker
      wakeUp()
    },
    isWorkedOn: (runId) => workedOn.has(runId),
    cancel: (runId) => worker?.cancel(runId),
    release: (runId) => void workedOn.delete(runId),
    close() {
      worker = null
      clearTimeout(timer)
    },
  }
}

type OpenRun = Pick<RunRow, 'id' | 'kind' | 'wake_at'>

/** A message goes before the steps that the agent makes by itself, once it has come to the end of one. */
const OPEN_RUNS = `SELECT id, kind, wake_at FROM run WHERE conversation = ? AND ended_revision IS NULL
  ORDER BY attempt = 0 AND kind IN ('pursuit', 'evaluation'), first_seq`

function isSubAgent({ kind }: OpenRun): boolean {
  return kind === 'delegation'
}
