import { readTarArchive, type TarListing } from '../../../shell/archive/tar-reader.ts'
import { writeTarArchive } from '../../../shell/archive/tar-writer.ts'
import type { ImportedFile } from '../hosted/drafts/draft-import.ts'
import type { FileDraft } from '../hosted/drafts/file-draft.ts'
import type { ContentSource } from '../hosted/ports.ts'
import type { PickExport } from '../hosted/files/project-export-writer.ts'
import type { SnapshotRead } from '../hosted/files/shared-workspace-files.ts'
import { sourceOfBytes } from '../hosted/files/workspace-upload.ts'
import type { DraftPort } from './use-draft-sources.ts'

export { readTarArchive, type TarListing }

/** Files that the member has chosen. Those of a folder keep its name. */
export function importsOf(chosen: Iterable<File>): ImportedFile[] {
  return Array.from(chosen, (file) => ({
    path: (file.webkitRelativePath || file.name).normalize('NFC'),
    source: sourceOfBlob(file),
  }))
}

const READ_AHEAD_BYTES = 4 * 1024 * 1024

/** Reads ahead: a small piece takes the engine as long as a large one. What has been handed out isn't kept. */
export function sourceOfBlob(file: Blob): ContentSource {
  let ahead: { start: number; end: number; bytes: Promise<ArrayBuffer> } | undefined
  return {
    byteLength: BigInt(file.size),
    async read(offset, length) {
      const from = Number(offset)
      const to = Math.min(from + length, file.size)
      if (!ahead || from < ahead.start || to > ahead.end) {
        const end = Math.min(from + READ_AHEAD_BYTES, file.size)
        ahead = { start: from, end, bytes: file.slice(from, end).arrayBuffer() }
      }
      const { start, end, bytes } = ahead
      if (to === end) ahead = undefined
      return new Uint8Array((await bytes).slice(from - start, to - start))
    },
  }
}

export function writtenFile(path: string, text: string): ImportedFile {
  return { path, source: sourceOfBytes(new TextEncoder().encode(text)) }
}

/** Makes the archive's files those of the draft. */
export function replaceFromArchive(
  draft: FileDraft,
  { files, structure }: TarListing,
  signal: AbortSignal,
): Promise<void> {
  return draft.put(files, { structure, replace: true, import: true, signal })
}

/** Saves all files of the draft as one TAR archive. False when the member has thought better of it. */
export async function exportDraft(
  { files }: DraftPort,
  draft: FileDraft,
  baseline: SnapshotRead,
  { name, pick, signal }: { name: string; pick: PickExport; signal: AbortSignal },
): Promise<boolean> {
  const sink = await pick(`${name}.tar`)
  if (!sink) return false
  await writeTarArchive(
    draft.list(),
    (path, file) => files.downloadDraftFile(draft, baseline, path, file, { signal }),
    sink,
    { signal },
  )
  return true
}
