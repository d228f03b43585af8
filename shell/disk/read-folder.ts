import type { Dirent } from 'node:fs'
import { opendir, readdir, stat } from 'node:fs/promises'

/**
 * The entries of a folder. Node makes them all at once, while everything else stands still, so those of a large folder
 * come in pieces. That takes small ones several times as long; `size` tells the two apart, and is asked for
 * when missing.
 */
export async function readFolder(
  folderPath: string,
  { size, isWanted = () => true }: { size?: number | bigint; isWanted?: (entry: Dirent) => boolean } = {},
): Promise<Dirent[]> {
  const isSmall = (size ?? (await stat(folderPath)).size) < LARGE_BYTES
  if (isSmall) return (await readdir(folderPath, { withFileTypes: true })).filter(isWanted)
  const entries: Dirent[] = []
  for await (const entry of await opendir(folderPath, { bufferSize: 1024 })) if (isWanted(entry)) entries.push(entry)
  return entries
}

/** Of the folder itself, which grows with the names in it: some thirty thousand entries. */
const LARGE_BYTES = 1024 * 1024
