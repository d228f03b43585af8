import { PAGE_BYTES } from './readable-file.ts'

/** A page as a transaction has left it in the write-ahead log. */
export interface LogFrame {
  number: number
  page: Buffer
  /** The last one of its transaction. */
  isCommit: boolean
  /** Older ones may lie behind the end of a log. */
  isOfThisLog: boolean
  /** Of this log, and just as it was written. */
  isSound: boolean
}

const LOG_HEADER_BYTES = 32
const FRAME_HEADER_BYTES = 24
const BIG_ENDIAN_SUMS = 0x377f0683

/** Each frame's sums go on from those of the one before, so a damaged one says nothing about the others. */
export function framesOf(log: Buffer): LogFrame[] {
  if (log.length < LOG_HEADER_BYTES) return []
  const isBigEndian = log.readUInt32BE(0) === BIG_ENDIAN_SUMS
  const areSums = (at: number, [first, second]: Sums) =>
    log.readUInt32BE(at) === first && log.readUInt32BE(at + 4) === second
  const isHeaderSound = areSums(24, addToSums([0, 0], log.subarray(0, 24), isBigEndian))
  const salts = isHeaderSound ? 16 : LOG_HEADER_BYTES + 8
  const frames: LogFrame[] = []
  let before = 24
  for (let at = LOG_HEADER_BYTES; at + FRAME_HEADER_BYTES + PAGE_BYTES <= log.length;) {
    const page = log.subarray(at + FRAME_HEADER_BYTES, at + FRAME_HEADER_BYTES + PAGE_BYTES)
    const isOfThisLog = log.compare(log, salts, salts + 8, at + 8, at + 16) === 0
    const start: Sums = [log.readUInt32BE(before), log.readUInt32BE(before + 4)]
    const sums = () => addToSums(addToSums(start, log.subarray(at, at + 8), isBigEndian), page, isBigEndian)
    frames.push({
      number: log.readUInt32BE(at),
      page,
      isCommit: log.readUInt32BE(at + 4) !== 0,
      isOfThisLog,
      isSound: isOfThisLog && areSums(at + 16, sums()),
    })
    before = at + 16
    at += FRAME_HEADER_BYTES + PAGE_BYTES
  }
  // SQLite reads nothing without the header.
  const header = { number: 0, page: log, isCommit: false, isOfThisLog: false, isSound: false }
  return isHeaderSound ? frames : [header, ...frames]
}

type Sums = [first: number, second: number]

function addToSums([first, second]: Sums, bytes: Buffer, isBigEndian: boolean): Sums {
  const { buffer, byteOffset, length } = isBigEndian ? Buffer.from(bytes).swap32() : bytes
  const words = new Uint32Array(buffer, byteOffset, length / 4)
  for (let at = 0; at < words.length; at += 2) {
    first = (first + words[at]! + second) | 0
    second = (second + words[at + 1]! + first) | 0
  }
  return [first >>> 0, second >>> 0]
}
