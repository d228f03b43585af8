/*
 * Lays the text that a tool is still streaming over the note's artifact entry, and takes it off
 * when the call fails or committed text arrives. Each output has one preview, which gathers the
 * frames and remembers the note as it was before. Clearing gives that base back, or removes an
 * entry that was made just for the preview; a retained preview instead stays until a new attempt
 * takes it over. The entries are shared with the host, so whoever changes one under a preview must
 * have it adopted, or clearing would undo the change.
 */
import { placeArtifact } from './artifact-entries.ts'
import { decodeNotePreviewHeader, type NotePreviewHeader } from './document-decoders.ts'
import type { ChatArtifactEntry, NoteAuthoringState } from './ledger-message.ts'
import { ledgerText } from './ledger-texts.ts'
import { noteTextOf } from './note-presentations.ts'
import type {
  ArtifactPlace,
  LedgerProjectionHost,
  NotePreviewFrame,
  NotePreviewProjection,
} from './projection-types.ts'
import { messageAt } from './stream-items.ts'

interface NotePreview extends NotePreviewHeader {
  outputId: string
  runId: string | undefined
  /** What has arrived so far. */
  content: string
  /**
   * What clearArtifact gives back, and what appended text is shown behind.
   */
  base: NoteBase
  final: boolean
  awaitingRetry: boolean
  /** What a failed attempt has shown. The next one never shows less. */
  retainedDisplayContent: string
}

/** The note before this call began to write. */
interface NoteBase {
  /**
   * Kept apart from authoring, because a note's text may also come from the entry's own content.
   */
  content: string
  authoring?: NoteAuthoringState
  title?: string
  status?: string
}

type Host = Pick<LedgerProjectionHost, 'messages' | 'artifactMessages' | 'ensureAssistantMessage'>

/** Shows notes while tools write them, and what they were when a tool fails. */
export class NotePreviewProjector implements NotePreviewProjection {
  readonly #host: Host
  /** By output, which bears the name of the tool's call. */
  readonly #previews = new Map<string, NotePreview>()

  constructor(host: Host) {
    this.#host = host
  }

  /**
   * Only the first frame of an output has a header. If that can't be read, nothing is kept, and
   * the next frame is again tried as the first.
   */
  consume(frame: NotePreviewFrame): (ArtifactPlace & { content: string }) | undefined {
    const { outputId, text, runId, occurredAt, isFinal } = frame
    let preview = this.#previews.get(outputId)
    if (preview) {
      preview.content += text
      // The first run that is named stays.
      preview.runId ??= runId
    } else {
      const header = decodeNotePreviewHeader(outputId, text)
      if (!header) return undefined
      preview = this.#begin(header.metadata, header.content, frame)
    }
    preview.final ||= isFinal
    return this.#show(preview, occurredAt)
  }

