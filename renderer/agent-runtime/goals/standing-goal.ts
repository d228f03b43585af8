/*
 * Turns an untyped goal message from the device into a StandingGoal, or throws at the first member
 * that doesn't hold. decodeStandingGoal walks the message and hands nested records to a decoder of
 * their own, and these share small readers for texts, numbers, enumeration words and bytes.
 * Required members throw when absent, while optional ones become undefined and pass through
 * withoutAbsent. Nothing is kept between calls, and the incoming object stays reachable as raw.
 */
import { type WordOf, wordOf } from '@quillstead/agent-protocol/enum-words'
import * as device from '@quillstead/agent-protocol/standing_goal'
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { isJsonObject, type JsonObject, membersOrNone, type Untested } from '@quillstead/types/json-object'

/** What the agent pursues for a conversation over as many runs as it takes. Times are in milliseconds. */
export interface StandingGoal {
  id: string
  /**
   * Arrives as a number, a 64-bit integer or digits, and is refused above 2^53 - 1, so that two
   * revisions can't round to the same number.
   */
  revision: number
  ownerPrincipalId: string
  origin: 'user' | 'agent'
  /**
   * Left undefined when the device sends a blank text or something that isn't a text.
   */
  creatorAgentId?: string
  targetAgentId: string
  conversationId: string
  title: string
  objective: string
  constraints: readonly string[]
  completion: StandingGoalCompletion
  budget: StandingGoalBudget
  status: StandingGoalStatus
  progress: StandingGoalProgress
  /**
   * A value that isn't an object counts as no pursuit, but an object with a bad member fails the
   * whole goal.
   */
  pursuit?: StandingGoalPursuit
  latestEvaluation?: StandingGoalEvaluation
  createdAtMs: number
  updatedAtMs: number
  /** As the device told it. */
  raw: JsonObject
}

/** When the goal is reached. The user confirms the completion of a goal of high risk. */
export interface StandingGoalCompletion {
  riskClass: StandingGoalRiskClass
  successCriteria: readonly string[]
  evidenceRequirements: readonly string[]
  failureConditions: readonly string[]
  minimumEvidenceItems: number
}

/**
 * The words are derived from the device's enumeration, so a change there changes this union and
 * the values that the decoder accepts.
 */
export type StandingGoalRiskClass = WordOf<typeof device.StandingGoalRiskClass>

/** A limit that is larger than any exact number is the largest one. */
export interface StandingGoalBudget {
  maxRuns: number
  /**
   * With the next two, one of the limits that are lowered to 9007199254740991 when larger. The
   * other two limits are refused instead.
   */
  maxElapsedMillis: number
  maxModelTokens: number
  maxToolInvocations: number
  maxConsecutiveFailures: number
}

export type StandingGoalStatus = WordOf<typeof device.StandingGoalStatus>

export interface StandingGoalProgress {
  phase: WordOf<typeof device.StandingGoalPhase>
  runNumber: number
  phaseStartedAtMs: number
  /** The device couldn't judge how far the agent has come, and tries again. */
  evaluationRetry?: StandingGoalEvaluationRetry
}

export interface StandingGoalEvaluationRetry {
  stage: string
  recoveryRunId?: string
  /**
   * Absent and 0 are different here: 0 is kept as a number.
   */
  recoveryAttempt?: number
  retryable: boolean
  runtimeCode?: string
  correlationId?: string
  firstFailedAtMs: number
  lastFailedAtMs: number
  retryAtMs: number
  attempts: number
}

/** One attempt to reach the goal. It has the id of the run that it began with. */
export interface StandingGoalPursuit {
  id: string
  revision: number
  status: WordOf<typeof device.StandingGoalPursuitStatus>
  activeRunId?: string
  usage: StandingGoalBudgetUsage
  wait?: StandingGoalWait
  /**
   * As with the other optional times, null and undefined both mean that there is none.
   */
  continuationDueAtMs?: number
  startedAtMs: number
  updatedAtMs: number
  completedAtMs?: number
}

export interface StandingGoalBudgetUsage {
  runs: number
  elapsedMillis: number
  modelTokens: number
  toolInvocations: number
  consecutiveFailures: number
}

