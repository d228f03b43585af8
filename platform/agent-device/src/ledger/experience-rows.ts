import { LearningGraphNodeState as State } from '@quillstead/agent-protocol/evolution_services'
import type { DomainEvent } from '@quillstead/agent-protocol/records'
import type { Store } from '../storage/store.ts'

/** What has come of a run that was told of an experience. What the agent has looked up by itself doesn't count as help. */
export const UseOutcome = { OPEN: 0, SUCCESS: 1, FAILURE: 2, NEITHER: 3, LOOKED_UP: 4 } as const

/** Whether some of the messages that an experience comes from still stand. */
const IS_BACKED = `EXISTS (SELECT 1 FROM experience_evidence JOIN run ON run.id = experience_evidence.run
  WHERE experience_evidence.experience = experience.number AND run.retracted_seq IS NULL)`

/** Models may hear of it. */
export const IS_KNOWN = `experience.state = ${State.ACTIVE} AND ${IS_BACKED}`
export const IS_WAITING = `experience.state = ${State.CANDIDATE} AND ${IS_BACKED}`
export const IS_SWITCHED_OFF = `experience.state = ${State.DISABLED} AND ${IS_BACKED}`

/** Experiences that a run was told count as help once it has succeeded. */
export function endUsesWithRun(store: Store, runId: string, event: DomainEvent['event']['case'], at: number): void {
  const outcome = OUTCOMES[event ?? ''] ?? UseOutcome.NEITHER
  const end = `UPDATE experience_use SET outcome = ? WHERE run = ? AND outcome = ${UseOutcome.OPEN}`
  if (store.run(end, outcome, runId) === 0 || outcome === UseOutcome.NEITHER) return
  const counter = outcome === UseOutcome.SUCCESS ? 'successes' : 'failures'
  store.run(
    `UPDATE experience SET ${counter} = ${counter} + 1
      WHERE number IN (SELECT experience FROM experience_use WHERE run = ? AND outcome = ?)`,
    runId,
    outcome,
  )
  if (outcome === UseOutcome.SUCCESS) store.run('INSERT INTO helped_run (run, ended_at) VALUES (?, ?)', runId, at)
}

const OUTCOMES: Readonly<Record<string, number>> = {
  runCompleted: UseOutcome.SUCCESS,
  runFailed: UseOutcome.FAILURE,
}
