/*
 * Decides which actions a file in a list offers and carries them out. A file with a local path is
 * inspected and then handled on disk; any other file, and every download, goes through an artifact
 * that the preview opens for the time of the action. `act` marks the file as busy, which disables
 * its actions in the list, and turns whatever is thrown further down into a message. Opened
 * artifacts and busy marks belong to the surrounding Vue scope and are let go when it ends or when
 * the query context is reset.
 */
import type { FileEntry } from '@quillstead/types/file-reference'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { onScopeDispose, reactive, toValue, type MaybeRefOrGetter } from 'vue'
import { localPathOfQueryFile } from '../artifacts/model/artifact-paths.ts'
import { requireCommandResult } from '../shell/bridge/desktop-bridge.ts'
import { fileReferenceTarget } from '../shell/bridge/file-reference.ts'
import { deleteLocalFile, revealLocalFileInManager } from '../shell/bridge/local-files.ts'
import { codeOf, memberOf, messageOf } from '../shell/diagnostics/thrown-values.ts'
import { clientFeedback } from '../shell/feedback/client-feedback.ts'
import { copyTextToClipboard } from '../shell/support/clipboard.ts'
import { useFilePreview, type OpenArtifact } from './file-preview.ts'
import { type FileQueryContext, useFileQueryContext } from './file-query-context.ts'
import { FileQueryFailure } from './file-query-failure.ts'
import { fileReferenceRevisionKey } from './file-reference-keys.ts'
import type { FileRowAction, FileRowActionId } from './file-row-actions.ts'
import { fileText, type FileTextName } from './file-texts.ts'

/** What can be done with the files of a list, beyond opening them. */
export function useFileEntryActions(workspace: MaybeRefOrGetter<WorkspaceRecord | null | undefined>): {
  /**
   * Reads the workspace and the busy marks anew at each call, so a template that calls it follows
   * both.
   */
  actions(entry: FileEntry): FileRowAction[]
  /** Never rejects: the user is told how it went. A new name is asked for elsewhere. Each file has one action at a time. */
  act(entry: FileEntry, id: FileRowActionId): Promise<void>
} {
  const context = useFileQueryContext()
  const preview = useFilePreview()
  // Keyed by `fileReferenceRevisionKey`, and reactive so that the rows are drawn again when an
  // action starts or ends.
  const busy = reactive(new Set<string>())
  const openArtifacts = new Set<OpenArtifact>()

  // May run while an action is still waiting, which is why that action checks afterwards whether
  // its artifact is still its own to dispose of.
  function letGo() {
    for (const artifact of openArtifacts) artifact.dispose()
    openArtifacts.clear()
    busy.clear()
  }
  onScopeDispose(context.onReset(letGo))
  onScopeDispose(letGo)

  function actions(entry: FileEntry): FileRowAction[] {
    const folder = toValue(workspace)
    const isLocal = folder ? localPathOfQueryFile(entry, folder) !== undefined : false
    // An artifact without a local path can still get one, but only through the preview.
    const hasPath = isLocal || (preview !== undefined && entry.file_ref.source.kind === 'artifact')
    // Renaming and deleting are for files of the project on this disk; folders and files of other
    // scopes don't get them.
    const isOwnFile = isLocal && entry.file_ref.scope === 'project' && !entry.is_directory
    const disabled = busy.has(fileReferenceRevisionKey(entry.file_ref))
    const offered: [boolean, FileRowActionId, string][] = [
      [hasPath, 'copy-path', fileText('action.copyPath')],
      [hasPath, 'open-directory', fileText('action.openDirectory')],
      [preview !== undefined && !entry.is_directory, 'download', fileText('action.download')],
      [isOwnFile && entry.file_ref.source.kind === 'native', 'rename', fileText('action.rename')],
      [isOwnFile, 'delete-file', fileText('action.delete')],
    ]
    return offered.flatMap(([isOffered, id, label]) => (isOffered ? [{ id, label, disabled }] : []))
  }

  async function act(entry: FileEntry, id: FileRowActionId) {
    const folder = toValue(workspace)
    const key = fileReferenceRevisionKey(entry.file_ref)
    if (!folder || busy.has(key)) return
    // Set before the first await, so a second click finds the mark.
    busy.add(key)
    try {
      // A download skips the local path on purpose: `actOnLocalFile` has no branch for it, so even
      // a file on this disk goes through the preview.
      const localPath = id === 'download' ? undefined : localPathOfQueryFile(entry, folder)
      if (localPath) await actOnLocalFile(entry, id, localPath, folder)
      else await actOnArtifact(entry, id, folder)
    } catch (error) {
      // An error with a message is handed over as it is; anything else gets the general text.
      clientFeedback.error(messageOf(error) ? error : fileText('action.failed'), FEEDBACK)
    } finally {
      busy.delete(key)
    }
  }

  async function actOnLocalFile(
    entry: FileEntry,
    id: FileRowActionId,
    localPath: string,
    { path: workspaceRoot }: WorkspaceRecord,
  ) {
    const { file_ref } = entry
    // Remembered before the wait and compared after it. If the partition has changed meanwhile,
    // the action ends before it touches the clipboard, the file manager or the file.
    const partition = context.partition.value
    await context.port.inspectFile(fileReferenceTarget(file_ref), file_ref)
    if (context.partition.value !== partition) throw new FileQueryFailure('failure.accessEnded')

    if (id === 'copy-path') await copyPath(localPath)
    else if (id === 'open-directory') await revealLocalFileInManager(localPath, { workspaceRoot })
    else if (id === 'delete-file') {
      // The revision goes along, so the deletion is tied to the state of the file that the list
      // showed. A conflict comes back as an error with a code of its own.
      const recoveryPath = await removeFile(localPath, file_ref.revision, workspaceRoot)
      invalidateListsWith(context, entry)
      // Nobody was asked before, and nothing else on the screen leads to the copy.
      const kept = fileText('action.deleted', { name: entry.name, path: recoveryPath })
      clientFeedback.success(kept, { ...FEEDBACK, durationMs: LONG_ENOUGH_TO_COPY_MS })
    }
  }

  async function actOnArtifact(entry: FileEntry, id: FileRowActionId, folder: WorkspaceRecord) {
    if (!preview) return
    const artifact = await preview.openArtifact(entry, folder, context)
    // From here on `letGo` can reach it, should the scope end during the action.
    openArtifacts.add(artifact)
    try {
      const { repository } = artifact
      const request = { artifact: artifact.entry, workspace: folder }
      if (id === 'copy-path') await copyPath(await repository.materialize(request))
      else if (id === 'open-directory') await repository.openInFileManager(request)
      else if (id === 'download') await repository.download(request)
    } finally {
      // `delete` answers false when `letGo` was faster, so the artifact isn't disposed of twice.
      if (openArtifacts.delete(artifact)) artifact.dispose()
    }
  }

  return { actions, act }
}

