/*
 * Keeps a trail of open files, of which the last is the one on the screen. `open` starts a new
 * trail, `openLinked` looks a link up in the source of the open file and then adds to the trail or
 * goes back in it, and `close` takes the last one off. Removals go through `remove`, which
 * disposes of the source and ends a running application. Additions go through `show`, which also
 * reacts when a source turns out invalid or updated. The application preview, its loading and its
 * expiry exist once, for the last file of the trail.
 */
import type { FileEntry, FileReference } from '@quillstead/types/file-reference'
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { type ArtifactFilePreview, openArtifactFilePreview } from '../../../artifacts/files/artifact-file-preview.ts'
import { type ArtifactRepository, NO_ARTIFACT_CAPABILITIES } from '../../../artifacts/model/artifact-repository.ts'
import { fileReferenceTarget } from '../../../shell/bridge/file-reference.ts'
import { codeOf } from '../../../shell/diagnostics/thrown-values.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { FileQueryContext } from '../../../workspace-files/file-query-context.ts'
import { isFileChanged } from '../../../workspace-files/file-query-failure.ts'
import { fileReferenceIdentityKey } from '../../../workspace-files/file-reference-keys.ts'
import type { SharedConversationRead } from '../hosted/files/shared-project-history.ts'
import { fileText } from '../../../workspace-files/file-texts.ts'
import {
  type ApplicationPreview,
  type ApplicationPreviewHost,
  openSharedApplicationPreview,
  type RetainingPort,
} from '../previews/shared-application-preview.ts'
import { isExportable } from './use-file-export.ts'

interface OpenHostedFile {
  /** The same for every version of the file. */
  key: string
  file: FileEntry
  source: ArtifactFilePreview
  isApplication: boolean
}

interface Options {
  port: RetainingPort
  context: FileQueryContext
  workspaceId: () => string
  read: () => SharedConversationRead | undefined
  previewHost: () => ApplicationPreviewHost | undefined
  download: NonNullable<ArtifactRepository['download']>
  onFailure: (failure: unknown) => void
}

const REOPEN_MS = 200
/** Each is looked after as long as it is open. */
const MAX_TRAIL = 10

