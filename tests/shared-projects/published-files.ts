/*
 * Gives tests short ways to take a draft of the newest version, to put texts into it and to read a
 * whole version back. Reading begins with a snapshot opened at the current head, whose manifest
 * lists the entries. The transfer stays open while manifest and files are fetched, and is closed
 * after the last of them.
 */
import type { FileDraft } from '../../renderer/features/shared-projects/hosted/drafts/file-draft.ts'
import type { SharedWorkspaceFiles } from '../../renderer/features/shared-projects/hosted/files/shared-workspace-files.ts'
import { sourceOf } from '../../renderer/features/shared-projects/hosted/files/workspace.fixture.ts'

/** What members do with the files of a project, in short. */

export async function newestDraft(files: SharedWorkspaceFiles): Promise<FileDraft> {
  const read = await files.openSnapshot(await files.head())
  const draft = files.draft(read.snapshot, await files.manifest(read))
  await files.closeTransfer(read.transferId)
  return draft
}

export async function put(draft: FileDraft, texts: Record<string, string>): Promise<void> {
  await draft.put(Object.entries(texts).map(([path, text]) => ({ path, source: sourceOf(text) })))
}

/** All texts of the newest version, by their paths. */
export async function textsOf(files: SharedWorkspaceFiles): Promise<Record<string, string>> {
  const read = await files.openSnapshot(await files.head())
  const texts: Record<string, string> = {}
  for (const { relativePath, node } of (await files.manifest(read)).entries) {
    // Entries that are not files have no content to download.
    if (node.case !== 'file') continue
    const parts: Uint8Array[] = []
    const sink = {
      // Each piece is copied, so that the parts stay right even if the same buffer is filled
      // again.
      write: async (_: bigint, bytes: Uint8Array) => void parts.push(bytes.slice()),
      commit: async () => {},
      abort: async () => {},
    }
    const { contentDigest, byteLength } = node.value
    await files.downloadFile(read, relativePath, contentDigest!.value, byteLength, sink)
    texts[relativePath] = Buffer.concat(parts).toString()
  }
  await files.closeTransfer(read.transferId)
  return texts
}
