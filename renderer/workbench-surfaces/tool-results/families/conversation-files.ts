/*
 * Shows the results of listing, inspecting, reading and searching files, and writes the short
 * detail beside such a step. The tool's canonical key decides the kind, and the kind decides how
 * the unwrapped record is read. Blocks appear once a call has cleanly completed and settled,
 * whereas the detail is written at any stage from whatever is known. Texts and lists are clipped,
 * and notes tell the reader when something was left out or may be missing.
 */
import type { JsonObject } from '@quillstead/types/json-object'
import { listOrEmpty } from '@quillstead/types/untested-values'
import { hasText, translate, translateValue } from '../../../shell/text/translate.ts'
import { isCleanlyCompleted } from '../call-view.ts'
import { resolveToolPresentation } from '../presentations.ts'
import type { Family, ToolResultBlock, ToolResultEntryItem } from '../types/blocks.ts'
import type { ToolCallView } from '../types/calls.ts'
import { clipText } from '../values/clipping.ts'
import { counted, joinParts } from '../values/formats.ts'
import { recordOrEmpty } from '../values/readers.ts'
import { keyValueRow, note, rowBlocks } from '../values/tones-and-rows.ts'

// Files that belong to a conversation or to a project, wherever they lie.

const MAX_ENTRIES = 40
const MAX_TEXT = 16_000
const MAX_EXCERPT = 2048

/**
 * The keys include the version, so another version of a tool has no kind until it gets an entry
 * here.
 */
const TOOL_KINDS = new Map([
  ['files.list@2', 'list'],
  ['files.inspect@2', 'inspect'],
  ['files.read@2', 'read'],
  ['files.search@2', 'search'],
] as const)

type ConversationFileToolKind = 'list' | 'inspect' | 'read' | 'search'

function conversationFileToolKind(call: ToolCallView): ConversationFileToolKind | undefined {
  // The name and its alias are resolved to one key first. A call that resolves to nothing looks up
  // undefined, which the map doesn't hold.
  const key = resolveToolPresentation(call.name, call.presentationAlias)?.canonicalKey
  return (TOOL_KINDS as ReadonlyMap<string | undefined, ConversationFileToolKind>).get(key)
}

/** Whatever these tools have answered; nothing while they haven't. */
export const projectFileResultBlocks: Family = (call, value) => {
  const kind = conversationFileToolKind(call)
  if (!kind) return null
  const isSettled = call.executionStatus !== 'unknown' && call.executionStatus !== 'paused'
  // An empty list still claims the call for this family, unlike the null for foreign tools above.
  if (!isCleanlyCompleted(call) || !isSettled) return []
  const record = conversationFileResult(value)
  if (kind === 'read') return readBlocks(call, record)
  return kind === 'inspect' ? inspectBlocks(call, record) : listBlocks(record, kind)
}

/** What stands beside the step. Nothing for other tools. */
export function conversationFileToolDetail(call: ToolCallView): string | undefined {
  const kind = conversationFileToolKind(call)
  if (!kind) return undefined
  const args = call.arguments ?? {}
  // The raw text is the fallback when the call carries no parsed result.
  const record = conversationFileResult(call.result ?? call.resultText)
  if (kind === 'search') return clipText(args.query)
  if (kind !== 'list') return conversationFileName(call, record)
  // A missing list gives no count, while an empty one is counted as zero.
  const entries = Array.isArray(record.entries) ? counted('items', record.entries.length) : undefined
  return joinParts(
    translate(`desktop.toolResults.files.${args.scope === 'project' ? 'projectFiles' : 'conversationFiles'}`),
    clipText(args.name_query),
    entries,
    record.next_cursor ? translate('desktop.toolResults.files.moreToCome') : undefined,
  )
}

function conversationFileResult(value: unknown): JsonObject {
  const record = recordOrEmpty(value)
  // Opens `result` and then `data`, each if present, so `{ result: { data: { entries } } }` and a
  // bare `{ entries }` end up the same. The test is for absence, not truthiness: an empty text
  // under `result` isn't skipped in favour of the outer record.
  const inner = isAbsent(record.result) ? record : recordOrEmpty(record.result)
  return isAbsent(inner.data) ? inner : recordOrEmpty(inner.data)
}

function isAbsent(value: unknown): boolean {
  return value === undefined || value === null
}

