/*
 * Keeps the entries for the agent's results in step with the records of their creation, new
 * versions and failure. artifactMessages maps an artifact to its message and its entry, and that
 * same entry object stands in the message, so changing it in place updates both. A commit reads
 * its content before it touches an entry, then finds the entry's place, then fills it. Note
 * previews run alongside: they are shown while a note has no committed text and cleared once it
 * has some or has failed.
 */
import { CHUNKED_NOTE_SCHEMA_VERSIONS, hydrateChunkedNoteDocument } from '@quillstead/artifact-contract/note-document'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { ContentRef } from '@quillstead/types/product-record'
import { textOrEmpty } from '@quillstead/types/untested-values'
import { contentRefsOf, failureTextOf } from './event-data.ts'
import type { ChatArtifactEntry, NoteArtifactPresentation } from './ledger-message.ts'
import { ledgerText } from './ledger-texts.ts'
import { committedNotePresentation, generatingNotePresentation } from './note-presentations.ts'
import type { ArtifactPlace, EventData, LedgerProjectionChange, LedgerProjectionHost } from './projection-types.ts'
import { isDocument } from './record-content.ts'
import { changeAt, messageAt } from './stream-items.ts'
import { linkToolOutputArtifact } from './tool-calls.ts'
import { contentRefOf, decimalOf, enumWordOf, identifierOf, membersOrUndefined, someTextOf } from './wire-readers.ts'

/** What the agent produces: each result has an entry in the message that brought it. */

/** Puts the entry last. An artifact stands in one message only: where it has changed last. */
export function placeArtifact(
  { messages, artifactMessages }: Pick<LedgerProjectionHost, 'messages' | 'artifactMessages'>,
  messageIndex: number,
  entry: ChatArtifactEntry,
): ArtifactPlace {
  const { artifact_id } = entry
  const message = messageAt(messages, messageIndex)
  // Looks at the target message and at the one where the artifact was last placed. An unknown
  // artifact gives index -1, which finds no message.
  for (const known of [message, messages[artifactMessages.get(artifact_id)?.messageIndex ?? -1]]) {
    if (known?.artifacts) known.artifacts = known.artifacts.filter((other) => other.artifact_id !== artifact_id)
  }
  message.artifacts = [...(message.artifacts ?? []), entry]
  const place = { messageIndex, entry }
  // Comes after the removal above, which still needs the old place.
  artifactMessages.set(artifact_id, place)
  return place
}

/** An artifact that the runtime itself speaks of. It stays, whatever becomes of its preview. */
export function knownArtifact(projector: LedgerProjectionHost, data: EventData): ArtifactPlace | undefined {
  const artifactId = identifierOf(data.artifact_id)
  if (!artifactId) return undefined
  // Adopts the artifact even if no entry is known for it yet.
  projector.notePreviews.adoptArtifact(artifactId)
  return projector.artifactMessages.get(artifactId)
}

export function createArtifact(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
): LedgerProjectionChange {
  // A record without an artifact id changes nothing.
  const artifact_id = identifierOf(data.artifact_id)
  if (!artifact_id) return {}
  const source_invocation_id = identifierOf(data.source_invocation_id)
  const fields: ChatArtifactEntry = {
    artifact_id,
    kind: kindWord(data.kind),
    title: someTextOf(data.title) ?? ledgerText('results.title'),
    status: 'created',
    source_run_id: record.run_id,
    source_invocation_id,
    runtime_owner: 'rust_agent_v1',
  }
  let place = projector.artifactMessages.get(artifact_id)
  // A known entry stays where it is and keeps the members not named in fields, such as its version
  // and content.
  if (place) Object.assign(place.entry, fields)
  else {
    const { run_id, occurred_at } = record
    // A result without a run has no answer to stand in, so it gets a system message of its own:
    // 'a1' goes into 'artifact_a1'.
    const messageIndex = run_id
      ? projector.ensureAssistantMessage(undefined, run_id, occurred_at)
      : projector.ensureSystemMessage(`artifact_${artifact_id}`, occurred_at)
    place = placeArtifact(projector, messageIndex, fields)
  }
  projector.notePreviews.adoptArtifact(artifact_id)
  linkToolOutputArtifact(projector, source_invocation_id, artifact_id)
  return changeAt(place.messageIndex)
}

/**
 * Reads the committed content, then puts it into the entry. The reads come before the changes, so
 * one that fails or is aborted leaves the entry as it was.
 */
