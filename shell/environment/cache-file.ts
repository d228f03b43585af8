/*
 * Writes a text through `replaceFile` after making its folder, and adds the code of a failed
 * clean-up to an error.
 */
import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { replaceFile } from '@quillstead/desktop-host-storage/durable-files'

/** Replaces a small private file, whose folder may be missing. */
export async function replaceCacheFile(filePath: string, text: string): Promise<void> {
  await mkdir(path.dirname(filePath), { recursive: true, mode: 0o700 })
  // Kept aside so that it doesn't hide the main error. Without one, it goes unreported.
  let leftover = {}
  const onCleanupFailure = (_step: string, failure: unknown) => {
    leftover = { cacheCleanupErrorCode: (failure as NodeJS.ErrnoException).code ?? 'unknown' }
  }
  try {
    await replaceFile(filePath, text, { mode: 0o600, onCleanupFailure })
  } catch (error) {
    throw error instanceof Error ? Object.assign(error, leftover) : error
  }
}
