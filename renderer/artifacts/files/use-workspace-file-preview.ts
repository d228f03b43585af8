/*
 * Turns the selected file into an artifact and the repository that reads and saves it. A watcher
 * starts `load` whenever the selection, the workspace or the resolver changes; files held by the
 * runtime are opened or resolved there, while local ones are derived straight from their path.
 * Since opening takes time and an open file can report changes much later, every load has a
 * generation number, and an answer from an earlier one is dropped. A changed file is handed to the
 * caller as a newer entry or tried again after a pause, a removed one is reported, and other
 * failures end in `error`.
 */
import type { FileEntry } from '@quillstead/types/file-reference'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { fileReferenceTarget } from '../../shell/bridge/file-reference.ts'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { codeOf, messageOf } from '../../shell/diagnostics/thrown-values.ts'
import type { FollowedFile } from '../../workspace-files/file-preview.ts'
import { type FileQueryContext, useFileQueryContext } from '../../workspace-files/file-query-context.ts'
import { isFileChanged, longerDelay } from '../../workspace-files/file-query-failure.ts'
import { fileReferenceRevisionKey } from '../../workspace-files/file-reference-keys.ts'
import type { OpenFile } from '../../workspace-files/open-files.ts'
import { ArtifactFailure, artifactFailureText } from '../model/artifact-failure.ts'
import type { ArtifactRepository } from '../model/artifact-repository.ts'
import { type PreviewArtifact, previewArtifactFromWorkspaceFile } from '../model/preview-artifact.ts'
import type { ArtifactSharing } from '../publication/artifact-sharing.ts'
import { createLocalArtifactRepository } from '../repositories/local-artifact-repository.ts'
import type { ArtifactFilePreview } from './artifact-file-preview.ts'
import type { OpenQueryFileArtifact } from './query-file-access.ts'

export interface WorkspaceFilePreviewOptions extends Omit<FollowedFile, 'onFileUpdated' | 'onFileRemoved'> {
  openQueryFile: OpenQueryFileArtifact
  localSharing?: ArtifactSharing
  /** The component's own one, unless told otherwise. */
  context?: FileQueryContext
  /** Takes over the newer version. Without it that is an error. */
  onFileUpdated?(entry: FileEntry): void
  /**
   * Without it a removed file is shown as an error, and unsaved text doesn't keep it open.
   */
  onFileRemoved?(file: OpenFile): void
  /** Whether the user has written something in the file that it doesn't hold yet. */
  hasUnsavedText?(artifact: PreviewArtifact): boolean
}

/**
 * Artifact and repository are replaced together, so a file is never read through the repository of
 * another.
 */
interface ShownFile {
  artifact: PreviewArtifact
  repository: ArtifactRepository
}

/** Another file that was shown before stays that long while the next one is on its way. */
const FORMER_FILE_MS = 300
/** Stands for a file that is gone. */
const REMOVED_FILE: ArtifactRepository = {
  // Path, title and type stay, so the file keeps its name on screen. There is no method but
  // `read`, so nothing can be saved through it.
  read: async ({ artifact: { path, title, mimeType } }) => ({
    path,
    fileName: title,
    mimeType,
    size: 0,
    isBinary: false,
    missing: true,
  }),
}

