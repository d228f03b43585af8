import { utf8Length } from '@quillstead/types/utf8'

/** What writer and reader of tar archives have in common: POSIX ustar blocks, with the real metadata in pax headers. */

export const TAR_BLOCK_BYTES = 512
/** The most that goes to a sink or comes from a file at once. */
export const TAR_IO_CHUNK_BYTES = 32 * 1024
export const TAR_MAX_ENTRY_BYTES = 64 * 1024 ** 3
export const TAR_MAX_TOTAL_FILE_BYTES = 64 * 1024 ** 3
export const TAR_MAX_ARCHIVE_BYTES = TAR_MAX_TOTAL_FILE_BYTES + 512 * 1024 ** 2

export type TarEntryType = 'x' | '0' | '2' | '5'

/** The archive, or what should go into one, is not as it must be. */
export class TarArchiveError extends Error {
  override readonly name = 'TarArchiveError'

  constructor(defect: string) {
    super(`Invalid tar archive: ${defect}`)
  }
}

/** Names no owner and no time, so that the same files always make the same archive. */
export function buildTarHeader(
  name: string,
  type: TarEntryType,
  size: number | bigint,
  mode: number,
): Uint8Array<ArrayBuffer> {
  const header = new Uint8Array(TAR_BLOCK_BYTES)
  const put = (offset: number, width: number, text: string) => {
    const bytes = new TextEncoder().encode(text)
    if (bytes.length > width) throw new TarArchiveError('a header field is too long')
    header.set(bytes, offset)
  }
  const putOctal = (offset: number, width: number, value: number | bigint) =>
    put(offset, width, `${value.toString(8).padStart(width - 1, '0')}\0`)

  put(0, 100, name)
  putOctal(100, 8, mode)
  putOctal(108, 8, 0)
  putOctal(116, 8, 0)
  putOctal(124, 12, size)
  putOctal(136, 12, 0)
  put(156, 1, type)
  put(257, 6, 'ustar\0')
  put(263, 2, '00')
  put(148, 8, `${tarChecksum(header).toString(8).padStart(6, '0')}\0 `)
  return header
}

/** The sum of the bytes, in which the sum itself counts as blanks. */
export function tarChecksum(header: Uint8Array): number {
  let sum = 0
  for (let index = 0; index < header.length; index++) sum += index >= 148 && index < 156 ? 0x20 : (header[index] ?? 0)
  return sum
}

/** How many zeros follow that many bytes. */
export function paddingAfter(bytes: number): number {
  return (TAR_BLOCK_BYTES - (bytes % TAR_BLOCK_BYTES)) % TAR_BLOCK_BYTES
}

export function buildPaxRecords(records: readonly (readonly [key: string, value: string])[]): Uint8Array<ArrayBuffer> {
  return new TextEncoder().encode(records.map(([key, value]) => buildPaxRecord(key, value)).join(''))
}

export function parsePaxRecords(bytes: Uint8Array): Map<string, string> {
  const records = new Map<string, string>()
  for (let position = 0; position < bytes.length;) {
    const blank = bytes.indexOf(0x20, position)
    const digits = decodeTarText(bytes.subarray(position, blank === -1 ? bytes.length : blank))
    const end = position + Number(digits)
    if (!/^\d{1,8}$/.test(digits) || Number(digits) < digits.length + 4 || end > bytes.length) {
      throw new TarArchiveError('a pax record has no usable length')
    }
    if (bytes[end - 1] !== 0x0a) throw new TarArchiveError('a pax record has no end')
    const [, key = '', value = ''] = /^([^=]+)=(.*)$/s.exec(decodeTarText(bytes.subarray(blank + 1, end - 1))) ?? []
    if (!PAX_KEYS.includes(key) || records.has(key) || value.includes('\0')) {
      throw new TarArchiveError('a pax record is not allowed')
    }
    records.set(key, value)
    position = end
  }
  return records
}

export function decodeTarText(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    throw new TarArchiveError('a text is no UTF-8')
  }
}

/** Only these of the last seven count; the others are let through. */
const PAX_KEYS = ['path', 'linkpath', 'size', 'uid', 'gid', 'uname', 'gname', 'mtime', 'atime', 'ctime']

/** A record begins with its own length, whose digits count as well. */
function buildPaxRecord(key: string, value: string): string {
  const rest = ` ${key}=${value}\n`
  const restBytes = utf8Length(rest)
  let length = restBytes + 1
  while (restBytes + String(length).length !== length) length = restBytes + String(length).length
  return length + rest
}
