/*
 * Splits a message into the words a person should see and the context meant for the agent.
 * parseMessageContext starts from the given context, then walks the fenced JSON blocks that
 * jsonBlocks yields and offers each to take, which fills the gaps and says whether the block
 * leaves the text. The small readers return an empty list or undefined for data that doesn't fit,
 * so malformed input is dropped and doesn't throw. What remains of the text also becomes the
 * instruction of an edit request.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { trimmedText } from '@quillstead/types/untested-values'

/** What a message is about, besides its words. */
export interface MessageContext {
  /** The text for the eye, without the blocks that said the rest. */
  cleanContent: string
  localProjectDir?: string
  /** Its last folder. */
  localProjectDirName?: string
  noteEditRequest?: NoteEditRequest
  noteReferences: NoteReference[]
  hasLocalProjectContext: boolean
}

export interface NoteEditRequest {
  note_id: string
  selections: NoteSelection[]
  /**
   * Present only as a whole number of at least 1.
   */
  expected_revision?: number
  /** What is to be done with the selections. */
  instruction?: string
}

export interface NoteSelection {
  text: string
  /**
   * Kept only when both ends are numbers; the selection's text counts without it.
   */
  range?: { from: number; to: number }
  [field: string]: unknown
}

export interface NoteReference {
  note_id: string
  note_title: string
}

/**
 * Takes apart a message that carries blocks of JSON for the agent. What `context` knows goes before what the text says.
 */
export function parseMessageContext(text: string, context: JsonObject = {}): MessageContext {
  let localProjectDir = trimmedText(context.local_project_dir)
  let noteEditRequest = readContextRequest(context.noteEditRequest)
  let noteReferences = readContextReferences(context)
  let hasLocalProjectContext = localProjectDir !== ''
  let rest = ''
  let position = 0

  /** Whether the block is for the agent only. */
  function take({ local_project_context, note_references, note_reference, ...block }: JsonObject): boolean {
    // The first kind that fits decides: once a block names a folder, its other members aren't
    // looked at.
    const folder = isJsonObject(local_project_context) && trimmedText(local_project_context.selected_local_project_dir)
    if (folder) {
      // A folder already known from the context or an earlier block stays, but this block still
      // leaves the text.
      localProjectDir ||= folder
      hasLocalProjectContext = true
      return true
    }
    const request = readEditRequest(block)
    if (request) {
      noteEditRequest ??= request
      return true
    }
    if (Array.isArray(note_references)) {
      if (!noteReferences.length) noteReferences = note_references.flatMap(readReference)
      return true
    }
    // Unlike a list, a single reference that comes after others were found isn't consumed, so its
    // block stays visible in the text.
    if (noteReferences.length) return false
    noteReferences = readReference(note_reference)
    return noteReferences.length > 0
  }

  for (const { start, end, block } of jsonBlocks(text)) {
    if (!take(block)) continue
    // Adds the text since the last removed block. Blocks that take declines are skipped above
    // without moving position, so they are copied along with the text around them.
    rest += text.slice(position, start)
    position = end
  }
  // Position is 0 only if no block was taken, and then the text keeps its own blank lines.
  // Otherwise cutting a block out between two paragraphs leaves a run of line breaks, which
  // shrinks to one blank line.
  const shown = position ? (rest + text.slice(position)).replace(/\n{3,}/g, '\n\n') : text
  const cleanContent = shown.trim()
  return {
    cleanContent,
    ...(localProjectDir && { localProjectDir, localProjectDirName: lastFolder(localProjectDir) }),
    ...(noteEditRequest && {
      noteEditRequest: { ...noteEditRequest, instruction: cleanContent || noteEditRequest.instruction },
    }),
    noteReferences,
    hasLocalProjectContext,
  }
}

interface JsonBlock {
  start: number
  end: number
  block: JsonObject
}

const OPENING = '```json'
const CLOSING = '\n```'

/**
 * Yields lazily, from front to back, the fenced blocks that hold a JSON object. Fenced text that
 * doesn't parse is passed over whole.
 */
function* jsonBlocks(text: string): Generator<JsonBlock> {
  let start = text.indexOf(OPENING)
  while (start >= 0) {
    const afterOpening = start + OPENING.length
    // A missing line break gives -1 + 1 = 0, which the check below reads as no body.
    const body = text.indexOf('\n', afterOpening) + 1
    const close = body && text.indexOf(CLOSING, body)
    // Without an end of this block there is none of any later one.
    if (!body || close < 0) return
    // Anything but white space after the opening means another language tag, such as jsonc. The
    // search then resumes right behind the opening, not behind the block. A carriage return counts
    // as white space.
    const isBlock = text.slice(afterOpening, body).trim() === ''
    const end = isBlock ? close + CLOSING.length : afterOpening
    const block = isBlock && parseObject(text.slice(body, close))
    if (block) yield { start, end, block }
    start = text.indexOf(OPENING, end)
  }
}

function parseObject(text: string): JsonObject | undefined {
  try {
    const value: unknown = JSON.parse(text)
    return isJsonObject(value) ? value : undefined
  } catch {
    return undefined
  }
}

function readEditRequest(value: JsonObject): NoteEditRequest | undefined {
  const { note_id, selection, expected_revision } = value
  const single = readSelection(selection)
  // A valid single selection wins over the list. Wrapping and flattening lets selections be a
  // list, one bare object or absent.
  const selections = single.length ? single : [value.selections].flat().flatMap(readSelection)
  if (typeof note_id !== 'string' || !note_id || !selections.length) return undefined
  const isRevision = Number.isSafeInteger(expected_revision) && Number(expected_revision) >= 1
  return { note_id, selections, ...(isRevision && { expected_revision: Number(expected_revision) }) }
}

function readContextRequest(value: unknown): NoteEditRequest | undefined {
  const request = isJsonObject(value) ? readEditRequest(value) : undefined
  const instruction = isJsonObject(value) ? value.instruction : undefined
  return request && typeof instruction === 'string' ? { ...request, instruction } : request
}

function readSelection(value: unknown): NoteSelection[] {
  if (!isJsonObject(value) || typeof value.text !== 'string' || !value.text) return []
  const { range, ...selection } = value
  const { from, to } = isJsonObject(range) ? range : {}
  const isRange = typeof from === 'number' && typeof to === 'number'
  return [{ ...selection, text: value.text, ...(isRange && { range: { from, to } }) }]
}

function readContextReferences({ noteReferences, noteReference }: JsonObject): NoteReference[] {
  const read = (value: unknown) =>
    isJsonObject(value) ? readReference({ note_id: value.noteId, note_title: value.noteTitle }) : []
  const references = Array.isArray(noteReferences) ? noteReferences.flatMap(read) : []
  // The single reference counts only when the list yields nothing valid.
  return references.length ? references : read(noteReference)
}

function readReference(value: unknown): NoteReference[] {
  const { note_id, note_title } = isJsonObject(value) ? value : {}
  return note_id && note_title && typeof note_id === 'string' && typeof note_title === 'string'
    ? [{ note_id, note_title }]
    : []
}

function lastFolder(folder: string): string {
  // Empty pieces from trailing separators are skipped: "/a/b/" gives "b". A bare "/" has no named
  // piece, so it is returned as it is.
  return folder.split(/[/\\]+/).findLast(Boolean) ?? folder
}
