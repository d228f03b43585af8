/*
 * Loads one content of a conversation at a time, to show it or to save it, and keeps the result,
 * the busy flag and the messages as refs. Each opening retains the conversation for its own
 * duration and, when showing, picks a reader by media type first and by kind of artifact second.
 * What is shown carries a dispose function, which runs when it is closed, replaced or expired, or
 * when the surrounding scope ends. A failed read or export doesn't reject for the caller but ends
 * up as a translated message.
 */
import { decodeFile } from '@quillstead/types/decode-file'
import type { ContentRef } from '@quillstead/types/product-record'
import type { ProjectedArtifact } from '@quillstead/types/projection'
import { onScopeDispose, ref, shallowRef } from 'vue'
import type { PresentationPreview } from '../../../artifacts/model/presentation-record.ts'
import { type MessageKey, translate } from '../../../shell/text/translate.ts'
import {
  type PickExport,
  pickProjectExportWriter,
  projectExportFileName,
} from '../hosted/files/project-export-writer.ts'
import type { SharedProjectConnection } from '../hosted/session/shared-project-connection.ts'
import type { SharedConversationRead } from '../hosted/files/shared-project-history.ts'
import {
  APPLICATION_NOT_READY,
  type ApplicationPreviewHost,
  prepareSharedApplicationPreview,
} from './shared-application-preview.ts'
import { isMarkdown, sharedContentPreviewKind } from './shared-content-kind.ts'
import { readSharedNotePreview } from './shared-note-preview.ts'
import { readSharedPresentationPreview } from './shared-presentation-preview.ts'

export type SharedContentPort = Pick<SharedProjectConnection, 'readContent' | 'downloadContent' | 'retainConversation'>

export interface SharedContentItem {
  name: string
  content: ContentRef
  /** When the content is the root of what the agent has made. */
  artifact?: ProjectedArtifact
}

export type ShownContent =
  | { kind: 'text'; text: string; isMarkdown: boolean }
  | { kind: 'image' | 'video' | 'application'; url: string }
  | { kind: 'presentation'; preview: PresentationPreview }

interface Shown {
  name: string
  version?: string
  content: ShownContent
  /** Lets go of what the content needs. */
  dispose: () => void
}

/**
 * These are asked anew at each use, so a changed connection or conversation counts from the next
 * call on.
 */
interface Options {
  port: () => SharedContentPort
  read: () => SharedConversationRead
  pickExport: () => PickExport | undefined
  previewHost: () => ApplicationPreviewHost | undefined
}

