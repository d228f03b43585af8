/*
 * Shows what file tools have read, found, searched or listed, both as blocks and as the short
 * detail beside a step. `workspaceFileToolKind` sorts a call by its tool name, and that kind
 * decides how the answer is read: as numbered lines or as a list of entries. Blocks are built only
 * for cleanly completed calls, while the detail also works from the arguments of a call that has
 * no answer yet. Null from the blocks means that the answer has another form, an empty list that
 * there is nothing to show.
 */
import { type JsonObject, ownMember } from '@quillstead/types/json-object'
import { listOrEmpty, textOrEmpty } from '@quillstead/types/untested-values'
import { translate } from '../../../shell/text/translate.ts'
import { isCleanlyCompleted } from '../call-view.ts'
import type { Family, NumberedLine, ToolResultBlock, ToolResultEntryItem } from '../types/blocks.ts'
import type { ToolCallView } from '../types/calls.ts'
import { counted, joinParts } from '../values/formats.ts'
import { innermostRecord } from '../values/json.ts'
import { isPositiveInteger, nonNegativeInteger } from '../values/numbers.ts'
import { firstTrimmedText, listOrNothing, recordOrEmpty } from '../values/readers.ts'
import { note } from '../values/tones-and-rows.ts'

// Files on this machine, in the conversation, attached to it and lent by members of the project: what the agent has
// read, found and listed there.

const MAX_LINES = 400

type WorkspaceFileToolKind = 'read' | 'find' | 'search' | 'list'

/** Their versions answer alike. */
const TOOL_KINDS: Readonly<Record<string, WorkspaceFileToolKind>> = {
  read_file: 'read',
  find_files: 'find',
  search_files: 'search',
  list_directory: 'list',
  'device.workspace.file.read': 'read',
  'device.workspace.file.find': 'find',
  'device.workspace.file.search': 'search',
  'device.workspace.file.list': 'list',
  'resource.file.read': 'read',
  'conversation.attachment.read': 'read',
  'conversation.attachment.search': 'search',
  'project.lent.list': 'list',
  'project.lent.read': 'read',
}

/**
 * Per kind, the member of the answer that holds the list, and below it the argument that says what
 * was asked for. Reading has neither, so `read` must be handled before these are indexed.
 */
const LISTS = { search: 'matches', find: 'files', list: 'entries' } as const
const SUBJECTS = { search: 'pattern', find: 'glob', list: 'path' } as const

const NOTHING_FOUND = 'desktop.chat.timeline.toolResult.noSearchResults'

export function workspaceFileToolKind({ name }: ToolCallView): WorkspaceFileToolKind | undefined {
  // A version at the end of the name is dropped, so "read_file@2" is looked up as "read_file".
  return ownMember(TOOL_KINDS, name.replace(/@\d+$/, ''))
}

/** The lines that were read, or the files that were found. Null for answers of another form. */
export const workspaceFileResultBlocks: Family = (call, value) => {
  const kind = workspaceFileToolKind(call)
  const record = innermostRecord(value)
  if (!kind || !record || !isCleanlyCompleted(call)) return null
  return kind === 'read' ? readBlocks(call, record) : listBlocks(call, record, kind)
}

/** What stands beside the step. Nothing for other tools. */
export function workspaceFileToolDetail(call: ToolCallView): string | undefined {
  const kind = workspaceFileToolKind(call)
  if (!kind) return undefined
  const args = call.arguments ?? {}
  // A call without a readable answer goes on with an empty record, so that its arguments can still
  // name the file or pattern.
  const record = innermostRecord(call.result ?? call.resultText) ?? {}
  if (kind === 'read') return joinParts(fileNameOf(call, record), linesOf(call, record))

  // Results are counted only for a cleanly completed call; until then just the subject is shown.
  const list = isCleanlyCompleted(call) ? listOrNothing(record[LISTS[kind]]) : undefined
  const asked = args[SUBJECTS[kind]]
  // Asking for the whole workspace names nothing useful, so "." is blanked and the file name, if
  // any, takes its place.
  const subject = firstTrimmedText(isWholeWorkspace(asked) ? '' : asked, fileNameOf(call, record))
  if (!list) return subject
  const isPartial = [record.result_truncated, record.scan_truncated, record.truncated].some(Boolean)
  const partial = isPartial ? translate('desktop.toolResults.files.partialResults') : undefined
  return joinParts(subject, counted(kind === 'search' ? 'matches' : 'items', list.length), partial)
}

/**
 * Lines with the numbers that they have in their file, at most 400. Without a first number, those are taken that some
 * tools write before each line.
 */
export function numberedLines(text: string, first?: number, last = Infinity): NumberedLine[] {
  const lines = text.split(/\r?\n/)
  // A line break at the end closes the last line and starts no new one: "a\n" is one line, and an
  // empty text is none.
  if (lines.at(-1) === '') lines.pop()
  return lines
    .slice(0, MAX_LINES)
    .map((line, index) => {
      // With `first` given, the text is left alone, since a file may itself hold lines like "12:
      // x". Without it, "  12| const a" becomes number 12 with the text " const a", and a line
      // without such a prefix stays whole.
      const [, written, rest = line] = (first === undefined && /^ *(\d+) *[|:](.*)$/.exec(line)) || []
      // A `first` of 0 counts from 1. With `first` 40, the third line is number 42.
      const number = written === undefined ? (first || 1) + index : Number(written)
      // Written numbers can repeat, so the index keeps the keys apart.
      return { key: `line-${number}-${index}`, number, text: rest }
    })
    .filter(({ number }) => number <= last)
}

