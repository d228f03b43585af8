/*
 * Builds timeline entries from the messages, tool events and assets of a case. Messages become
 * entries first and are sorted by time, then each tool call is inserted before the answer to its
 * request, or by time if there is none. Assets and steps find their messages through shared
 * identifiers, which `identifiersOf` leaves out when empty so that two missing ones don't count as
 * equal. Events of one call are folded into a single entry before any of this placing happens.
 */
import { membersOrNone } from '@quillstead/types/json-object'
import { textOrEmpty } from '@quillstead/types/untested-values'
import type { JsonValue } from '../../conversation/domain/snapshot.ts'
import { ArtifactId, RunId } from '../../conversation/domain/identifiers.ts'
import type { ConversationEntry, ConversationEntryArtifact } from '../../conversation/domain/entry.ts'
import type { TimelineAttachment, TimelineToolCall } from '../../conversation/domain/snapshot.ts'
import { membersOrUndefined } from '../../conversation/ledger/wire-readers.ts'
import {
  finiteNumber,
  firstText,
  type CaseAsset,
  type CaseMessage,
  type CaseShowcase,
  type CaseTarget,
  type CaseToolEvent,
} from './case-record.ts'

/** The conversation of a case, as the timeline shows any other. */
export function caseTimelineEntries({ messages, toolEvents, assets }: CaseShowcase): ConversationEntry[] {
  // The sort is stable, so the thoughts and the answer of one message, which share a time, keep
  // their order.
  const entries = messages
    .flatMap((message, index) => caseMessageEntries(message, index, assets))
    .toSorted((a, b) => a.occurredAt - b.occurredAt)
  // Steps with the same answer keep their own order, since each goes directly before the answer
  // and so after the one inserted earlier.
  for (const step of caseToolEntries(toolEvents)) {
    // What the agent did stands before what it then said.
    const answer = entries.findIndex((entry) => isAnswer(entry) && isOfSameRequest(entry, step))
    const later = entries.findIndex(({ occurredAt }) => occurredAt > step.occurredAt)
    // The answer decides even against the clock: a step at 7 still goes before its answer at 2.
    // Without an answer the step goes before the first later entry, or to the end.
    const place = answer < 0 ? later : answer
    entries.splice(place < 0 ? entries.length : place, 0, step)
  }
  return entries
}

/**
 * Gives no entry, one or two for a message. Thoughts get an entry of their own, and a message
 * without text gets one only if results belong to it.
 */
export function caseMessageEntries(
  message: CaseMessage,
  index: number,
  assets: readonly CaseAsset[],
): ConversationEntry[] {
  // A message without a time takes its position counted from 1, so the third gets 3.
  const { messageId, role, text, reasoning, time = index + 1 } = message
  const key = messageId || `${index + 1}`
  // Any role not in the table is shown as 'system'.
  const participantKind = PARTICIPANTS[role] ?? 'system'
  const artifacts = assets.filter((asset) => assetBelongsToMessage(asset, message)).map(referTo)
  const attachments = message.attachments.flatMap(readAttachment)
  const shared = {
    ...identifiersOf(message),
    messageId: key,
    status: 'completed',
    participantName: { user: 'User', agent: AGENT_NAME, system: '' }[participantKind],
    participantKind,
    approvalChoices: [],
    artifacts,
    ...(attachments.length > 0 && { attachments }),
    occurredAt: time,
    updatedAt: time,
  } as const

  const entries: ConversationEntry[] = []
  if (participantKind === 'agent' && reasoning) {
    // The results belong to the answer, which follows.
    entries.push({ ...shared, artifacts: [], id: `case-reasoning:${key}`, kind: 'reasoning', text: reasoning })
  }
  if (text || artifacts.length > 0) {
    const kind = participantKind === 'system' ? 'system' : 'message'
    entries.push({ ...shared, id: `case-message:${key}`, kind, text })
  }
  return entries
}

/** Results stand with the answers that brought them. */
export function assetBelongsToMessage({ origin }: CaseAsset, message: CaseMessage): boolean {
  // One shared identifier is enough. Empty ones are skipped, or an asset without an origin would
  // belong to each answer that lacks the same identifier.
  const names = ['messageId', 'turnId', 'clientMessageId'] as const
  return message.role === 'assistant' && names.some((name) => origin[name] !== '' && origin[name] === message[name])
}