/** Has the lists read anew in which the file may stand. */
export function invalidateListsWith(context: FileQueryContext, { file_ref, native_workspace_id }: FileEntry): void {
  // A file may belong to no conversation. Without the check for undefined, it would match all
  // lists that have no conversation either, and those would be read again for nothing.
  const { conversation_id } = file_ref
  context.invalidate(
    ({ target }) =>
      target.workspace_id === native_workspace_id ||
      (conversation_id !== undefined && target.conversation_id === conversation_id),
  )
}

const FEEDBACK = { source: 'FileQuery' }
const LONG_ENOUGH_TO_COPY_MS = 15_000

/** Answers where the content is kept. */
async function removeFile(path: string, revision: string, workspaceRoot: string): Promise<string> {
  // `requireCommandResult` stands inside the try so that what it throws is sorted out below
  // together with a rejected call.
  try {
    return requireCommandResult(await deleteLocalFile(path, revision, { workspaceRoot })).recoveryPath
  } catch (error) {
    // Somebody was still writing: the file has left its place all the same, with all that was written.
    const recoveryPath = memberOf(memberOf(error, 'details'), 'recoveryPath')
    // Counts as a success for the caller, which then refreshes the lists and tells where the copy
    // is.
    if (typeof recoveryPath === 'string') return recoveryPath
    // The shell has only one language.
    const text = FAILURE_TEXTS[codeOf(error) ?? '']
    // Codes outside the table leave the error unchanged. For the others the cause keeps the
    // original, while the user reads the translated text.
    throw text ? new Error(fileText(text), { cause: error }) : error
  }
}

/**
 * Partial, so that a lookup with an unknown code is typed as possibly undefined and has to be
 * checked.
 */
const FAILURE_TEXTS: Partial<Record<string, FileTextName>> = {
  WORKSPACE_FILE_CONFLICT: 'action.notDeleted',
  WORKSPACE_FILE_REMOVE_UNAVAILABLE: 'action.failed',
}

/**
 * The message comes after the copying has succeeded; a failure passes through to `act`, which
 * reports it.
 */
async function copyPath(path: string): Promise<void> {
  await copyTextToClipboard(path)
  clientFeedback.success(fileText('action.pathCopied'), FEEDBACK)
}
