import { sameEncoding } from '@quillstead/agent-protocol/codec'
import { type WorkspaceTreeEntry, WorkspaceTreeEntrySchema } from '@quillstead/agent-protocol/hosted_workspace'
import { computed, ref, shallowRef, watch } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import type { RetainedFiles } from '../connection/shared-project-view-state.ts'
import { MAX_TEXT_FILE_BYTES, readTextFile } from './read-text-file.ts'
import type { HandedOverFile, ShownFile } from './shown-file.ts'
import type { DraftPort, DraftSources } from './use-draft-sources.ts'

/** Shows one file of the draft, or of the published version, and takes what the member writes in it. */
export function useFilePreview(
  { files }: Pick<DraftPort, 'files'>,
  { held, published, signal }: Pick<DraftSources, 'held' | 'published' | 'signal'>,
  onFailure: (failure: unknown) => void,
) {
  const shown = shallowRef<ShownFile>()
  const edited = ref('')
  let generation = 0
  /** Was chosen while the draft was being found again, and can't be read before. */
  let waiting: { entry: WorkspaceTreeEntry; generation: number } | undefined
  watch(held, (draft) => {
    if (!draft?.baseline || waiting?.generation !== generation) return
    void open(waiting.entry)
  })

  const hasEdit = computed(() => shown.value?.isDraft === true && (shown.value.text ?? '') !== edited.value)

  /** False as long as another text has to be saved first. A file that isn't there, only its path, is an empty one. */
  async function open(entry: WorkspaceTreeEntry | string, isPublished = false): Promise<boolean> {
    if (hasEdit.value) {
      onFailure(new Error(translate('sharedProject.saveTextFirst')))
      return false
    }
    if (typeof entry === 'string') {
      show(entry, '')
      return true
    }
    const { relativePath: path, node } = entry
    const shownAs = { path, entry, isDraft: !isPublished, isFile: node.case === 'file' }
    const wanted = ++generation
    edited.value = ''
    shown.value = { ...shownAs, message: node.case === 'file' ? translate('sharedProject.reading') : '' }
    if (node.case === 'link')
      shown.value = { ...shownAs, message: node.value.targetPath, linkTarget: node.value.targetPath }
    if (node.case !== 'file') return true

    const { byteLength, contentDigest, executable: isExecutable } = node.value
    if (byteLength > MAX_TEXT_FILE_BYTES) {
      shown.value = { ...shownAs, isExecutable, message: translate('sharedProject.previewLimit') }
      return true
    }
    if (!isPublished && !held.value?.baseline) {
      waiting = { entry, generation }
      return true
    }
    try {
      const text = await readTextFile(byteLength, async (sink) => {
        const [own, other] = [held.value, published.value]
        if (isPublished && other) {
          await files.downloadFile(other.read, path, contentDigest!.value, byteLength, sink, { signal })
        } else if (!isPublished && own?.baseline) {
          await files.downloadDraftFile(own.draft, own.baseline, path, sink, { signal })
        }
      })
      if (wanted !== generation || signal.aborted) return true
      edited.value = text ?? ''
      const content = text === null ? { message: translate('sharedProject.binaryContent') } : { text }
      shown.value = { ...shownAs, isExecutable, ...content }
    } catch (failure) {
      if (wanted !== generation || signal.aborted) return true
      shown.value = { ...shownAs, isExecutable, message: translate('sharedProject.operationFailed') }
      onFailure(failure)
    }
    return true
  }

  function show(path: string, text: string): void {
    generation++
    shown.value = { path, isDraft: true, isFile: true, text }
    edited.value = text
  }

  function close(): void {
    generation++
    shown.value = undefined
    edited.value = ''
  }

  return {
    shown,
    edited,
    hasEdit,
    open,
    close,
    /** Another draft has begun. The file on the screen stays there, as that draft has it. */
    async follow(find: (path: string) => WorkspaceTreeEntry | undefined): Promise<void> {
      const { path = '', entry: last } = shown.value ?? {}
      const entry = find(path)
      if (!entry) close()
      else if (!last || !sameEncoding(WorkspaceTreeEntrySchema, last, entry)) await open(entry)
    },
    /** What the member has written is in the draft now. */
    keep() {
      if (shown.value) shown.value = { ...shown.value, text: edited.value }
    },
    discard() {
      edited.value = shown.value?.text ?? ''
    },
    /** What stands here, for a screen that shows it at once. */
    handOver: (): HandedOverFile | undefined => shown.value && { shown: shown.value, edited: edited.value },
    takeOver(file: HandedOverFile) {
      generation++
      shown.value = file.shown
      edited.value = file.edited
    },
    /** What is being written, for the next screen. */
    unfinished: () =>
      hasEdit.value && shown.value
        ? { path: shown.value.path, before: shown.value.text ?? '', text: edited.value }
        : undefined,
    resume({ path, before, text }: NonNullable<RetainedFiles['edit']>) {
      show(path, before)
      edited.value = text
    },
  }
}