function conversationFileName(call: ToolCallView, record: JsonObject): string {
  const { entry } = recordOrEmpty(record.view)
  const source = recordOrEmpty(recordOrEmpty(call.arguments?.file_ref).source)
  return (
    clipText(recordOrEmpty(entry).name) ||
    clipText(record.name) ||
    (source.kind === 'native' ? clipText(source.path) : '')
  )
}

function readBlocks(call: ToolCallView, record: JsonObject): ToolResultBlock[] {
  const { text, representation } = recordOrEmpty(record.view)
  // These two representations have no text to show, so their `text` is ignored and a note gives
  // the reason. Other values, even a missing one, are read as text.
  const isRead = representation !== 'visual_content' && representation !== 'unsupported'
  const content = isRead ? clipText(text, MAX_TEXT) : ''
  const title = conversationFileName(call, record)
  // A file is partial if its text was clipped here, as 16,001 characters would be, or if the tool
  // names a next offset. An offset of 0 counts as well, since only absence is tested.
  const isPartial = (isRead && typeof text === 'string' && text.length > MAX_TEXT) || !isAbsent(record.next_offset)
  return [
    content
      ? { kind: 'document', ...(title && { title }), content }
      : note(translate(`desktop.toolResults.files.${reasonFor(representation)}`)),
    ...(isPartial ? [note(translate('desktop.toolResults.files.partialFile'))] : []),
  ]
}

function reasonFor(representation: unknown): 'pictureRead' | 'noText' | 'noTextRead' {
  // Also reached for a readable file whose text came out empty, which ends in `noTextRead`.
  if (representation === 'visual_content') return 'pictureRead'
  return representation === 'unsupported' ? 'noText' : 'noTextRead'
}

function inspectBlocks(call: ToolCallView, record: JsonObject): ToolResultBlock[] {
  const group = 'desktop.toolResults.files.availability'
  const availability = clipText(record.availability)
  return rowBlocks(
    keyValueRow('name', translate('desktop.toolResults.files.name'), conversationFileName(call, record)),
    keyValueRow('kind', translate('desktop.toolResults.files.kind'), kindOf(record)),
    hasText(group, availability)
      ? keyValueRow('availability', translate('desktop.toolResults.files.state'), translateValue(group, availability))
      : undefined,
  )
}

function listBlocks(record: JsonObject, kind: 'list' | 'search'): ToolResultBlock[] {
  const isSearch = kind === 'search'
  const list = listOrEmpty(isSearch ? record.hits : record.entries)
  const items = list.slice(0, MAX_ENTRIES).flatMap((found, index): ToolResultEntryItem[] => {
    const entry = recordOrEmpty(found)
    const title = clipText(entry.name)
    const excerpt = isSearch ? clipText(entry.excerpt, MAX_EXCERPT) : ''
    // Hits carry an excerpt as body and listed files their kind as subtitle. Spreading an empty
    // excerpt adds no member.
    const more = isSearch ? excerpt && { body: excerpt } : { subtitle: kindOf(entry) }
    // An entry without a name is dropped. Keys use the place in the list, so files of the same
    // name stay apart.
    return title ? [{ key: `file-${index}`, title, ...more }] : []
  })
  const hasMore = !isAbsent(record.next_cursor)
  // A search is taken as incomplete unless it says `complete: true` and has no next cursor. For a
  // list, a further page alone isn't a gap; unsearched files or restricted coverage are.
  const isIncomplete =
    listOrEmpty(record.unsearched).length > 0 ||
    (isSearch && (record.complete !== true || hasMore)) ||
    record.coverage === 'restricted_conversation'
  return [
    items.length > 0
      ? { kind: 'entryList', titleKey: isSearch ? 'searchResults' : 'entries', count: list.length, items }
      : note(translate(`desktop.toolResults.files.${isSearch ? 'nothingFound' : 'noFiles'}`)),
    ...(hasMore || list.length > MAX_ENTRIES ? [note(translate('desktop.toolResults.files.moreResults'))] : []),
    ...(isIncomplete ? [note(translate('desktop.toolResults.files.someMissing'))] : []),
  ]
}

function kindOf({ is_directory }: JsonObject): string {
  return translate(`desktop.toolResults.files.${is_directory ? 'folder' : 'file'}`)
}
