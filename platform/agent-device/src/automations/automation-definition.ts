/*
 * Decides whether the definition of an automation may be stored, and throws a DeviceFailure if
 * not. Texts and policies come first and share one general refusal. Timing follows: the zone, then
 * the rule for its kind of schedule, then whether a repeating one has a day ahead at all. Apart
 * from a missing schedule, refusals of timing carry a reason in their details.
 */
import { isUtf8 } from 'node:buffer'
import {
  AutomationApprovalPolicy,
  AutomationConcurrencyPolicy,
  type AutomationGoalDefinition,
  AutomationLatenessPolicy,
  AutomationPriority,
  AutomationSessionTarget,
} from '@quillstead/agent-protocol/local_runtime'
import { DEFAULT_AGENT_ID } from '@quillstead/types/default-agent'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { DeviceFailure } from '../failure.ts'
import { cron, dueAfter } from './due-times.ts'

/** By which pages find their own words for a refusal. */
export type RefusalReason = 'never' | 'cron' | 'zone' | 'interval' | 'past' | 'changed' | 'running' | 'gone'

/** All texts of one automation together, besides the error of its last run. */
const MAX_TEXT_BYTES = 256 * 1024 - 4096
const MAX_OBJECTIVE_BYTES = 64 * 1024
const MAX_TEXTS = 128
const MAX_LATENESS_MS = 365 * 24 * 60 * 60 * 1000
const MIN_INTERVAL_MS = 1000
/** Of any date. */
const MAX_TIME = 8_640_000_000_000_000

/** Pages refuse the whole list for the sake of one automation that breaks a rule, so none gets in. */
export function usableDefinition(definition: AutomationGoalDefinition | undefined, now: number) {
  if (!definition || !hasUsableTexts(definition) || !hasUsablePolicies(definition)) {
    throw new DeviceFailure('INVALID_REQUEST', 'The automation is incomplete, or too long')
  }
  requireTiming(definition, now)
  // Whatever agent the request names is replaced, in a copy, so the caller's definition stays as
  // it was.
  return { ...definition, targetAgentId: DEFAULT_AGENT_ID }
}

function hasUsableTexts(definition: AutomationGoalDefinition): boolean {
  const { name, description, objective, constraints, successMetrics, execution, schedule, timezone } = definition
  const lists = [...constraints, ...successMetrics]
  const expression = schedule?.schedule.case === 'cronExpression' ? schedule.schedule.value : undefined
  // Without an execution the model class is an empty text, which isText turns down below. So an
  // execution has to be there.
  const { requestedModelClass = '', workdir } = execution ?? {}
  const texts = [name, description, ...lists, requestedModelClass, workdir ?? '', timezone, expression ?? '']
  // Starts from the objective, which is bytes already. The sum has a limit of its own: four
  // constraints of 65536 bytes pass one by one, but their 262144 bytes exceed the 258048 allowed
  // together.
  const bytes = texts.reduce((sum, text) => sum + Buffer.byteLength(text), objective.length)
  return (
    isText(name.trim(), 200) &&
    isText(name, 200) &&
    Buffer.byteLength(description) <= 2000 &&
    objective.length <= MAX_OBJECTIVE_BYTES &&
    isUtf8(objective) &&
    Buffer.from(objective).toString().trim() !== '' &&
    constraints.length <= MAX_TEXTS &&
    successMetrics.length <= MAX_TEXTS &&
    lists.every((text) => Buffer.byteLength(text) <= 64 * 1024) &&
    isText(requestedModelClass.trim(), 255) &&
    (workdir === undefined || isText(workdir, 4096)) &&
    (expression === undefined || isText(expression, 256)) &&
    isText(timezone, 128) &&
    !texts.some((text) => text.includes('\0')) &&
    !objective.includes(0) &&
    bytes <= MAX_TEXT_BYTES
  )
}

/**
 * Limits count UTF-8 bytes, not characters.
 */
function isText(text: string, maxBytes: number): boolean {
  return text !== '' && Buffer.byteLength(text) <= maxBytes
}

