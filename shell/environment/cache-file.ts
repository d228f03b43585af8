import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'

/** Replaces a small private file in one step: whoever reads it meanwhile, or after a crash, finds a whole one. */
export async function replaceCacheFile(filePath: string, text: string): Promise<void> {
  await mkdir(path.dirname(filePath), { recursive: true, mode: 0o700 })
  const temporary = `${filePath}.${process.pid}.${Date.now()}.tmp`
  try {
    await writeFile(temporary, text, { mode: 0o600 })
    await rename(temporary, filePath)
  } catch (error) {
    await rm(temporary, { force: true }).catch((cleanupError: NodeJS.ErrnoException) => {
      if (error instanceof Error) Object.assign(error, { cacheCleanupErrorCode: cleanupError.code ?? 'unknown' })
    })
    throw error
  }
}
