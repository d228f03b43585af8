/*
 * Refuses commands and queries with bad input by throwing an invalid_input error at the first rule
 * broken, and returns nothing when all hold. A command first passes the checks on its head, then
 * the one that CHECKS holds for its type; the two types that start a turn share validateTurn. A
 * load query is checked as a subscribe query first and then for what only loading has. Because the
 * first failure ends the check, the order of the lines decides which message the user gets.
 */
import { parseProjectTaskTarget } from '@quillstead/types/project-task-target'
import { ConversationApplicationError } from '../../conversation/domain/errors.ts'
import { normalizePresentationTemplateRef } from '../../shell/support/presentation-template-ref.ts'
import {
  type ConversationCommand,
  type ConversationCommandOf,
  type ConversationCommandType,
  type ConversationLoadQuery,
  type ConversationSubscribeQuery,
  MAX_COMMAND_TIMEOUT_MS,
  MAX_LOAD_LIMIT,
  MAX_REQUESTED_SKILL_REFS,
  type TurnFields,
} from './conversation-command.ts'

/**
 * The largest uint32, 4294967295.
 */
const MAX_ATTEMPT = 2 ** 32 - 1

/** Refuses a command that no owner could carry out. */
export function validateConversationCommand(command: ConversationCommand): void {
  requireNonEmptyText(command.idempotencyKey, 'idempotencyKey')
  validateCommandTimeout(command.timeoutMs)
  // NaN has to be caught by isFinite. Zero and fractions pass, unlike in the integer fields.
  if (!(Number.isFinite(command.issuedAt) && command.issuedAt >= 0)) {
    refuseInput('issuedAt must be a non-negative number')
  }
  // The compiler can't see that the entry looked up by type fits this very command, so the cast
  // says it. It holds because the key comes from the command itself.
  const check = CHECKS[command.type] as (command: ConversationCommand) => void
  check(command)
}

export function validateLoadQuery(query: ConversationLoadQuery): void {
  validateSubscribeQuery(query)
  // A cursor that is absent and one that is blank end in the same message. For the other
  // directions it isn't looked at.
  if (query.direction === 'older') requireNonEmptyText(query.pageCursor ?? '', 'pageCursor')
  if (!isWholeNumber(query.limit, 1, MAX_LOAD_LIMIT)) refuseInput(`limit must be between 1 and ${MAX_LOAD_LIMIT}`)
}

/**
 * Also the first half of validateLoadQuery. The type leaves out conversationId, since nothing here
 * reads it.
 */
export function validateSubscribeQuery({ timeoutMs, afterCursor }: Omit<ConversationSubscribeQuery, 'conversationId'>) {
  validateCommandTimeout(timeoutMs)
  validateAfterCursor(afterCursor)
}

/**
 * The mapped type demands an entry for each command type, so a new command doesn't compile until
 * somebody has decided what to check. A type with nothing to check still needs its empty function.
 */
const CHECKS: { readonly [Type in ConversationCommandType]: (command: ConversationCommandOf<Type>) => void } = {
  'message.send': (command) => {
    // Blank text counts as none, so a message of spaces needs an attachment to pass.
    if (command.text.trim() === '' && command.attachments.length === 0)
      refuseInput('Message requires text or attachments')
    validateTurn(command)
  },
  'goal.start': (command) => {
    // Comes before the text is checked, so a goal with a project task is refused for the task even
    // if its text is blank too.
    if (command.projectTaskTarget) refuseInput('A selected project task cannot start a replacement goal')
    // Attachments don't make up for a goal's text, as they do for a message.
    requireNonEmptyText(command.text, 'Goal')
    validateTurn(command)
  },
  'run.stop': ({ reason }) => requireNonEmptyText(reason, 'reason'),
  'activity.cancel': ({ reason }) => requireNonEmptyText(reason, 'reason'),
  'subagent.interrupt': ({ subagentId, reason, runtimeScopeKey }) => {
    requireNonEmptyText(subagentId, 'subagentId')
    requireNonEmptyText(reason, 'reason')
    requireNonEmptyIfSet(runtimeScopeKey, 'runtimeScopeKey')
  },
  'mission.cancel': ({ missionId, reason }) => {
    requireNonEmptyText(missionId, 'missionId')
    requireNonEmptyText(reason, 'reason')
  },
  'approval.resolve': ({ decision }) => requireNonEmptyText(decision, 'decision'),
  'mission.plan.resolve': ({ missionId, taskId, decision }) => {
    requireNonEmptyText(missionId, 'missionId')
    requireNonEmptyIfSet(taskId, 'taskId')
    requireNonEmptyText(decision, 'decision')
  },
  'interaction.respond': ({ response }) => {
    // Only selections are checked. A confirmation and a text input pass as they are, even when the
    // text is empty.
    if (response.kind === 'single_select') requireNonEmptyText(response.value, 'interaction response')
    if (response.kind !== 'multi_select') return
    // The loop below would let an empty selection through, having no value to object to.
    if (response.values.length === 0) refuseInput('Interaction selection cannot be empty')
    for (const value of response.values) requireNonEmptyText(value, 'interaction response')
  },
  'interaction.cancel': ({ reason }) => requireNonEmptyText(reason, 'interaction cancellation reason'),
  'run.resume': ({ action, expectedAttempt }) => {
    // The type allows just this action; the check is for values that reached here without the
    // compiler's knowledge.
    if (action !== 'retry_dependency') refuseInput('Unknown recovery action')
    if (!isWholeNumber(expectedAttempt, 1, MAX_ATTEMPT)) refuseInput('Recovery attempt must be a positive uint32')
  },
  'run.retry': ({ expectedAttempt }) => {
    if (!isWholeNumber(expectedAttempt, 1)) refuseInput('expectedAttempt must be a positive integer')
  },
  'activity.open': () => {},
  'surface.open': ({ resourceId }) => requireNonEmptyIfSet(resourceId, 'resourceId'),
}

