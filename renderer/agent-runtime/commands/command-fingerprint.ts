/*
 * Writes a command as one canonical text, by which the gateway tells a repeated command from
 * another one under the same id. A command becomes a list of its envelope and the fields of its
 * type, in fixed positions, with absent members filled by defaults. The list is then written as
 * JSON with sorted keys, and values that JSON can't hold faithfully are refused.
 */
import { refuseInput } from './command-validation.ts'
import {
  type ConversationCommand,
  type ConversationCommandOf,
  type ConversationCommandType,
  MAX_CANONICAL_DEPTH,
  type TurnFields,
} from './conversation-command.ts'

/** Two commands have the same text exactly when they say the same. */
export function commandFingerprint(command: ConversationCommand): string {
  // The time of issue and the timeout count too: a command rebuilt under an old id at another time
  // has a different text.
  const { type, commandId, idempotencyKey, conversationId, issuedAt, timeoutMs } = command
  // The lookup by type loses the link between the type and its fields, so the cast restores a
  // callable signature.
  const fieldsOf = FIELDS[type] as (command: ConversationCommand) => readonly unknown[]
  return canonicalCommandJson([
    type,
    commandId,
    idempotencyKey,
    conversationId,
    issuedAt,
    timeoutMs,
    ...fieldsOf(command),
  ])
}

/** JSON that is the same whatever the order of keys. */
export function canonicalCommandJson(value: unknown): string {
  return canonicalJson(value, [], 0)
}

/**
 * Position gives a value its meaning, so the order within a list must stay fixed. Defaults such as
 * '' and null make a missing member equal to an empty one. The model selection of a retry is
 * appended last and just when present, so its absence shifts nothing.
 */
const FIELDS: { readonly [Type in ConversationCommandType]: (command: ConversationCommandOf<Type>) => unknown[] } = {
  'message.send': turnFields,
  'goal.start': turnFields,
  'run.stop': ({ runId, reason }) => [runId, reason],
  'activity.cancel': ({ activityId, reason }) => [activityId, reason],
  'subagent.interrupt': ({ subagentId, reason, runtimeScopeKey = '' }) => [subagentId, reason, runtimeScopeKey],
  'mission.cancel': ({ missionId, reason }) => [missionId, reason],
  'approval.resolve': ({ approvalId, decision, expectedStatus }) => [approvalId, decision, expectedStatus],
  'mission.plan.resolve': ({ missionId, taskId = '', decision, expectedStatus }) => [
    missionId,
    taskId,
    decision,
    expectedStatus,
  ],
  'interaction.respond': ({ requestId, response, expectedStatus }) => [requestId, response, expectedStatus],
  'interaction.cancel': ({ requestId, reason, expectedStatus }) => [requestId, reason, expectedStatus],
  'run.resume': ({ runId, expectedAttempt, action }) => [runId, expectedAttempt, action],
  'run.retry': ({
    runId,
    expectedAttempt,
    model = '',
    reasoningEffort = '',
    approvalPolicy = null,
    modelSelection,
  }) => [runId, expectedAttempt, model, reasoningEffort, approvalPolicy, ...(modelSelection ? [modelSelection] : [])],
  'activity.open': ({ activityId }) => [activityId],
  'surface.open': ({ surface, resourceId = '' }) => [surface, resourceId],
}

/**
 * Attachments become lists as well, and their order counts. The project task target stands at the
 * end for the same reason as the model selection of a retry: without it the list is simply
 * shorter.
 */
function turnFields(turn: TurnFields): unknown[] {
  return [
    turn.participantId,
    turn.activityId ?? '',
    turn.activityKind,
    turn.executionScopeKey,
    turn.text,
    turn.attachments.map(({ artifactId, name, contentRef = null, path = '', mediaType = '', size = null, kind }) => [
      artifactId,
      name,
      contentRef,
      path,
      mediaType,
      size,
      kind,
    ]),
    turn.model ?? '',
    turn.modelSelection ?? null,
    turn.modelDescriptor ?? null,
    turn.reasoningEffort ?? '',
    turn.enabledToolsets,
    turn.requestedSkillRefs ?? [],
    turn.presentationTemplate ?? null,
    turn.approvalPolicy ?? null,
    turn.turnSystemContext ?? '',
    turn.productContext ?? null,
    ...(turn.projectTaskTarget ? [turn.projectTaskTarget] : []),
  ]
}

function canonicalJson(value: unknown, enclosing: readonly object[], depth: number): string {
  if (depth > MAX_CANONICAL_DEPTH) refuseInput('Command payload exceeds maximum depth')
  if (value === null || typeof value === 'boolean' || typeof value === 'string') return JSON.stringify(value)
  // JSON.stringify would write NaN and Infinity as null, which would make them equal to a real
  // null.
  if (typeof value === 'number') {
    return Number.isFinite(value) ? JSON.stringify(value) : refuseInput('Command payload contains a non-finite number')
  }
  // Arrays keep their order and aren't added to the enclosing objects; one that contains itself
  // runs into the depth limit instead.
  if (Array.isArray(value)) return `[${value.map((element) => canonicalJson(element, enclosing, depth + 1)).join()}]`
  // This refuses undefined too, so an absent member inside a nested object must be left out and
  // not set to undefined.
  if (typeof value !== 'object') return refuseInput('Command payload must be JSON-compatible')
  // Just the ancestors are compared, so one object may appear twice side by side.
  if (enclosing.includes(value)) refuseInput('Command payload contains a cycle')
  // Comparing with < doesn't depend on the locale. {b: 1, a: [true]} gives {"a":[true],"b":1}.
  const members = Object.entries(value).sort(([left], [right]) => (left < right ? -1 : 1))
  const inside = [...enclosing, value]
  return `{${members.map(([key, member]) => `${JSON.stringify(key)}:${canonicalJson(member, inside, depth + 1)}`).join()}}`
}
