/*
 * Translates between the job that the page edits and the goal definition that the device stores.
 * On the way out, the user's input is laid over the previous definition or the defaults, encoded,
 * and then run through the decoder as a check before it is returned. On the way back, a decoded
 * goal becomes a job that also carries its definition, so that the next edit can hand it in as the
 * previous one. The word tables and schedule functions come in pairs, one for either direction,
 * and must be changed together.
 */
import type { AutomationJobSchedule } from '@quillstead/types/interaction-documents'
import { systemTimeZone } from '../../shell/text/schedule-text.ts'
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { decodeAutomationDefinition } from './automation-decoders.ts'
import {
  type AutomationGoal,
  type AutomationGoalDefinition,
  type AutomationJob,
  type AutomationJobInput,
  AutomationProtocolError,
  type AutomationRunStatus,
  type AutomationSchedule,
  instructionOf,
  numberOf,
  type Word,
} from './automation-records.ts'
import { AutomationTextBudget, MAX_OBJECTIVE_BYTES } from './automation-text-budget.ts'

/** Makes the device's form of a definition, which passes all rules of the way back. */
export function encodeAutomationDefinition(definition: AutomationGoalDefinition): object {
  const { objective, schedule, execution, retry } = definition
  // Words become the protocol's numbers and decimal strings become bigints, the forms that the
  // decoder expects. The objective goes out as UTF-8 bytes, after its text has passed the size
  // limit.
  const message = withoutAbsent({
    targetAgentId: definition.targetAgentId,
    name: definition.name,
    description: definition.description,
    objective: new TextEncoder().encode(new AutomationTextBudget().text(objective, MAX_OBJECTIVE_BYTES)),
    constraints: [...definition.constraints],
    successMetrics: [...definition.successMetrics],
    priority: numberOf('priority', definition.priority),
    schedule: { schedule: encodeSchedule(schedule) },
    execution: withoutAbsent({
      requestedModelClass: execution.requestedModelClass,
      workspaceId: execution.workspaceId,
      workdir: execution.workdir,
      conversationId: execution.conversationId,
      sessionTarget: numberOf('sessionTarget', execution.sessionTarget),
      approvalPolicy: numberOf('approvalPolicy', execution.approvalPolicy),
    }),
    concurrencyPolicy: numberOf('concurrencyPolicy', definition.concurrencyPolicy),
    latenessPolicy: numberOf('latenessPolicy', definition.latenessPolicy),
    latenessWindowMillis: whole(definition.latenessWindowMillis),
    retry: {
      maxAttempts: retry.maxAttempts,
      baseBackoffMillis: whole(retry.baseBackoffMillis),
      factor: retry.factor,
      maxBackoffMillis: whole(retry.maxBackoffMillis),
    },
    timezone: definition.timezone,
    deleteAfterRun: definition.deleteAfterRun,
  })
  // The decoded result is dropped; the call is there for its errors. A retry whose longest wait is
  // below its first, for example, throws here and is not sent.
  decodeAutomationDefinition(message, new AutomationTextBudget())
  return message
}

/** What the user has entered, with everything that their form doesn't have as it was, or as it is in a new task. */
export function definitionFromJob(job: AutomationJobInput, previous?: AutomationGoalDefinition): object {
  const { name, description, workspaceId, workdir, schedule, payload, sessionTarget } = job
  const isCurrent = sessionTarget === 'main'
  const instruction = instructionOf(payload)
  // A payload of another kind has no model to offer, so the model falls back to that of the
  // previous definition, then to 'chat.balanced'.
  const model = payload.kind === 'agentTask' ? payload.model : undefined
  // Later parts win: defaults, then the previous definition, then what the user entered. Execution
  // is built anew and not merged, so an input without a folder really clears the folder. An
  // objective equal to the stored one keeps its outer spaces; a changed one is trimmed. If the
  // target is 'main' but no conversation is given, the check in the encoder throws.
  return encodeAutomationDefinition({
    ...NEW_DEFINITION,
    ...previous,
    name: name.trim(),
    description: description ?? '',
    objective: instruction === previous?.objective ? instruction : instruction.trim(),
    schedule: scheduleFromJob(schedule),
    execution: {
      requestedModelClass: model ?? previous?.execution.requestedModelClass ?? 'chat.balanced',
      workspaceId,
      workdir,
      conversationId: isCurrent ? job.sessionId || job.sessionKey : undefined,
      sessionTarget: isCurrent ? 'current' : 'isolated',
      approvalPolicy: APPROVAL_POLICIES[job.approvalPolicy],
    },
    timezone: (schedule.kind === 'cron' && schedule.tz) || previous?.timezone || systemTimeZone(),
    deleteAfterRun: job.deleteAfterRun,
  })
}

