import { createHash } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { fetchSafely, UpdateError, type UpdatePackage } from './update-feed.ts'

export interface DownloadProgress {
  /** 0 to 100. */
  percent: number
  transferred: number
  total: number
  bytesPerSecond: number
}

const REPORT_EVERY_MS = 200

/** Resolves when the file holds exactly the bytes that the feed promised. */
export async function downloadPackage(
  fetch: typeof globalThis.fetch,
  { url, size, sha256 }: UpdatePackage,
  path: string,
  report: (progress: DownloadProgress) => void,
): Promise<void> {
  const { body } = await fetchSafely(fetch, url)
  if (!body) throw damaged()
  const hash = createHash('sha256')
  const startedAt = performance.now()
  let reportedAt = startedAt
  let transferred = 0

  async function* inspect(source: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
    for await (const chunk of source) {
      transferred += chunk.length
      if (transferred > size) throw damaged()
      hash.update(chunk)
      yield chunk
      const now = performance.now()
      if (now - reportedAt < REPORT_EVERY_MS && transferred < size) continue
      reportedAt = now
      const bytesPerSecond = Math.round((transferred * 1000) / Math.max(1, now - startedAt))
      report({ percent: (transferred * 100) / size, transferred, total: size, bytesPerSecond })
    }
  }

  // A stream could still be creating the file after the failure, while its folder is being removed.
  await writeFile(path, inspect(body))
  if (transferred !== size || hash.digest('hex') !== sha256) throw damaged()
}

function damaged(): UpdateError {
  return new UpdateError('UPDATE_DAMAGED', 'The update package is not the one that the feed describes')
}
