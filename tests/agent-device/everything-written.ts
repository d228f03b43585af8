import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'

/** The contents of all files below a folder, byte by byte. What a running engine deletes meanwhile is gone. */
export async function everythingWritten(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const files = entries.filter((entry) => entry.isFile()).map((entry) => path.join(entry.parentPath, entry.name))
  const contents = files.map((file) =>
    readFile(file, 'latin1').catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') throw error
      return []
    }),
  )
  return (await Promise.all(contents)).flat()
}