/** Follows the selected file, for as long as the calling component lives: what to show, and how to read and save it. */
export function useWorkspaceFilePreview(options: WorkspaceFilePreviewOptions) {
  const { localSharing, node, onFileRemoved, onFileUpdated, openQueryFile, resolver, workspace } = options
  const context = options.context ?? useFileQueryContext()
  const local = createLocalArtifactRepository({ sharing: localSharing })
  // Shallow, as the pair is replaced whole and Vue need not track what is inside.
  const shown = shallowRef<ShownFile | null>(null)
  const loading = ref(false)
  const error = ref('')
  /** Only what the latest load has begun counts. */
  let generation = 0
  // The preview that has to be disposed; `leave` gives it up.
  let open: ArtifactFilePreview | undefined
  let reload: ReturnType<typeof setTimeout> | undefined
  // The last pause before a retry; undefined again once a file has opened, so the next series
  // starts short.
  let reloadDelay: number | undefined
  let former: ReturnType<typeof setTimeout> | undefined
  // The path that was selected at the last `show`. It tells a new version of the same file from
  // another file.
  let shownPath: string | undefined

  /** Begins a new generation. What the user has written last is still saved. */
  function leave(): number {
    // What is shown stays untouched, so whoever calls this goes on with `wait` or `show`. Clearing
    // `open` keeps a second call from disposing of the same preview.
    clearTimeout(reload)
    open?.disposeWhenSaved()
    open = undefined
    error.value = ''
    return ++generation
  }

  // Decides what is seen while the next file is loading. From one version of notes.md to the next
  // the old one stays, with `loading` still false; from a.md to b.md, a.md stays for 300 ms and
  // then gives way to the loading state.
  function wait() {
    clearTimeout(former)
    const drop = () => show(null, true)
    // Somebody may be writing in it, however long its next version takes.
    if (shown.value && shownPath === node.value?.path) return
    if (shown.value) former = setTimeout(drop, FORMER_FILE_MS)
    else drop()
  }

  function show(file: ShownFile | null, isLoading = false) {
    // A timer still running from `wait` would otherwise blank the file that has just arrived.
    clearTimeout(former)
    shown.value = file
    shownPath = node.value?.path
    loading.value = isLoading
  }

  async function load(): Promise<void> {
    // First of all, so that whatever earlier loads still bring is out of date from here on.
    const current = leave()
    const file = node.value
    // A local file needs no loading: the computed values below build it from its path.
    if (!file || !workspace.value || !isHeldByRuntime(file)) return show(null)
    wait()
    try {
      const found = file.queryFile ? await openFile(file.queryFile, file, current) : await resolveOutput(file)
      // `openFile` answers nothing when it was overtaken; `resolveOutput` doesn't check, so its
      // answer is checked here.
      if (found && current === generation) show(found)
    } catch (failure) {
      if (current === generation) await failed(failure, file, current)
    }
  }

  async function openFile(entry: FileEntry, file: OpenFile, current: number): Promise<ShownFile | undefined> {
    // The preview outlives this call, and its callbacks may come when another file is selected.
    // They count only while no newer generation has begun.
    const isCurrent = () => current === generation
    const preview = await openQueryFile(
      entry,
      workspace.value!,
      context,
      (failure) => isCurrent() && invalid(failure, file),
      onFileUpdated && ((newer) => isCurrent() && handOver(newer)),
    )
    // Nobody else holds a preview that comes too late, so it is disposed of here.
    if (!isCurrent()) {
      preview.dispose()
      return undefined
    }
    open = preview
    reloadDelay = undefined
    return { artifact: preview.entry, repository: preview.repository }
  }

  // Also given to the caller. An answer with the right id but from another session is refused
  // rather than shown.
  async function resolveOutput({ artifactId, artifactSessionId, backing }: OpenFile): Promise<ShownFile> {
    if (backing !== 'runtime' || !artifactId || !resolver.value) throw new ArtifactFailure('resolverMissing')
    const found = await resolver.value(artifactId)
    const { id, sessionId, backing: heldBy } = found.artifact
    const isWanted = id === artifactId && sessionId === artifactSessionId && heldBy === 'runtime'
    if (!isWanted) throw new ArtifactFailure('otherArtifact')
    return found
  }

  /** A file that has just changed has a newer version, or will soon be told apart from it. */
  async function failed(failure: unknown, file: OpenFile, current: number): Promise<void> {
    const reference = file.queryFile?.file_ref
    // Without somebody to take a newer version, or for any other failure, there is nothing to wait
    // for.
    if (!reference || !onFileUpdated || codeOf(failure) !== 'file_query_changed') return report(failure, 'load', file)
    try {
      const inspection = { refreshReference: true }
      const newer = await context.port.inspectFile(fileReferenceTarget(reference), reference, inspection)
      if (current !== generation) return
      // The same revision means that no newer version can be named yet, so the same reference is
      // tried again. Otherwise the caller gets the newer entry.
      if (fileReferenceRevisionKey(newer.file_ref) === fileReferenceRevisionKey(reference)) loadLater()
      else handOver(newer)
    } catch (inspectionFailure) {
      // The selection may have changed during the inspection too.
      if (current !== generation) return
      if (isFileChanged(inspectionFailure)) loadLater()
      else report(inspectionFailure, 'load', file)
    }
  }

  // Doesn't call `leave`: a preview that is open stays usable until `load` runs, so the error is
  // cleared here. The pauses grow from 100 ms to at most 2 seconds.
  function loadLater() {
    clearTimeout(reload)
    error.value = ''
    wait()
    reloadDelay = longerDelay(reloadDelay, 100, 2000)
    reload = setTimeout(() => void load(), reloadDelay)
  }

  // Loads nothing itself: the caller selects the newer entry, and the watcher does the rest.
  // `leave` comes first, so the old preview can't report again meanwhile.
  function handOver(newer: FileEntry) {
    leave()
    wait()
    onFileUpdated?.(newer)
  }

  function invalid(failure: unknown, file: OpenFile) {
    if (isFileChanged(failure) && onFileUpdated) return loadLater()
    leave()
    const isRemoved = codeOf(failure) === 'file_query_not_found' && onFileRemoved !== undefined
    // Still there after `leave`, which touches only the preview.
    const artifact = shown.value?.artifact
    // Nobody else would show these words any more.
    if (isRemoved && artifact && options.hasUnsavedText?.(artifact)) {
      return show({ artifact, repository: REMOVED_FILE })
    }
    // Cleared before the caller is told, so it finds nothing shown.
    show(null)
    if (isRemoved) onFileRemoved(file)
    else report(failure, 'source_invalidated', file)
  }

  function report(failure: unknown, phase: string, { artifactId, backing, queryFile }: OpenFile) {
    // `show` leaves `error` alone, so the message set next remains until the next `leave`.
    show(null)
    error.value = messageOf(failure) || artifactFailureText('loadFailed')
    getLogger('WorkspaceArtifactPreview').warn('workspace file preview failed', {
      phase,
      sourceKind: queryFile?.file_ref.source.kind ?? backing,
      artifactId,
      code: codeOf(failure),
      error: failure,
    })
  }

  // `dispose` goes ahead of `leave`, which would let the preview finish saving first. The report
  // comes last because `leave` clears the error.
  const stopListening = context.onReset(() => {
    // Somebody else may be signed in by now.
    open?.dispose()
    leave()
    show(null)
    if (node.value) report(new ArtifactFailure('accessRevoked'), 'authority_reset', node.value)
  })
  // The resolver is watched as well, so an output selected before it was ready loads when it
  // arrives. `immediate` loads the first file during setup.
  watch(
    () => {
      const { artifactId, artifactSessionId, backing, modifiedMs, queryFile } = node.value ?? {}
      const { id, path } = workspace.value ?? {}
      return [queryFile, backing, artifactId, artifactSessionId, modifiedMs, id, path, resolver.value]
    },
    () => void load(),
    { immediate: true },
  )
  // A load still under way finds a new generation and disposes of what it gets. `show` also stops
  // the timer of the former file.
  onScopeDispose(() => {
    stopListening()
    leave()
    show(null)
  })

  return {
    artifact: computed<PreviewArtifact | null>(() => {
      if (!node.value || !workspace.value) return null
      if (isHeldByRuntime(node.value)) return shown.value?.artifact ?? null
      return previewArtifactFromWorkspaceFile(node.value, workspace.value)
    }),
    repository: computed<ArtifactRepository>(() => {
      const isLocal = !node.value || !isHeldByRuntime(node.value)
      return isLocal ? local : (shown.value?.repository ?? local)
    }),
    loading,
    error,
    retry: load,
    resolveOutput,
  }
}

/** Such files are read by their reference or id; all others by their path. */
function isHeldByRuntime({ backing, queryFile }: OpenFile): boolean {
  return queryFile !== undefined || backing === 'runtime'
}