export interface StandingGoalWait {
  kind: WordOf<typeof device.StandingGoalWaitKind>
  correlationKey: string
  reason: string
  resumeNotBeforeMs?: number
  expiresAtMs?: number
}

export interface StandingGoalEvaluation {
  id: string
  runId?: string
  verdict: WordOf<typeof device.StandingGoalVerdict>
  evidenceCount: number
  summary: string
  /** A rule has judged, and no model. */
  deterministic: boolean
  occurredAtMs: number
}

/**
 * Needs just the status, so a partial goal will do. The unfinished statuses are listed by name:
 * one that is added to the device's enumeration counts as finished until it is added here.
 */
export function isUnfinishedGoal({ status }: Pick<StandingGoal, 'status'>): boolean {
  return status === 'draft' || status === 'active' || status === 'paused'
}

/** Reads what the device says of a goal, and fails where that can't be one. */
export function decodeStandingGoal(goal: unknown): StandingGoal {
  // Must come first, since the members are read straight afterwards and undefined has none.
  if (!isJsonObject(goal)) throw new Error('Standing Goal response is missing Goal state')
  // The annotation checks nothing at run time. It gives the members their names, and each value
  // still has to go through one of the readers below.
  const message: Untested<device.StandingGoal> = goal
  const { pursuit, latestEvaluation } = message
  // Members are evaluated in the order written, so a message with several faults reports the
  // first: a blank title is named before a bad status. The origin must be a whole number, and any
  // but AGENT reads as 'user'. The fatal decoder throws on malformed UTF-8 where the default would
  // put in replacement characters. As raw is the incoming object itself, it keeps limits that
  // budget lowers, and may hold 64-bit integers, which JSON.stringify throws on.
  return withoutAbsent<StandingGoal>({
    id: requiredText(message.goalId, 'goalId'),
    revision: wholeNumber(message.revision),
    ownerPrincipalId: requiredText(message.ownerPrincipalId, 'ownerPrincipalId'),
    origin: wholeNumber(message.origin) === device.StandingGoalOrigin.AGENT ? 'agent' : 'user',
    creatorAgentId: optionalText(message.creatorAgentId),
    targetAgentId: requiredText(message.targetAgentId, 'targetAgentId'),
    conversationId: requiredText(message.conversationId, 'conversationId'),
    title: requiredText(message.title, 'title'),
    objective: new TextDecoder('utf-8', { fatal: true }).decode(bytesOf(message.objective)),
    constraints: textList(message.constraints),
    completion: decodeCompletion(membersOrNone(message.completion)),
    budget: decodeBudget(membersOrNone(message.budget)),
    status: word(device.StandingGoalStatus, message.status, 'status'),
    progress: decodeProgress(membersOrNone(message.progress)),
    pursuit: isJsonObject(pursuit) ? decodePursuit(pursuit) : undefined,
    latestEvaluation: isJsonObject(latestEvaluation) ? decodeEvaluation(latestEvaluation) : undefined,
    createdAtMs: wholeNumber(message.createdAtUnixMs),
    updatedAtMs: wholeNumber(message.updatedAtUnixMs),
    raw: goal,
  })
}

/** A text that can't be empty. */
export function requiredText(value: unknown, field: string): string {
  // What isn't a string counts as empty, so 42 is refused and not turned into '42'. The trimmed
  // text is returned: ' goal ' becomes 'goal'.
  const text = typeof value === 'string' ? value.trim() : ''
  if (!text) throw new Error(`Standing Goal ${field} is required`)
  return text
}

/**
 * The three lists may be missing and are then empty. The evidence minimum must be there, though it
 * may be 0.
 */
function decodeCompletion(completion: Untested<device.StandingGoalCompletion>): StandingGoalCompletion {
  return {
    riskClass: word(device.StandingGoalRiskClass, completion.riskClass, 'risk class'),
    successCriteria: textList(completion.successCriteria),
    evidenceRequirements: textList(completion.evidenceRequirements),
    failureConditions: textList(completion.failureConditions),
    minimumEvidenceItems: wholeNumber(completion.minimumEvidenceItems),
  }
}

/**
 * Amounts that can be huge are clamped, since a limit beyond exact numbers still works as a very
 * high limit. Runs and consecutive failures must be exact: 2^53 is refused there, and so is a
 * missing value in any of the five.
 */
