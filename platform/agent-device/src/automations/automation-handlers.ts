/*
 * Answers the device's automation requests by calling the store and the occurrences, and turns
 * their rows into protocol messages. Answers that hold a goal go through goalOf, which joins an
 * automation with its latest and its running occurrence. Rows have numbers for times and null for
 * what is missing, where messages take bigint and undefined, so the helpers at the end convert
 * between the two. Apart from the status that a page may ask for, the rules are kept by the store.
 */
import type { MessageInitShape } from '@bufbuild/protobuf'
import {
  type AutomationGoalSchema,
  AutomationGoalStatus,
  type AutomationOccurrenceSchema,
  AutomationOccurrenceStatus,
} from '@quillstead/agent-protocol/local_runtime'
import { DeviceFailure } from '../failure.ts'
import type { DeviceHandlers } from '../handlers.ts'
import type { AutomationRow, OccurrenceRow } from '../ledger/tables/automations.ts'
import type { AutomationStore } from './automation-store.ts'
import { definitionOf, type Occurrences } from './occurrences.ts'

export interface AutomationHandlerDependencies {
  automations: AutomationStore
  occurrences: Occurrences
  /** Whom the device works for. */
  owner(): string
}

/** What pages do with automations, and how the application has them run. */
export function automationHandlers(dependencies: AutomationHandlerDependencies): DeviceHandlers {
  const { automations, occurrences, owner } = dependencies

  // A claim passes the definition that its occurrence holds, so another attempt gets the same
  // words after an edit. Other callers show the current one.
  function goalOf(automation: AutomationRow, definition = automation.definition): Goal {
    // The fields move into a goal, which is another message type, so the type name of the
    // definition mustn't come along.
    const { $typeName: _, ...fields } = definitionOf({ definition })
    const latest = occurrences.latest(automation.id)
    // Looked for apart from the latest, since a newer occurrence may be queued while an older one
    // still runs.
    const running = occurrences.open(automation.id).find(({ status }) => status === AutomationOccurrenceStatus.RUNNING)
    return {
      ...fields,
      goalId: automation.id,
      revision: BigInt(automation.revision),
      ownerPrincipalId: owner(),
      status: automation.status,
      lastRunAtUnixMs: timeOf(automation.last_run_at),
      nextRunAtUnixMs: timeOf(automation.next_run_at),
      createdAtUnixMs: BigInt(automation.created_at),
      updatedAtUnixMs: BigInt(automation.updated_at),
      latestOccurrence: latest && messageOf(latest),
      runningConversationId: running?.conversation ?? undefined,
    }
  }

  return {
    automationList: () => ({ goals: automations.all().map((automation) => goalOf(automation)) }),
    automationGet: ({ goalId }) => ({ goal: goalOf(automations.require(goalId)) }),
    // Whatever isn't PAUSED starts out active, a status left unset included.
    automationCreate: ({ definition, status }) => ({
      goal: goalOf(automations.create(definition, status !== AutomationGoalStatus.PAUSED)),
    }),
    automationReplace: ({ goalId, expectedRevision, definition }) => ({
      goal: goalOf(automations.replace(goalId, definition, expectedRevision)),
    }),
    automationChangeStatus({ goalId, expectedRevision, status }) {
      // Stricter than creating: an unset status is refused here, and so is COMPLETED, which an
      // automation reaches by its runs and not by request.
      const isActive = status === AutomationGoalStatus.ACTIVE
      if (!isActive && status !== AutomationGoalStatus.PAUSED) {
        throw new DeviceFailure('INVALID_REQUEST', 'An automation can’t be put into this state')
      }
      return { goal: goalOf(automations.setActive(goalId, isActive, expectedRevision)) }
    },
    automationDelete({ goalId }) {
      automations.remove(goalId)
      return {}
    },
    automationEnqueueNow: ({ goalId }) => ({ occurrence: messageOf(automations.runNow(goalId)) }),

    automationClaimDue(request) {
      const { claims, nextDueAt } = occurrences.claimDue(request)
      // The two assertions rest on claimDue: a claimed occurrence must come with its token and its
      // own copy of the definition. The replaced run, if there is one, tells the worker what this
      // claim takes the place of.
      return {
        claims: claims.map(({ occurrence, automation, replaced }) => ({
          occurrence: {
            occurrenceId: occurrence.id,
            claimToken: occurrence.claim_token!,
            claimAttempt: occurrence.attempt,
          },
          goal: goalOf(automation, occurrence.definition!),
          replaceRunId: replaced?.run ?? undefined,
          replaceConversationId: replaced?.conversation ?? undefined,
        })),
        nextDueAtUnixMs: timeOf(nextDueAt ?? null),
      }
    },
    // The message has told already that the run has begun.
    automationAcknowledgeAdmission: () => ({}),
    automationFailClaim(request) {
      occurrences.failClaim(request)
      return {}
    },
  }
}

type Goal = MessageInitShape<typeof AutomationGoalSchema>

/**
 * Columns that are null become undefined, which leaves the field of the message unset.
 */
function messageOf(occurrence: OccurrenceRow): MessageInitShape<typeof AutomationOccurrenceSchema> {
  return {
    occurrenceId: occurrence.id,
    goalId: occurrence.automation,
    status: occurrence.status,
    scheduledAtUnixMs: BigInt(occurrence.scheduled_at),
    claimAttempt: occurrence.attempt,
    conversationId: occurrence.conversation ?? undefined,
    runId: occurrence.run ?? undefined,
    error: occurrence.error ?? undefined,
    createdAtUnixMs: BigInt(occurrence.created_at),
    updatedAtUnixMs: BigInt(occurrence.updated_at),
  }
}

/**
 * Compares with null instead of testing for truth, so that a time of 0 remains a time.
 */
function timeOf(time: number | null): bigint | undefined {
  return time === null ? undefined : BigInt(time)
}
