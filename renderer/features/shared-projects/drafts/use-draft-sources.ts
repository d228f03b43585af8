import type { WorkspaceSnapshot } from '@quillstead/agent-protocol/hosted_project'
import type { WorkspaceTree } from '@quillstead/agent-protocol/hosted_workspace'
import { WorkspacePublicationOutcome } from '@quillstead/agent-protocol/hosted_workspace_publication'
import { computed, ref, shallowRef } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import type { DraftSource, RetainedFiles } from '../connection/shared-project-view-state.ts'
import type { FileDraft } from '../hosted/drafts/file-draft.ts'
import type { EditSelection } from '../hosted/copies/local-workspace-edits.ts'
import type { SharedProjectConnection } from '../hosted/session/shared-project-connection.ts'
import type { CandidateRead, SharedWorkspaceFiles, SnapshotRead } from '../hosted/files/shared-workspace-files.ts'
import { proposalOf } from '../hosted/files/workspace-receipts.ts'
import type { OriginalFilePublisher } from './original-file-publisher.ts'
import type { PublicationRecord } from './shared-command-records.ts'

export interface DraftPort {
  readonly files: Pick<
    SharedWorkspaceFiles,
    'head' | 'openSnapshot' | 'manifest' | 'draft' | 'closeTransfer' | 'downloadFile' | 'downloadDraftFile'
  >
  /** Missing where nobody can edit outside the application. */
  readonly localWorkspaceEdits?: Pick<SharedProjectConnection['localWorkspaceEdits'], 'draft'>
}

/** A draft, and what has to stay open so that its files can be read. */
interface HeldDraft {
  readonly draft: FileDraft
  readonly source?: DraftSource
  readonly baseline?: SnapshotRead
  readonly candidate?: CandidateRead
  readonly hold?: { release(): void }
}

export interface PublishedFiles {
  readonly read: SnapshotRead
  readonly tree: WorkspaceTree
}

interface Options {
  port: DraftPort
  publisher: () => Promise<Pick<OriginalFilePublisher, 'recover' | 'resolve'>>
  /** Whether a text is being edited that isn't in the draft yet. */
  isEditing: () => boolean
  /** Another draft has begun. */
  onReset: () => void
  /** A publication has arrived. */
  onPublished: () => void
}

export type DraftSources = ReturnType<typeof useDraftSources>