function readBlocks(call: ToolCallView, record: JsonObject): ToolResultBlock[] | null {
  const { content, line_start, line_end, total_lines, next_byte_offset } = record
  // A start of 0 is accepted; a missing one marks an answer of another form. As `start` is then
  // defined, `numberedLines` never looks for written numbers here.
  const start = nonNegativeInteger(line_start)
  if (typeof content !== 'string' || start === undefined) return null
  if (!content) return []
  const lines = numberedLines(content, start, nonNegativeInteger(total_lines))
  const path = fileNameOf(call, record)
  // The note appears when the answer reaches further than the lines shown, or names an offset to
  // go on from, even 0. With `line_start` 1 and `line_end` 500, the cut at 400 lines leaves 400 as
  // the last number, and 500 > 400 gives the note.
  const isPartial =
    (nonNegativeInteger(line_end) ?? 0) > (lines.at(-1)?.number ?? 0) || (next_byte_offset ?? null) !== null
  return [
    { kind: 'fileContent', titleKey: 'fileContent', ...(path && { path }), lines },
    ...(isPartial ? [note(translate('desktop.toolResults.files.partialContent'))] : []),
  ]
}

function listBlocks(call: ToolCallView, record: JsonObject, kind: keyof typeof LISTS): ToolResultBlock[] | null {
  // The first list found is taken, whatever the kind, so an answer may use another tool's member
  // name.
  const list = [record.matches, record.files, record.entries].find(Array.isArray)
  if (!list) return null
  // Entries without a path yield nothing, so the count and the choice of the "nothing found" note
  // depend on the items that remain.
  const items = list.flatMap((found: unknown, index) => itemOf(call, recordOrEmpty(found), index, kind))
  const isSearch = kind === 'search'
  const isSomeSkipped = [record.skipped_files, record.skipped_entries].some(isPositiveInteger)
  return [
    items.length > 0
      ? { kind: 'entryList', titleKey: isSearch ? 'searchResults' : 'entries', count: items.length, items }
      : note(translate(kind === 'list' ? 'desktop.toolResults.files.emptyFolder' : NOTHING_FOUND)),
    ...(record.scan_truncated ? [note(translate('desktop.toolResults.files.notAllSearched'))] : []),
    ...(isSomeSkipped ? [note(translate('desktop.toolResults.files.someSkipped'))] : []),
  ]
}

/** Only files on this machine have a path. The workspace itself is ".", which says nothing to people. */
function fileNameOf({ arguments: args }: ToolCallView, { path, name }: JsonObject): string {
  // The path in the answer wins over the one asked for, and any path over a name.
  const file = firstTrimmedText(path, args?.path, name, args?.name)
  return isWholeWorkspace(file) ? '' : file
}

/** Such a path is no name that anybody knows. */
function isWholeWorkspace(path: unknown): boolean {
  return path === '.' || path === './'
}

function itemOf(
  { name, toolCallId, arguments: args }: ToolCallView,
  found: JsonObject,
  index: number,
  kind: keyof typeof LISTS,
): ToolResultEntryItem[] {
  const path = textOrEmpty(found.path)
  if (!path) return []
  const line = isPositiveInteger(found.line_number) ? found.line_number : undefined
  const body = kind === 'search' ? passageOf(found) : ''
  const attachmentId = firstTrimmedText(args?.attachment_id)
  // What a member lends lies on another computer, where no window can open it.
  const canOpen = found.kind !== 'directory' && !name.startsWith('project.lent.')
  const lender = textOrEmpty(found.lent_by)
  // The index makes the key unique when a path occurs twice, as in "src/a.ts:12:3". Where a lender
  // is known, its spread comes later and replaces the line as subtitle. A file from an attachment
  // is opened by the attachment's id, with the path only as title.
  return [
    {
      key: [path, line ?? index, index].join(':'),
      title: path,
      ...(line && { subtitle: `L${line}` }),
      ...(lender && { subtitle: lender }),
      ...(body && { body }),
      ...(found.text_truncated === true && { meta: [translate('desktop.toolResults.files.cutLine')] }),
      ...(canOpen && {
        fileTarget: {
          kind: 'files',
          ...(attachmentId ? { runtimeContentId: attachmentId, title: path } : { path }),
          ...(line && { line }),
          ...(toolCallId && { sourceToolCallId: toolCallId }),
        },
      }),
    },
  ]
}

/** The line that matches, with its neighbours. */
function passageOf(match: JsonObject): string {
  // The match carries its own `line_number` and `text`, so it fits between its neighbours as one
  // of them. A missing number, or 0, leaves the number blank.
  return [...listOrEmpty(match.before), match, ...listOrEmpty(match.after)]
    .map(recordOrEmpty)
    .map(({ line_number, text }) => `${nonNegativeInteger(line_number) || ''}  ${textOrEmpty(text)}`)
    .join('\n')
}

function linesOf(call: ToolCallView, { content, total_lines, line_start, line_end }: JsonObject): string {
  const isEmpty = isCleanlyCompleted(call) && content === '' && total_lines === 0
  if (isEmpty) return translate('desktop.toolResults.files.emptyFile')
  // A start of 0 or none in the answer falls back to the line asked for. Without either, no lines
  // are named.
  const start = nonNegativeInteger(line_start) || nonNegativeInteger(call.arguments?.line_start)
  const end = nonNegativeInteger(line_end)
  if (!start) return ''
  if (!end || end < start) return translate('desktop.toolResults.files.fromLine', { line: start })
  return start === end ? `L${start}` : `L${start}–${end}`
}
