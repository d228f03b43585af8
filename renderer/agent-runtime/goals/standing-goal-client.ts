/*
 * Carries out what pages want done with standing goals by sending requests to the device and
 * decoding its answers. Operations wait for the runtime to be ready before they invoke a command,
 * and changes send the revisions of the goal passed in, so callers should hold its latest state.
 * Creating is built to be repeated: it looks for an existing goal first, and again if the device
 * reports a conflict. New goals and replacements share defineGoal, which lays an edit over either
 * the defaults or the present goal.
 */
import {
  StandingGoalOrigin,
  type StandingGoalResponse,
  StandingGoalRiskClass,
  StandingGoalStatus,
} from '@quillstead/agent-protocol/standing_goal'
import { ifSet, withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import type { Untested } from '@quillstead/types/json-object'
import { translate } from '../../shell/text/translate.ts'
import type { InvokeCommand } from '../port/device-commands.ts'
import { failureCodeOf } from '../port/errors.ts'
import type { DesktopSessionRuntime } from '../readiness/session-runtime.ts'
import {
  decodeStandingGoal,
  isUnfinishedGoal,
  requiredText,
  type StandingGoal,
  type StandingGoalBudget,
  type StandingGoalCompletion,
} from './standing-goal.ts'

/** What pages do with the goals that the device keeps. Whoever changes one has to know its latest state. */
export interface StandingGoalOperations {
  standingGoalList(conversationId: string): Promise<StandingGoal[]>
  standingGoalGet(goalId: string): Promise<StandingGoal>
  /** The same draft again answers the same goal, whatever has become of it. A conversation has one at a time. */
  standingGoalEnsureDraft(draft: StandingGoalDraft): Promise<StandingGoal>
  /**
   * Goal and pursuit revisions are taken from the goal passed in, so an outdated copy sends
   * outdated expectations.
   */
  standingGoalChangeStatus(
    goal: StandingGoal,
    status: keyof typeof STATUS_CODES,
    pursuit?: NewPursuit,
  ): Promise<StandingGoal>
  /** Has the agent pursue a draft, beginning with this run. */
  standingGoalBindRun(goal: StandingGoal, runId: string): Promise<StandingGoal>
  /**
   * Only for an active high-risk goal whose pursuit is waiting; others are refused before the
   * device is asked.
   */
  standingGoalConfirmCompletion(goal: StandingGoal): Promise<StandingGoal>
  standingGoalReplace(goal: StandingGoal, edit: StandingGoalEdit): Promise<StandingGoal>
  standingGoalDelete(goal: StandingGoal): Promise<void>
}

/** What is absent has its default, or stays as it is in a goal that there is. */
export interface StandingGoalEdit extends Partial<StandingGoalCompletion> {
  /**
   * The one part that has to be given each time, even if only the budget is to change.
   */
  objective: string
  /** Without one, the objective's first line. */
  title?: string
  targetAgentId?: string
  constraints?: readonly string[]
  /**
   * Each limit stands for itself: { maxRuns: 5 } leaves the other four as they are.
   */
  budget?: Partial<StandingGoalBudget>
}

export interface StandingGoalDraft extends StandingGoalEdit {
  /** Chosen by the caller, so that a repetition makes no second goal. */
  goalId: string
  conversationId: string
  targetAgentId: string
}

export interface NewPursuit {
  /**
   * standingGoalBindRun uses the id of the run here, and later recognizes the pursuit by it.
   */
  newPursuitId: string
  /** Goes on already. */
  initialRunId?: string
  initialMessageId?: string
}

/** Means "as long as it takes". */
export const DEFAULT_STANDING_GOAL_BUDGET: Readonly<StandingGoalBudget> = {
  maxRuns: 10_000,
  maxElapsedMillis: 365 * 24 * 60 * 60 * 1000,
  maxModelTokens: Number.MAX_SAFE_INTEGER,
  maxToolInvocations: Number.MAX_SAFE_INTEGER,
  maxConsecutiveFailures: 10_000,
}

export interface StandingGoalDependencies {
  invoke: InvokeCommand
  /**
   * Just the two methods that ensureReady calls.
   */
  runtime: Pick<DesktopSessionRuntime, 'getSnapshot' | 'ensureControlPlaneReadyForRead'>
}

export function createStandingGoalOperations({ invoke, runtime }: StandingGoalDependencies): StandingGoalOperations {
  async function ensureReady(operation: string): Promise<void> {
    const { state, status } = runtime.getSnapshot()
    // An absent status doesn't count against a ready state; only an explicit false does.
    if (state === 'ready' && status?.ready !== false) return
    // The operation's name goes into the reason, so that it can be told who asked for the runtime.
    await runtime.ensureControlPlaneReadyForRead(`standing_goal_product:${operation}`)
  }

  // Takes the promise rather than its result, so that a failed command rejects unchanged and its
  // failure code can still be read by the caller.
  const goalIn = async (answer: Promise<Untested<StandingGoalResponse>>) => decodeStandingGoal((await answer).goal)

  async function list(conversationId: string): Promise<StandingGoal[]> {
    await ensureReady('list')
    const request = { conversationId: requiredText(conversationId, 'conversationId') }
    const { goals } = await invoke('agent_runtime_standing_goal_list', { request })
    return goals.map(decodeStandingGoal)
  }

  async function get(goalId: string): Promise<StandingGoal> {
    await ensureReady('get')
    return goalIn(invoke('agent_runtime_standing_goal_get', { request: { goalId: requiredText(goalId, 'goalId') } }))
  }

  async function changeStatus(
    goal: StandingGoal,
    status: keyof typeof STATUS_CODES,
    pursuit?: NewPursuit,
  ): Promise<StandingGoal> {
    await ensureReady('change_status')
    // Revisions travel as BigInt. A goal without a pursuit sends no expected pursuit revision at
    // all, and the ids of a new pursuit are added only if there is one.
    const request = {
      goalId: goal.id,
      expectedGoalRevision: BigInt(goal.revision),
      ...(goal.pursuit && { expectedPursuitRevision: BigInt(goal.pursuit.revision) }),
      ...(pursuit && idsOf(pursuit)),
      status: STATUS_CODES[status],
    }
    return goalIn(invoke('agent_runtime_standing_goal_change_status', { request }))
  }

  /** The goal that stands in the way of a new one, if it isn't the very same. */
  async function findExisting({ goalId, conversationId }: StandingGoalDraft): Promise<StandingGoal | undefined> {
    const goals = await list(conversationId)
    // The same id comes first, even if that goal is finished, so that a repeated draft gets its
    // own goal back. Were unfinished goals looked at first, repeating finished goal B while goal A
    // is open would find A and be refused.
    return goals.find(({ id }) => id === goalId) ?? goals.find(isUnfinishedGoal)
  }

  /** Somebody else has been faster, or the answer to the same request was lost. */
  async function findAfterConflict(draft: StandingGoalDraft): Promise<StandingGoal | undefined> {
    // Asks by id first, because a lost answer means that the goal exists under exactly this id.
    // Only if there is none can another goal of the conversation be the cause of the conflict.
    try {
      return await get(draft.goalId)
    } catch (error) {
      // Other failures say nothing about whether the goal exists, so they must not be taken for
      // its absence.
      if (!NOT_FOUND.has(failureCodeOf(error))) throw error
      return findExisting(draft)
    }
  }

  return {
    standingGoalList: list,
    standingGoalGet: get,
    standingGoalChangeStatus: changeStatus,

    async standingGoalEnsureDraft(draft) {
      await ensureReady('create')
      // Looking first spares a request that would fail, but can't rule out that somebody creates a
      // goal in between. The conflict handling below covers that gap.
      const existing = await findExisting(draft)
      if (existing) return requireSameGoal(existing, draft)
      const { goalId, conversationId, targetAgentId, successCriteria } = draft
      // An empty list would replace the default criterion and leave a new goal with none, so it is
      // treated as not given. A replacement doesn't do this.
      const edit = { ...draft, successCriteria: successCriteria?.length ? successCriteria : undefined }
      // newGoal is called for each draft, so the criterion is in the language that translate knows
      // at that moment and not at loading time.
      const definition = defineGoal(edit, { ...newGoal(), conversationId, targetAgentId })
      // Created without being activated: it stays a draft until a run is bound or its status is
      // changed.
      const request = {
        goalId: requiredText(goalId, 'goalId'),
        origin: StandingGoalOrigin.USER,
        definition,
        activate: false,
      }
      try {
        return await goalIn(invoke('agent_runtime_standing_goal_create', { request }))
      } catch (error) {
        // Only a conflict can mean that the goal is already there.
        if (!CONFLICT.has(failureCodeOf(error))) throw error
        const winner = await findAfterConflict(draft)
        // With nothing found to explain the conflict, the device's own error is the most that can
        // be told.
        if (!winner) throw error
        return requireSameGoal(winner, draft)
      }
    },

    // May be repeated. The pursuit has the id of the run it began with, so a goal that has moved
    // on to later runs still counts as bound to this one, and it is returned without asking the
    // device.
    async standingGoalBindRun(goal, runId) {
      // The goal may be on its next run by now, or finished.
      if (goal.pursuit?.id === runId || (goal.status === 'active' && goal.pursuit?.activeRunId === runId)) return goal
      if (goal.status !== 'draft') throw new Error(`Goal ${goal.id} cannot bind Run while ${goal.status}`)
      const id = requiredText(runId, 'runId')
      // The run's id serves as the pursuit's too, which is what the test at the top relies on.
      return changeStatus(goal, 'active', { newPursuitId: id, initialRunId: id })
    },

    async standingGoalConfirmCompletion({ id, revision, status, completion, pursuit }) {
      // Looks at the caller's copy of the goal and comes before any request. The last comparison
      // also rules out a goal without a pursuit, whose id and revision are needed below.
      if (status !== 'active' || completion.riskClass !== 'high_risk' || pursuit?.status !== 'waiting') {
        throw new Error(`Goal ${id} is not awaiting high-risk completion confirmation`)
      }
      await ensureReady('confirm_completion')
      const request = {
        goalId: id,
        pursuitId: pursuit.id,
        expectedGoalRevision: BigInt(revision),
        expectedPursuitRevision: BigInt(pursuit.revision),
      }
      return goalIn(invoke('agent_runtime_standing_goal_confirm_completion', { request }))
    },

    async standingGoalReplace(goal, edit) {
      await ensureReady('replace')
      const { id: goalId, revision } = goal
      // The goal itself serves as the current definition, so what the edit leaves out is sent as
      // it was.
      const request = { goalId, expectedRevision: BigInt(revision), definition: defineGoal(edit, goal) }
      return goalIn(invoke('agent_runtime_standing_goal_replace', { request }))
    },

    async standingGoalDelete({ id: goalId, revision }) {
      await ensureReady('delete')
      // The revision goes along so that the request names the state of the goal that the caller
      // meant to delete.
      const request = { goalId, expectedRevision: BigInt(revision) }
      await invoke('agent_runtime_standing_goal_delete', { request })
    },
  }
}

/**
 * Its keys are also the type of the status that callers may ask for. There is none for a draft, so
 * no request can turn a goal back into one.
 */
const STATUS_CODES = {
  active: StandingGoalStatus.ACTIVE,
  paused: StandingGoalStatus.PAUSED,
  cancelled: StandingGoalStatus.CANCELLED,
}
/**
 * The same failure goes by two names, and both must be known here; with one unlisted, a repeated
 * creation would end in an error instead of the existing goal.
 */
const CONFLICT: ReadonlySet<string> = new Set(['RUNTIME_CONFLICT', 'CONFLICT'])
const NOT_FOUND: ReadonlySet<string> = new Set(['RUNTIME_NOT_FOUND', 'NOT_FOUND'])
const MAX_TITLE_CHARACTERS = 120

/**
 * A new pursuit needs its own id, while those of run and message may be left out.
 */
function idsOf({ newPursuitId, initialRunId, initialMessageId }: NewPursuit): NewPursuit {
  return withoutAbsent<NewPursuit>({
    newPursuitId: requiredText(newPursuitId, 'newPursuitId'),
    initialRunId: ifSet(initialRunId, (id) => requiredText(id, 'initialRunId')),
    initialMessageId: ifSet(initialMessageId, (id) => requiredText(id, 'initialMessageId')),
  })
}

/**
 * What can be carried over from a present goal or from the defaults. Title and objective aren't
 * part of it, since defineGoal takes them from the edit alone: a replacement without a title gets
 * one from its objective, not the old one.
 */
type Definition = Pick<StandingGoal, 'conversationId' | 'targetAgentId' | 'constraints' | 'completion' | 'budget'>

/** User and agent both read the criterion. */
const newGoal = (): Omit<Definition, 'conversationId' | 'targetAgentId'> => ({
  constraints: [],
  completion: {
    riskClass: 'standard',
    successCriteria: [translate('desktop.vnext.conversation.goal.defaultCriterion', {}, DEFAULT_CRITERION)],
    evidenceRequirements: [],
    failureConditions: [],
    minimumEvidenceItems: 1,
  },
  budget: DEFAULT_STANDING_GOAL_BUDGET,
})

/** For readers of Chinese, and until the page has its texts. */
const DEFAULT_CRITERION = '目标所述结果已经完成，并可由产物、运行记录或外部状态验证。'

/** Makes the device's form of a goal, with everything that the edit leaves as it is. */
function defineGoal({ objective, title, ...edit }: StandingGoalEdit, current: Definition) {
  // Absent values are dropped before the spread, because an undefined would overwrite the current
  // value. The result also picks up other parts of the edit, such as constraints, so the
  // completion below is written out field by field. The risk class is set apart because it is sent
  // as a code.
  const { riskClass, ...completion } = { ...current.completion, ...withoutAbsent(edit) }
  // Merged limit by limit. Spreading the edit's budget as a whole would turn limits that are
  // present but undefined into gaps.
  const budget = { ...current.budget, ...(edit.budget && withoutAbsent(edit.budget)) }
  const words = requiredText(objective, 'objective')
  // Lists are copied, so the request shares none with the goal or the edit. The objective is sent
  // as UTF-8 bytes, and the three large limits as BigInt, which throws for a fraction or an
  // infinite number.
  return {
    targetAgentId: requiredText(edit.targetAgentId ?? current.targetAgentId, 'targetAgentId'),
    conversationId: requiredText(current.conversationId, 'conversationId'),
    title: titleOf(title, words),
    objective: new TextEncoder().encode(words),
    constraints: [...(edit.constraints ?? current.constraints)],
    completion: {
      riskClass: riskClass === 'high_risk' ? StandingGoalRiskClass.HIGH_RISK : StandingGoalRiskClass.STANDARD,
      successCriteria: [...completion.successCriteria],
      evidenceRequirements: [...completion.evidenceRequirements],
      failureConditions: [...completion.failureConditions],
      minimumEvidenceItems: completion.minimumEvidenceItems,
    },
    budget: {
      ...budget,
      maxElapsedMillis: BigInt(budget.maxElapsedMillis),
      maxModelTokens: BigInt(budget.maxModelTokens),
      maxToolInvocations: BigInt(budget.maxToolInvocations),
    },
  }
}

/**
 * A blank title counts as none. Titles from either source are cut to the same length.
 */
function titleOf(title: string | undefined, objective: string): string {
  // For "Ship it\r\nThen rest" this gives "Ship it".
  const [firstLine = ''] = objective.split(/\r?\n/, 1)
  // Characters of other planes count as one.
  return Array.from(title?.trim() || firstLine)
    .slice(0, MAX_TITLE_CHARACTERS)
    .join('')
}

/**
 * Decides whether a goal that was found is the answer to this draft, both before creating and
 * after a conflict.
 */
function requireSameGoal(goal: StandingGoal, draft: StandingGoalDraft): StandingGoal {
  // findExisting returns a goal with another id only if that one is unfinished, which is what the
  // message tells the user.
  if (goal.id !== draft.goalId) {
    throw new Error(`Conversation already has an unfinished Goal (${goal.id}); close it before creating another`)
  }
  // Conversation, agent and objective make up the identity. Title, constraints, criteria and
  // budget aren't compared, so a repetition that differs in them gets the stored goal as it is.
  // The draft's objective is trimmed for the comparison, lest spaces around it make a repetition
  // look like another goal.
  const isSame =
    goal.conversationId === draft.conversationId &&
    goal.targetAgentId === draft.targetAgentId &&
    goal.objective === draft.objective.trim()
  if (isSame) return goal
  throw new Error('Goal idempotency identity conflicts with a different definition')
}
