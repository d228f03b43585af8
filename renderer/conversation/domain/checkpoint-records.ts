/*
 * Turns the untyped values of a stored conversation into typed records, field by field. Each
 * reader is a function of a value and its path that returns the typed value or refuses it with
 * that path, and `record`, `list` and `optional` build larger readers from smaller ones. A
 * timeline item draws on the readers for interactions, tool calls and attachments, while a run is
 * read in two passes over the same value and then merged. Readers see one record at a time, so a
 * link to a record that doesn't exist goes unnoticed here.
 */
import type { ContentRef } from '@quillstead/types/product-record'
import {
  anyText,
  count,
  decimalText,
  flag,
  id,
  json,
  jsonObject,
  type Kind,
  list,
  object,
  oneOf,
  optional,
  optionalText,
  positiveCount,
  rawText,
  record,
  refuse,
  text,
  textList,
  time,
} from './checkpoint-kinds.ts'
import {
  ActivityId,
  ApprovalId,
  ArtifactId,
  ConversationId,
  InteractionRequestId,
  ParticipantId,
  RunId,
  TimelineItemId,
} from './identifiers.ts'
import type {
  ActivityKind,
  ConversationActivity,
  ConversationApproval,
  ConversationArtifact,
  ConversationInteraction,
  ConversationParticipant,
  ConversationRun,
  ConversationSyncState,
  ConversationTimelineItem,
  RunContext,
  RunWait,
} from './snapshot.ts'

/** The records of a checkpoint. Fields are read in this order; the first fault is told. */

const activityKind = oneOf('chat', 'automation', 'delegation', 'maintenance', 'mission') satisfies Kind<ActivityKind>

/**
 * A blank `avatar` counts as absent, and `displayName` loses its outer spaces, so " A " becomes
 * "A". Capabilities are stricter: `['a', ' ']` is refused at `capabilities[1]`.
 */
export const participant = record<ConversationParticipant>({
  avatar: optionalText,
  id: id(ParticipantId),
  kind: oneOf('user', 'agent', 'system'),
  displayName: anyText,
  executionScopeKey: text,
  capabilities: textList,
  active: flag,
  updatedAt: time,
})

/**
 * `title` may be empty. `metadata` has to be a JSON object of limited depth, so an array is
 * refused although it is JSON too.
 */
export const activity = record<ConversationActivity>({
  ownerParticipantId: optional(id(ParticipantId)),
  parentActivityId: optional(id(ActivityId)),
  id: id(ActivityId),
  kind: activityKind,
  status: oneOf(
    'pending',
    'planning',
    'waiting_approval',
    'running',
    'partial',
    'blocked',
    'cancelling',
    'cancelled',
    'completed',
    'failed',
    'interrupted',
  ),
  title: anyText,
  metadata: jsonObject,
  updatedAt: time,
})

/**
 * Kept as a plain object beside its reader because `runWait` also goes through the keys. A field
 * added here is therefore both read and forbidden for an execution recovery.
 */
const WAIT_IDENTITY = {
  interactionId: optionalText,
  invocationId: optionalText,
  childActivityId: optionalText,
  delegationGroupId: optionalText,
  resumeNotBefore: optional(time),
  nextAttempt: optional(positiveCount),
}
/**
 * Neither this reader nor `waitReason` takes up a wait's `failure`, so a decoded wait has none.
 */
const waitIdentity = record<Omit<RunWait, 'reason' | 'recoveryErrorCode' | 'failure'>>(WAIT_IDENTITY)
const waitReason = record<Pick<RunWait, 'reason' | 'recoveryErrorCode'>>({
  reason: oneOf(
    'approval',
    'input',
    'device',
    'retry_backoff',
    'budget',
    'delegation',
    'delegation_group',
    'external_operation',
    'execution_recovery',
    'recovery_required',
  ),
  recoveryErrorCode: optional(text),
})

/**
 * Reads one value in two parts, the identity fields before the reason. A malformed `nextAttempt`
 * is thus told before an unknown reason.
 */
const runWait: Kind<RunWait> = (value, path) => {
  const identity = waitIdentity(value, path)
  const given = object(value, path)
  // Looks at the raw fields, not at `identity`, where a blank text has already become absent. With
  // the reason "execution_recovery", an `interactionId` of "" is still refused, because the field
  // was given at all.
  const hasIdentity = Object.keys(WAIT_IDENTITY).some((field) => given[field] !== undefined)
  if (given.reason === 'execution_recovery' && hasIdentity) {
    refuse(path, 'execution recovery has no automatic continuation or interaction identity')
  }
  return { ...identity, ...waitReason(value, path) }
}

/**
 * The first pass over a run. Of `context` it takes only the optional `activityId`, so faults in
 * these fields are told before one in the run's `id`.
 */