/**
 * Only message.send and goal.start come here, after their own rules about text.
 */
function validateTurn(turn: TurnFields): void {
  requireNonEmptyText(turn.executionScopeKey, 'executionScopeKey')
  requireNonEmptyIfSet(turn.model, 'model')
  for (const toolset of turn.enabledToolsets) requireNonEmptyText(toolset, 'enabledToolsets[]')
  // What this call and the next return is dropped: the turn keeps the form it came in and isn't
  // replaced by a normalized one.
  normalizePresentationTemplateRef(turn.presentationTemplate)
  parseProjectTaskTarget(turn.projectTaskTarget)
  validateRequestedSkillRefs(turn.requestedSkillRefs)
  requireNonEmptyIfSet(turn.turnSystemContext, 'turnSystemContext')
}

/**
 * An undefined list counts as empty. The length is settled first, so that an overlong list is
 * refused as such whatever its entries hold.
 */
function validateRequestedSkillRefs(references: readonly string[] = []): void {
  if (references.length > MAX_REQUESTED_SKILL_REFS) {
    refuseInput(`requestedSkillRefs must contain at most ${MAX_REQUESTED_SKILL_REFS} SkillRefs`)
  }
  for (const reference of references) validateSkillRef(reference, 'requestedSkillRefs[]')
}

/** A name with a version, such as "write-report@2". */
function validateSkillRef(reference: string, field: string): void {
  requireNonEmptyText(reference, field)
  // The name has 1 to 128 characters and begins with a small letter. The version has 1 to 10
  // digits and no leading zero, so "write@10" passes while "write@0" and "Write@1" don't.
  if (!/^[a-z][a-z0-9._-]{0,127}@[1-9][0-9]{0,9}$/.test(reference)) refuseInput(`${field} must be a versioned SkillRef`)
}

function validateCommandTimeout(timeoutMs: number): void {
  if (isWholeNumber(timeoutMs, 1, MAX_COMMAND_TIMEOUT_MS)) return
  refuseInput(`timeoutMs must be between 1 and ${MAX_COMMAND_TIMEOUT_MS}`)
}

function validateAfterCursor(afterCursor: number): void {
  if (!isWholeNumber(afterCursor, 0)) refuseInput('afterCursor must be a non-negative integer')
}

function requireNonEmptyText(text: string, field: string): void {
  if (text.trim() === '') refuseInput(`${field} cannot be empty`)
}

/**
 * Absent is fine, but given and blank is refused: undefined passes, " " doesn't.
 */
function requireNonEmptyIfSet(text: string | undefined, field: string): void {
  if (text !== undefined) requireNonEmptyText(text, field)
}

/**
 * NaN, infinite numbers, fractions and integers beyond 2 ** 53 - 1 all fail the first test, so
 * even without a max there is a ceiling.
 */
function isWholeNumber(value: number, min: number, max = Infinity): boolean {
  return Number.isSafeInteger(value) && value >= min && value <= max
}

/**
 * The return type never lets the compiler treat whatever follows a call as unreachable.
 */
export function refuseInput(message: string): never {
  throw new ConversationApplicationError('invalid_input', message)
}
