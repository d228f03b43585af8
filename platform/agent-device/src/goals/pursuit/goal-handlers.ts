/*
 * Answers what pages ask about goals: it checks a request against the stored goal and its
 * conversation, then leaves the change to the goal store or the pursuits. Changes run in a store
 * transaction, from reading the goal to writing it, and the goal read there is the same object
 * that is changed and returned. Beginning, going on, pausing and ending go through the pursuits,
 * while a new definition is saved here. Refusals are thrown as a DeviceFailure whose code tells a
 * missing thing, a conflict, an unmet precondition and an invalid request apart.
 */
import { isUtf8 } from 'node:buffer'
import { randomUUID } from 'node:crypto'
import { create, equals } from '@bufbuild/protobuf'
import {
  type StandingGoal,
  type StandingGoalDefinition,
  StandingGoalDefinitionSchema,
  StandingGoalOrigin,
  StandingGoalPhase,
  StandingGoalPursuitStatus,
  StandingGoalRiskClass,
  StandingGoalSchema,
  StandingGoalStatus as Status,
  StandingGoalWaitKind,
} from '@quillstead/agent-protocol/standing_goal'
import { DeviceFailure } from '../../failure.ts'
import type { DeviceHandlers } from '../../handlers.ts'
import type { Ledger } from '../../ledger/ledger.ts'
import type { ConversationRow } from '../../ledger/tables/conversations.ts'
import type { GoalStore } from '../goal-store.ts'
import type { Pursuits } from './pursuit.ts'

/** What the user does with goals. Whoever has not seen the latest state of one can't change it. */
export function goalHandlers(ledger: Ledger, goals: GoalStore, pursuits: Pursuits): DeviceHandlers {
  const { store } = ledger

  function requireGoal(goalId: string): StandingGoal {
    const goal = goals.find(goalId)
    if (!goal) throw new DeviceFailure('RUNTIME_NOT_FOUND', 'This goal does not exist on this device')
    return goal
  }

  // The handlers ask for this when a goal is created or activated. Pausing, cancelling and
  // deleting don't, so an archived conversation doesn't stop them here.
  function requireConversation(id: string): ConversationRow {
    const conversation = ledger.conversation(id)
    if (!conversation) throw new DeviceFailure('RUNTIME_NOT_FOUND', 'This conversation is not on this device')
    if (conversation.archived_at !== null) refuse('This conversation has been archived')
    return conversation
  }

  // Begins a draft, or lets a goal go on that is paused or waits. An active goal whose pursuit
  // doesn't wait is refused, since it is under way already.
  function activate(goal: StandingGoal, pursuitId: string, runId: string | undefined): void {
    requireConversation(goal.conversationId)
    // An unknown run has no conversation to compare, so it fails here like a run of another
    // conversation.
    if (runId !== undefined && ledger.run(runId)?.conversation !== goal.conversationId) {
      throw new DeviceFailure('RUNTIME_NOT_FOUND', 'This work does not belong to the conversation')
    }
    const { status, pursuit } = goal
    const isWaiting = pursuit?.status === StandingGoalPursuitStatus.WAITING
    if (status === Status.DRAFT) return pursuits.start(goal, pursuitId || randomUUID(), runId)
    if (status !== Status.PAUSED && !isWaiting) refuse('Only a goal that is paused or waits can go on')
    // Going on would skip the user's answer; this wait ends through standingGoalConfirmCompletion.
    if (isWaiting && pursuit.waitBarrier?.kind === StandingGoalWaitKind.COMPLETION_CONFIRMATION) {
      refuse('This goal is reached, as soon as you confirm it')
    }
    // A new pursuit begins only under a new id. With pursuit 'p1', the ids '' and 'p1' resume it
    // and 'p2' starts another. Resuming makes no use of the run.
    if (pursuitId !== '' && pursuitId !== pursuit?.pursuitId) pursuits.start(goal, pursuitId, runId)
    else pursuits.resume(goal)
  }

  return {
    standingGoalList: ({ conversationId }) => ({ goals: goals.ofConversation(conversationId) }),

    standingGoalGet: ({ goalId }) => ({ goal: requireGoal(goalId) }),

    standingGoalCreate: ({ goalId, origin, definition, activate: isToBegin }) =>
      store.transaction(() => {
        // A page may send the same request twice. The repeat gets the goal as it is now, without
        // activating it again. This has to come before the check for an unfinished goal, or the
        // goal would conflict with itself. Once the definition has been replaced, the old one no
        // longer counts as a repeat.
        const known = goals.find(goalId)
        if (known && definition && equals(StandingGoalDefinitionSchema, definition, definitionOf(known))) {
          return { goal: known }
        }
        if (known) conflict('Another goal has been set under this id')
        if (goalId === '') invalid('The goal has no id')
        const usable = usableDefinition(definition)
        const { principal } = requireConversation(usable.conversationId)
        if (goals.unfinished(usable.conversationId)) conflict('This conversation has a goal that isn’t finished yet')
        const now = BigInt(ledger.now())
        const { $typeName: _, ...fields } = usable
        const goal = create(StandingGoalSchema, {
          ...fields,
          goalId,
          revision: 1n,
          ownerPrincipalId: principal,
          origin: origin === StandingGoalOrigin.AGENT ? origin : StandingGoalOrigin.USER,
          status: Status.DRAFT,
          progress: { phase: StandingGoalPhase.READY, phaseStartedAtUnixMs: now },
          createdAtUnixMs: now,
          updatedAtUnixMs: now,
        })
        goals.add(goal)
        // The goal is added first, because saving it later reads and updates a row that must
        // exist.
        if (isToBegin) activate(goal, '', undefined)
        return { goal }
      }),

    standingGoalReplace: ({ goalId, expectedRevision, definition }) =>
      store.transaction(() => {
        const goal = requireGoal(goalId)
        requireRevision(goal, expectedRevision)
        if (!UNFINISHED.has(goal.status)) refuse('This goal is finished')
        // The type name is left out, or Object.assign would put that of the definition over the
        // goal's own.
        const { $typeName: _, ...fields } = usableDefinition(definition)
        if (fields.conversationId !== goal.conversationId) invalid('A goal stays in its conversation')
        Object.assign(goal, fields)
        // Saving raises the revision only for another status, so a new definition has to do it
        // here. Revision 3 becomes 4, and a page that still sends 3 gets a conflict.
        goal.revision += 1n
        goals.save(goal)
        return { goal }
      }),

    standingGoalChangeStatus: (request) =>
      store.transaction(() => {
        const { goalId, expectedGoalRevision, expectedPursuitRevision, status } = request
        const goal = requireGoal(goalId)
        requireRevision(goal, expectedGoalRevision, expectedPursuitRevision)
        if (status === Status.ACTIVE) {
          // An empty run id means that there is none; passed on as it is, it would be looked up
          // and refused.
          activate(goal, request.newPursuitId, request.initialRunId || undefined)
        } else if (status === Status.PAUSED) {
          if (goal.status !== Status.ACTIVE) refuse('Only a goal that the agent works towards can be paused')
          pursuits.pause(goal)
        } else if (status === Status.CANCELLED) {
          if (!UNFINISHED.has(goal.status)) refuse('This goal is finished')
          pursuits.end(goal, status)
        } else {
          invalid('A goal can’t be put into this state')
        }
        return { goal }
      }),

    standingGoalConfirmCompletion: ({ goalId, pursuitId, expectedGoalRevision, expectedPursuitRevision }) =>
      store.transaction(() => {
        const goal = requireGoal(goalId)
        requireRevision(goal, expectedGoalRevision, expectedPursuitRevision)
        const { pursuit } = goal
        // The pursuit id has to match as well, so that a confirmation meant for an earlier pursuit
        // doesn't finish a later one.
        const isToBeConfirmed =
          pursuit?.pursuitId === pursuitId && pursuit.waitBarrier?.kind === StandingGoalWaitKind.COMPLETION_CONFIRMATION
        if (!isToBeConfirmed) refuse('This goal doesn’t wait for a confirmation')
        pursuits.end(goal, Status.ACHIEVED)
        return { goal }
      }),

    standingGoalDelete: ({ goalId, expectedRevision }) =>
      store.transaction(() => {
        const goal = requireGoal(goalId)
        requireRevision(goal, expectedRevision)
        // Ended while its row and notes still exist, since goals.save can't work on a goal that
        // has been removed.
        if (UNFINISHED.has(goal.status)) pursuits.end(goal, Status.CANCELLED)
        goals.remove(goal)
        return {}
      }),
  }
}

