/*
 * Keeps the writing state on a note's artifact entry, from the start through each committed
 * segment to the finished version or the end of the run. The entry is changed in place, and most
 * steps report which message it stands in. Text that a tool's preview has laid over the entry is
 * taken off before committed text is added. Segments must come one after another, because the
 * count of those written decides which one is accepted next.
 */
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import { utf8Length } from '@quillstead/types/utf8'
import { knownArtifact } from './artifact-entries.ts'
import type { NoteAuthoringState } from './ledger-message.ts'
import { type LedgerText, ledgerText } from './ledger-texts.ts'
import { generatingNotePresentation } from './note-presentations.ts'
import type { EventData, LedgerProjectionChange, LedgerProjectionHost } from './projection-types.ts'
import { changeAt } from './stream-items.ts'
import { contentRefOf, decimalOf, identifierOf } from './wire-readers.ts'

/** Notes that the runtime commits piece by piece. */

export function startNoteAuthoring(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
): LedgerProjectionChange {
  const session_id = identifierOf(data.session_id)
  const place = session_id && knownArtifact(projector, data)
  if (!place) return {}
  const { messageIndex, entry } = place
  entry.status = 'draft'
  // Counts begin at zero, but text that is shown already stays.
  entry.authoring = {
    session_id,
    status: 'generating',
    base_revision: decimalOf(data.base_revision),
    segment_count: 0,
    character_count: 0,
    utf8_byte_count: 0,
    content: entry.authoring?.content,
    updated_at: record.occurred_at,
  }
  // Has to follow the new state, which adoptArtifact reads from the entry: clearing the preview
  // later then brings back this state and not the one before the start.
  projector.notePreviews.adoptArtifact(entry.artifact_id)
  return changeAt(messageIndex)
}

export async function advanceNoteAuthoring(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
  signal: AbortSignal,
): Promise<LedgerProjectionChange> {
  const place = knownArtifact(projector, data)
  if (!place) return {}
  const { entry } = place
  // A missing ordinal becomes -1, which matches no expected one and so ends in the error below.
  const ordinal = Number(decimalOf(data.ordinal) ?? -1)
  // With a count of 2 only ordinal 2 is accepted. With no count at all, ordinal 0 begins the note
  // and ordinal 3 is passed over.
  const expected = entry.authoring?.segment_count
  // Whoever comes when a part is written already can't tell the whole text, which its version will bring.
  if (expected === undefined && ordinal > 0) return {}
  const reference = contentRefOf(data.content_ref)
  if (!reference || ordinal !== (expected ?? 0)) throw new Error('Runtime Note segment sequence is invalid')
  // Nothing has been changed up to here, so a failed or aborted read leaves the entry as it was.
  const segment = await projector.contentReader.readTextContent(reference, signal)
  // Counts code points, not UTF-16 units: an emoji of one code point counts 1 and takes 4 bytes,
  // though its string length is 2.
  const characters = Array.from(segment).length
  const bytes = utf8Length(segment)
  if (characters !== countOf(data.character_count) || bytes !== countOf(data.utf8_byte_count)) {
    throw new Error('Runtime Note segment length does not match its durable event')
  }

  // Must come before the state is read: it restores the entry, so the segment isn't appended to
  // the preview's text.
  projector.notePreviews.clearArtifact(entry.artifact_id)
  const { character_count = 0, utf8_byte_count = 0, content: before } = entry.authoring ?? {}
  // The blank line between segments isn't part of the counts: Ab and Cd make a text of 6
  // characters, counted as 4.
  const content = before ? `${before}\n\n${segment}` : segment
  entry.status = 'draft'
  entry.authoring = {
    ...entry.authoring,
    status: 'generating',
    segment_count: ordinal + 1,
    character_count: character_count + characters,
    utf8_byte_count: utf8_byte_count + bytes,
    content,
    last_segment_ref: reference,
    updated_at: record.occurred_at,
  }
  // Older messages may have come in front meanwhile.
  const messageIndex = projector.artifactMessages.get(entry.artifact_id)?.messageIndex
  return changeAt(messageIndex, generatingNotePresentation(entry, content, record.occurred_at))
}

export function finalizeNoteAuthoring(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
): LedgerProjectionChange {
  const place = knownArtifact(projector, data)
  if (!place) return {}
  const { messageIndex, entry } = place
  // Clearing restores the earlier title, status and state, so it would undo the lines below if it
  // came after them.
  projector.notePreviews.clearArtifact(entry.artifact_id)
  entry.status = 'published'
  // The text gathered so far stays, while the counts are those of the event and not the sums kept
  // until now.
  entry.authoring = {
    ...entry.authoring,
    status: 'ready',
    segment_count: countOf(data.block_count),
    character_count: countOf(data.character_count),
    utf8_byte_count: countOf(data.utf8_byte_count),
    revision: decimalOf(data.version),
    updated_at: record.occurred_at,
  }
  return changeAt(messageIndex)
}

/** The run has ended: nobody goes on with the notes that it was writing. */
export function terminalizeOwnedNoteAuthoring(
  projector: LedgerProjectionHost,
  { run_id, occurred_at }: ProductLedgerRecord,
  outcome: keyof typeof UNFINISHED,
): void {
  if (!run_id) return
  // First the previews go, and entries that stood only for them; what is still generating
  // afterwards is what the loop has to end.
  projector.notePreviews.clearRun(run_id)
  for (const { entry } of projector.artifactMessages.values()) {
    const { kind, source_run_id, authoring } = entry
    if (kind !== 'note' || source_run_id !== run_id || authoring?.status !== 'generating') continue
    // The text written so far is kept, with only status and time replaced.
    const ended: NoteAuthoringState = { ...authoring, status: outcome, updated_at: occurred_at }
    Object.assign(entry, {
      status: 'failed',
      error: ledgerText(UNFINISHED[outcome]),
      failed_at: occurred_at,
      authoring: ended,
    })
  }
}

/**
 * The keys are also the outcomes that terminalizeOwnedNoteAuthoring accepts.
 */
const UNFINISHED = {
  failed: 'results.note.writingFailed',
  cancelled: 'results.note.writingCancelled',
  recoverable: 'results.note.writingInterrupted',
} satisfies Record<string, LedgerText>

function countOf(value: unknown): number {
  // An absent count is 0, so a segment without one passes only if it is empty.
  return Number(decimalOf(value) ?? 0)
}