/** The file of a shared project that a member looks at, and below it those whose links have led there. */
export function useHostedFile({ port, context, workspaceId, read, previewHost, download, onFailure }: Options) {
  /** The first one comes first. All stay as the member has left them. */
  const trail = shallowRef<readonly OpenHostedFile[]>([])
  const opened = computed(() => trail.value.at(-1))
  const application = shallowRef<ApplicationPreview>()
  const isListShown = ref(true)
  let reopening: ReturnType<typeof setTimeout> | undefined
  let expiry: ReturnType<typeof setTimeout> | undefined
  // Aborting this tells a preview that is still being opened that its file has gone.
  let loading: AbortController | undefined
  onScopeDispose(closeAll)

  function closeAll(): void {
    clearTimeout(reopening)
    while (opened.value) remove(opened.value)
  }

  /** The file from which a link has led here shows again, else the list. */
  function close(): void {
    clearTimeout(reopening)
    if (opened.value) remove(opened.value)
  }

  function remove(file: OpenHostedFile): void {
    // Has to be asked before the trail changes, since `opened` follows it.
    if (file === opened.value) endApplication()
    file.source.dispose()
    trail.value = trail.value.filter((other) => other !== file)
    if (!opened.value) isListShown.value = true
  }

  /** Nothing in it leads to other files, so it is always the last one. */
  function endApplication(): void {
    clearTimeout(expiry)
    loading?.abort(new DOMException('The file is closed', 'AbortError'))
    const last = application.value
    application.value = undefined
    // The frame goes first.
    if (last) setTimeout(() => void last.release().catch(onFailure))
  }

  function open(file: FileEntry): void {
    closeAll()
    show(file, 0)
  }

  /** Puts it at this place of the trail. */
  function show(file: FileEntry, place: number): void {
    clearTimeout(reopening)
    try {
      const source = openArtifactFilePreview({
        file,
        workspaceId: workspaceId(),
        port: context.port,
        context,
        onInvalid(error) {
          // Compared before `remove`, which would make another file the open one. A file further
          // down goes without a word; only the one being seen is opened again or reported.
          const isSeen = shown === opened.value
          remove(shown)
          if (!isSeen) return
          // The place is taken when the timer fires, for a file further down may have gone by
          // then.
          if (isFileChanged(error)) reopening = setTimeout(() => show(file, trail.value.length), REOPEN_MS)
          else if (codeOf(error) !== 'file_query_not_found') onFailure(error)
        },
        onUpdated(newer) {
          // Its place is noted first, as the newer version goes back to where the old one was,
          // even below the file being seen.
          const placeNow = trail.value.indexOf(shown)
          remove(shown)
          show(newer, placeNow)
        },
        directoryPreview: previewHost(),
        actions: {
          repository: { download },
          capabilities: (current) => ({ ...NO_ARTIFACT_CAPABILITIES, canDownload: isExportable(current) }),
        },
      })
      const isApplication = file.semantic_kind === 'application'
      const shown = { key: fileReferenceIdentityKey(file.file_ref), file, source, isApplication }
      // A new array, because a shallow ref doesn't notice changes within the old one.
      trail.value = trail.value.toSpliced(place, 0, shown)
      isListShown.value = false
      if (isApplication) void openApplication(source)
    } catch (error) {
      onFailure(error)
    }
  }

  async function openApplication(source: ArtifactFilePreview): Promise<void> {
    const life = new AbortController()
    loading = life
    try {
      const [conversation, host] = [read(), previewHost()]
      if (!conversation || !host) {
        throw new Error(translate('sharedProject.applicationUnsupported', {}, '当前连接不支持应用文件预览'))
      }
      const described = await source.describe()
      const preview = await openSharedApplicationPreview(port, conversation, described, host, life.signal)
      // Closed while this was being opened: `endApplication` found no preview to release then, so
      // it is released here.
      if (life.signal.aborted) return await preview.release()
      application.value = preview
      // A time that has already passed gives 0, and the file closes at the next turn.
      expiry = setTimeout(close, Math.max(0, preview.expiresAt - Date.now()))
    } catch (error) {
      // The failure of a file that is closed already concerns nobody, and `close` would take away
      // whichever file is open now.
      if (life.signal.aborted) return
      close()
      onFailure(error)
    }
  }

  /** Opens what the open file links to. Its path begins at the project. */
  async function openLinked(linked: string): Promise<void> {
    const from = opened.value
    if (!from || !('path' in from.file.file_ref.source)) return
    const { file_ref } = from.file
    const path = plainPath(linked)
    const wanted = { ...file_ref, source: { ...file_ref.source, path } } as FileReference
    try {
      // Its version isn't known here.
      const found = await context.port.inspectFile(fileReferenceTarget(file_ref), wanted, { refreshReference: true })
      // The member may have moved on during the lookup. Then the answer is dropped.
      if (opened.value === from && !found.is_directory) follow(found)
    } catch (error) {
      if (opened.value !== from) return
      onFailure(codeOf(error) === 'file_query_not_found' ? new Error(fileText('failure.notInFolder', { path })) : error)
    }
  }

  function follow(file: FileEntry): void {
    const key = fileReferenceIdentityKey(file.file_ref)
    if (trail.value.some((known) => known.key === key)) {
      // Going back removes what lies above: in a trail of first, second and third, a link from the
      // third to the first leaves the first alone. A link to the open file itself changes nothing.
      while (opened.value && opened.value.key !== key) remove(opened.value)
      return
    }
    // The oldest makes room, so the trail goes from 10 to 9 before the new one is added.
    if (trail.value.length === MAX_TRAIL) remove(trail.value[0]!)
    show(file, trail.value.length)
  }

  return { trail, opened, application, isListShown, open, openLinked, close, closeAll }
}

/** Links go up and down between folders. */
function plainPath(path: string): string {
  const names: string[] = []
  for (const name of path.split('/')) {
    // `docs/a/../img/./x.png` becomes `docs/img/x.png`. At the top there is nothing to pop, so
    // `../x` becomes `x`.
    if (name === '..') names.pop()
    else if (name && name !== '.') names.push(name)
  }
  return names.join('/')
}