function hasUsablePolicies(definition: AutomationGoalDefinition): boolean {
  const { priority, concurrencyPolicy, latenessPolicy, latenessWindowMillis, retry, execution } = definition
  const { sessionTarget = 0, approvalPolicy = 0, workspaceId, conversationId } = execution ?? {}
  // Unless its session is isolated, an automation has to name the conversation that it works in.
  // The backoff starts at 1 ms or more, and its maximum may equal the base but not lie below it.
  return (
    isKnown(AutomationPriority, priority) &&
    isKnown(AutomationConcurrencyPolicy, concurrencyPolicy) &&
    isKnown(AutomationLatenessPolicy, latenessPolicy) &&
    isKnown(AutomationSessionTarget, sessionTarget) &&
    isKnown(AutomationApprovalPolicy, approvalPolicy) &&
    [workspaceId, conversationId].every((id) => id === undefined || isCanonicalUuid(id)) &&
    (sessionTarget === AutomationSessionTarget.ISOLATED || conversationId !== undefined) &&
    latenessWindowMillis <= MAX_LATENESS_MS &&
    retry !== undefined &&
    isWithin(retry.maxAttempts, 100) &&
    isWithin(retry.factor, 65535) &&
    retry.baseBackoffMillis >= 1n &&
    retry.maxBackoffMillis >= retry.baseBackoffMillis &&
    retry.maxBackoffMillis <= MAX_TIME
  )
}

/**
 * Numeric enums map their numbers back to names, so a number without a name is refused. So is 0,
 * which protobuf gives to a field that nobody set.
 */
function isKnown(words: Record<number, string>, value: number): boolean {
  return value !== 0 && words[value] !== undefined
}

function isWithin(count: number, max: number): boolean {
  return count >= 1 && count <= max
}

function requireTiming(definition: AutomationGoalDefinition, now: number): void {
  const { schedule, timezone } = definition
  // Comes before the rule is parsed: isRule passes the zone on and takes any exception as a bad
  // rule, so an unknown zone could be blamed on the rule.
  if (!isZone(timezone)) refuse('zone', `There is no time zone named ${timezone}`)
  const when = schedule?.schedule
  switch (when?.case) {
    case 'onceAtUnixMs':
      if (when.value > MAX_TIME) refuse('never', 'There is no such day')
      // Skips the check for a next due time below. A single time that has passed may still count
      // within its lateness window, which the store's firstRun decides.
      return
    case 'interval':
      if (when.value.everyMillis < MIN_INTERVAL_MS) refuse('interval', 'Less than a second is too often')
      if (when.value.everyMillis + when.value.anchorUnixMs > MAX_TIME) refuse('never', 'There is no such day')
      break
    case 'cronExpression':
      if (!isRule(when.value, timezone))
        refuse('cron', 'A cron rule has five fields: minute, hour, day, month, weekday')
      break
    case undefined:
      throw new DeviceFailure('INVALID_REQUEST', 'The automation has no schedule')
  }
  // A rule can be well formed and still name no day: 0 9 31 2 * asks for 31 February.
  if (dueAfter(definition, now) === null) refuse('never', 'This day never comes')
}

function isRule(expression: string, timezone: string): boolean {
  // Short words such as "@daily" would pass too, but no page could show them.
  if (expression.trim().split(/\s+/).length !== 5) return false
  // The exception is the answer, as for 99 9 * * *, which has five fields but no such minute.
  try {
    cron(expression, timezone)
    return true
  } catch {
    return false
  }
}

function isZone(timezone: string): boolean {
  try {
    // Intl throws a RangeError for a zone that it doesn't know. The format itself isn't used.
    new Intl.DateTimeFormat('en', { timeZone: timezone })
    return true
  } catch {
    return false
  }
}

/**
 * Returns never, so callers can put it where a value is expected, as after ??. Reasons that CODES
 * doesn't list become INVALID_REQUEST.
 */
export function refuse(reason: RefusalReason, message: string): never {
  throw new DeviceFailure(CODES[reason] ?? 'INVALID_REQUEST', message, { details: { reason } })
}

const CODES: { [Reason in RefusalReason]?: DeviceFailure['code'] } = {
  changed: 'RUNTIME_CONFLICT',
  running: 'RUNTIME_PRECONDITION_FAILED',
  gone: 'RUNTIME_NOT_FOUND',
}
