import { mkdir, open, rename, type FileHandle } from 'node:fs/promises'
import { dirname } from 'node:path'

const EARLIER_FILES = 3

/**
 * Appends whole lines to a file that only its owner can read. Before it grows beyond `maxBytes` it moves to ".1",
 * the earlier ones to ".2" and ".3".
 */
export async function appendToRotatingLog(path: string, text: string, maxBytes: number): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 })
  let file = await openPrivate(path)
  try {
    const { size } = await file.stat()
    if (size > 0 && size + Buffer.byteLength(text) > maxBytes) {
      await file.close()
      await rotate(path)
      file = await openPrivate(path)
    }
    await file.appendFile((await endsInsideLine(file)) ? `\n${text}` : text)
  } finally {
    await file.close()
  }
}

async function openPrivate(path: string): Promise<FileHandle> {
  const file = await open(path, 'a+', 0o600)
  try {
    await file.chmod(0o600)
    return file
  } catch (error) {
    await file.close()
    throw error
  }
}

/** A process that died while writing leaves half a line; the next one must not be joined to it. */
async function endsInsideLine(file: FileHandle): Promise<boolean> {
  const { size } = await file.stat()
  if (size === 0) return false
  const { buffer } = await file.read(Buffer.alloc(1), 0, 1, size - 1)
  return buffer[0] !== 0x0a
}

async function rotate(path: string): Promise<void> {
  for (let number = EARLIER_FILES; number >= 1; number--) {
    const from = number === 1 ? path : `${path}.${number - 1}`
    await rename(from, `${path}.${number}`).catch(ignoreMissing)
  }
}

function ignoreMissing(error: NodeJS.ErrnoException): void {
  if (error.code !== 'ENOENT') throw error
}
