import { sha256Hex } from '@quillstead/types/digests'
import { isCount } from '@quillstead/types/untested-values'
import { utf8Length } from '@quillstead/types/utf8'
import { ensure } from './runner-contract-error.ts'

/** A file on its way to the runner or back. */
export interface BrowserRunnerFile {
  path: string
  mediaType: string
  /** In hexadecimal digits. */
  sha256: string
  byteLength: number
  bytes: Uint8Array<ArrayBuffer>
}

const MAX_PATH_BYTES = 512
const MEDIA_TYPE = /^[a-z\d!#$&^_.+-]+\/[a-z\d!#$&^_.+-]+(\s*;\s*[a-z\d!#$&^_.+-]+=[^;\s]+)*$/

/** It leads to the same file below any folder, and nowhere else. */
export function requireRunnerPath(path: unknown): asserts path is string {
  const isCanonical =
    typeof path === 'string' &&
    path !== '' &&
    !/^\/|\/$|[\\\p{Cc}]/u.test(path) &&
    utf8Length(path) <= MAX_PATH_BYTES &&
    path === path.normalize('NFC')
  ensure(isCanonical, 'runner_path_invalid', 'Browser file path is not canonical')
  const hasNames = path.split('/').every((segment) => !/^\.{0,2}$/.test(segment))
  ensure(hasNames, 'runner_path_invalid', 'Browser file path contains an invalid segment')
}

export function requireRunnerFile(file: BrowserRunnerFile): void {
  requireRunnerPath(file.path)
  const isDescribed =
    isFileDescriptor(file) && file.bytes instanceof Uint8Array && file.bytes.length === file.byteLength
  ensure(isDescribed, 'runner_file_invalid', 'Browser file descriptor is invalid')
}

export function isFileDescriptor(file: Pick<BrowserRunnerFile, 'mediaType' | 'sha256' | 'byteLength'>): boolean {
  return isMediaType(file.mediaType) && isDigest(file.sha256) && isCount(file.byteLength)
}

/** Whether all bytes are those that their digests promise. */
export async function haveTheirDigests(
  files: readonly Pick<BrowserRunnerFile, 'bytes' | 'sha256'>[],
): Promise<boolean> {
  const digests = await Promise.all(files.map(({ bytes }) => sha256Hex(bytes)))
  return digests.every((digest, index) => digest === files[index]!.sha256)
}

/** Two paths with the same key can't lie in one folder everywhere. */
export function pathKey(path: string): string {
  return path.toLocaleLowerCase('en-US')
}

export function isMediaType(value: unknown): value is string {
  return typeof value === 'string' && MEDIA_TYPE.test(value)
}

export function isDigest(value: unknown): value is string {
  return typeof value === 'string' && /^[\da-f]{64}$/.test(value)
}
