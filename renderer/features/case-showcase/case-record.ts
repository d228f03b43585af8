/*
 * Reads the loosely typed record of a published case into a fixed shape. `readCase` hands each
 * list to a reader of its own, and these share helpers for alternative names, numbers, times and
 * identifiers. Missing texts become empty, while a missing time or sequence number stays undefined
 * so that the code building the timeline can substitute a position. Nothing here rejects an
 * incomplete case.
 */
import { type JsonObject, membersOrNone } from '@quillstead/types/json-object'
import { listOrEmpty, textOrEmpty } from '@quillstead/types/untested-values'

/** A published example of work with the agent. Whatever the service left out is an empty text. */
export interface CaseShowcase {
  readonly id: string
  readonly title: string
  readonly createdAt: string
  readonly updatedAt: string
  readonly workspace: { readonly id: string; readonly name: string; readonly isLocal: boolean }
  readonly messages: readonly CaseMessage[]
  readonly toolEvents: readonly CaseToolEvent[]
  readonly assets: readonly CaseAsset[]
}

/** By which messages, steps and results of one request find each other. */
export interface CaseTarget {
  /**
   * An empty identifier means unknown, so whoever compares two of them must rule that out first.
   */
  readonly runId: string
  readonly turnId: string
  readonly clientMessageId: string
}

export interface CaseMessage extends CaseTarget {
  readonly messageId: string
  readonly role: string
  readonly text: string
  readonly reasoning: string
  /** Nothing while nobody knows. */
  readonly time: number | undefined
  readonly attachments: readonly JsonObject[]
}

export interface CaseToolEvent extends CaseTarget {
  readonly type: string
  /**
   * Gives the order among events. Without it the position in the list is used.
   */
  readonly seq: number | undefined
  readonly toolCallId: string
  readonly time: number | undefined
  readonly payload: JsonObject
}

/** A document that the agent made. */
export interface CaseAsset {
  readonly id: string
  readonly sourceArtifactId: string
  readonly name: string
  /** An address, or a beginning of the text. */
  readonly preview: string
  readonly mediaType: string
  /**
   * Zero also when the service gave no usable size.
   */
  readonly size: number
  readonly createdAt: string
  readonly storageKey: string
  readonly relativePath: string
  /** As much of the text as was published. */
  readonly text: string
  readonly truncated: boolean
  /** Of a presentation, each with its picture. */
  readonly slides: ReadonlyArray<{ readonly title: string; readonly picture: string }>
  /**
   * Leaves out `runId`, so a result is never tied to a message by its run alone.
   */
  readonly origin: { readonly messageId: string } & Omit<CaseTarget, 'runId'>
}

export function readCase(record: JsonObject): CaseShowcase {
  const { id, title, created_at, updated_at, workspace_snapshot, messages, tool_events, assets } = record
  const { id: workspaceId, name, kind } = membersOrNone(workspace_snapshot)
  return {
    id: textOrEmpty(id),
    title: textOrEmpty(title),
    createdAt: textOrEmpty(created_at),
    updatedAt: textOrEmpty(updated_at),
    workspace: { id: textOrEmpty(workspaceId), name: textOrEmpty(name), isLocal: kind === 'local' },
    messages: recordsOf(messages).map(readMessage),
    toolEvents: recordsOf(tool_events).map(readToolEvent),
    assets: recordsOf(assets).map(readAsset),
  }
}

/** Some members have two names. The first that says something counts. */
export function firstText(record: JsonObject, ...names: string[]): string {
  // An empty text counts as saying nothing, so a later name can still supply the value.
  return names.map((name) => textOrEmpty(record[name])).find(Boolean) ?? ''
}

/** A number may also come as a text. */
export function finiteNumber(value: unknown): number | undefined {
  // The text '3' gives 3. A blank text is not converted, because `Number` would make it 0, and so
  // it ends as undefined.
  const number = typeof value === 'string' && value.trim() ? Number(value) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined
}

function readMessage(message: JsonObject): CaseMessage {
  // Identifiers and attachments of a message lie in its metadata, not beside its text.
  const metadata = membersOrNone(message.metadata)
  return {
    ...readTarget(metadata),
    messageId: textOrEmpty(message.message_id),
    role: textOrEmpty(message.role),
    text: textOrEmpty(message.text),
    reasoning: textOrEmpty(message.reasoning),
    time: timeOf(message.timestamp),
    attachments: recordsOf(metadata.attachments),
  }
}

/**
 * Under the same name the event wins over its payload. Across spellings the one with underscores
 * wins, so `turn_id` in the payload beats `turnId` on the event. Without any call id the event
 * gets one from its position, such as 'event-1' for the first, and thus becomes a call of its own.
 */
function readToolEvent(event: JsonObject, position: number): CaseToolEvent {
  const payload = membersOrNone(event.payload)
  return {
    // What an event itself doesn't name, its payload does.
    ...readTarget({ ...payload, ...event }),
    type: textOrEmpty(event.type),
    seq: finiteNumber(event.seq),
    toolCallId:
      firstText(payload, 'tool_call_id', 'toolCallId', 'call_id', 'id') ||
      firstText(event, 'tool_call_id', 'toolCallId') ||
      `event-${position + 1}`,
    time: timeOf(payload.timestamp) ?? timeOf(payload.created_at) ?? timeOf(payload.createdAt),
    payload,
  }
}

/**
 * The text falls back to `preview` when the metadata holds none, which is how an asset with only a
 * preview of '# Plan' becomes readable.
 */
function readAsset(asset: JsonObject): CaseAsset {
  const metadata = membersOrNone(asset.metadata_json)
  const origin = membersOrNone(metadata.origin)
  const preview = textOrEmpty(asset.preview)
  return {
    id: textOrEmpty(asset.id),
    sourceArtifactId: textOrEmpty(asset.source_artifact_id),
    name: textOrEmpty(asset.name),
    preview,
    mediaType: textOrEmpty(asset.mime_type),
    size: finiteNumber(asset.size_bytes) ?? 0,
    createdAt: textOrEmpty(asset.created_at),
    storageKey: textOrEmpty(asset.storage_key),
    relativePath: textOrEmpty(metadata.relative_path),
    text: firstText(metadata, 'content_preview', 'text_preview') || preview,
    truncated: metadata.truncated === true,
    slides: recordsOf(metadata.slides).map((slide) => {
      return { title: textOrEmpty(slide.title), picture: textOrEmpty(slide.picture) }
    }),
    origin: { ...readTarget(origin), messageId: firstText(origin, 'message_id', 'messageId') },
  }
}

/**
 * Accepts both spellings of each identifier, so the rest of the code sees just one.
 */
function readTarget(record: JsonObject): CaseTarget {
  return {
    runId: firstText(record, 'run_id', 'runId'),
    turnId: firstText(record, 'turn_id', 'turnId'),
    clientMessageId: firstText(record, 'client_message_id', 'clientMessageId'),
  }
}

/**
 * Tries a number first, also one written as text, and only then a date. '1970-01-01T00:00:01Z'
 * gives 1000, while '2030' stays the number 2030. An unreadable date parses to NaN and ends as
 * undefined.
 */
function timeOf(value: unknown): number | undefined {
  return finiteNumber(value) ?? finiteNumber(Date.parse(textOrEmpty(value)))
}

/**
 * No element is filtered out, so positions in the result match those in the service's list.
 */
function recordsOf(value: unknown): JsonObject[] {
  return listOrEmpty(value).map((element) => membersOrNone(element))
}
