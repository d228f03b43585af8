/** Changes files so that a reader, a killed process and a power cut find the old file or the new one, never a part. */
import { randomUUID } from 'node:crypto'
import {
  close,
  closeSync,
  createReadStream,
  fsync,
  fsyncSync,
  open as openWithCallback,
  openSync,
  renameSync,
  rmSync,
  writeFile,
  writeFileSync,
} from 'node:fs'
import { constants, copyFile, link, lstat, mkdir, open, rename, rmdir, stat, unlink } from 'node:fs/promises'
import path from 'node:path'
import { promisify } from 'node:util'
import { hasCode } from './has-code.ts'

export type FileContent = string | Uint8Array | AsyncIterable<Uint8Array>

export interface ReplaceOptions {
  /** Permissions of the new file, as far as the process's mask allows. */
  mode?: number
  /** Runs when the new content is safe, just before it takes the file's place. Its failure leaves the old file. */
  beforeReplace?(): unknown
  /** Runs once the new file has the name, while that is being flushed. */
  afterReplace?: () => unknown
  /** Hears of a temporary file that could not be closed or removed; the call fails with what went wrong first. */
  onCleanupFailure?: CleanupFailure
}

export interface NewFileOptions extends Pick<ReplaceOptions, 'mode' | 'onCleanupFailure'> {
  /** For a file that stays under this name: has the name outlast a power cut too. */
  flushesName?: boolean
}

export type CleanupFailure = (step: 'close' | 'remove', error: unknown) => void

/** Writes the whole content beside the file, then puts it in the file's place. */
export async function replaceFile(filePath: string, content: FileContent, options: ReplaceOptions = {}): Promise<void> {
  const temporary = temporarySibling(filePath)
  await writeNewFile(temporary, content, options)
  const replaced = putInPlace(temporary, filePath, options)
  await allToTheirEnd(replaced.then(options.afterReplace), syncDirectory(path.dirname(filePath), replaced))
}