/** The one draft that a member works on, wherever it comes from. */
export function useDraftSources({ port, publisher, isEditing, onReset, onPublished }: Options) {
  const { files } = port
  const held = shallowRef<HeldDraft>()
  /** The newest version, while the member compares the draft with it. */
  const published = shallowRef<PublishedFiles>()
  /** The newest version that the page has heard of. */
  const current = shallowRef<WorkspaceSnapshot>()
  /** The draft is there, but its files can't be read yet. */
  const isReopening = ref(false)
  const notice = ref('')
  /** Drafts change by themselves, and say nothing. */
  const changed = ref(0)
  /** The draft as it is has become a version. */
  let isPublished = false
  const life = new AbortController()
  const { signal } = life

  const draft = computed(() => held.value?.draft)
  const changes = computed(() => {
    void changed.value
    return draft.value?.changes() ?? []
  })
  const hasWork = () => isEditing() || (changes.value.length > 0 && !isPublished)

  const letGo = (read: { transferId: string } | undefined) => {
    if (read) files.closeTransfer(read.transferId).catch(() => {})
  }

  /** Closes what the next draft doesn't need. */
  function replace(next: HeldDraft): void {
    const last = held.value
    held.value = next
    closePublished(next.baseline)
    isPublished = false
    isReopening.value = false
    changed.value++
    onReset()
    if (last?.draft !== next.draft) last?.draft.close()
    if (last?.baseline !== next.baseline) letGo(last?.baseline)
    if (last?.candidate !== next.candidate) letGo(last?.candidate)
    if (last?.hold !== next.hold) last?.hold?.release()
  }

  function closePublished(kept?: SnapshotRead): void {
    if (published.value?.read !== kept) letGo(published.value?.read)
    published.value = undefined
  }

  async function openPublished(snapshot: WorkspaceSnapshot): Promise<PublishedFiles> {
    const read = await files.openSnapshot(snapshot)
    try {
      const tree = await files.manifest(read)
      signal.throwIfAborted()
      return { read, tree }
    } catch (error) {
      letGo(read)
      throw error
    }
  }

  /** A fresh draft over that version, or over the newest one. */
  async function begin(snapshot?: WorkspaceSnapshot): Promise<void> {
    const wanted = snapshot ?? (await files.head())
    goOnWith(wanted, await openPublished(wanted))
  }

  function goOnWith(snapshot: WorkspaceSnapshot, { read, tree }: PublishedFiles): void {
    current.value = snapshot
    replace({ draft: files.draft(snapshot, tree), baseline: read })
  }

  /** Whoever has changed nothing goes on with the newest version. The others are told of it. */
  async function catchUp(): Promise<void> {
    const newest = current.value
    if (!newest || hasWork() || newest.headRevision <= (draft.value?.baseline.headRevision ?? 0n)) return
    const next = await openPublished(newest)
    if (hasWork()) letGo(next.read)
    else goOnWith(newest, next)
  }

  /** Takes what was edited outside the application as the draft. */
  async function reviewEdit(selection: EditSelection): Promise<void> {
    if (!port.localWorkspaceEdits || hasWork()) return
    const next = await port.localWorkspaceEdits.draft(selection, files, signal)
    if (signal.aborted || hasWork()) {
      next.draft.close()
      next.release()
      letGo(next.baseline)
      return
    }
    replace({ draft: next.draft, baseline: next.baseline, hold: next, source: { kind: 'local', selection } })
    notice.value = translate('sharedProject.externalReviewLoaded')
  }

  /** Takes up a draft again that has met a conflict. */
  async function restore(record: PublicationRecord): Promise<void> {
    if (hasWork()) throw new Error(translate('sharedProject.fileRecoverSaveFirst'))
    closePublished()
    const next = await (await publisher()).recover(record, signal)
    if (signal.aborted) {
      next.draft.close()
      letGo(next.baseline)
      letGo(next.candidate)
      return
    }
    replace({ ...next, source: { kind: 'publication', record: ownCopy(record) } })
    notice.value = translate('sharedProject.fileCandidateRestored')
  }

  /** Finds out what became of a publication. */
  async function resolve(record: PublicationRecord): Promise<void> {
    const resolution = await (await publisher()).resolve(record)
    if (signal.aborted) return
    if (resolution.kind === 'not_accepted') {
      notice.value = translate('sharedProject.filePublicationStopped')
      return
    }
    const { outcome, current: snapshot } = resolution.result.receipt
    current.value = snapshot
    if (outcome === WorkspacePublicationOutcome.CONFLICT) {
      notice.value = translate('sharedProject.fileRecoveredConflict')
    } else {
      notice.value = translate('sharedProject.filePublished', { revision: snapshot?.headRevision })
      const isAll = !isEditing() && draft.value?.isPublishedBy(proposalOf(resolution.result))
      if (isAll) await goOnFrom(snapshot!)
    }
    onPublished()
  }

  /** The draft is published as it is. The next one begins over the version that came of it. */
  async function goOnFrom(snapshot: WorkspaceSnapshot): Promise<void> {
    isPublished = true
    await begin(snapshot)
  }

  /** Takes up what another screen has kept. */
  async function takeUp({ draft: kept, source }: RetainedFiles): Promise<void> {
    held.value = { draft: kept, source }
    changed.value++
    await reopen()
  }

  /** Finds the files of the draft again, behind a new connection. Its changes stay as they are. */
  async function reopen(): Promise<void> {
    const last = held.value
    if (!last) return
    isReopening.value = true
    const { draft: kept, source } = last
    let fresh: (Omit<HeldDraft, 'source'> & { baseline: SnapshotRead }) | undefined
    let baseline: SnapshotRead | undefined
    let isTaken = false
    try {
      if (source?.kind === 'local') {
        if (!port.localWorkspaceEdits) throw new Error(translate('sharedProject.fileDraftReconnect'))
        const edit = await port.localWorkspaceEdits.draft(source.selection, files, signal)
        fresh = { draft: edit.draft, baseline: edit.baseline, hold: edit }
      } else if (source) {
        fresh = await (await publisher()).recover(source.record, signal)
      }
      baseline = await files.openSnapshot(kept.baseline)
      if (signal.aborted || held.value !== last) return
      if (fresh) kept.refreshContentSources(fresh.draft)
      held.value = { draft: kept, source, baseline, candidate: fresh?.candidate, hold: fresh?.hold }
      isTaken = true
      isReopening.value = false
      letGo(last.baseline)
      letGo(last.candidate)
      last.hold?.release()
    } finally {
      fresh?.draft.close()
      letGo(fresh?.baseline)
      if (!isTaken) {
        letGo(fresh?.candidate)
        letGo(baseline)
        fresh?.hold?.release()
      }
    }
  }

  /** Puts the newest version beside the draft. */
  async function reviewLatest(): Promise<void> {
    const snapshot = await files.head()
    const next = await openPublished(snapshot)
    closePublished()
    current.value = snapshot
    published.value = next
  }

  /** Sets the chosen changes over the version beside the draft. */
  function rebase(paths: readonly string[]): void {
    const [last, target] = [held.value, published.value]
    if (!last || !target) return
    replace({ ...last, draft: last.draft.rebase(target.read.snapshot, target.tree, paths), baseline: target.read })
  }

  /** Looks whether there is a newer version. */
  async function watchHead(): Promise<void> {
    const snapshot = await files.head()
    if (!signal.aborted) current.value = snapshot
  }

  /** Gives the draft away, which goes on elsewhere. Somebody may be about to write in one without changes. */
  function handOver(): RetainedFiles | undefined {
    const last = held.value
    const isWanted = hasWork() || changes.value.length === 0
    held.value = undefined
    if (!last) return undefined
    letGo(last.baseline)
    letGo(last.candidate)
    last.hold?.release()
    if (isWanted) return { draft: last.draft, source: last.source }
    last.draft.close()
    return undefined
  }

  /** Whoever wants to keep the draft hands it over first. */
  function close(): void {
    if (signal.aborted) return
    life.abort(new DOMException('The files are closed', 'AbortError'))
    closePublished()
    handOver()?.draft.close()
  }

  return {
    held,
    draft,
    changes,
    published,
    current,
    isReopening,
    notice,
    signal,
    hasWork,
    begin,
    catchUp,
    goOnFrom,
    reviewEdit,
    restore,
    resolve,
    takeUp,
    reopen,
    reviewLatest,
    closePublished: () => closePublished(),
    rebase,
    watchHead,
    handOver,
    close,
    /** The draft has changed. */
    touch() {
      isPublished = false
      changed.value++
    },
  }
}

/** The publisher's records are overwritten after use. */
function ownCopy(record: PublicationRecord): PublicationRecord {
  return { ...record, requestDigest: record.requestDigest.slice() }
}
