/*
 * Renames a file on disk and then brings the rest of the screen in line: the preview's text, the
 * open tabs and the lists that hold the file. A caller first sets the entry with ask, then calls
 * rename with the new name. The disk goes first, and a failure there leaves tabs and lists as they
 * were.
 */
import type { FileEntry } from '@quillstead/types/file-reference'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { ref, shallowRef, toValue, type MaybeRefOrGetter } from 'vue'
import { localPathOfQueryFile } from '../artifacts/model/artifact-paths.ts'
import { fileReferenceTarget } from '../shell/bridge/file-reference.ts'
import { renameLocalFile } from '../shell/bridge/local-files.ts'
import { codeOf, messageOf } from '../shell/diagnostics/thrown-values.ts'
import { invalidateListsWith } from './file-entry-actions.ts'
import { type FileQueryContext, useFileQueryContext } from './file-query-context.ts'
import { useFilePreview } from './file-preview.ts'
import { fileText } from './file-texts.ts'
import { openFileOfEntry, type OpenFile, type useOpenFiles } from './open-files.ts'

/** Gives files of the workspace other names. Open tabs go along. */
export function useFileRenaming(
  workspace: MaybeRefOrGetter<WorkspaceRecord | null | undefined>,
  openFiles: ReturnType<typeof useOpenFiles>,
) {
  const context = useFileQueryContext()
  const preview = useFilePreview()
  const asked = shallowRef<FileEntry>()
  const failure = ref('')
  const isBusy = ref(false)
  /** Where the file lies that is getting its new name. */
  let moving: string | undefined

  // Without an entry this ends the question. Either way the last failure is cleared.
  function ask(entry?: FileEntry) {
    asked.value = entry
    failure.value = ''
  }

  // A file that came from no query carries its local path itself. For the others it is worked out
  // from the workspace, so without one there is no answer, and the file matches no tab.
  function localPathOf({ path, queryFile }: OpenFile): string | undefined {
    const folder = toValue(workspace)
    if (!queryFile) return path
    return folder ? localPathOfQueryFile(queryFile, folder) : undefined
  }

  /** Never rejects: a failure stands in the dialog. */
  async function rename(name: string) {
    const entry = asked.value
    const folder = toValue(workspace)
    const oldPath = entry && folder && localPathOfQueryFile(entry, folder)
    // Nothing happens without an entry, a workspace or a local path, nor while another rename is
    // running.
    if (!oldPath || isBusy.value) return
    isBusy.value = true
    // Set before the disk is touched, so that isMoving already answers true when the old path
    // vanishes.
    moving = oldPath
    try {
      await renameLocalFile(oldPath, name, { workspaceRoot: folder.path })
      // Another entry may have been asked about during the wait; that question must stay.
      if (asked.value === entry) ask()
      // The search finds where the last part of the path begins, after either kind of slash: for
      // /w/docs/a.md that is 8, which leaves /w/docs/ to put the new name behind.
      await preview?.moveText(oldPath, oldPath.slice(0, oldPath.search(/[^\\/]*$/)) + name)
      // The file has its new name by now, so a failed lookup is no failure of the rename; its tabs
      // are closed instead.
      const renamed = await findRenamed(context, entry, name).catch(() => undefined)
      moveTabs(oldPath, renamed && openFileOfEntry(renamed))
      invalidateListsWith(context, entry)
    } catch (error) {
      failure.value =
        codeOf(error) === 'EEXIST' ? fileText('rename.taken') : messageOf(error) || fileText('action.failed')
    } finally {
      moving = undefined
      isBusy.value = false
    }
  }

  /** One file may have been opened from several lists. */
  function moveTabs(oldPath: string, renamed?: OpenFile) {
    // Read before the tabs change, since afterwards the selected file may no longer have the old
    // path.
    const wasSelected = openFiles.selected.value !== null && localPathOf(openFiles.selected.value) === oldPath
    const [first, ...others] = openFiles.files.value.filter((file) => localPathOf(file) === oldPath)
    // The first tab takes on the renamed file and the others are closed, or the same file would be
    // open more than once.
    if (renamed) openFiles.renew((file) => (file === first ? renamed : undefined))
    else if (first) openFiles.close(first.path)
    for (const { path } of others) openFiles.close(path)
    if (renamed && wasSelected) openFiles.open(renamed)
  }

  return {
    asked,
    failure,
    isBusy,
    ask,
    rename,
    /** It hasn't gone, even if nothing is found in its old place. */
    isMoving: (file: OpenFile) => moving !== undefined && localPathOf(file) === moving,
  }
}

async function findRenamed({ port }: FileQueryContext, { file_ref }: FileEntry, name: string): Promise<FileEntry> {
  const { scope, source } = file_ref
  if (source.kind !== 'native') throw new Error('Only files of a workspace have a path of their own')
  // Keeps the folder with its slash: docs/a.md gives docs/ and the new name. Without a slash
  // lastIndexOf answers -1, the slice is empty and the name stands alone.
  const path = source.path.slice(0, source.path.lastIndexOf('/') + 1) + name
  return port.inspectFile(fileReferenceTarget(file_ref), { scope, source: { kind: 'native', path } })
}
