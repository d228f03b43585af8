/*
 * Walks an archive from front to back and builds frozen lists of its files, folders and links,
 * refusing at the first thing that doesn't fit. A pax header is kept only until the next entry,
 * whose path, size and link target it overrides. Content is skipped on the way: a file gets a
 * source that knows where its bytes begin and fetches them on demand. The walk, the check of the
 * end and the sources go through one blob reader, so they share its window and its abort signal.
 */
import {
  decodeTarText,
  paddingAfter,
  parsePaxRecords,
  TAR_BLOCK_BYTES,
  TAR_IO_CHUNK_BYTES,
  TAR_MAX_ARCHIVE_BYTES,
  TAR_MAX_ENTRY_BYTES,
  TAR_MAX_TOTAL_FILE_BYTES,
  TarArchiveError,
  tarChecksum,
} from './tar-format.ts'
import { fromLinkPath, normalizeArchivePath } from './tar-paths.ts'

export interface TarFileSource {
  readonly byteLength: bigint
  read(offset: bigint, length: number): Promise<Uint8Array>
}

export interface TarFile {
  readonly path: string
  readonly executable: boolean
  readonly source: TarFileSource
}

export type TarStructure =
  | { readonly path: string; readonly kind: 'directory' }
  | { readonly path: string; readonly kind: 'link'; readonly target: string }

export interface TarListing {
  readonly files: readonly TarFile[]
  readonly structure: readonly TarStructure[]
  /** Of all files together. */
  readonly byteLength: bigint
}

/** Lists an archive. The files' content stays in the blob until it is read. */
export async function readTarArchive(blob: Blob, signal?: AbortSignal): Promise<TarListing> {
  const { size } = blob
  if (!Number.isSafeInteger(size) || size < 2 * TAR_BLOCK_BYTES || size > TAR_MAX_ARCHIVE_BYTES) refuse('its size')
  if (size % TAR_BLOCK_BYTES !== 0) refuse('its size')

  const read = createBlobReader(blob, signal)
  const files: TarFile[] = []
  const structure: TarStructure[] = []
  // Holds normalized paths, so "a/./b" after "a/b" is a duplicate.
  const paths = new Set<string>()
  let totalBytes = 0
  let paxBytes = 0
  let pax: Map<string, string> | undefined

  let position = 0
  // Pax headers count as well. 100,000 entries with one each make 200,000 headers, and the zero
  // block at the end is number 200,001, which just passes.
  for (let headers = 1; position + TAR_BLOCK_BYTES <= size; headers++) {
    if (headers > MAX_HEADERS) refuse('too many headers')
    const block = await read(position, TAR_BLOCK_BYTES)
    position += TAR_BLOCK_BYTES
    if (block.every((byte) => byte === 0)) {
      if (pax) refuse('a pax header without an entry')
      await checkEnd(read, position, size)
      return Object.freeze({
        files: Object.freeze(files),
        structure: Object.freeze(structure),
        byteLength: BigInt(totalBytes),
      })
    }

    const header = readHeader(block)
    if (header.type === 'x') {
      paxBytes += header.size
      // `pax` is still set if two pax headers follow each other without an entry between them.
      if (pax || header.size > MAX_PAX_HEADER_BYTES || paxBytes > MAX_PAX_BYTES) refuse('a pax header')
      if (position + header.size > size) refuse('it ends too early')
      pax = parsePaxRecords(await read(position, header.size))
      // Content is filled up to whole blocks: 100 bytes are followed by 412 zeros, so the next
      // header lies 512 further on.
      position += header.size + paddingAfter(header.size)
      continue
    }

    const path = normalizeArchivePath(pax?.get('path') ?? header.path)
    // A size of 0 in the pax header counts too, hence `??`.
    const bytes = readSize(pax?.get('size')) ?? header.size
    const linkTarget = pax?.get('linkpath') ?? header.linkTarget
    pax = undefined
    if (bytes > TAR_MAX_ENTRY_BYTES || position + bytes > size) refuse('the size of an entry')
    // Only files have content. For the other types the position isn't moved on, so bytes here
    // would be taken for a header.
    if (header.type !== '0' && bytes !== 0) refuse('the size of an entry')
    // "./" normalizes to the empty path: the root may be listed as a folder but adds nothing.
    if (path === '') {
      if (header.type !== '5') refuse('an entry without a path')
      continue
    }
    if (paths.has(path) || paths.size === MAX_PATHS) refuse('a path too many')
    paths.add(path)

    if (header.type === '5') structure.push(Object.freeze({ path, kind: 'directory' }))
    else if (header.type === '2') {
      structure.push(Object.freeze({ path, kind: 'link', target: fromLinkPath(path, linkTarget) }))
    } else {
      totalBytes += bytes
      if (totalBytes > TAR_MAX_TOTAL_FILE_BYTES) refuse('the size of its files')
      const source = createFileSource(read, position, bytes)
      // One execute bit for owner, group or others is enough: 0o755 gives true, 0o644 false.
      files.push(Object.freeze({ path, executable: (header.mode & 0o111) !== 0, source }))
      // Can't pass the end: position and archive size are both multiples of the block size.
      position += bytes + paddingAfter(bytes)
    }
  }
  // Only reached when no zero block was met.
  return refuse('it ends too early')
}

