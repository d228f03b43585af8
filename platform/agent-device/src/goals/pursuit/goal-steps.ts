/*
 * Carries a goal from run to run: reads how the active run stands in the ledger and then begins a
 * step, has one evaluated, waits, pauses or ends the goal. The usual path goes from next through
 * takeUp and follow to judge, then by followEvaluation to settle, which leads back to next, to a
 * wait or to the end. The goal, pursuit and notes handed in are changed in place, and the caller
 * has to save them together. follow may look at the same run many times, so the notes remember
 * which run was counted and which evaluation is open.
 */
import { randomUUID } from 'node:crypto'
import { create } from '@bufbuild/protobuf'
import { ErrorCode } from '@quillstead/agent-protocol/common'
import { RunWaitReason } from '@quillstead/agent-protocol/run_records'
import { RunStatus } from '@quillstead/agent-protocol/runtime'
import {
  type StandingGoalEvaluationRetry,
  StandingGoalEvaluationRetrySchema,
  StandingGoalEvaluationSchema,
  StandingGoalPhase as Phase,
  StandingGoalProgressSchema,
  StandingGoalPursuitStatus as PursuitStatus,
  StandingGoalRiskClass,
  StandingGoalStatus as Status,
  StandingGoalVerdict,
  StandingGoalWaitBarrierSchema,
  StandingGoalWaitKind as Wait,
} from '@quillstead/agent-protocol/standing_goal'
import { RUN_REASONS } from '@quillstead/types/run-reasons'
import type { RunStopper } from '../../commands/run-stopper.ts'
import type { ContentStore } from '../../content/content-store.ts'
import type { Ledger } from '../../ledger/ledger.ts'
import type { RunJournal } from '../../ledger/run-journal.ts'
import type { RunReader } from '../../ledger/run-reader.ts'
import { whyWorkspaceRests } from '../../ledger/shared-workspaces.ts'
import { SHOWN_RUNS } from '../../ledger/shown-runs.ts'
import type { RunRow } from '../../ledger/tables/conversations.ts'
import { type Verdict, verdictOf } from '../../loop/evaluation.ts'
import type { EvaluationNotes, GoalOnItsWay } from '../goal-store.ts'
import { nextStep, questionAbout } from '../goal-texts.ts'
import { createWorkTeller } from '../work-done.ts'
import { createUsageCounter, spentBudget, usageAt } from './budget.ts'

/** Decides after each run what comes next on the way to a goal. Whoever calls it keeps what has changed. */
export interface GoalSteps {
  /** Looks at what has become of the active run, and does what follows from that. */
  follow(way: GoalOnItsWay): void
  /** Begins another step. */
  next(way: GoalOnItsWay): void
  /** Makes a run that there is already the present step. */
  takeUp(way: GoalOnItsWay, runId: string): void
  /**
   * A goal that waits gets its next step at once, whatever time its barrier names.
   */
  resume(way: GoalOnItsWay): void
  /**
   * The active run is left to finish. An evaluation that is not running is dropped.
   */
  pause(way: GoalOnItsWay): void
  end(way: GoalOnItsWay, status: keyof typeof ENDS): void
}

export interface GoalStepsDependencies {
  ledger: Ledger
  journal: RunJournal
  reader: RunReader
  contents: ContentStore
  stopper: RunStopper
}

/** So many steps in a row that have failed or brought nothing new, and the agent asks. */
const MAX_FRUITLESS_STEPS = 3
const MINUTE_MS = 60 * 1000
/**
 * One day. The doubling in settle would pass it at nine fruitless looks, since 5 * 2 ** 9 is 2560
 * minutes.
 */
const MAX_WAIT_MINUTES = 24 * 60
/** Of what the agent has done. Circles are shorter. */
const MAX_DIGESTS = 1000

