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
    throw new PackageError('unreadable', 'The archive is damaged, or none')
  }
}
