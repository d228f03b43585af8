/*
 * Writes an export into a private folder made beside its destination, then moves the whole file
 * into place. Callers write pieces at their offsets, commit once, and call discard in the end even
 * after a successful commit, which leaves the staging folder behind. Commit and discard share one
 * file handle, so no write can follow either.
 */
import { chmod, mkdtemp, open, realpath, rm } from 'node:fs/promises'
import path from 'node:path'
import { moveWithoutOverwrite, syncDirectory } from '@quillstead/desktop-host-storage/durable-files'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { HostedProjectFailure } from './hosted-project-failure.ts'

/** A file that nobody else sees before it is whole. It lies beside its destination, so that it needs no second copy. */
export interface StagedExport {
  write(offset: number, bytes: Uint8Array, isCancelled: () => boolean): Promise<void>
  /** Puts the file in its place. Never replaces anything. */
  commit(isCancelled: () => boolean): Promise<void>
  /** Removes what lies beside the destination. */
  discard(): Promise<void>
}

export async function stageExport(destination: string): Promise<StagedExport> {
  const folder = await realpath(path.dirname(destination))
  const target = path.join(folder, path.basename(destination))
  const staging = await mkdtemp(path.join(folder, '.quillstead-export-'))
  const content = path.join(staging, 'content')
  const removeStaging = () => rm(staging, { recursive: true, force: true })
  // If either step fails, the folder goes at once, because the caller gets nothing to discard.
  const file = await chmod(staging, 0o700)
    .then(() => open(content, 'wx', 0o600))
    .catch(async (error: unknown) => {
      await removeStaging()
      throw error
    })
  let isOpen = true

  async function closeFile(): Promise<void> {
    if (!isOpen) return
    // Set before closing, so that a discard after a commit, or after a failed close, doesn't close
    // again.
    isOpen = false
    await file.close()
  }

  return {
    async write(offset, bytes, isCancelled) {
      for (let written = 0; written < bytes.length;) {
        ensureWanted(isCancelled)
        // A write may take fewer bytes than asked. If 4 of 10 bytes at offset 100 are taken, the
        // next round writes 6 at 104.
        const { bytesWritten } = await file.write(bytes, written, bytes.length - written, offset + written)
        if (bytesWritten === 0) throw new HostedProjectFailure('PROJECT_EXPORT_WRITE_FAILED')
        written += bytesWritten
      }
    },

    async commit(isCancelled) {
      await file.sync()
      await closeFile()
      // The last moment to cancel; once the move has begun, the callback is no longer asked.
      ensureWanted(isCancelled)
      try {
        await moveWithoutOverwrite(content, target)
      } catch (error) {
        throw hasCode(error, 'EEXIST') ? new HostedProjectFailure('PROJECT_EXPORT_TARGET_EXISTS') : error
      }
      await syncDirectory(folder)
    },

    async discard() {
      try {
        await closeFile()
      } finally {
        await removeStaging()
      }
    },
  }
}

function ensureWanted(isCancelled: () => boolean): void {
  if (isCancelled()) throw new HostedProjectFailure('PROJECT_EXPORT_CANCELLED')
}