/** All events of one call make one entry, which stays where the call began. */
export function caseToolEntries(events: readonly CaseToolEvent[]): ConversationEntry[] {
  // Events are ordered by `seq`, and one without it uses its index in the list.
  const ordered = events
    .map((event, index) => ({ event, order: event.seq ?? index }))
    .toSorted((a, b) => a.order - b.order)
    .map(({ event }) => event)
  const calls = new Map<string, ConversationEntry>()
  for (const [position, event] of ordered.entries()) {
    if (!TOOL_EVENTS.includes(event.type)) continue
    const begun = calls.get(event.toolCallId)
    // Without a time the position among the ordered events counts, ignored types included: the
    // third gets 10002. That lies beyond the small numbers that messages without a time receive.
    const time = event.time ?? 10_000 + position
    // Identifiers and start come from the call's first event and stay. With events at 7, 8 and 9,
    // the entry keeps `occurredAt` 7 and ends with `updatedAt` 9, even if the last event names
    // another turn.
    const { runId, turnId, clientMessageId, occurredAt } = begun ?? { ...identifiersOf(event), occurredAt: time }
    // Replacing a value in a Map keeps the key's place, so calls come out in the order in which
    // they began. The tool details are those of the latest event alone.
    calls.set(event.toolCallId, {
      ...toolEntry(event),
      ...(runId && { runId, runStatus: 'completed' }),
      ...(turnId && { turnId }),
      ...(clientMessageId && { clientMessageId }),
      occurredAt,
      updatedAt: time,
    })
  }
  return [...calls.values()]
}

const AGENT_NAME = 'AI Assistant'
const TOOL_EVENTS = ['tool.start', 'tool.progress', 'tool.complete']
const PARTICIPANTS: Partial<Record<string, 'user' | 'agent' | 'system'>> = {
  user: 'user',
  assistant: 'agent',
  agent: 'agent',
}

function toolEntry({ type, toolCallId, payload }: CaseToolEvent): Omit<ConversationEntry, 'occurredAt' | 'updatedAt'> {
  const isComplete = type === 'tool.complete'
  // Only a completing event can fail. An `error` in a progress event leaves the step 'streaming'.
  const error = isComplete && (Boolean(payload.error) || payload.status === 'failed')
  const detail = firstText(payload, 'context', 'preview', 'detail')
  // A null `result` also gives way to `output`.
  const result = (payload.result ?? payload.output) as JsonValue | undefined
  const resultText = firstText(payload, 'result_text', 'resultText')
  const duration = finiteNumber(payload.duration)
  const tool: TimelineToolCall = {
    name: firstText(payload, 'name', 'tool', 'tool_name', 'toolName') || 'tool',
    toolCallId,
    detail,
    summary: textOrEmpty(payload.summary),
    arguments: (membersOrUndefined(payload.arguments) ?? membersOrNone(payload.args)) as Record<string, JsonValue>,
    ...(result !== undefined && { result }),
    ...(resultText && { resultText }),
    ...(duration !== undefined && { duration }),
    error,
  }
  // A call whose completing event never came stays 'streaming'.
  return {
    id: `case-tool:${toolCallId}`,
    kind: 'tool',
    status: isComplete ? (error ? 'failed' : 'completed') : 'streaming',
    text: detail,
    participantName: AGENT_NAME,
    participantKind: 'agent',
    approvalChoices: [],
    artifacts: [],
    tool,
  }
}

/**
 * Leaves empty identifiers out altogether instead of passing on empty texts, which
 * `isOfSameRequest` would take for a match.
 */
function identifiersOf({ runId, turnId, clientMessageId }: CaseTarget) {
  return {
    ...(runId && { runId: RunId(runId) }),
    ...(turnId && { turnId }),
    ...(clientMessageId && { clientMessageId }),
  }
}

/**
 * Thoughts are of kind 'reasoning' and don't count, so steps land between the thoughts and the
 * answer.
 */
function isAnswer({ kind, participantKind }: ConversationEntry): boolean {
  return kind === 'message' && participantKind === 'agent'
}

function isOfSameRequest(a: ConversationEntry, b: ConversationEntry): boolean {
  return (['runId', 'turnId', 'clientMessageId'] as const).some((name) => a[name] !== undefined && a[name] === b[name])
}

/**
 * Prefers the source id over the asset's own. `openedCaseArtifact` accepts either when the
 * reference comes back.
 */
function referTo(asset: CaseAsset): ConversationEntryArtifact {
  const { id, sourceArtifactId, name, preview, mediaType } = asset
  return {
    id: ArtifactId(sourceArtifactId || id || name || preview || 'artifact'),
    name: name || preview || 'artifact',
    ...(preview && { source: preview }),
    mediaType: mediaType || 'application/octet-stream',
    availability: 'available',
  }
}

/**
 * An attachment without a name is dropped, by way of the empty list that `flatMap` swallows.
 */
function readAttachment(attachment: Readonly<Record<string, unknown>>): TimelineAttachment[] {
  const name = firstText(attachment, 'name', 'filename')
  if (!name) return []
  const mediaType = firstText(attachment, 'mimeType', 'mime_type')
  const path = textOrEmpty(attachment.path)
  // A size of 0 is kept, and only an unreadable one is left out.
  const size = finiteNumber(attachment.size)
  const isImage = attachment.kind === 'image' || mediaType.startsWith('image/')
  return [
    {
      name,
      ...(path && { path }),
      ...(mediaType && { mediaType }),
      ...(size !== undefined && { size }),
      kind: isImage ? 'image' : 'file',
    },
  ]
}