export function createGoalSteps({ ledger, journal, reader, contents, stopper }: GoalStepsDependencies): GoalSteps {
  const { store } = ledger
  const countUsage = createUsageCounter(store, reader)
  const tellWork = createWorkTeller(reader, contents)

  const now = (): bigint => BigInt(ledger.now())

  function follow(way: GoalOnItsWay): void {
    const { goal, pursuit, notes } = way
    const run = ledger.run(pursuit.activeRunId)!
    const isArchived = ledger.conversation(goal.conversationId)!.archived_at !== null
    // Whoever stops a step will say when to go on.
    if (isArchived || !isShown(run) || CALLED_OFF.has(run.status)) return pause(way)
    // A run under way just sets the phase: CONTINUING until its first attempt, EXECUTING from then
    // on. What follows below relies on the run having ended.
    if (run.ended_revision === null) return enter(way, run.attempt === 0 ? Phase.CONTINUING : Phase.EXECUTING)
    // Counted before any of the returns below, so a step uses up budget even if the goal then
    // rests or turns to a message.
    countRun(way, run)
    const rest = whyResting(way)
    if (rest !== undefined) return restFor(way, rest)
    const message = messageAfter(run)
    // A message goes before an open evaluation and before a wait. A goal that waits stays as it is
    // until its time has come, and a barrier without a time compares as Infinity, which no bigint
    // reaches.
    if (message) hear(way, message)
    else if (notes.evaluation) followEvaluation(way, run, notes.evaluation)
    else if (pursuit.status !== PursuitStatus.WAITING) judge(way, run)
    else if ((pursuit.waitBarrier!.resumeNotBeforeUnixMs ?? Infinity) <= now()) next(way)
  }

  function countRun(way: GoalOnItsWay, run: RunRow): void {
    // Later events bring the same ended run here again, and without this mark each would add it
    // once more.
    if (way.notes.countedRun === run.id) return
    way.notes.countedRun = run.id
    way.pursuit.budgetUsage!.runs += 1
    countUsage(way, run)
  }

  /** The latest thing that the user has said since. */
  function messageAfter({ conversation, first_seq }: RunRow): RunRow | undefined {
    return store.first<RunRow>(
      `${SHOWN_RUNS} AND kind = 'answer' AND first_seq > ?2 AND status <> ?3 ORDER BY first_seq DESC LIMIT 1`,
      conversation,
      first_seq,
      RunStatus.CANCELLED,
    )
  }

  /** What the agent does about a message is a step like any other, and ends all waits. */
  function hear(way: GoalOnItsWay, message: RunRow): void {
    // takeUp has to come last, because it calls follow, which would otherwise find the new run
    // with the old evaluation still beside it.
    dropEvaluation(way)
    grant(way)
    takeUp(way, message.id)
  }

  function judge(way: GoalOnItsWay, run: RunRow): void {
    const { goal, pursuit, notes } = way
    if (run.status === RunStatus.FAILED) {
      const { toolCalls, run: state } = reader.history(run)
      const { retryable, safeMessage: reason } = state.terminalFailure!.error!
      // A retryable failure waits 1 minute the first time and 8 the second (1 ** 3, 2 ** 3). The
      // third in a row asks the user, or an earlier one if the goal's budget allows fewer.
      const failures = (pursuit.budgetUsage!.consecutiveFailures += 1)
      if (failures >= mostFruitless(way)) return wait(way, { kind: Wait.USER_INPUT, reason })
      if (retryable) return wait(way, { kind: Wait.RETRY_BACKOFF, reason, minutes: failures ** 3 })
      // Another try would end in the same way.
      if (toolCalls.length === 0) return wait(way, { kind: Wait.USER_INPUT, reason })
    }
    // Completed runs come here, and so do failed ones that cannot be retried but have called
    // tools. The text goes into the question, while the rest stays in the notes until settle needs
    // it beside the verdict.
    const { text, ...work } = tellWork(ledger.run(notes.firstRun)!, new Set(notes.done))
    const objective = journal.store(questionAbout(goal, findingOf(way), text), 'text/plain')
    const evaluation = journal.admit({ kind: 'evaluation', conversationId: goal.conversationId, objective })
    notes.evaluation = { run: evaluation, work, failedAt: null }
    enter(way, Phase.EVALUATING)
  }

  function followEvaluation(way: GoalOnItsWay, run: RunRow, notes: EvaluationNotes): void {
    const evaluation = ledger.run(notes.run)!
    if (CALLED_OFF.has(evaluation.status)) return pause(way)
    if (evaluation.ended_revision === null) {
      // An evaluation in WAITING has failed and will be tried again, so its failure is shown in
      // the progress. In other states enter gets none, which clears an earlier one.
      const hasFailed = evaluation.status === RunStatus.WAITING
      return enter(way, Phase.EVALUATING, hasFailed ? retryOf(way, evaluation, notes) : undefined)
    }
    // Cleared before the verdict is acted on, or the next event would settle the same verdict
    // again. Without a verdict the run goes back to judge.
    way.notes.evaluation = null
    countUsage(way, evaluation)
    const verdict = verdictOf(journal, evaluation.id)
    if (verdict) settle(way, { run, evaluation, verdict, work: notes.work })
    else judge(way, run)
  }

  /** The page lets the user try again with what stands here. */
  function retryOf({ goal }: GoalOnItsWay, evaluation: RunRow, notes: EvaluationNotes): StandingGoalEvaluationRetry {
    const { attempt, wait_reason, wake_at, correlation } = evaluation
    const known = goal.progress!.evaluationRetry
    // The same attempt keeps its record, so lastFailedAtUnixMs does not move with each further
    // look. failedAt in the notes stays at the first failure of this evaluation.
    if (known?.attempts === attempt) return known
    const { retryFailure, recoveryErrorCode } = reader.history(evaluation).run
    notes.failedAt ??= ledger.now()
    return create(StandingGoalEvaluationRetrySchema, {
      stage: 'verdict',
      recoveryRunId: evaluation.id,
      recoveryAttempt: attempt,
      retryable: wait_reason === RunWaitReason.RETRY_BACKOFF,
      runtimeCode: ErrorCode[retryFailure?.error?.code ?? recoveryErrorCode]!.toLowerCase(),
      correlationId: correlation,
      firstFailedAtUnixMs: BigInt(notes.failedAt),
      lastFailedAtUnixMs: now(),
      retryAtUnixMs: BigInt(wake_at ?? 0),
      attempts: attempt,
    })
  }

  function settle(way: GoalOnItsWay, { run, evaluation, verdict, work }: Judgement): void {
    const { goal, pursuit, notes } = way
    const { minimumEvidenceItems, riskClass } = goal.completion!
    const usage = pursuit.budgetUsage!
    // Evidence is numbered from 1. Numbers outside the items are dropped and repeated ones count
    // once: with 3 items, [0, 2, 2, 5] leaves just 2, a single piece.
    const evidence = new Set(verdict.evidence.filter((item) => item >= 1 && item <= work.items))
    const hasNews = work.hasChanged || work.newItems.some((item) => evidence.has(item))
    notes.done = [...notes.done, ...work.digests].slice(-MAX_DIGESTS)
    // News means that something has changed or that a new item is cited; citing old items is not
    // enough. A failed run was counted in judge already, so its count is left alone here.
    if (run.status !== RunStatus.FAILED) usage.consecutiveFailures = hasNews ? 0 : usage.consecutiveFailures + 1

    // Too little evidence turns achieved into continue: with a minimum of 2 and one valid item,
    // the goal goes on. deterministic then marks that this check, and not the verdict, has
    // decided.
    const isUnproved = verdict.verdict === 'achieved' && evidence.size < minimumEvidenceItems
    const outcome = isUnproved ? 'continue' : verdict.verdict
    const reason = isUnproved ? `${verdict.summary} What is missing is proof that anybody can see.` : verdict.summary
    goal.latestEvaluation = create(StandingGoalEvaluationSchema, {
      evaluationId: evaluation.id,
      runId: run.id,
      verdict: VERDICTS[outcome],
      evidenceCount: evidence.size,
      summary: reason,
      deterministic: isUnproved,
      occurredAtUnixMs: now(),
    })
    switch (outcome) {
      case 'achieved':
        if (riskClass !== StandingGoalRiskClass.HIGH_RISK) return end(way, Status.ACHIEVED)
        return wait(way, { kind: Wait.COMPLETION_CONFIRMATION, reason })
      case 'failed':
        return end(way, Status.FAILED)
      case 'waiting': {
        if (verdict.waits_for_user) return wait(way, { kind: Wait.USER_INPUT, reason })
        // Each look that has been in vain makes the next one wait longer.
        const minutes = Math.max(verdict.look_again_in_minutes ?? 0, 5 * 2 ** usage.consecutiveFailures)
        // After 2 fruitless steps the least wait is 5 * 2 ** 2 = 20 minutes, so a verdict that
        // asks for 15 gets 20, and one that asks for 60 gets 60.
        return wait(way, { kind: Wait.EXTERNAL_DEPENDENCY, reason, minutes: Math.min(minutes, MAX_WAIT_MINUTES) })
      }
      case 'continue':
        if (usage.consecutiveFailures < mostFruitless(way)) return next(way)
        // The function keeps the reason literal. Given as a plain string, replace would read parts
        // such as $& as patterns.
        return wait(way, { kind: Wait.USER_INPUT, reason: RUN_REASONS.goalStuck.replace('{summary}', () => reason) })
    }
  }

  /** Nothing is made of what happens in a shared workspace. */
  function whyResting({ goal }: GoalOnItsWay): string | undefined {
    return whyWorkspaceRests(store, ledger.conversation(goal.conversationId)!)
  }

  function restFor(way: GoalOnItsWay, reason: string): void {
    dropEvaluation(way)
    // The same reason keeps its barrier, so further events do not give it a new correlationKey.
    if (way.pursuit.waitBarrier?.reason !== reason) wait(way, { kind: Wait.USER_INPUT, reason })
  }

  function next(way: GoalOnItsWay): void {
    const reason = whyResting(way) ?? spentBudget(ledger.now(), way)
    if (reason) return wait(way, { kind: Wait.USER_INPUT, reason })
    const objective = journal.store(nextStep(findingOf(way)), 'text/plain')
    takeUp(way, journal.admit({ kind: 'pursuit', conversationId: way.goal.conversationId, objective }))
  }

  /** What is known of the last step. */
  function findingOf({ goal, pursuit }: GoalOnItsWay): string {
    // A failure of the last run goes before the latest summary. That summary is used only while
    // the run it judged is still shown.
    const last = ledger.run(pursuit.activeRunId)
    if (last?.status === RunStatus.FAILED) {
      return `It broke off: ${reader.history(last).run.terminalFailure!.error!.safeMessage}`
    }
    const judged = ledger.run(goal.latestEvaluation?.runId ?? '')
    return judged && isShown(judged) ? goal.latestEvaluation!.summary : ''
  }

  function takeUp(way: GoalOnItsWay, runId: string): void {
    const { goal, pursuit, notes } = way
    notes.firstRun ||= runId
    Object.assign(pursuit, { activeRunId: runId, status: PursuitStatus.RUNNING, waitBarrier: undefined })
    // runs holds the steps counted so far, so the present one is runs + 1. follow then deals at
    // once with a run that has ended already.
    goal.progress!.runNumber = pursuit.budgetUsage!.runs + 1
    follow(way)
  }

  // Without minutes the barrier gets no time, and the goal goes on by a message or by resume.
  function wait(way: GoalOnItsWay, { kind, reason, minutes }: Reason): void {
    way.pursuit.status = PursuitStatus.WAITING
    way.pursuit.waitBarrier = create(StandingGoalWaitBarrierSchema, {
      kind,
      correlationKey: randomUUID(),
      reason,
      resumeNotBeforeUnixMs: minutes === undefined ? undefined : now() + BigInt(minutes * MINUTE_MS),
    })
    enter(way, Phase.WAITING)
  }

  function pause(way: GoalOnItsWay): void {
    const { goal, pursuit, notes } = way
    goal.status = Status.PAUSED
    Object.assign(pursuit, { status: PursuitStatus.PAUSED, waitBarrier: undefined })
    // A running evaluation stays in the notes, where resume finds its verdict. After one that is
    // dropped, resume has a completed step judged anew.
    if (notes.evaluation && ledger.run(notes.evaluation.run)!.status !== RunStatus.RUNNING) dropEvaluation(way)
    enter(way, Phase.PAUSED)
  }

  function resume(way: GoalOnItsWay): void {
    const { goal, pursuit, notes } = way
    const run = ledger.run(pursuit.activeRunId)!
    // Has to be read before the status is overwritten below.
    const hasWaited = pursuit.status === PursuitStatus.WAITING
    const isSettled = notes.evaluation === null && SETTLED.has(run.status)
    goal.status = Status.ACTIVE
    pursuit.status = PursuitStatus.RUNNING
    // next replaces activeRunId, so a run that ended during the pause must be counted now, and
    // before grant takes its snapshot of the usage.
    if (isSettled) countRun(way, run)
    grant(way)
    // follow would pause the goal again over a run that was called off or is not shown, so such a
    // goal gets a new step.
    if (hasWaited || isSettled || !isShown(run)) next(way)
    else follow(way)
  }

  /** The user has let the agent go on. */
  function grant(way: GoalOnItsWay): void {
    way.pursuit.budgetUsage!.consecutiveFailures = 0
    way.notes.granted = usageAt(ledger.now(), way)
  }

  function end(way: GoalOnItsWay, status: keyof typeof ENDS): void {
    const { goal, pursuit } = way
    goal.status = status
    const completedAtUnixMs = now()
    Object.assign(pursuit, { status: ENDS[status].pursuit, waitBarrier: undefined, completedAtUnixMs })
    enter(way, ENDS[status].phase)
    dropEvaluation(way)
    stop(pursuit.activeRunId)
  }

  function dropEvaluation({ notes }: GoalOnItsWay): void {
    const { evaluation } = notes
    notes.evaluation = null
    if (evaluation) stop(evaluation.run)
  }

  function stop(runId: string): void {
    const run = ledger.run(runId)!
    if (run.ended_revision === null) stopper.stop(run, { conversationId: run.conversation })
  }

  function enter({ goal, pursuit }: GoalOnItsWay, phase: Phase, evaluationRetry?: StandingGoalEvaluationRetry): void {
    const { phase: before, phaseStartedAtUnixMs: since, runNumber } = goal.progress!
    // Measured from the start of the pursuit, so waits and pauses are included.
    if (before !== phase) pursuit.budgetUsage!.elapsedMillis = now() - pursuit.startedAtUnixMs
    const phaseStartedAtUnixMs = before === phase ? since : now()
    // Built anew each time, so an evaluationRetry that is not passed in disappears, while entering
    // the same phase again keeps its start.
    goal.progress = create(StandingGoalProgressSchema, { phase, runNumber, phaseStartedAtUnixMs, evaluationRetry })
  }

  function isShown({ id, conversation }: RunRow): boolean {
    return store.first(`${SHOWN_RUNS} AND id = ?2`, conversation, id) !== undefined
  }

  return { follow, next, takeUp, resume, pause, end }
}

