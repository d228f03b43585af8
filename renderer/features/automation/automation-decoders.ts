/*
 * Checks what the device sends about automations and turns it into the records that the rest of
 * the feature uses. A goal is decoded from the outside in: its definition, then its own fields,
 * then its latest occurrence, with one text budget passed through all of them. Small helpers check
 * single values, and rules that span several fields are checked once the parts are decoded.
 * Nothing is repaired: a value that breaks a rule here throws an AutomationProtocolError naming
 * the kind of value. Outgoing definitions are put through the same definition check, so a rule
 * changed here also changes what can be saved.
 */
import type * as device from '@quillstead/agent-protocol/local_runtime'
import { ifSet, withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { isJsonObject, type Untested } from '@quillstead/types/json-object'
import {
  type AutomationExecution,
  type AutomationGoal,
  type AutomationGoalDefinition,
  type AutomationOccurrence,
  AutomationProtocolError,
  type AutomationRetry,
  type AutomationSchedule,
  wordIn,
} from './automation-records.ts'
import type { AutomationTextBudget } from './automation-text-budget.ts'

export function decodeAutomationDefinition(value: unknown, budget: AutomationTextBudget): AutomationGoalDefinition {
  const message = record<device.AutomationGoalDefinition>(value, 'definition')
  const execution = record<device.AutomationExecution>(message.execution, 'execution')
  const retry = record<device.AutomationRetry>(message.retry, 'retry')
  // The schedule is wrapped twice: the outer message holds a field, also named schedule, with the
  // case and its value.
  const schedule = record<Schedule>(
    record<device.AutomationSchedule>(message.schedule, 'schedule').schedule,
    'schedule',
  )
  // The target agent may be absent here, since a definition about to be sent for a new task has
  // none. Decoding a whole goal demands it separately.
  const definition = withoutAbsent<AutomationGoalDefinition>({
    targetAgentId: ifPresent(message.targetAgentId, identifier),
    name: budget.text(message.name, 200),
    description: budget.text(message.description, 2000, true),
    objective: budget.objective(message.objective),
    constraints: budget.texts(message.constraints),
    successMetrics: budget.texts(message.successMetrics),
    priority: wordIn('priority', message.priority),
    schedule: decodeSchedule(schedule, budget),
    execution: decodeExecution(execution, budget),
    concurrencyPolicy: wordIn('concurrencyPolicy', message.concurrencyPolicy),
    latenessPolicy: wordIn('latenessPolicy', message.latenessPolicy),
    latenessWindowMillis: digits(message.latenessWindowMillis),
    retry: decodeRetry(retry),
    timezone: budget.text(message.timezone, 128),
    deleteAfterRun: flag(message.deleteAfterRun),
  })
  // The window is already known to be a whole number that fits 64 bits, so turning the string back
  // into a bigint can't fail. The limit itself is still allowed.
  if (BigInt(definition.latenessWindowMillis) > MAX_LATENESS_MS) throw new AutomationProtocolError('lateness window')
  return definition
}

export function decodeAutomationOccurrence(
  value: unknown,
  goalId: string,
  budget: AutomationTextBudget,
): AutomationOccurrence {
  const message = record<device.AutomationOccurrence>(value, 'occurrence')
  // Compared before anything else is read, so an occurrence can't be shown under a goal that it
  // doesn't belong to.
  if (message.goalId !== goalId) throw new AutomationProtocolError('occurrence')
  return withoutAbsent<AutomationOccurrence>({
    occurrenceId: identifier(message.occurrenceId),
    goalId,
    status: wordIn('occurrenceStatus', message.status),
    scheduledAtMs: time(message.scheduledAtUnixMs),
    claimAttempt: count(message.claimAttempt, 0, 4_294_967_295),
    conversationId: ifPresent(message.conversationId, identifier),
    runId: ifPresent(message.runId, identifier),
    error: ifPresent(message.error, (error) => budget.text(error, 4096, true)),
    createdAtMs: time(message.createdAtUnixMs),
    updatedAtMs: time(message.updatedAtUnixMs),
  })
}

/** With an id that was asked about, it must be that one. */
export function decodeAutomationGoal(
  value: unknown,
  budget: AutomationTextBudget,
  expectedGoalId?: string,
): AutomationGoal {
  const message = record<device.AutomationGoal>(value, 'goal')
  const goalId = identifier(message.goalId)
  if (expectedGoalId !== undefined && goalId !== expectedGoalId) throw new AutomationProtocolError('goal')
  // The goal message carries the definition's fields at its own top level, so the same message is
  // read a second time as a definition.
  const definition = decodeAutomationDefinition(message, budget)
  // Overwrites the optional target agent with a required one: a goal that the device keeps must
  // name its agent.
  const goal = withoutAbsent<AutomationGoal>({
    goalId,
    definition: { ...definition, targetAgentId: identifier(message.targetAgentId) },
    revision: digits(message.revision, 1n),
    ownerPrincipalId: identifier(message.ownerPrincipalId),
    status: wordIn('goalStatus', message.status),
    lastRunAtMs: ifPresent(message.lastRunAtUnixMs, time),
    nextRunAtMs: ifPresent(message.nextRunAtUnixMs, time),
    createdAtMs: time(message.createdAtUnixMs),
    updatedAtMs: time(message.updatedAtUnixMs),
    runningConversationId: ifPresent(message.runningConversationId, identifier),
    latestOccurrence: ifPresent(message.latestOccurrence, (latest) =>
      decodeAutomationOccurrence(latest, goalId, budget),
    ),
  })
  // An active goal must have a next run, and one that isn't active must have none. Either mismatch
  // fails, for instance a paused goal that still has a next run time.
  if ((goal.status === 'active') !== (goal.nextRunAtMs !== undefined)) throw new AutomationProtocolError('next run')
  return goal
}

/**
 * 365 days in milliseconds: 365 × 86,400,000.
 */
const MAX_LATENESS_MS = 31_536_000_000n
const MAX_UINT64 = 2n ** 64n - 1n
/** Of any date. */
const MAX_TIME = 8_640_000_000_000_000

type Schedule = device.AutomationSchedule['schedule']

function decodeSchedule(schedule: Untested<Schedule>, budget: AutomationTextBudget): AutomationSchedule {
  const { value } = schedule
  // The cast gives the cases their names for the compiler but checks nothing, so an unknown or
  // missing case reaches the default and throws.
  switch (schedule.case as Schedule['case']) {
    case 'onceAtUnixMs':
      return { kind: 'once', atMs: time(value) }
    case 'interval': {
      const { everyMillis, anchorUnixMs } = record<device.AutomationInterval>(value, 'interval')
      // The period must be at least 1 ms, while the anchor may be 0, the start of 1970.
      return { kind: 'interval', everyMillis: digits(everyMillis, 1n), anchorMs: time(anchorUnixMs) }
    }
    case 'cronExpression':
      return { kind: 'cron', expression: budget.text(value, 256) }
    default:
      throw new AutomationProtocolError('schedule')
  }
}

function decodeExecution(
  execution: Untested<device.AutomationExecution>,
  budget: AutomationTextBudget,
): AutomationExecution {
  const decoded = withoutAbsent<AutomationExecution>({
    requestedModelClass: budget.text(execution.requestedModelClass, 255),
    workspaceId: ifPresent(execution.workspaceId, identifier),
    workdir: ifPresent(execution.workdir, (workdir) => budget.text(workdir, 4096)),
    conversationId: ifPresent(execution.conversationId, identifier),
    sessionTarget: wordIn('sessionTarget', execution.sessionTarget),
    approvalPolicy: wordIn('approvalPolicy', execution.approvalPolicy),
  })
  // A run that continues a current conversation needs to know which one. With another target the
  // conversation stays optional.
  if (decoded.sessionTarget === 'current' && decoded.conversationId === undefined) {
    throw new AutomationProtocolError('conversation')
  }
  return decoded
}

/**
 * At least one attempt is required. The longest wait may equal the first one but not be below it:
 * 1000 and 60000 pass, 60000 and 1000 fail.
 */
function decodeRetry(retry: Untested<device.AutomationRetry>): AutomationRetry {
  const decoded = {
    maxAttempts: count(retry.maxAttempts, 1, 100),
    baseBackoffMillis: digits(retry.baseBackoffMillis, 1n),
    factor: count(retry.factor, 1, 65_535),
    maxBackoffMillis: digits(retry.maxBackoffMillis, 1n),
  }
  // Compared as bigints, because as strings '60000' would sort before '7000'.
  if (BigInt(decoded.maxBackoffMillis) < BigInt(decoded.baseBackoffMillis)) throw new AutomationProtocolError('retry')
  return decoded
}

function record<Message>(value: unknown, field: string): Untested<Message> {
  if (isJsonObject(value)) return value
  throw new AutomationProtocolError(field)
}

/**
 * Folds null into undefined, so that ifSet meets one form of absence. An empty string or 0 isn't
 * folded.
 */
function ifPresent<Result>(value: unknown, decode: (value: unknown) => Result): Result | undefined {
  return ifSet(value ?? undefined, decode)
}

/**
 * Takes 1 to 255 visible ASCII characters. Spaces, line breaks and letters such as 'é' are
 * refused, so 'a b' fails.
 */
function identifier(value: unknown): string {
  if (typeof value === 'string' && /^[\x21-\x7e]{1,255}$/.test(value)) return value
  throw new AutomationProtocolError('identifier')
}

function flag(value: unknown): boolean {
  if (typeof value === 'boolean') return value
  throw new AutomationProtocolError('flag')
}

/**
 * Both bounds are inclusive. Fractions, NaN and numbers sent as strings are refused.
 */
function count(value: unknown, min: number, max: number): number {
  if (typeof value === 'number' && Number.isInteger(value) && value >= min && value <= max) return value
  throw new AutomationProtocolError('count')
}

/**
 * Takes bigints alone, not plain numbers, and gives back a decimal string. That keeps values above
 * 2^53 exact, which a number couldn't.
 */
function digits(value: unknown, min = 0n): string {
  if (typeof value === 'bigint' && value >= min && value <= MAX_UINT64) return String(value)
  throw new AutomationProtocolError('number')
}

function time(value: unknown): number {
  // Turning a bigint into a number can round, but the largest time allowed lies below 2^53, so an
  // accepted time is exact. Negative times, before 1970, already fail in digits.
  const milliseconds = Number(digits(value))
  if (milliseconds <= MAX_TIME) return milliseconds
  throw new AutomationProtocolError('time')
}
