/*
 * Connects the attachment and skill archive commands to functions handed in through `deps`. The
 * user data root is read once, at registration, and goes along with each call that stores, lists,
 * clears or locates attachments. Picking runs through one shared `selections` object: a page can
 * select and store in a single command, or select first and later store or release that selection
 * by its id.
 */
import { mkdir } from 'node:fs/promises'
import type { ReceivedPayload } from '@quillstead/types/desktop-commands'
import { createAttachmentSelections } from '../attachments/attachment-selections.ts'
import { text } from '../environment/shared-helpers.ts'
import type { CommandRegistration } from '../registry/command-registry.ts'
import type { MainCommandDependencies } from './main-command-dependencies.ts'

export { registerLocalAttachmentCommands as register }

export type LocalAttachmentCommandDependencies = Pick<
  MainCommandDependencies,
  | 'storeLocalAttachment'
  | 'storeLocalAttachmentFromPath'
  | 'listLocalAttachments'
  | 'clearLocalAttachments'
  | 'getLocalAttachmentRoot'
  | 'pickLocalAttachmentFiles'
  | 'pickLocalSkillArchiveFile'
  | 'guessMime'
  | 'skillArchiveDownloader'
> & {
  runtimeEnv: { readonly userDataRoot: string }
  shell: { openPath(path: string): Promise<string> }
}

export function registerLocalAttachmentCommands(
  registry: Pick<CommandRegistration, 'register'>,
  deps: LocalAttachmentCommandDependencies,
): void {
  const { userDataRoot } = deps.runtimeEnv
  const selections = createAttachmentSelections({
    pickFiles: deps.pickLocalAttachmentFiles,
    // Binds the root here, so `selections` deals in file paths and labels only.
    storeFile: (filePath, labels) => deps.storeLocalAttachmentFromPath(userDataRoot, filePath, labels),
    guessMime: deps.guessMime,
  })

  // `bytes` is passed on untouched. Both spellings of the labels are accepted, and the camelCase
  // one wins unless its text comes out empty.
  registry.register('local_attachment_store_file', ({ bytes, ...payload }) =>
    deps.storeLocalAttachment(userDataRoot, {
      bytes,
      fileName: text(payload.fileName) || text(payload.file_name),
      mimeType: text(payload.mimeType) || text(payload.mime_type),
    }),
  )
  registry.register('local_attachment_pick_files', () => selections.selectAndStore())
  registry.register('local_attachment_select_files', () => selections.select())
  registry.register('local_attachment_store_selection', (payload) => selections.store(selectionId(payload)))
  registry.register('local_attachment_release_selection', (payload) => ({
    released: selections.release(selectionId(payload)),
  }))
  registry.register('local_skill_archive_pick_file', () => deps.pickLocalSkillArchiveFile())
  registry.register('local_skill_archive_download', (payload) =>
    deps.skillArchiveDownloader.downloadSkillArchiveToTemp(payload),
  )
  registry.register('local_attachment_list', () => deps.listLocalAttachments(userDataRoot))
  // A category that is not a string is dropped: `{ category: 5 }` reaches the clearing function as
  // `{}`.
  registry.register('local_attachment_clear', ({ category }) =>
    deps.clearLocalAttachments(userDataRoot, typeof category === 'string' ? { category } : {}),
  )
  registry.register('local_attachment_open_root', async () => {
    const root = deps.getLocalAttachmentRoot(userDataRoot)
    // The folder has to exist before it can be opened. With `recursive` an existing folder is no
    // error, and the mode applies only to folders created here.
    await mkdir(root, { recursive: true, mode: 0o700 })
    // `openPath` reports failure as text instead of rejecting, so without the throw below a failed
    // opening would still answer with the path.
    const complaint = await deps.shell.openPath(root)
    if (complaint) throw new Error(complaint)
    return { path: root }
  })
}

/**
 * Shared by store and release, so both accept the same two spellings of the id.
 */
function selectionId(payload: ReceivedPayload<'local_attachment_store_selection'>): string {
  return text(payload.selectionId) || text(payload.selection_id)
}
