/** Statuses as they go from one thread to another: as numbers in one list, since objects would take far longer. */
import type { BigIntStats } from 'node:fs'

/** What listings need of Node's status record. */
export interface EntryStatus {
  dev: bigint
  ino: bigint
  size: bigint
  mtimeNs: bigint
  isDirectory(): boolean
  isFile(): boolean
}

/** Links count as missing. */
export function packStatuses(statuses: readonly (BigIntStats | null)[]): BigInt64Array {
  const packed = new BigInt64Array(statuses.length * FIELDS)
  for (const [index, status] of statuses.entries()) {
    if (!status || status.isSymbolicLink()) continue
    const kind = status.isDirectory() ? FOLDER : status.isFile() ? FILE : OTHER
    const { dev, ino, size, mtimeNs } = status
    packed.set([kind, dev, ino, size, mtimeNs / SECOND, mtimeNs % SECOND], index * FIELDS)
  }
  return packed
}

export function unpackStatus(packed: BigInt64Array, index: number): EntryStatus | null {
  const start = index * FIELDS
  const kind = packed[start]
  if (!kind) return null
  return {
    dev: packed[start + 1]!,
    ino: packed[start + 2]!,
    size: packed[start + 3]!,
    mtimeNs: packed[start + 4]! * SECOND + packed[start + 5]!,
    isDirectory: () => kind === FOLDER,
    isFile: () => kind === FILE,
  }
}

const FIELDS = 6
/** In nanoseconds alone, 64 bits reach only from 1677 to 2262. */
const SECOND = 1_000_000_000n
const FOLDER = 1n
const FILE = 2n
const OTHER = 3n
