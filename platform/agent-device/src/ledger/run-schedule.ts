import type { Ledger } from './ledger.ts'
import type { RunWorker } from './run-journal.ts'
import type { InteractionRow } from './tables.ts'

/** Hands runs to the agent when their time has come: one at a time of each conversation, in the order of messages. */
export interface RunSchedule {
  assign(worker: RunWorker): void
  isWorkedOn(runId: string): boolean
  /** Stops the agent on a run that it works on. */
  cancel(runId: string): void
  /** The agent has let go of the run. */
  release(runId: string): void
  close(): void
}

/** Timers can't be set for much longer, and a clock may be changed while they run. */
const LONGEST_SLEEP_MS = 60 * 60 * 1000
/** A run stays due until the agent has begun with it. */
const SHORTEST_SLEEP_MS = 20

export function createRunSchedule(ledger: Ledger, expire: (question: InteractionRow) => void): RunSchedule {
  const { store } = ledger
  const workedOn = new Set<string>()
  let worker: RunWorker | null = null
  let timer: NodeJS.Timeout | undefined

  function handOut(conversationId: string): void {
    const next = store.first<{ id: string; wake_at: number | null }>(
      'SELECT id, wake_at FROM run WHERE conversation = ? AND ended_revision IS NULL ORDER BY first_seq LIMIT 1',
      conversationId,
    )
    if (!worker || !next || next.wake_at === null || next.wake_at > ledger.now() || workedOn.has(next.id)) return
    workedOn.add(next.id)
    worker.work(next.id)
  }

  function lookAround(): void {
    for (const question of store.all<InteractionRow>(
      'SELECT * FROM interaction WHERE settled_seq IS NULL AND expires_at <= ?',
      ledger.now(),
    )) {
      expire(question)
    }
    const due = 'SELECT conversation FROM run WHERE wake_at <= ?'
    for (const { conversation } of store.all<{ conversation: string }>(due, ledger.now())) handOut(conversation)
    sleep()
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
    timer = setTimeout(lookAround, Math.min(Math.max(at - ledger.now(), SHORTEST_SLEEP_MS), LONGEST_SLEEP_MS))
  }

  ledger.onEvent((conversationId) => {
    handOut(conversationId)
    sleep()
  })

  return {
    assign(newWorker) {
      worker = newWorker
      lookAround()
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
