import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'

/** The contents of all files below a folder, byte by byte. What a running engine deletes meanwhile is gone. */
export async function everythingWritten(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true })
  const contents = entries.map(async (entry) => {
    const place = path.join(folder, entry.name)
    if (entry.isDirectory()) return everythingWritten(place).catch(nothingIfGone)
    return entry.isFile() ? readFile(place, 'latin1').catch(nothingIfGone) : []
  })
  return (await Promise.all(contents)).flat()
}

function nothingIfGone(error: unknown): [] {
  if (!hasCode(error, 'ENOENT')) throw error
  return []
}