const runHead = record<Pick<ConversationRun, 'startedAt' | 'finishedAt' | 'wait'> & { context: Partial<RunContext> }>({
  context: record<Pick<RunContext, 'activityId'>>({ activityId: optional(id(ActivityId)) }),
  startedAt: optional(time),
  finishedAt: optional(time),
  wait: optional(runWait),
})
/**
 * The second pass, which reads `context` again for its required fields. `attempt` starts at 1, so
 * 0 is refused. `conversationSequence` stays text and must be written as a plain unsigned integer:
 * "12" passes, "007" does not.
 */
const runRest = record<Omit<ConversationRun, 'startedAt' | 'finishedAt' | 'wait'>>({
  id: id(RunId),
  turnId: optional(text),
  context: record<RunContext>({
    conversationId: id(ConversationId),
    participantId: id(ParticipantId),
    activityKind,
    executionScopeKey: text,
  }),
  status: oneOf(
    'queued',
    'running',
    'waiting',
    'waiting_approval',
    'cancelling',
    'cancelled',
    'completed',
    'failed',
    'interrupted',
  ),
  attempt: positiveCount,
  failure: optional(
    record<NonNullable<ConversationRun['failure']>>({
      code: text,
      category: text,
      safeMessage: text,
      retryable: flag,
      dependencyRef: optional(text),
      diagnosticRef: optional(text),
      ledgerRecordId: text,
      correlationId: text,
      conversationSequence: decimalText,
    }),
  ),
  errorCode: optional(text),
  updatedAt: time,
})

/**
 * Both passes get the whole run and take just the fields they know. That is also why something
 * like `sourceMessageId`, which neither names, is dropped without being refused.
 */
export const run: Kind<ConversationRun> = (value, path) => {
  const head = runHead(value, path)
  const rest = runRest(value, path)
  // Both halves have a `context`, and the spread of `rest` alone would replace the one from `head`
  // and lose `activityId`. Hence the two are merged by hand.
  return { ...head, ...rest, context: { ...head.context, ...rest.context } }
}

export const approval = record<ConversationApproval>({
  activityId: optional(id(ActivityId)),
  expiresAt: optional(time),
  resolvedAt: optional(time),
  inputLabel: optionalText,
  title: optionalText,
  operation: optional(
    record<NonNullable<ConversationApproval['operation']>>({
      tool: optionalText,
      // The detail is returned exactly as stored, since its spaces and line breaks may matter: "
      // rm a\n" stays as it is. Trimming serves only to refuse a blank one.
      detail: (value, path) => {
        const detail = rawText(value, path)
        return detail.trim() ? detail : refuse(path, 'expected non-empty operation detail')
      },
      detailMode: oneOf('code', 'text'),
      purpose: optionalText,
    }),
  ),
  id: id(ApprovalId),
  kind: oneOf('approval', 'clarify', 'secret', 'sudo'),
  responseMode: oneOf('choice', 'decision', 'secret', 'text'),
  runId: id(RunId),
  requestedBy: id(ParticipantId),
  status: oneOf('pending', 'approved', 'rejected', 'expired', 'cancelled'),
  prompt: anyText,
  choices: textList,
  updatedAt: time,
})

/**
 * `optional(anyText)` and `optionalText` differ on empty text. A `sourceUrl` of "" comes back as
 * "", whereas a blank `optionalText` field such as `source` comes back absent. Swapping them would
 * change what survives a round trip.
 */
export const artifact = record<ConversationArtifact>({
  draftText: optional(anyText),
  runId: optional(id(RunId)),
  activityId: optional(id(ActivityId)),
  source: optionalText,
  semanticKind: optionalText,
  canonicalIdentity: optionalText,
  links: optional(
    record<NonNullable<ConversationArtifact['links']>>({
      assets: textList,
      thumbnail: optionalText,
    }),
  ),
  provenance: optional(
    record<NonNullable<ConversationArtifact['provenance']>>({
      sourceKind: optional(anyText),
      sourceUrl: optional(anyText),
      materializedFrom: optional(anyText),
      toolName: optional(anyText),
    }),
  ),
  id: id(ArtifactId),
  name: anyText,
  mediaType: text,
  availability: oneOf('available', 'missing', 'unknown'),
  updatedAt: time,
})

/**
 * Zero is fine for the counts, as in a `remainingSeconds` or `rows` of 0. The limits are read one
 * by one and not compared, so a `minSelections` above `maxSelections` passes this reader.
 */
const interaction = record<ConversationInteraction>({
  options: list(
    record<ConversationInteraction['options'][number]>({
      description: optionalText,
      selected: optional(flag),
      disabled: optional(flag),
      id: text,
      value: text,
      label: text,
    }),
  ),
  textInput: optional(
    record<NonNullable<ConversationInteraction['textInput']>>({
      placeholder: optionalText,
      maxLength: optional(count),
      minLength: optional(count),
      multiline: optional(flag),
      rows: optional(count),
      defaultValue: optional(anyText),
      required: optional(flag),
    }),
  ),
  description: optionalText,
  id: id(InteractionRequestId),
  type: oneOf('single_select', 'multi_select', 'confirm', 'authorize', 'text_input'),
  status: oneOf('pending', 'submitted', 'cancelled', 'timeout', 'skipped'),
  title: text,
  selectedOptions: textList,
  timeoutSeconds: count,
  remainingSeconds: count,
  allowCancel: flag,
  allowSkip: flag,
  // A missing flag reads as false, so the decoded interaction has a definite value even if the
  // stored one leaves it out.
  allowOther: (value, path) => optional(flag)(value, path) ?? false,
  minSelections: optional(count),
  maxSelections: optional(count),
})

