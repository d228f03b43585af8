import { closeSync, fstatSync, openSync, readSync } from 'node:fs'

/** Of all databases here: it stands in the header, too, but that may be what is damaged. */
export const PAGE_BYTES = 4096

/** A file of which the disk may have lost some parts. */
export interface ReadableFile {
  size: number
  /** Null where the disk can't read it any more. */
  read(at: number): Buffer | null
  close(): void
}

export function openReadable(file: string): ReadableFile {
  const descriptor = openSync(file, 'r')
  return {
    size: fstatSync(descriptor).size,
    read(at) {
      const page = Buffer.alloc(PAGE_BYTES)
      try {
        readSync(descriptor, page, 0, PAGE_BYTES, at)
        return page
      } catch {
        return null
      }
    },
    close: () => closeSync(descriptor),
  }
}

/** With zeros where it can't be read. */
export function readAll(file: string): Buffer {
  const readable = openReadable(file)
  try {
    const bytes = Buffer.alloc(readable.size)
    for (let at = 0; at < bytes.length; at += PAGE_BYTES) readable.read(at)?.copy(bytes, at)
    return bytes
  } finally {
    readable.close()
  }
}
