/*
 * Edits a text in place on disk through the desktop bridge. `prepare` pairs the file's identity
 * with the SHA-256 of the content that was read, and `save` writes over that pair and then takes
 * the pair that the write returned, so one save can follow another. A save before any successful
 * `prepare` finds no pair and fails with `editBaselineChanged`.
 */
import type { FileEntry } from '@quillstead/types/file-reference'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { requireCommandResult } from '../../shell/bridge/desktop-bridge.ts'
import { inspectLocalFile, writeLocalTextFile } from '../../shell/bridge/local-files.ts'
import { ArtifactFailure } from '../model/artifact-failure.ts'
import { localPathOfQueryFile } from '../model/artifact-paths.ts'
import { chooseEditor, type EditorChoice } from '../model/editor-choice.ts'
import type { ArtifactTextEditing } from './text-editing.ts'

/** Writes a listed file where it lies on this computer. Undefined for all that aren't texts in the workspace. */
export function createLocalTextEditing(file: FileEntry, workspace: WorkspaceRecord): ArtifactTextEditing | undefined {
  const path = localPathOfQueryFile(file, workspace)
  const isText = editorOfQueryFile(file)?.editable === true
  if (file.availability !== 'available' || file.is_directory || !path || !isText) return undefined
  const options = { workspaceRoot: workspace.path }
  /** The file is only written over this version. */
  let baseline: { fileIdentity: string; contentSha256: string } | undefined

  return {
    async prepare({ descriptor, read, signal }) {
      const isWhole = !read.isBinary && !read.truncated && read.editable !== false && read.textContent !== undefined
      // Saving replaces the whole file, so a truncated or binary read must not become the text
      // that is written back.
      if (!isWhole) return false
      const { fileIdentity } = requireCommandResult(await inspectLocalFile(path, options))
      // An abort during the inspection must not leave a baseline behind for a version that is no
      // longer open.
      signal.throwIfAborted()
      if (!fileIdentity) return false
      baseline = { fileIdentity, contentSha256: descriptor.primary.sha256 }
      return true
    },
    async save({ descriptor, text, autosave, signal }) {
      signal.throwIfAborted()
      // The caller's descriptor has to carry the hash of the last write, otherwise its text is
      // based on other content.
      if (baseline?.contentSha256 !== descriptor.primary.sha256) throw new ArtifactFailure('editBaselineChanged')
      const saved = await writeLocalTextFile(path, text, baseline, { ...options, autosave })
      const { fileIdentity, contentSha256 } = requireCommandResult(saved)
      baseline = { fileIdentity, contentSha256 }
    },
  }
}

export function editorOfQueryFile({ name, media_type }: FileEntry): EditorChoice | undefined {
  // For `notes.md` the last dot is at 5, which gives `md`. Without a dot the index is -1, so the
  // whole name counts as the extension.
  return chooseEditor({ extension: name.slice(name.lastIndexOf('.') + 1), mimeType: media_type ?? '' })
}