interface Reason {
  kind: Wait
  /** The user reads it. */
  reason: string
  /** When the agent goes on by itself. */
  minutes?: number
}

interface Judgement {
  run: RunRow
  evaluation: RunRow
  verdict: Verdict
  work: EvaluationNotes['work']
}

/**
 * A goal without a pursuit can be ended too, and then just the phase is taken from here.
 */
export const ENDS = {
  [Status.ACHIEVED]: { pursuit: PursuitStatus.ACHIEVED, phase: Phase.ACHIEVED },
  [Status.FAILED]: { pursuit: PursuitStatus.FAILED, phase: Phase.FAILED },
  [Status.CANCELLED]: { pursuit: PursuitStatus.CANCELLED, phase: Phase.CANCELLED },
}

const VERDICTS: Record<Verdict['verdict'], StandingGoalVerdict> = {
  continue: StandingGoalVerdict.CONTINUE,
  waiting: StandingGoalVerdict.WAITING,
  achieved: StandingGoalVerdict.ACHIEVED,
  failed: StandingGoalVerdict.FAILED,
}

/**
 * With CANCELLING in the set, a goal pauses as soon as its step is asked to stop, without waiting
 * for the run to end.
 */
const CALLED_OFF: ReadonlySet<RunStatus> = new Set([RunStatus.CANCELLING, RunStatus.CANCELLED])

/** Nothing is to be judged any more after such a run. */
const SETTLED: ReadonlySet<RunStatus> = new Set([RunStatus.FAILED, ...CALLED_OFF])

/**
 * The goal's own limit can lower MAX_FRUITLESS_STEPS but not raise it: 2 stays 2, and 5 becomes 3.
 */
function mostFruitless({ goal }: GoalOnItsWay): number {
  return Math.min(MAX_FRUITLESS_STEPS, goal.budget!.maxConsecutiveFailures)
}