  contentForArtifact(artifactId: string): string | undefined {
    // The map keeps the order of insertion, so the preview begun last speaks for the note.
    const preview = [...this.#previews.values()].findLast((one) => one.artifactId === artifactId)
    return preview && displayContent(preview)
  }

  artifactIdForInvocation(invocationId: string): string | undefined {
    return this.#previews.get(invocationId)?.artifactId
  }

  adoptArtifact(artifactId: string): void {
    const entry = this.#host.artifactMessages.get(artifactId)?.entry
    if (!entry) return
    const { title, status, authoring } = entry
    // Title and status count as news only for a placeholder, which had none to go back to; on
    // another entry they may be the preview's own.
    const news: Partial<NoteBase> = {
      ...(entry.preview_placeholder && { title, status }),
      // As long as a preview stands there, it says nothing new.
      ...(!authoring?.preview_output_id && { authoring }),
    }
    // From now on clearing restores this entry instead of removing it.
    entry.preview_placeholder = false
    for (const preview of this.#previews.values()) {
      if (preview.artifactId === artifactId) preview.base = { ...preview.base, ...news }
    }
  }

  /**
   * Drops all previews of the note, not just one. Without restore the entry keeps what it shows,
   * but a placeholder goes in either case.
   */
  clearArtifact(artifactId: string, restore = true): void {
    const previews = [...this.#previews.values()].filter((preview) => preview.artifactId === artifactId)
    for (const { outputId } of previews) this.#previews.delete(outputId)
    // The oldest base is taken, since a later preview may have begun while this one's text was
    // already on the entry.
    const [first] = previews
    const entry = this.#host.artifactMessages.get(artifactId)?.entry
    if (!first || !entry) return
    if (entry.preview_placeholder) this.#removePlaceholder(artifactId)
    else if (restore) restoreEntry(entry, first.base)
  }

  clearInvocation(invocationId: string, restore = true): void {
    const artifactId = this.artifactIdForInvocation(invocationId)
    // Other calls that are writing the same note lose their previews with it.
    if (artifactId) this.clearArtifact(artifactId, restore)
  }

  clearRun(runId: string, restore = true): void {
    // Collected beforehand, because clearing deletes from the map. A note that comes up twice is
    // cleared the first time, and the second does nothing.
    const previews = [...this.#previews.values()].filter((preview) => preview.runId === runId)
    for (const { artifactId } of previews) this.clearArtifact(artifactId, restore)
  }

  /**
   * Leaves text and entry as they are, and tells whether there was a preview to keep.
   */
  retainInvocation(invocationId: string): boolean {
    const preview = this.#previews.get(invocationId)
    if (preview) preview.awaitingRetry = true
    return preview !== undefined
  }

  /**
   * Forgets the previews without touching any entry, so nothing is restored.
   */
  reset(): void {
    this.#previews.clear()
  }

  #begin(header: NotePreviewHeader, content: string, { outputId, runId }: NotePreviewFrame): NotePreview {
    // The failed attempt is taken out before the new preview is set. For the same note its base is
    // passed on, since the entry still shows the failed text and would give a wrong one.
    const earlier = this.#takeRetried(header, runId)
    const isSameNote = earlier?.artifactId === header.artifactId
    const preview: NotePreview = {
      ...header,
      outputId,
      runId,
      content,
      base: isSameNote ? earlier.base : baseOf(this.#host.artifactMessages.get(header.artifactId)?.entry),
      final: false,
      awaitingRetry: false,
      retainedDisplayContent: earlier ? currentText(earlier) : '',
    }
    // A repeated creation may name another artifact; the placeholder of the first would otherwise
    // stay beside the new one.
    if (earlier && !isSameNote) this.#removePlaceholder(earlier.artifactId)
    this.#previews.set(outputId, preview)
    return preview
  }

  /** The failed attempt that this one repeats. Where several could be meant, none is. */
  #takeRetried({ operation, artifactId }: NotePreviewHeader, runId: string | undefined): NotePreview | undefined {
    // A creation is matched by run and operation alone, as its artifact may differ; other
    // operations must also name the same note.
    const [retried, ...others] = [...this.#previews.values()].filter(
      (preview) =>
        preview.awaitingRetry &&
        preview.runId === runId &&
        preview.operation === operation &&
        (operation === 'create' || preview.artifactId === artifactId),
    )
    if (!retried || others.length > 0) return undefined
    this.#previews.delete(retried.outputId)
    return retried
  }

  #show(preview: NotePreview, occurredAt: string): ArtifactPlace & { content: string } {
    const place = this.#host.artifactMessages.get(preview.artifactId) ?? this.#addPlaceholder(preview, occurredAt)
    const { entry } = place
    const content = displayContent(preview)
    // The old patch is left out, so that it doesn't linger when the present call isn't one.
    const { preview_patch: _, ...authoring } = entry.authoring ?? {}
    entry.authoring = {
      ...authoring,
      status: 'generating',
      content,
      preview_output_id: preview.outputId,
      preview_tool_invocation_id: preview.toolInvocationId,
      preview_model_invocation_id: preview.modelInvocationId,
      preview_final: preview.final,
      updated_at: occurredAt,
      ...(preview.operation === 'patch' && { preview_patch: { kind: 'patch', content: currentText(preview) } }),
    }
    entry.status = 'draft'
    // The header's title goes first, then the entry's; an empty one gives way to the general text.
    entry.title = preview.title ?? (entry.title || ledgerText('results.note.writing'))
    return { ...place, content }
  }

  #addPlaceholder(preview: NotePreview, occurredAt: string): ArtifactPlace {
    // The message must exist before the entry can be placed in it.
    const messageIndex = this.#host.ensureAssistantMessage(undefined, preview.runId, occurredAt)
    return placeArtifact(this.#host, messageIndex, {
      artifact_id: preview.artifactId,
      kind: 'note',
      title: preview.title ?? ledgerText('results.note.writing'),
      status: 'draft',
      source_run_id: preview.runId,
      source_invocation_id: preview.toolInvocationId,
      runtime_owner: 'rust_agent_v1',
      preview_placeholder: true,
    })
  }

  #removePlaceholder(artifactId: string): void {
    const place = this.#host.artifactMessages.get(artifactId)
    // An entry that has been adopted meanwhile is no placeholder any more and stays.
    if (!place?.entry.preview_placeholder) return
    const message = messageAt(this.#host.messages, place.messageIndex)
    // The list and the map have to lose the same entry, or one would still lead to it.
    message.artifacts = message.artifacts?.filter((entry) => entry !== place.entry)
    this.#host.artifactMessages.delete(artifactId)
  }
}

function baseOf(entry: ChatArtifactEntry | undefined): NoteBase {
  // A placeholder has no earlier text, so its base is empty.
  if (!entry || entry.preview_placeholder) return { content: '' }
  const { authoring, title, status } = entry
  return { content: noteTextOf(entry), authoring, title, status }
}

function restoreEntry(entry: ChatArtifactEntry, { content, authoring, title, status }: NoteBase): void {
  // Without an earlier state the preview's is removed altogether; otherwise the text from before
  // is put back into it.
  entry.authoring = authoring && { ...authoring, content }
  entry.title = title ?? entry.title
  entry.status = status ?? entry.status
}

/** The note as it would be after the call, as far as that is known. */
function displayContent(preview: NotePreview): string {
  const { operation, base } = preview
  const text = currentText(preview)
  // With A as base and B arriving, a patch still shows A, an append shows A, a blank line and B,
  // and a creation shows B.
  if (operation === 'patch') return base.content
  if (operation !== 'append' || !base.content) return text
  return text ? `${base.content}\n\n${text}` : base.content
}

function currentText({ content, retainedDisplayContent }: NotePreview): string {
  // If a failed attempt has shown 11 characters, they stay until the new one has at least as many;
  // then its own text takes over.
  return retainedDisplayContent.length > content.length ? retainedDisplayContent : content
}
