import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'

/** The contents of all files below a folder, byte by byte. */
export async function everythingWritten(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const files = entries.filter((entry) => entry.isFile()).map((entry) => path.join(entry.parentPath, entry.name))
  return Promise.all(files.map((file) => readFile(file, 'latin1')))
}