/** Shows and saves contents of a shared conversation, one at a time. */
export function useSharedContent({ port, read, pickExport, previewHost }: Options) {
  const error = ref('')
  const notice = ref('')
  const isBusy = ref(false)
  // Shallow, so Vue leaves the preview's objects unwrapped and reacts when the whole value is
  // replaced.
  const shown = shallowRef<Shown>()
  let current: AbortController | undefined
  onScopeDispose(() => {
    // The abort stops what is still loading; close() lets go of what is already shown.
    current?.abort(new DOMException('The content is closed', 'AbortError'))
    close()
  })

  function close(): void {
    shown.value?.dispose()
    shown.value = undefined
  }

  async function open(item: SharedContentItem, isSaving = false): Promise<void> {
    // A call during another one is dropped, not queued.
    if (isBusy.value) return
    isBusy.value = true
    error.value = ''
    notice.value = ''
    const life = new AbortController()
    current = life
    let retained: SharedConversationRead | undefined
    try {
      retained = port().retainConversation(read())
      if (isSaving) {
        if (await save(item, retained, life.signal)) notice.value = translate('sharedProject.contentSaved')
        return
      }
      // Runs before the new content loads, so after a failure nothing is shown. Saving has
      // returned by now and leaves the shown content alone.
      close()
      const next = await preview(item, retained, life.signal)
      // The scope may have ended while the preview was being made, and then nobody would dispose
      // of it later.
      if (life.signal.aborted) next.dispose()
      else shown.value = next
    } catch (failure) {
      if (!life.signal.aborted) error.value = translate(failureKey(failure))
    } finally {
      retained?.close()
      isBusy.value = false
    }
  }

  async function save(
    { name, content }: SharedContentItem,
    retained: SharedConversationRead,
    signal: AbortSignal,
  ): Promise<boolean> {
    const fileName = projectExportFileName(content.media_type, name)
    const sink = await (pickExport() ?? pickProjectExportWriter)(fileName, { contentByteLength: content.byte_length })
    // Without a sink nothing is saved, and neither a notice nor an error appears.
    if (!sink) return false
    // The scope can end while the sink is being picked; the sink is then given up instead of
    // written to.
    if (signal.aborted) await sink.abort()
    else await port().downloadContent(retained, content, sink, signal)
    return !signal.aborted
  }

  async function preview(
    item: SharedContentItem,
    retained: SharedConversationRead,
    signal: AbortSignal,
  ): Promise<Shown> {
    const { name, content, artifact } = item
    const kind = sharedContentPreviewKind(content)
    // Decided before the read, so a content declared too large is never fetched.
    if (!kind) throw new UnavailablePreview()
    const bytes = await port().readContent(retained, content, signal)
    try {
      if (String(bytes.length) !== content.byte_length) throw new Error('The content has another length')
      if (kind !== 'text') {
        // The object URL keeps the Blob alive until it is revoked. The Blob has its own copy of
        // the bytes, which the zeroing below doesn't reach.
        const url = URL.createObjectURL(new Blob([Uint8Array.from(bytes)], { type: content.media_type }))
        return { name, content: { kind, url }, dispose: () => URL.revokeObjectURL(url) }
      }
      if (artifact && artifact.kind in ARTIFACTS) {
        // The await matters: without it the finally block would zero the bytes while the reader
        // still needs them.
        const shownArtifact = await previewArtifact(artifact, retained, bytes, signal)
        return { name, version: artifact.current_version, ...shownArtifact }
      }
      return { name, ...textContent(decodeFile(bytes), isMarkdown(content.media_type, name)) }
    } finally {
      bytes.fill(0)
    }
  }

  async function previewArtifact(
    artifact: ProjectedArtifact,
    retained: SharedConversationRead,
    bytes: Uint8Array,
    signal: AbortSignal,
  ): Promise<Pick<Shown, 'content' | 'dispose'>> {
    if (artifact.kind === 'note') {
      // A note is formatted as Markdown even when its media type is text/plain.
      return textContent((await readSharedNotePreview(port(), retained, artifact, bytes, signal)).content, true)
    }
    if (artifact.kind === 'presentation') {
      const made = await readSharedPresentationPreview(port(), retained, artifact, bytes, signal)
      return { content: { kind: 'presentation', preview: made.preview }, dispose: made.dispose }
    }
    // Only applications get this far: ARTIFACTS admits three kinds, and the other two have
    // returned above.
    const host = previewHost()
    if (!host) throw new UnavailablePreview()
    const bundle = await prepareSharedApplicationPreview(port(), retained, artifact, bytes, signal)
    const { url, expiresAt, release } = await host.open(bundle, signal)
    // An expiry that is 4 seconds past gives a delay of 0. dispose has to clear this timer, which
    // would otherwise close whatever is shown by then.
    const expiry = setTimeout(close, Math.max(0, expiresAt - Date.now()))
    const dispose = () => {
      clearTimeout(expiry)
      // Not awaited, since closing is synchronous. The content is let go of either way, so a
      // failure becomes a notice and not an error.
      release().catch(() => {
        notice.value = translate('sharedProject.contentPreviewCleanupUnconfirmed')
      })
    }
    return { content: { kind: 'application', url }, dispose }
  }

  return { error, notice, isBusy, shown, open, close }
}

/** Kinds that are more than the text of their root. */
const ARTIFACTS: Partial<Record<ProjectedArtifact['kind'], true>> = {
  note: true,
  presentation: true,
  application: true,
}

class UnavailablePreview extends Error {}

function textContent(text: string, isFormatted: boolean): Pick<Shown, 'content' | 'dispose'> {
  return { content: { kind: 'text', text, isMarkdown: isFormatted }, dispose: () => {} }
}

/**
 * Failures are told apart by class or by exact message; anything else, thrown values that aren't
 * errors included, counts as a failed read.
 */
function failureKey(failure: unknown): MessageKey {
  if (failure instanceof UnavailablePreview) return 'sharedProject.contentPreviewUnavailable'
  const { message } = failure instanceof Error ? failure : { message: '' }
  if (message === 'PROJECT_STREAMING_EXPORT_UNAVAILABLE') return 'sharedProject.contentExportUnavailable'
  if (message === APPLICATION_NOT_READY) return 'sharedProject.contentApplicationNotReady'
  return 'sharedProject.contentReadFailed'
}
