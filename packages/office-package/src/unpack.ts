import { unzipSync, type UnzipFileInfo } from 'fflate'
import { PackageError } from './package-error.ts'

export interface UnpackLimits {
  maxFiles: number
  /** Of all wanted files together. */
  maxBytes: number
  /** Of each of them. */
  maxFileBytes?: number
}

/**
 * The files of a ZIP archive by their paths, or those that are wanted. What the archive says of their sizes is counted
 * before anything is unpacked, and no file gets longer than that.
 */
export function unpack(
  archive: Uint8Array,
  { maxFiles, maxBytes, maxFileBytes = maxBytes }: UnpackLimits,
  isWanted: (path: string) => boolean = () => true,
): ReadonlyMap<string, Uint8Array<ArrayBuffer>> {
  const isWantedFile = ({ name }: UnzipFileInfo): boolean => !name.endsWith('/') && isWanted(name)
  let files = 0
  let bytes = 0
  function count(file: UnzipFileInfo): false {
    if (isWantedFile(file)) {
      files += 1
      const length = Math.max(file.originalSize, file.size)
      bytes += length
      if (files > maxFiles || bytes > maxBytes || length > maxFileBytes)
        throw new PackageError('too_large', 'The archive holds too much')
    }
    return false
  }

  try {
    unzipSync(archive, { filter: count })
    return new Map(Object.entries(unzipSync(archive, { filter: isWantedFile })))
  } catch (error) {
    if (error instanceof PackageError) throw error
    throw reasonOf(archive)
  }
}

/** In this older container lie the documents of former office programs, and new ones that were encrypted. */
const CONTAINER = [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1]

function reasonOf(file: Uint8Array): PackageError {
  if (CONTAINER.some((byte, index) => file[index] !== byte)) {
    return new PackageError('unreadable', 'The archive is damaged, or none')
  }
  return listsEncryptedPackage(file)
    ? new PackageError('protected', 'The file is protected by a password')
    : new PackageError('older_format', 'The file has the format of an older office program')
}

/** Its parts are listed in entries of 128 bytes, which begin with their names. */
function listsEncryptedPackage(container: Uint8Array): boolean {
  const name = Array.from('EncryptedPackage', (letter) => [letter.charCodeAt(0), 0]).flat()
  for (let entry = 512; entry < container.length; entry += 128) {
    if (name.every((byte, index) => container[entry + index] === byte)) return true
  }
  return false
}