/**
 * `time` serves here for any non-negative number, fractions included, which is how it fits a
 * duration, an index and a total. `result` may be null, which is kept and differs from having no
 * result.
 */
const toolCall = record<NonNullable<ConversationTimelineItem['tool']>>({
  toolCallId: optionalText,
  dispatchActivityId: optionalText,
  subagentId: optionalText,
  delegateCallId: optionalText,
  subagentTaskIndex: optional(time),
  subagentTaskCount: optional(time),
  detail: optionalText,
  summary: optionalText,
  resultText: optionalText,
  errorCode: optionalText,
  inlineDiff: optionalText,
  duration: optional(time),
  error: optional(flag),
  arguments: optional(jsonObject),
  result: optional(json),
  name: text,
})

/**
 * `byte_length` is decimal text, not a number, and "0" is allowed for empty content.
 */
const contentRef = record<ContentRef>({
  byte_length: decimalText,
  // Lowercased before the check, so digests that differ only in case decode to the same text.
  // Exactly 64 hex digits must remain, so "ab" is refused.
  sha256: (value, path) => {
    const digest = text(value, path).toLowerCase()
    return /^[0-9a-f]{64}$/.test(digest) ? digest : refuse(path, 'expected sha256 hex')
  },
  content_id: text,
  media_type: text,
})

const attachments = list(
  record<NonNullable<ConversationTimelineItem['attachments']>[number]>({
    contentRef: optional(contentRef),
    path: optionalText,
    messageId: optionalText,
    mediaType: optionalText,
    size: optional(time),
    name: text,
    kind: oneOf('image', 'file'),
  }),
)

/**
 * The optional links and parts come first and the required fields last, so a bad attachment is
 * told before a bad `order`. `text` is raw, because the spaces and line breaks of a message belong
 * to it: " Look:\n" keeps both.
 */
export const timelineItem = record<ConversationTimelineItem>({
  messageId: optionalText,
  turnId: optionalText,
  clientMessageId: optionalText,
  participantId: optional(id(ParticipantId)),
  activityId: optional(id(ActivityId)),
  runId: optional(id(RunId)),
  approvalId: optional(id(ApprovalId)),
  interaction: optional(interaction),
  tool: optional(toolCall),
  // An empty list becomes undefined, so an item without attachments has one form and readers
  // needn't tell an empty list from a missing one.
  attachments: (value, path) => {
    const given = optional(attachments)(value, path)
    return given?.length ? given : undefined
  },
  operationToolSelection: optional(
    record<NonNullable<ConversationTimelineItem['operationToolSelection']>>({
      kind: oneOf('browser', 'computer_use', 'unknown'),
      label: text,
      toolset: anyText,
    }),
  ),
  // Blank text counts as no event, and the one known event passes. Anything else, such as "other",
  // is refused.
  systemEvent: (value, path) => {
    const event = optionalText(value, path)
    return event === undefined || event === 'conversation.recalled' ? event : refuse(path, 'unsupported system event')
  },
  contextCompaction: optional(
    record<NonNullable<ConversationTimelineItem['contextCompaction']>>({
      modelRouteRef: optionalText,
      inputTokensBefore: optional(decimalText),
      inputTokensAfter: optional(decimalText),
      summarizedRecordCount: optional(decimalText),
      retainedRecordCount: optional(decimalText),
      errorCode: optionalText,
      invocationId: text,
      status: oneOf(
        'running',
        'succeeded',
        'failed_continued',
        'retry_scheduled',
        'failed_stopped',
        'indeterminate',
        'interrupted',
      ),
      loopIteration: positiveCount,
    }),
  ),
  id: id(TimelineItemId),
  kind: oneOf(
    'message',
    'coordination',
    'reasoning',
    'status',
    'tool',
    'approval',
    'interaction',
    'artifact',
    'activity',
    'system',
  ),
  status: oneOf('pending', 'streaming', 'partial', 'completed', 'failed', 'cancelled'),
  artifactIds: list(id(ArtifactId)),
  text: rawText,
  order: time,
  occurredAt: time,
  updatedAt: time,
})

/**
 * `cursor` is a whole number from 0 up, whereas `lastSyncedAt` may have a fraction.
 */
export const syncState = record<ConversationSyncState>({
  lastSyncedAt: optional(time),
  status: oneOf('idle', 'syncing', 'live', 'offline', 'recovering', 'failed'),
  cursor: count,
  errorCode: optional(text),
})
