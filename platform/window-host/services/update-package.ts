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

/** Resolves when the file holds exactly the bytes that the feed promised. Until then they are kept in the memory. */
export async function downloadPackage(
  fetch: typeof globalThis.fetch,
  { url, size, sha256 }: UpdatePackage,
  path: string,
  report: (progress: DownloadProgress) => void,
): Promise<void> {
  const { body }: { body: AsyncIterable<Uint8Array> | null } = await fetchSafely(fetch, url)
  if (!body) throw damaged()
  const hash = createHash('sha256')
  const startedAt = performance.now()
  let reportedAt = startedAt
  let transferred = 0
  // Nothing may wait for the disk meanwhile: `fetch` breaks down beyond any catch when its reader is still busy while the
  // server closes the connection.
  const pieces: Uint8Array[] = []
  for await (const piece of body) {
    transferred += piece.length
    if (transferred > size) throw damaged()
    hash.update(piece)
    pieces.push(piece)
    const now = performance.now()
    if (now - reportedAt < REPORT_EVERY_MS && transferred < size) continue
    reportedAt = now
    const bytesPerSecond = Math.round((transferred * 1000) / Math.max(1, now - startedAt))
    report({ percent: (transferred * 100) / size, transferred, total: size, bytesPerSecond })
  }
  if (transferred !== size || hash.digest('hex') !== sha256) throw damaged()
  await writeFile(path, pieces)
}

function damaged(): UpdateError {
  return new UpdateError('UPDATE_DAMAGED', 'The update package is not the one that the feed describes')
}
