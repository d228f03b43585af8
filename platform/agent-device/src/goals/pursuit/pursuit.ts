import { create } from '@bufbuild/protobuf'
import {
  type StandingGoal,
  StandingGoalPursuitSchema,
  StandingGoalStatus as Status,
} from '@quillstead/agent-protocol/standing_goal'
import { MAX_PAUSE_MS } from '../../ledger/run-journal.ts'
import type { GoalOnItsWay, GoalStore } from '../goal-store.ts'
import { usageAt } from './budget.ts'
import { createGoalSteps, ENDS, type GoalStepsDependencies } from './goal-steps.ts'

/** Lets the agent work towards goals, one run after another, also after a restart. */
export interface Pursuits {
  /** With a run that goes on or has ended already, or else with a first step of its own. */
  start(goal: StandingGoal, pursuitId: string, runId: string | undefined): void
  /** Takes a paused goal up again, or one that waits for something. */
  resume(goal: StandingGoal): void
  /** Nothing more begins. What works comes to its end. */
  pause(goal: StandingGoal): void
  /** For good. Stops what still works. */
  end(goal: StandingGoal, status: keyof typeof ENDS): void
  /** Goes on with everything that an earlier process has begun. */
  begin(): void
  close(): void
}

export interface PursuitDependencies extends GoalStepsDependencies {
  goals: GoalStore
  /** Hears of failures that nobody waits for. */
  onUnobserved(error: unknown): void
}

const MIN_SLEEP_MS = 20
/** After a look around that has failed, since the disk is full. */
const PAUSE_AFTER_FAILURE_MS = 5000

export function createPursuits(dependencies: PursuitDependencies): Pursuits {
  const { ledger, goals, onUnobserved } = dependencies
  const { store } = ledger
  const { follow, next, takeUp, resume, pause, end } = createGoalSteps(dependencies)
  let isClosed = false
  let timer: NodeJS.Timeout | undefined

  /** All of it or nothing. */
  function change(goal: StandingGoal, action: (way: GoalOnItsWay) => void): void {
    store.transaction(() => {
      const notes = goals.notes(goal.goalId)!
      action({ goal, pursuit: goal.pursuit!, notes })
      goals.keepNotes(goal.goalId, notes)
      goals.save(goal)
    })
    sleep()
  }

  function followAll(conversationId: string): void {
    for (const goal of goals.ofConversation(conversationId)) {
      const firstRun = ledger.run(goals.notes(goal.goalId)?.firstRun ?? '')
      // A goal goes with the message that has set it.
      if (firstRun && firstRun.retracted_seq !== null) goals.remove(goal)
      else if (goal.status === Status.ACTIVE) change(goal, follow)
    }
  }

  function wakeUp(): void {
    attempt(() => {
      for (const { conversationId } of goals.active()) followAll(conversationId)
      sleep()
    })
  }

  /** A goal shall not rest for good because nothing could be written for a while. */
  function attempt(action: () => void): void {
    try {
      action()
    } catch (error) {
      clearTimeout(timer)
      timer = setTimeout(wakeUp, PAUSE_AFTER_FAILURE_MS)
      onUnobserved(error)
    }
  }

  function sleep(): void {
    clearTimeout(timer)
    const at = isClosed ? null : goals.nextWake()
    // No longer than that, since a clock may be changed meanwhile.
    if (at !== null) timer = setTimeout(wakeUp, Math.min(Math.max(at - ledger.now(), MIN_SLEEP_MS), MAX_PAUSE_MS))
  }

  ledger.onEvent((conversationId) => {
    if (!isClosed) attempt(() => followAll(conversationId))
  })

  return {
    start(goal, pursuitId, runId) {
      goal.status = Status.ACTIVE
      goal.pursuit = create(StandingGoalPursuitSchema, {
        pursuitId,
        budgetUsage: {},
        startedAtUnixMs: BigInt(ledger.now()),
      })
      const granted = usageAt(ledger.now(), { pursuit: goal.pursuit })
      store.transaction(() => {
        goals.keepNotes(goal.goalId, { firstRun: '', countedRun: '', evaluation: null, granted, done: [] })
        change(goal, (way) => (runId === undefined ? next(way) : takeUp(way, runId)))
      })
    },
    resume: (goal) => change(goal, resume),
    pause: (goal) => change(goal, pause),
    end(goal, status) {
      if (goal.pursuit) return change(goal, (way) => end(way, status))
      goal.status = status
      goal.progress!.phase = ENDS[status].phase
      goals.save(goal)
    },
    begin: wakeUp,
    close() {
      isClosed = true
      clearTimeout(timer)
    },
  }
}