/** The same at once, for the keys of a store: they must be safe before anything is sealed with them. */
export function replaceFileSync(filePath: string, content: string | Uint8Array, mode = 0o600): void {
  const temporary = temporarySibling(filePath)
  try {
    writeFileSync(temporary, content, { mode, flag: 'wx', flush: true })
    renameSync(temporary, filePath)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
  flushFolder(path.dirname(filePath))
}

/** The same as `syncDirectory`, at once. */
export function flushFolder(directory: string): void {
  if (process.platform === 'win32') return
  const folder = openSync(directory, 'r')
  try {
    fsyncSync(folder)
  } catch (error) {
    if (!isUnflushable(error)) throw error
  } finally {
    closeSync(folder)
  }
}

/** Creates a file whose content is flushed. Fails with EEXIST when something has the name; leaves no partial file. */
export async function writeNewFile(
  filePath: string,
  content: FileContent,
  { mode = 0o666, onCleanupFailure, flushesName = false }: NewFileOptions = {},
): Promise<void> {
  const descriptor = await openDescriptor(filePath, 'wx', mode)
  try {
    try {
      await allToTheirEnd(writeAndFlush(descriptor, content), flushesName && syncDirectory(path.dirname(filePath)))
    } catch (error) {
      await closeDescriptor(descriptor).catch((failure: unknown) => onCleanupFailure?.('close', failure))
      throw error
    }
    // Not in place: a network folder may send the file only now.
    await closeDescriptor(descriptor)
  } catch (error) {
    await removeLeftover(filePath, onCleanupFailure)
    throw error
  }
}

/** Opens the file only when it is read: a stream that fails while nobody listens yet would end the process. */
export async function* contentOf(filePath: string): AsyncIterable<Uint8Array> {
  yield* createReadStream(filePath)
}

/** Copies a file with its permissions and times. Fails with EEXIST when something has the target's name. */
export async function copyIntoPlace(source: string, target: string): Promise<void> {
  const temporary = temporarySibling(target)
  try {
    await copyFile(source, temporary, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
    const { atimeMs, mtimeMs } = await stat(source)
    // Windows flushes only what is open for writing; elsewhere a copy may be read-only.
    const handle = await open(temporary, process.platform === 'win32' ? 'r+' : 'r')
    try {
      await handle.utimes(atimeMs / 1000, mtimeMs / 1000)
      await handle.sync()
    } finally {
      await handle.close()
    }
    await moveWithoutOverwrite(temporary, target)
  } catch (error) {
    await removeLeftover(temporary)
    throw error
  }
  await syncDirectory(path.dirname(target))
}

/**
 * Renames a file or a folder within one volume. Fails with EEXIST when something has the target's name, even if it came
 * there in this very moment. Flushes nothing: whoever needs the move to outlast a power cut flushes the two folders.
 */
export async function moveWithoutOverwrite(source: string, target: string): Promise<void> {
  const status = await lstat(source)
  if (status.isFile() && (await linkedTo(source, target))) {
    try {
      await unlink(source)
    } catch (error) {
      await unlink(target)
      throw error
    }
    return
  }
  await moveOverPlaceholder(source, target, status.isDirectory())
}

/**
 * Makes created, renamed and removed names of a folder outlast a power cut, where the system can. Also those of a
 * `change` that is still under way.
 */
export async function syncDirectory(directory: string, change?: Promise<void>): Promise<void> {
  if (process.platform === 'win32') return
  const descriptor = await openDescriptor(directory, 'r')
  try {
    await change
    await flushDescriptor(descriptor)
  } catch (error) {
    if (!isUnflushable(error)) throw error
  } finally {
    // A folder has nothing left to write, so this takes less time than handing it to a thread.
    closeSync(descriptor)
  }
}

/** A fresh hidden name in the same folder, within the 255 bytes that file systems allow. */
export function temporarySibling(filePath: string): string {
  const suffix = `.quillstead-${randomUUID()}.tmp`
  const name = firstBytes(path.basename(filePath), 254 - suffix.length)
  return path.join(path.dirname(filePath), `.${name}${suffix}`)
}

/** Whether `temporarySibling` made the name. */
export function isTemporaryName(name: string): boolean {
  return /^\..*\.quillstead-[\da-f-]{36}\.tmp$/s.test(name)
}

/** For what is opened and closed thousands of times: a file handle would cost twice as much. */
export const openDescriptor = promisify(openWithCallback)

const writeToDescriptor = promisify(writeFile)
const flushDescriptor = promisify(fsync)
const closeDescriptor = promisify(close)

/** Some network folders can't be flushed. */
function isUnflushable(error: unknown): boolean {
  return hasCode(error, 'EINVAL', 'ENOTSUP', 'EOPNOTSUPP')
}

async function writeAndFlush(descriptor: number, content: FileContent): Promise<void> {
  if (typeof content === 'string' || content instanceof Uint8Array) await writeToDescriptor(descriptor, content)
  else for await (const piece of content) await writeToDescriptor(descriptor, piece)
  await flushDescriptor(descriptor)
}

async function putInPlace(temporary: string, filePath: string, options: ReplaceOptions): Promise<void> {
  try {
    await options.beforeReplace?.()
    await rename(temporary, filePath)
  } catch (error) {
    await removeLeftover(temporary, options.onCleanupFailure)
    throw error
  }
}

/** The target is taken first, by something empty that the source then replaces in one step. */
async function moveOverPlaceholder(source: string, target: string, isDirectory: boolean): Promise<void> {
  // There a folder never replaces another one.
  if (isDirectory && process.platform === 'win32') return rename(source, target)
  if (isDirectory) await mkdir(target)
  else await (await open(target, 'wx')).close()
  try {
    await rename(source, target)
  } catch (error) {
    await (isDirectory ? rmdir(target) : unlink(target))
    throw error
  }
}

/** False where the file system has no hard links; each says so in its own way. */
async function linkedTo(source: string, target: string): Promise<boolean> {
  try {
    await link(source, target)
    return true
  } catch (error) {
    if (hasCode(error, 'EEXIST', 'ENOENT', 'EXDEV')) throw error
    return false
  }
}

/** Fails only once none of them is under way any more. */
async function allToTheirEnd(...work: unknown[]): Promise<void> {
  const failed = (await Promise.allSettled(work)).find((outcome) => outcome.status === 'rejected')
  if (failed) throw failed.reason
}

async function removeLeftover(filePath: string, onFailure?: CleanupFailure): Promise<void> {
  try {
    await unlink(filePath)
  } catch (error) {
    if (!hasCode(error, 'ENOENT')) onFailure?.('remove', error)
  }
}

/** Never cuts a character in two. */
export function firstBytes(text: string, limit: number): string {
  const bytes = Buffer.from(text)
  let end = Math.min(limit, bytes.length)
  while (end < bytes.length && end > 0 && ((bytes[end] ?? 0) & 0xc0) === 0x80) end -= 1
  return bytes.toString('utf8', 0, end)
}
