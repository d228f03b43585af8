/** What screens are told of a note while a tool writes it. Whatever can't be shown gives nothing. */
import { membersOrNone } from '@quillstead/types/json-object'
import { listOrEmpty, textOrEmpty, trimmedText } from '@quillstead/types/untested-values'
import type { ChatArtifactEntry, NoteArtifactPresentation, ProjectedToolCall } from './ledger-message.ts'
import { membersOrUndefined, someTextOf } from './wire-readers.ts'

/** A tool is about to create a note, which it names after its own call. */
export function notePresentationFromArguments(
  toolName: string,
  artifactId: string,
  given: unknown,
  occurredAt: string,
): NoteArtifactPresentation | undefined {
  // The tool's name decides which argument holds the text; a tool that isn't in the map gives no
  // note.
  const contentField = NOTE_CREATION_TOOLS.get(toolName)
  const fields = membersOrUndefined(given)
  const title = trimmedText(fields?.title)
  if (!contentField || !fields || !title) return undefined
  const content = textOrEmpty(fields[contentField])
  // Only the tool whose text is called content must bring some. With the title Plan and no text,
  // version 1 gives nothing, while version 2 gives a note without content.
  if (contentField === 'content' && !content.trim()) return undefined
  const category = trimmedText(fields.category)
  return {
    kind: 'note',
    phase: 'started',
    artifactId,
    title,
    ...(content && { content }),
    ...(category && { category }),
    ...tagsOf(fields.tags),
    revision: 1,
    occurredAt,
  }
}

export function generatingNotePresentation(
  entry: ChatArtifactEntry,
  content: string,
  occurredAt: string,
): NoteArtifactPresentation | undefined {
  const title = trimmedText(entry.title)
  // Without a title there is nothing to present, though the text is known.
  if (!isNote(entry) || !title) return undefined
  // The content stays the note's whole text; what a patch is writing goes beside it, and only if
  // there is some.
  const patch = entry.authoring?.preview_patch
  return {
    kind: 'note',
    phase: 'generating',
    artifactId: entry.artifact_id,
    title,
    content,
    ...(patch?.content && { agentPreview: patch }),
    occurredAt,
  }
}

export function committedNotePresentation(
  entry: ChatArtifactEntry,
  committed: unknown,
  occurredAt: string,
): NoteArtifactPresentation | undefined {
  if (!isNote(entry)) return undefined
  const document = membersOrNone(committed)
  const content = someTextOf(document.content)
  const category = someTextOf(document.category)
  // A version that is no number becomes NaN, fails the check for a safe integer and is left out.
  const revision = Number(entry.version)
  return {
    kind: 'note',
    phase: 'committed',
    artifactId: entry.artifact_id,
    title: trimmedText(document.title) || entry.title.trim(),
    ...(content !== undefined && { content }),
    ...(category && { category }),
    ...tagsOf(document.tags),
    ...(Number.isSafeInteger(revision) && { revision }),
    occurredAt,
  }
}

/** The note that a call was to create. */
export function failedNotePresentation(
  call: ProjectedToolCall,
  artifactId: string,
  occurredAt: string,
  error: string,
): NoteArtifactPresentation | undefined {
  // Built anew from the call's arguments, so a call that couldn't present a started note presents
  // no failed one either. The phase is set after the spread, or it would stay started.
  const started = notePresentationFromArguments(
    textOrEmpty(call.actual_tool_name),
    artifactId,
    call.arguments,
    occurredAt,
  )
  return started && { ...started, phase: 'failed', error }
}

/** The note is again what it was before the call. */
export function revertedNotePresentation(
  entry: ChatArtifactEntry,
  occurredAt: string,
  error: string,
): NoteArtifactPresentation | undefined {
  const title = trimmedText(entry.title)
  if (!isNote(entry) || !title) return undefined
  // Reads the entry as it stands now, so the preview has to be cleared before, or its text would
  // be taken for the old one.
  const content = noteTextOf(entry)
  return { kind: 'note', phase: 'reverted', artifactId: entry.artifact_id, title, content, occurredAt, error }
}

/** The text of a note, as far as it is known. */
export function noteTextOf({ authoring, content }: ChatArtifactEntry): string {
  // An empty text in the writing state counts as known and goes before the content of the entry.
  return authoring?.content ?? textOrEmpty(membersOrUndefined(content)?.content)
}

/** Each with the argument that holds the text. */
const NOTE_CREATION_TOOLS = new Map([
  ['artifact.note.create@1', 'content'],
  ['artifact.note.create@2', 'initial_content'],
])

function isNote({ kind, artifact_id }: ChatArtifactEntry): boolean {
  return kind === 'note' && artifact_id !== ''
}

function tagsOf(tags: unknown): { tags?: string[] } {
  // An empty list stays an empty list, but anything that isn't a list leaves the tags out. From a
  // list with a and 3 only a remains.
  return Array.isArray(tags) ? { tags: listOrEmpty(tags).filter((tag) => typeof tag === 'string') } : {}
}
