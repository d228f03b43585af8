import { fromBinary, toBinary } from '@bufbuild/protobuf'
import {
  type StandingGoal,
  type StandingGoalPursuit,
  StandingGoalPursuitStatus,
  StandingGoalSchema,
  StandingGoalStatus,
} from '@quillstead/agent-protocol/standing_goal'
import type { Ledger } from '../ledger/ledger.ts'
import type { GoalRow } from '../ledger/tables/goals.ts'
import { instructionsAbout } from './goal-texts.ts'
import type { WorkDone } from './work-done.ts'

/** Goals as pages know them. Whoever changes one saves it. */
export interface GoalStore {
  /** Newest first. */
  ofConversation(conversationId: string): StandingGoal[]
  find(goalId: string): StandingGoal | undefined
  /** There is one at most. */
  unfinished(conversationId: string): StandingGoal | undefined
  /** All that the agent works towards. */
  active(): StandingGoal[]
  add(goal: StandingGoal): void
  /** Raises the revisions when the goal or its pursuit has come to another status. */
  save(goal: StandingGoal): void
  remove(goal: StandingGoal): void
  /** When the next of those goes on that wait for a certain time. */
  nextWake(): number | null
  notes(goalId: string): PursuitNotes | undefined
  keepNotes(goalId: string, notes: PursuitNotes): void
}

/** A goal that the agent works towards, or has worked towards. */
export interface GoalOnItsWay {
  goal: StandingGoal
  pursuit: StandingGoalPursuit
  notes: PursuitNotes
}

/** What no page has to know of the way to a goal. */
export interface PursuitNotes {
  /** What it has begun with. Whoever takes that back takes the goal back. */
  firstRun: string
  /** The last run that counts in the usage. */
  countedRun: string
  /** The run that judges how far the agent has come. */
  evaluation: EvaluationNotes | null
  /** The usage when the user has let the agent go on last. The budget counts from there. */
  granted: { runs: number; modelTokens: number; toolInvocations: number; at: number }
  /** Digests of what has been done already, so that it doesn't count as progress again. */
  done: readonly string[]
}

export interface EvaluationNotes {
  run: string
  work: Omit<WorkDone, 'text'>
  /** When there was no verdict for the first time. */
  failedAt: number | null
}

/** A revision says whether somebody has seen what counts. The steps on the way to a goal don't. */
export function createGoalStore({ store, now, refreshInCatalog }: Ledger): GoalStore {
  const select = (condition: string, ...values: string[]): StandingGoal[] =>
    store
      .all<GoalRow>(`SELECT * FROM goal WHERE ${condition}`, ...values)
      .map(({ state }) => fromBinary(StandingGoalSchema, state))

  /** Says what the agent is told of it. */
  function tellAgent({ conversationId }: Pick<StandingGoal, 'conversationId'>, instructions: string | null): void {
    const note = [conversationId, GOAL_NOTE]
    if (instructions === null) store.run('DELETE FROM note WHERE owner = ? AND name = ?', ...note)
    else store.run('INSERT OR REPLACE INTO note (owner, name, value) VALUES (?, ?, ?)', ...note, instructions)
  }

  return {
    ofConversation: (conversationId) =>
      select('conversation = ?', conversationId).sort((one, other) =>
        Number(other.createdAtUnixMs - one.createdAtUnixMs),
      ),
    find: (goalId) => select('id = ?', goalId)[0],
    unfinished: (conversationId) => select(`conversation = ? AND ${IS_UNFINISHED}`, conversationId)[0],
    active: () => select(`status = ${StandingGoalStatus.ACTIVE}`),

    add(goal) {
      store.run(
        'INSERT INTO goal (id, conversation, status, pursuit_status, state) VALUES (?, ?, ?, 0, ?)',
        goal.goalId,
        goal.conversationId,
        goal.status,
        toBinary(StandingGoalSchema, goal),
      )
      refreshInCatalog(goal.conversationId)
    },

    save(goal) {
      const { goalId, status, pursuit } = goal
      const before = store.first<GoalRow>('SELECT * FROM goal WHERE id = ?', goalId)!
      if (Buffer.compare(before.state, toBinary(StandingGoalSchema, goal)) === 0) return
      const hasMoved = before.status !== status
      const pursuitStatus = pursuit?.status ?? 0
      const hasPursuitMoved = before.pursuit_status !== pursuitStatus
      goal.updatedAtUnixMs = BigInt(now())
      if (hasMoved) goal.revision += 1n
      if (pursuit) {
        pursuit.updatedAtUnixMs = goal.updatedAtUnixMs
        if (hasPursuitMoved) pursuit.revision += 1n
      }
      const isWaiting = pursuitStatus === StandingGoalPursuitStatus.WAITING
      const wakeAt = isWaiting ? pursuit?.waitBarrier?.resumeNotBeforeUnixMs : undefined
      store.run(
        'UPDATE goal SET status = ?, pursuit_status = ?, wake_at = ?, state = ? WHERE id = ?',
        status,
        pursuitStatus,
        wakeAt ?? null,
        toBinary(StandingGoalSchema, goal),
        goalId,
      )
      tellAgent(goal, status === ACTIVE ? instructionsAbout(goal) : null)
      if (hasMoved || hasPursuitMoved) refreshInCatalog(goal.conversationId)
    },

    remove(goal) {
      const { goalId, conversationId } = goal
      if (goal.status === ACTIVE) tellAgent(goal, null)
      store.run('DELETE FROM note WHERE owner = ?', goalId)
      store.run('DELETE FROM goal WHERE id = ?', goalId)
      refreshInCatalog(conversationId)
    },

    nextWake: () => store.first<{ at: number | null }>('SELECT min(wake_at) AS at FROM goal')!.at,

    notes(goalId) {
      const note = store.first<{ value: string }>('SELECT value FROM note WHERE owner = ? AND name = ?', goalId, NOTES)
      return note && (JSON.parse(note.value) as PursuitNotes)
    },
    keepNotes(goalId, notes) {
      store.run(
        `INSERT INTO note (owner, name, value) VALUES (?, ?, ?)
          ON CONFLICT (owner, name) DO UPDATE SET value = excluded.value WHERE value <> excluded.value`,
        goalId,
        NOTES,
        JSON.stringify(notes),
      )
    },
  }
}

/** Of a conversation: what the agent is told of the goal that it works towards. */
export const GOAL_NOTE = 'goal'
const NOTES = 'pursuit'

const { DRAFT, ACTIVE, PAUSED } = StandingGoalStatus
const IS_UNFINISHED = `status IN (${DRAFT}, ${ACTIVE}, ${PAUSED})`
