import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'

/** In lower-case hexadecimal digits. Reads in pieces, so a file of any size will do. */
export async function sha256File(file: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const part of createReadStream(file)) hash.update(part as Buffer)
  return hash.digest('hex')
}

/** Whether a regular file has exactly that content. Links are followed; a missing file has none. */
export async function isFileWith(filePath: string, content: { size: number; sha256: string }): Promise<boolean> {
  try {
    const status = await stat(filePath)
    return status.isFile() && status.size === content.size && (await sha256File(filePath)) === content.sha256
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return false
    throw error
  }
}