export async function commitArtifactVersion(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
  signal: AbortSignal,
): Promise<LedgerProjectionChange> {
  const artifactId = identifierOf(data.artifact_id)
  const content_ref = contentRefOf(data.content_ref)
  if (!artifactId || !content_ref) return {}
  const version = decimalOf(data.version)
  const known = projector.artifactMessages.get(artifactId)
  if (!known) {
    // The user has changed what an answer that isn't loaded has brought.
    if (!record.run_id) return {}
    // Only the record of the first version tells what it is.
    if (Number(version) > 1) return { projectionResetRequired: true }
  }
  const dependency_refs = contentRefsOf(data.dependency_refs)
  const { contentReader, notePreviews } = projector
  const kind = known?.entry.kind
  // The content of a file isn't read, and its entry gets no document. For an artifact that isn't
  // known the kind is undefined, so the reference alone decides.
  let document =
    kind !== 'file' && isDocument(content_ref) ? await contentReader.readJsonContent(content_ref, signal) : undefined
  if (kind === 'note') {
    // Notes may refer to their text in blocks, which are fetched one by one through this reader.
    const readBlock = (block: ContentRef, end: AbortSignal) => contentReader.readTextContent(block, end)
    document = await hydrateChunkedNoteDocument(document, dependency_refs, readBlock, signal)
  }

  linkToolOutputArtifact(projector, identifierOf(data.source_invocation_id), artifactId)
  // Must come before the assignment below: the place depends on whether the entry had a version
  // until now. The place is looked up afresh because the entry may have moved during the reads.
  const { messageIndex, entry } = placeOfCommitted(projector, record, artifactId)
  const preview = isStillWritten(document) ? notePreviews.contentForArtifact(artifactId) : undefined
  // Compared with undefined, so that a preview which is still an empty text counts as one. In the
  // other case the committed document takes over and the preview goes.
  if (preview === undefined) notePreviews.clearArtifact(artifactId)
  Object.assign(entry, {
    version,
    status: 'committed',
    content_ref,
    dependency_refs,
    content: document,
    committed_at: record.occurred_at,
  })
  return changeAt(
    messageIndex,
    preview === undefined
      ? committedNotePresentation(entry, document, record.occurred_at)
      : generatingNotePresentation(entry, preview, record.occurred_at),
  )
}

/**
 * Marks a known artifact as failed and drops its preview. For an unknown one nothing changes, as
 * there is no entry to show the error in.
 */
export function failArtifact(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
): LedgerProjectionChange {
  const place = knownArtifact(projector, data)
  if (!place) return {}
  const { messageIndex, entry } = place
  projector.notePreviews.clearArtifact(entry.artifact_id)
  const error = failureTextOf(data) ?? ledgerText('results.failed')
  Object.assign(entry, { status: 'failed', error, failed_at: record.occurred_at })
  const presentation: NoteArtifactPresentation = {
    kind: 'note',
    phase: 'failed',
    artifactId: entry.artifact_id,
    title: entry.title || ledgerText('results.note.untitled'),
    occurredAt: record.occurred_at,
    error,
  }
  // The presentation is for notes; other kinds report just the changed message.
  return changeAt(messageIndex, entry.kind === 'note' ? presentation : undefined)
}

/** In the message of the run that has changed it, behind what has come into that before. */
function placeOfCommitted(
  projector: LedgerProjectionHost,
  { run_id, occurred_at }: ProductLedgerRecord,
  artifact_id: string,
): ArtifactPlace {
  // Without a place, the first version makes a plain entry of kind 'other' in the answer of its
  // run.
  const place = knownArtifact(projector, { artifact_id })
  if (!place) {
    const entry = { artifact_id, kind: 'other', title: ledgerText('results.title'), runtime_owner: 'rust_agent_v1' }
    return placeArtifact(projector, projector.ensureAssistantMessage(undefined, run_id, occurred_at), entry)
  }
  const { messageIndex, entry } = place
  // A run without a message of its own leaves the entry in the message where it stands.
  const ownIndex = projector.runMessageIndex(run_id) ?? messageIndex
  // Stays put just for a further version in the same message. Created in message 3 and first
  // committed there, the entry moves to the end of message 3; a later version by a run whose
  // message is 5 takes it out of 3 and puts it last in 5.
  return ownIndex === messageIndex && entry.version ? place : placeArtifact(projector, ownIndex, entry)
}

/** A note in blocks of which none is committed yet. */
function isStillWritten(document: unknown): boolean {
  const note = membersOrUndefined(document)
  // The schema version must be a chunked one, so an ordinary note that is simply empty doesn't
  // count as still being written.
  return CHUNKED_NOTE_SCHEMA_VERSIONS.has(note?.schema_version) && textOrEmpty(note?.content) === ''
}

function kindWord(kind: unknown): string {
  // 'ARTIFACT_KIND_NOTE' becomes 'note', and an empty word becomes 'other'.
  return enumWordOf(kind).replace('ARTIFACT_KIND_', '').toLowerCase() || 'other'
}
