import type { WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import { computed, onMounted, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { codeOf, messageOf } from '../../../shell/diagnostics/thrown-values.ts'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { SharedProjectViewState } from '../connection/shared-project-view-state.ts'
import type { EditSelection } from '../hosted/copies/local-workspace-edits.ts'
import type { ImportedFile } from '../hosted/drafts/draft-import.ts'
import { type PickExport, pickProjectExportWriter } from '../hosted/files/project-export-writer.ts'
import type { SharedProjectConnection } from '../hosted/session/shared-project-connection.ts'
import { useSingleAction } from '../use-single-action.ts'
import {
  exportDraft,
  importsOf,
  readTarArchive,
  replaceFromArchive,
  type TarListing,
  writtenFile,
} from './draft-transfers.ts'
import type { OriginalFilePublisher } from './original-file-publisher.ts'
import type { PublicationRecord } from './shared-command-records.ts'
import { useDraftPublishing } from './use-draft-publishing.ts'
import { type DraftPort, useDraftSources } from './use-draft-sources.ts'
import { useFilePreview } from './use-file-preview.ts'

export interface FileDraftPanelOptions {
  port: DraftPort & Pick<SharedProjectConnection, 'subscribe'> & { readonly closedReason?: Error }
  viewState: SharedProjectViewState
  openPublisher: () => Promise<OriginalFilePublisher>
  projectName: string
  mayEdit: boolean
  /** Whether the member sees it. */
  isShown: () => boolean
  pickExport: () => PickExport | undefined
  /** A publication has arrived. */
  onChanged: () => void
}

/** What a member does with a project's files, one thing at a time, and what is published of it. */
export function useFileDraftPanel(options: FileDraftPanelOptions) {
  const { port, viewState, openPublisher, onChanged } = options
  const { isBusy, error, run } = useSingleAction('sharedProject.operationFailed')
  let opening: Promise<OriginalFilePublisher> | undefined
  /** What has failed is tried anew. */
  const publisher = () => {
    opening ??= openPublisher().catch((failure: unknown) => {
      opening = undefined
      throw failure
    })
    return opening
  }
  const archive = shallowRef<TarListing>()
  /** How far long work has come. */
  const progress = ref('')
  const tellProgress = (done: number, total: number) => {
    progress.value = translate('sharedProject.fileProgress', { done, total })
  }

  const sources = useDraftSources({
    port,
    publisher,
    isEditing: () => preview.hasEdit.value,
    onReset: () => void preview.follow(entryAt),
    onPublished: onChanged,
  })
  const { draft, held, signal } = sources
  const preview = useFilePreview(port, sources, (failure) => {
    error.value = messageOf(failure) || translate('sharedProject.operationFailed')
  })
  const publishing = useDraftPublishing({
    isCutOff: () => port.closedReason !== undefined,
    publisher,
    sources,
    viewState,
    onProgress: tellProgress,
    onPublished: onChanged,
  })

  const attempt = (work: () => Promise<void> | void) =>
    run(async () => {
      sources.notice.value = ''
      try {
        await work()
      } catch (failure) {
        throw wordedFailure(failure)
      } finally {
        progress.value = ''
      }
    })

  const entries = computed((): WorkspaceTreeEntry[] => {
    void sources.changes.value
    return draft.value?.list() ?? []
  })
  const entryAt = (path: string) => entries.value.find(({ relativePath }) => relativePath === path)
  const newerRevision = computed(() => {
    const newest = sources.current.value?.headRevision
    const own = draft.value?.baseline.headRevision
    return newest !== undefined && own !== undefined && newest > own ? newest : undefined
  })
  const canEdit = computed(() => options.mayEdit && draft.value !== undefined && !sources.isReopening.value)
  /** What the last screen had is being found again, while the member writes on in it. */
  const isTakingUp = ref(true)
  const canWrite = computed(() => options.mayEdit && (isTakingUp.value || (draft.value !== undefined && !isBusy.value)))
  watch([sources.changes, preview.edited], () => viewState.onFilesChanged?.())

  /** Changes the draft, and shows what the file has become. */
  function change(work: () => void, shownPath?: string): Promise<void> {
    return attempt(async () => {
      if (preview.hasEdit.value) throw new Error(translate('sharedProject.saveTextFirst'))
      work()
      sources.touch()
      await show(shownPath)
    })
  }

  async function put(files: readonly ImportedFile[], onProgress?: typeof tellProgress): Promise<void> {
    await draft.value?.put(files, { signal, progress: onProgress })
    sources.touch()
  }

  async function show(path = ''): Promise<void> {
    preview.close()
    const entry = entryAt(path)
    if (entry) await preview.open(entry)
  }

  async function saveText(): Promise<void> {
    const path = preview.shown.value?.path
    if (!path) return
    await put([writtenFile(path, preview.edited.value)])
    preview.keep()
  }

  function ensureFree(path: string): void {
    if (entryAt(path)) throw new Error(translate('sharedProject.filePathOccupied'))
  }

  async function begin(): Promise<void> {
    const openFiles = () => draft.value && { draft: draft.value, edit: preview.unfinished() }
    const kept = viewState.takeFiles(sources.hasWork, openFiles)
    if (viewState.shownFile) preview.takeOver(viewState.shownFile)
    else if (kept?.edit) preview.resume(kept.edit)
    viewState.shownFile = undefined
    if (kept) {
      await sources.takeUp(kept)
      await sources.watchHead()
      await sources.catchUp()
    } else {
      await sources.begin()
    }
    if (options.mayEdit || viewState.publication) await publishing.refresh()
    await publishing.tellLast()
    if (!preview.shown.value) await show(viewState.filePath)
  }

  async function catchUp(): Promise<void> {
    isBehind = isBusy.value || !options.isShown()
    if (isBehind) return
    await sources.watchHead()
    if (options.mayEdit) await publishing.refresh()
    if (newerRevision.value && !sources.hasWork() && !sources.published.value) await attempt(sources.catchUp)
  }

  onScopeDispose(() => {
    unsubscribe()
    const edit = preview.unfinished()
    viewState.shownFile = preview.handOver()
    viewState.filePath = preview.shown.value?.path ?? ''
    const files = sources.handOver()
    viewState.retainFiles(files && { ...files, edit })
    sources.close()
  })
  let isBehind = false
  // Whoever comes later looks again.
  const look = () => void catchUp().catch(() => {})
  const unsubscribe = port.subscribe((conversationId) => !conversationId && look())
  watch([isBusy, options.isShown], () => isBehind && look())
  onMounted(async () => {
    await attempt(begin)
    isTakingUp.value = false
  })

  return {
    isBusy,
    error,
    sources,
    preview,
    publishing,
    progress,
    archive,
    entries,
    newerRevision,
    canEdit,
    canWrite,

    publish: () =>
      attempt(async () => {
        if (preview.hasEdit.value) throw new Error(translate('sharedProject.saveTextFirst'))
        await publishing.publish()
      }),
    resolve: (record: PublicationRecord) => attempt(() => publishing.resolve(record)),
    restore: (record: PublicationRecord) => attempt(() => sources.restore(record)),
    forgetConflict: (record: PublicationRecord) =>
      attempt(async () => {
        const isMeant = await clientFeedback.confirmAsync({
          title: translate('sharedProject.forgetFileRecovery'),
          content: translate('sharedProject.confirmForgetFileRecovery'),
          okText: translate('sharedProject.forgetFileRecovery'),
          variant: 'danger',
        })
        if (isMeant) await publishing.forgetConflict(record)
      }),
    reviewEdit: (selection: EditSelection) => attempt(() => sources.reviewEdit(selection)),
    reopen: () => attempt(() => (held.value ? sources.reopen() : sources.begin())),
    reviewLatest: () =>
      attempt(async () => {
        if (preview.hasEdit.value) throw new Error(translate('sharedProject.saveTextFirst'))
        // Without changes there is nothing to compare.
        await (sources.hasWork() ? sources.reviewLatest() : sources.begin())
      }),
    /** With what is being written. A file may be as it was by then, and has nothing to keep. */
    rebase: (paths: readonly string[]) =>
      attempt(async () => {
        if (preview.hasEdit.value) await saveText()
        const changed = new Set(sources.changes.value.map(({ path }) => path))
        sources.rebase(paths.filter((path) => changed.has(path)))
      }),
    discard: () =>
      attempt(() => {
        preview.discard()
        return sources.begin()
      }),

    saveText: () => attempt(saveText),
    addFile: (path: string) =>
      attempt(async () => {
        ensureFree(path)
        await put([writtenFile(path, '')])
        await show(path)
      }),
    addFolder: (path: string) =>
      change(() => {
        ensureFree(path)
        draft.value?.directory(path)
      }),
    rename: (from: string, to: string) =>
      change(() => {
        ensureFree(to)
        draft.value?.rename(from, to)
      }, to),
    remove: (path: string) => change(() => draft.value?.remove(path)),
    setExecutable: (path: string, flag: boolean) => change(() => draft.value?.executable(path, flag), path),
    setLink: (path: string, target: string) => change(() => draft.value?.link(path, target), path),

    importFiles: (chosen: Iterable<File>) =>
      attempt(async () => {
        const files = importsOf(chosen)
        if (files.length === 0) return
        tellProgress(0, files.length)
        await put(files, tellProgress)
        sources.notice.value = translate('sharedProject.filesImportedToDraft')
      }),
    readArchive: (file: File) =>
      attempt(async () => {
        archive.value = await readTarArchive(file, signal)
      }),
    takeArchive: () =>
      attempt(async () => {
        const listing = archive.value
        if (!listing || !draft.value) return
        await replaceFromArchive(draft.value, listing, signal)
        archive.value = undefined
        preview.close()
        sources.touch()
      }),
    exportDraft: () =>
      attempt(async () => {
        const { draft: own, baseline } = held.value ?? {}
        if (!own || !baseline) return
        const pick = options.pickExport() ?? pickProjectExportWriter
        const isSaved = await exportDraft(port, own, baseline, { name: options.projectName, pick, signal })
        if (isSaved) sources.notice.value = translate('sharedProject.fileExported')
      }),
  }
}

export type FileDraftPanel = ReturnType<typeof useFileDraftPanel>

/** The shell gives such failures a code, the browser's way their message. */
function wordedFailure(failure: unknown): unknown {
  const names = [codeOf(failure), messageOf(failure)]
  if (names.includes('PROJECT_STREAMING_EXPORT_UNAVAILABLE')) {
    return new Error(translate('sharedProject.fileStreamingUnavailable'), { cause: failure })
  }
  if (names.includes('PROJECT_EXPORT_TARGET_EXISTS')) {
    return new Error(translate('sharedProject.fileExportTargetExists'), { cause: failure })
  }
  return failure
}