function decodeBudget(budget: Untested<device.StandingGoalBudget>): StandingGoalBudget {
  return {
    maxRuns: wholeNumber(budget.maxRuns),
    maxElapsedMillis: clampedNumber(budget.maxElapsedMillis),
    maxModelTokens: clampedNumber(budget.maxModelTokens),
    maxToolInvocations: clampedNumber(budget.maxToolInvocations),
    maxConsecutiveFailures: wholeNumber(budget.maxConsecutiveFailures),
  }
}

function decodeProgress({
  phase,
  runNumber,
  phaseStartedAtUnixMs,
  evaluationRetry: retry,
}: Untested<device.StandingGoalProgress>): StandingGoalProgress {
  // The retry is the one optional member. If it is an object it must decode fully, or the goal
  // fails with it.
  return withoutAbsent<StandingGoalProgress>({
    phase: word(device.StandingGoalPhase, phase, 'progress phase'),
    runNumber: wholeNumber(runNumber),
    phaseStartedAtMs: wholeNumber(phaseStartedAtUnixMs),
    evaluationRetry: isJsonObject(retry) ? decodeEvaluationRetry(retry) : undefined,
  })
}

function decodeEvaluationRetry(retry: Untested<device.StandingGoalEvaluationRetry>): StandingGoalEvaluationRetry {
  // Anything but a literal true means not retryable, so a missing flag never invites a retry. The
  // runtime code and correlation id are kept even when empty, unlike the recovery run id, which is
  // dropped when blank.
  return withoutAbsent<StandingGoalEvaluationRetry>({
    stage: requiredText(retry.stage, 'evaluationRetry.stage'),
    recoveryRunId: optionalText(retry.recoveryRunId),
    recoveryAttempt: optionalNumber(retry.recoveryAttempt),
    retryable: retry.retryable === true,
    runtimeCode: typeof retry.runtimeCode === 'string' ? retry.runtimeCode : undefined,
    correlationId: typeof retry.correlationId === 'string' ? retry.correlationId : undefined,
    firstFailedAtMs: wholeNumber(retry.firstFailedAtUnixMs),
    lastFailedAtMs: wholeNumber(retry.lastFailedAtUnixMs),
    retryAtMs: wholeNumber(retry.retryAtUnixMs),
    attempts: wholeNumber(retry.attempts),
  })
}

function decodePursuit(pursuit: Untested<device.StandingGoalPursuit>): StandingGoalPursuit {
  // The counters are read strictly below: usage has to be exact to be compared with the budget, so
  // a value past 2^53 - 1 throws and isn't lowered as a limit would be.
  const usage = membersOrNone<device.StandingGoalBudgetUsage>(pursuit.budgetUsage)
  return withoutAbsent<StandingGoalPursuit>({
    id: requiredText(pursuit.pursuitId, 'pursuitId'),
    revision: wholeNumber(pursuit.revision),
    status: word(device.StandingGoalPursuitStatus, pursuit.status, 'Pursuit status'),
    activeRunId: optionalText(pursuit.activeRunId),
    usage: {
      runs: wholeNumber(usage.runs),
      elapsedMillis: wholeNumber(usage.elapsedMillis),
      modelTokens: wholeNumber(usage.modelTokens),
      toolInvocations: wholeNumber(usage.toolInvocations),
      consecutiveFailures: wholeNumber(usage.consecutiveFailures),
    },
    wait: isJsonObject(pursuit.waitBarrier) ? decodeWait(pursuit.waitBarrier) : undefined,
    continuationDueAtMs: optionalNumber(pursuit.continuationDueAtUnixMs),
    startedAtMs: wholeNumber(pursuit.startedAtUnixMs),
    updatedAtMs: wholeNumber(pursuit.updatedAtUnixMs),
    completedAtMs: optionalNumber(pursuit.completedAtUnixMs),
  })
}

/**
 * Both the key and the reason must have text. The two times are independent: either, both or
 * neither may be given.
 */
function decodeWait(wait: Untested<device.StandingGoalWaitBarrier>): StandingGoalWait {
  return withoutAbsent<StandingGoalWait>({
    kind: word(device.StandingGoalWaitKind, wait.kind, 'wait kind'),
    correlationKey: requiredText(wait.correlationKey, 'correlationKey'),
    reason: requiredText(wait.reason, 'reason'),
    resumeNotBeforeMs: optionalNumber(wait.resumeNotBeforeUnixMs),
    expiresAtMs: optionalNumber(wait.expiresAtUnixMs),
  })
}

