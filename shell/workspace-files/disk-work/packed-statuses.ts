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
    packed.set([kind, status.dev, status.ino, status.size, status.mtimeNs], index * FIELDS)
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
    mtimeNs: packed[start + 4]!,
    isDirectory: () => kind === FOLDER,
    isFile: () => kind === FILE,
  }
}

const FIELDS = 5
const FOLDER = 1n
const FILE = 2n
const OTHER = 3n