const MAX_HEADERS = 200_001
const MAX_PATHS = 100_000
const MAX_PAX_HEADER_BYTES = 64 * 1024
const MAX_PAX_BYTES = 32 * 1024 ** 2
const MAX_TRAILING_BYTES = 1024 ** 2

type ReadBytes = (position: number, length: number) => Promise<Uint8Array>

function refuse(defect: string): never {
  throw new TarArchiveError(defect)
}

/** Reads ahead a little: headers of small files lie close together. */
function createBlobReader(blob: Blob, signal: AbortSignal | undefined): ReadBytes {
  let aheadFrom = 0
  let ahead = new Uint8Array()
  return async (position, length) => {
    // Also ends later reads of file content, as the sources keep this reader.
    signal?.throwIfAborted()
    if (position < aheadFrom || position + length > aheadFrom + ahead.length) {
      const part = blob.slice(position, position + Math.max(length, TAR_IO_CHUNK_BYTES))
      const bytes = new Uint8Array(await part.arrayBuffer())
      signal?.throwIfAborted()
      // Near the end of the blob the part is shorter than a chunk, which is fine as long as it
      // covers what was asked for.
      if (bytes.length < length) refuse('it can’t be read whole')
      aheadFrom = position
      ahead = bytes
    }
    // A copy, so callers can't change the window. No await lies between filling it and cutting
    // from it, so overlapping reads each get their own bytes.
    return ahead.slice(position - aheadFrom, position - aheadFrom + length)
  }
}

async function checkEnd(read: ReadBytes, position: number, size: number): Promise<void> {
  const rest = size - position
  // One zero block has been read already; at least a second must follow, and zeros up to 1 MiB
  // may.
  if (rest < TAR_BLOCK_BYTES || rest > MAX_TRAILING_BYTES) refuse('its end')
  for (let start = position; start < size; start += TAR_IO_CHUNK_BYTES) {
    const bytes = await read(start, Math.min(TAR_IO_CHUNK_BYTES, size - start))
    if (bytes.some((byte) => byte !== 0)) refuse('its end')
  }
}

function readHeader(block: Uint8Array) {
  const text = (offset: number, width: number) => {
    const field = block.subarray(offset, offset + width)
    const end = field.indexOf(0)
    return decodeTarText(end === -1 ? field : field.subarray(0, end))
  }
  const octal = (offset: number, width: number) => {
    const [, digits] = /^ *([0-7]+) *$/.exec(text(offset, width)) ?? []
    return digits ? Number.parseInt(digits, 8) : refuse('a number in a header')
  }
  if (octal(148, 8) !== tarChecksum(block)) refuse('the checksum of a header')
  // The text stops at the first NUL, so "ustar\0" matches and "ustar" with a blank behind it
  // doesn't.
  if (text(257, 6) !== 'ustar') refuse('the format of a header')
  // A NUL in this place is the old mark of a regular file and reads as empty text.
  const type = text(156, 1) || '0'
  if (type !== 'x' && type !== '0' && type !== '2' && type !== '5') refuse('the type of an entry')
  const prefix = text(345, 155)
  return {
    type,
    size: octal(124, 12),
    mode: octal(100, 8),
    path: prefix ? `${prefix}/${text(0, 100)}` : text(0, 100),
    linkTarget: text(157, 100),
  }
}

function readSize(text: string | undefined): number | undefined {
  if (text === undefined) return undefined
  // Fifteen digits stay below 2^53, so the number is exact.
  return /^\d{1,15}$/.test(text) ? Number(text) : refuse('the size of an entry')
}

function createFileSource(read: ReadBytes, start: number, size: number): TarFileSource {
  return Object.freeze({
    byteLength: BigInt(size),
    async read(offset: bigint, length: number) {
      // A caller has to read larger files in pieces of at most 32 KiB.
      const isUsable = Number.isSafeInteger(length) && length >= 0 && length <= TAR_IO_CHUNK_BYTES
      if (!isUsable || offset < 0n || offset + BigInt(length) > BigInt(size)) refuse('it has no such bytes')
      return read(start + Number(offset), length)
    },
  })
}