/**
 * Has to agree with the statuses that the goal store counts as unfinished, by which a conversation
 * has one such goal at most.
 */
const UNFINISHED: ReadonlySet<Status> = new Set([Status.DRAFT, Status.ACTIVE, Status.PAUSED])

/**
 * Picks the fields that the user defines, so that status, revision and progress don't count in the
 * comparison. A definition field that is missing here would make an exact repeat with that field
 * set look like another goal.
 */
function definitionOf(goal: StandingGoal): StandingGoalDefinition {
  const { targetAgentId, conversationId, title, objective, constraints, completion, budget } = goal
  const fields = { targetAgentId, conversationId, title, objective, constraints, completion, budget }
  return create(StandingGoalDefinitionSchema, fields)
}

/** Pages refuse a list with a goal that lacks any of it, and without a budget nothing would ever begin. */
function usableDefinition(definition: StandingGoalDefinition | undefined): StandingGoalDefinition {
  // Without a definition each of these is undefined and the check fails, which is why the result
  // can be returned as present.
  const { targetAgentId, title, objective, completion, budget } = definition ?? {}
  const words = Buffer.from(objective ?? [])
  // An objective that isn't valid UTF-8 becomes an empty text, and so fails the same test as a
  // blank one.
  const texts = [targetAgentId, title, isUtf8(words) ? words.toString() : '']
  // The type name would turn into NaN and fail the comparison, so a 1 takes its place. A missing
  // budget leaves just that 1, which passes, hence the separate check for it. A limit of 0 is
  // refused because 0 spent would already reach it.
  const limits = Object.values({ ...budget, $typeName: 1 })
  const isUsable =
    texts.every((text) => text !== undefined && text.trim() !== '') &&
    StandingGoalRiskClass[completion?.riskClass ?? 0] !== 'UNSPECIFIED' &&
    budget !== undefined &&
    limits.every((limit) => Number(limit) > 0)
  if (!isUsable) invalid('The goal is incomplete')
  return definition!
}

/**
 * The revision of the pursuit is compared only when the page sends one. If it sends one for a goal
 * without a pursuit, that is a conflict too.
 */
function requireRevision({ revision, pursuit }: StandingGoal, expected: bigint, expectedOfPursuit?: bigint): void {
  const hasSeenPursuit = expectedOfPursuit === undefined || expectedOfPursuit === pursuit?.revision
  if (revision !== expected || !hasSeenPursuit) conflict('This goal has changed in the meantime')
}

function conflict(message: string): never {
  throw new DeviceFailure('RUNTIME_CONFLICT', message)
}

function refuse(message: string): never {
  throw new DeviceFailure('RUNTIME_PRECONDITION_FAILED', message)
}

function invalid(message: string): never {
  throw new DeviceFailure('INVALID_REQUEST', message)
}