/**
 * A missing summary becomes an empty text and doesn't fail the goal, while an unknown verdict
 * does. The flag is true just for a literal true.
 */
function decodeEvaluation(evaluation: Untested<device.StandingGoalEvaluation>): StandingGoalEvaluation {
  return withoutAbsent<StandingGoalEvaluation>({
    id: requiredText(evaluation.evaluationId, 'evaluationId'),
    runId: optionalText(evaluation.runId),
    verdict: word(device.StandingGoalVerdict, evaluation.verdict, 'verdict'),
    evidenceCount: wholeNumber(evaluation.evidenceCount),
    summary: typeof evaluation.summary === 'string' ? evaluation.summary : '',
    deterministic: evaluation.deterministic === true,
    occurredAtMs: wholeNumber(evaluation.occurredAtUnixMs),
  })
}

/**
 * Number() brings 2, 2n and '2' to the same value before the lookup. In the tests, status 2 gives
 * 'active', while 0 has no word and is refused. The text in what ends up in the error.
 */
function word<Enumeration extends object>(enumeration: Enumeration, value: unknown, what: string): WordOf<Enumeration> {
  return wordOf(enumeration, Number(value)) ?? refuse(`Standing Goal ${what} is invalid`)
}

/** Comes as a number, a 64-bit integer or in digits. */
function wholeNumber(value: unknown): number {
  const number = Number(exactNumber(value))
  return Number.isSafeInteger(number) ? number : refuse(INVALID_NUMBER)
}

/**
 * The value goes through bigint first, so it is checked before anything is rounded.
 * '9007199254740993' becomes 9007199254740992 as a number, and the minimum then makes it
 * 9007199254740991. Negative or missing values still throw.
 */
function clampedNumber(value: unknown): number {
  return Math.min(Number(exactNumber(value)), Number.MAX_SAFE_INTEGER)
}

/**
 * Tests the form before converting, because BigInt(1.5) would throw an error of its own and
 * BigInt('') would quietly give 0.
 */
function exactNumber(value: unknown): bigint {
  const isWhole =
    typeof value === 'bigint' || Number.isInteger(value) || (typeof value === 'string' && DIGITS.test(value))
  // -1n stands for whatever isn't whole, so that the one comparison below refuses both malformed
  // and negative input.
  const number = isWhole ? BigInt(value as bigint | number | string) : -1n
  return number >= 0n ? number : refuse(INVALID_NUMBER)
}

/**
 * Takes no sign, point, exponent or space. Leading zeros pass, so '007' reads as 7.
 */
const DIGITS = /^\d+$/
const INVALID_NUMBER = 'Standing Goal integer is invalid'

/**
 * Absence is the one thing forgiven: -1 or 'soon' still throws.
 */
function optionalNumber(value: unknown): number | undefined {
  return value === undefined || value === null ? undefined : wholeNumber(value)
}

/**
 * Returns the text untrimmed, unlike requiredText: ' run ' keeps its spaces, and a blank text
 * becomes undefined.
 */
function optionalText(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() ? value : undefined
}

/**
 * Entries are converted, not checked, so 5 becomes '5'. Anything but an array gives an empty list.
 */
function textList(value: unknown): string[] {
  return Array.isArray(value) ? value.map(String) : []
}

/** Of bytes, of their list, or of a record that has the list. */
function bytesOf(value: unknown): Uint8Array<ArrayBuffer> {
  // The Uint8Array test keeps a byte array from being searched for a data member, which it doesn't
  // have; its content would be lost.
  const bytes = isJsonObject(value) && !(value instanceof Uint8Array) ? value.data : value
  // Makes a fresh copy. Anything without bytes gives an empty array, which decodes to an empty
  // objective.
  return Uint8Array.from(bytes instanceof Uint8Array || Array.isArray(bytes) ? (bytes as Iterable<number>) : [])
}

/**
 * The return type never lets a call stand as an expression after ?? or in a conditional without
 * widening the result type.
 */
function refuse(message: string): never {
  throw new Error(message)
}
