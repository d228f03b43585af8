import { closeSync, existsSync, fstatSync, openSync, readFileSync, readSync } from 'node:fs'

/** Of all databases here: it stands in the header, too, but that may be what is damaged. */
export const PAGE_BYTES = 4096

/** The pages of a database that SQLite refuses to read. They count from 1. */
export interface DatabasePages {
  count: number
  /** As the last transaction has left it. Null for what lies behind the end. */
  read(number: number): Buffer | null
  close(): void
}

export function openPages(file: string): DatabasePages {
  const descriptor = openSync(file, 'r')
  const inFile = Math.floor(fstatSync(descriptor).size / PAGE_BYTES)
  const inLog = committedPages(`${file}-wal`)
  return {
    count: Math.max(inFile, ...inLog.keys()),
    read(number) {
      const newer = inLog.get(number)
      if (newer || number < 1 || number > inFile) return newer ?? null
      const page = Buffer.allocUnsafe(PAGE_BYTES)
      readSync(descriptor, page, 0, PAGE_BYTES, (number - 1) * PAGE_BYTES)
      return page
    },
    close: () => closeSync(descriptor),
  }
}

const LOG_HEADER_BYTES = 32
const FRAME_HEADER_BYTES = 24
const BIG_ENDIAN_SUMS = 0x377f0683

/** What the write-ahead log has of finished transactions. It counts up to the first frame that was written in part. */
function committedPages(log: string): Map<number, Buffer> {
  const committed = new Map<number, Buffer>()
  const bytes = existsSync(log) ? readFileSync(log) : Buffer.alloc(0)
  if (bytes.length < LOG_HEADER_BYTES) return committed
  const isBigEndian = bytes.readUInt32BE(0) === BIG_ENDIAN_SUMS
  let sums = addToSums([0, 0], bytes.subarray(0, 24), isBigEndian)
  let open = new Map<number, Buffer>()
  for (let at = LOG_HEADER_BYTES; at + FRAME_HEADER_BYTES + PAGE_BYTES <= bytes.length;) {
    const [header, page] = [bytes.subarray(at, at + FRAME_HEADER_BYTES), at + FRAME_HEADER_BYTES]
    at = page + PAGE_BYTES
    const content = bytes.subarray(page, at)
    sums = addToSums(addToSums(sums, header.subarray(0, 8), isBigEndian), content, isBigEndian)
    const isOfThisLog = header.compare(bytes, 16, 24, 8, 16) === 0
    if (!isOfThisLog || header.readUInt32BE(16) !== sums[0] || header.readUInt32BE(20) !== sums[1]) break
    open.set(header.readUInt32BE(0), content)
    const isCommit = header.readUInt32BE(4) !== 0
    if (!isCommit) continue
    for (const [number, newest] of open) committed.set(number, newest)
    open = new Map()
  }
  return committed
}

function addToSums([first, second]: [number, number], bytes: Buffer, isBigEndian: boolean): [number, number] {
  const wordAt = (at: number) => (isBigEndian ? bytes.readUInt32BE(at) : bytes.readUInt32LE(at))
  for (let at = 0; at < bytes.length; at += 8) {
    first = (first + wordAt(at) + second) >>> 0
    second = (second + wordAt(at + 4) + first) >>> 0
  }
  return [first, second]
}