export function jobFromGoal(goal: AutomationGoal): AutomationJob {
  const { goalId, definition, latestOccurrence, lastRunAtMs, nextRunAtMs } = goal
  const { execution, objective } = definition
  const { workspaceId, workdir, conversationId } = execution
  const isCurrent = execution.sessionTarget === 'current'
  // Stays undefined when there is no occurrence yet, and also for occurrence statuses that the
  // table doesn't list.
  const status = latestOccurrence && RUN_STATUSES[latestOccurrence.status]
  // The two conversations differ: conversationId is where a run takes place, with a running one
  // going before the latest, while sessionId and sessionKey both hold the one set in the
  // definition. The wake mode is a constant, because a definition has no field for it, so another
  // choice doesn't come back after saving.
  return {
    id: goalId,
    revision: goal.revision,
    definition,
    latestOccurrence,
    conversationId: goal.runningConversationId ?? latestOccurrence?.conversationId,
    name: definition.name,
    description: definition.description,
    enabled: goal.status === 'active',
    deleteAfterRun: definition.deleteAfterRun,
    approvalPolicy: APPROVALS[execution.approvalPolicy],
    createdAtMs: goal.createdAtMs,
    updatedAtMs: goal.updatedAtMs,
    workspaceId,
    workdir,
    sessionId: conversationId,
    sessionKey: conversationId,
    sessionTarget: isCurrent ? 'main' : 'isolated',
    wakeMode: 'next-heartbeat',
    schedule: scheduleOfJob(definition),
    payload: { kind: 'agentTask', prompt: objective, model: execution.requestedModelClass },
    state: { nextRunAtMs, lastRunAtMs, lastRunStatus: status, lastStatus: status },
    resultBinding:
      isCurrent && conversationId ? { mode: 'current-session', sessionId: conversationId } : { mode: 'new-session' },
    capabilitySource: 'agent-runtime',
    owner: {
      workspaceId,
      workdir,
      sourceSessionId: conversationId,
      createdBy: conversationId ? 'conversation' : 'manual',
    },
  }
}

/**
 * What a new task gets for parts that the input doesn't have. The lateness window is 24 hours (24
 * × 3,600,000 ms); waits between attempts start at 1 second and are capped at 60. Durations are
 * strings, as the decoder gives them back.
 */
const NEW_DEFINITION = {
  constraints: [],
  successMetrics: [],
  priority: 'normal',
  concurrencyPolicy: 'skip',
  latenessPolicy: 'catch_up',
  latenessWindowMillis: '86400000',
  retry: { maxAttempts: 3, baseBackoffMillis: '1000', factor: 2, maxBackoffMillis: '60000' },
} as const satisfies Partial<AutomationGoalDefinition>

/**
 * The exact reverse of the table below. If the two disagreed, a task that is opened and saved
 * untouched would change its policy.
 */
const APPROVAL_POLICIES: Readonly<Record<AutomationJob['approvalPolicy'], Word<'approvalPolicy'>>> = {
  default: 'supervised',
  deny: 'deny',
  approve: 'trusted',
}

const APPROVALS: Readonly<Record<Word<'approvalPolicy'>, AutomationJob['approvalPolicy']>> = {
  supervised: 'default',
  deny: 'deny',
  trusted: 'approve',
}

/**
 * Cancelled and skipped both end as 'skipped', so a job's status can't tell them apart. Other
 * statuses are left out on purpose of the type, whose keys are optional.
 */
const RUN_STATUSES: { readonly [Status in Word<'occurrenceStatus'>]?: AutomationRunStatus } = {
  succeeded: 'ok',
  failed: 'error',
  skipped: 'skipped',
  cancelled: 'skipped',
}

/**
 * Mirrors the decoder's schedule cases; the case names must match there, or the check after
 * encoding fails.
 */
function encodeSchedule(schedule: AutomationSchedule): object {
  switch (schedule.kind) {
    case 'once':
      return { case: 'onceAtUnixMs', value: whole(schedule.atMs) }
    case 'interval': {
      const { everyMillis, anchorMs } = schedule
      return { case: 'interval', value: { everyMillis: whole(everyMillis), anchorUnixMs: whole(anchorMs) } }
    }
    case 'cron':
      return { case: 'cronExpression', value: schedule.expression }
  }
}

function scheduleFromJob(schedule: AutomationJobSchedule): AutomationSchedule {
  switch (schedule.kind) {
    case 'at':
      // A date that can't be parsed gives NaN, which is refused later when it is made a whole
      // number.
      return { kind: 'once', atMs: Date.parse(schedule.at) }
    case 'every':
      // Without an anchor the interval counts from now. A period of 1.5 becomes '1.5' and is
      // refused on encoding; 0 gets through that step but fails the decoder's minimum of 1.
      return { kind: 'interval', everyMillis: String(schedule.everyMs), anchorMs: schedule.anchorMs ?? Date.now() }
    case 'cron':
      // The time zone isn't lost: it is stored beside the schedule in the definition and joined
      // again when the job is read.
      return { kind: 'cron', expression: schedule.expr }
  }
}

function scheduleOfJob({ schedule, timezone }: AutomationGoalDefinition): AutomationJobSchedule {
  switch (schedule.kind) {
    case 'once':
      // toISOString throws on an invalid date, but decoded times stay within the range of dates.
      return { kind: 'at', at: new Date(schedule.atMs).toISOString() }
    case 'interval':
      return { kind: 'every', everyMs: Number(schedule.everyMillis), anchorMs: schedule.anchorMs }
    case 'cron':
      return { kind: 'cron', expr: schedule.expression, tz: timezone }
  }
}

function whole(value: string | number): bigint {
  // Strings are matched first because BigInt alone would be too lenient: it reads '0x10' as 16.
  // Numbers must be safe integers, since beyond 2^53 they may already have been rounded.
  const isWhole = typeof value === 'number' ? Number.isSafeInteger(value) && value >= 0 : /^\d+$/.test(value)
  if (isWhole) return BigInt(value)
  throw new AutomationProtocolError('number')
}
