import type { DatabasePages } from './database-pages.ts'
import { PAGE_BYTES } from './readable-file.ts'

export type StoredValue = string | number | bigint | Uint8Array | null

/** Tables have a number for each row. Indexes have none, nor have tables WITHOUT ROWID, which are stored like them. */
export type TreeKind = 'table' | 'index'

export interface StoredRow {
  /** Where it begins. */
  page: number
  /** 0 in an index. */
  id: number
  values: StoredValue[]
}

export interface RowReader {
  /** All rows of the tree that begins at this page, but for those that are lost. */
  tree(root: number, kind: TreeKind): Iterable<StoredRow>
  /** Rows of a page that no tree has led to. */
  strayPage(number: number, kind: TreeKind): Iterable<StoredRow>
  hasSeen(page: number): boolean
  /** How many pages and rows could not be read. */
  lost(): number
}

export function createRowReader(pages: DatabasePages): RowReader {
  const seen = new Set<number>()
  let lost = 0

  function* tree(root: number, kind: TreeKind): Generator<StoredRow> {
    const page = seen.has(root) ? null : pages.read(root)
    const start = root === 1 ? FILE_HEADER_BYTES : 0
    const type = page?.[start]
    if (!page || (type !== LEAF[kind] && type !== BRANCH[kind])) {
      lost += 1
      return
    }
    // Only now: a wrong way may lead to a page of another tree.
    seen.add(root)
    const isLeaf = type === LEAF[kind]
    for (const at of cellsOf(page, start, isLeaf)) {
      if (!isLeaf) yield* tree(page.readUInt32BE(at), kind)
      if (isLeaf || kind === 'index') yield* cell(root, page, isLeaf ? at : at + 4, kind)
    }
    if (!isLeaf) yield* tree(page.readUInt32BE(start + 8), kind)
  }

  function* cell(number: number, page: Buffer, at: number, kind: TreeKind): Generator<StoredRow> {
    let row: StoredRow
    try {
      const place = { page, at }
      const length = varint(place)
      const id = kind === 'table' ? varint(place) : 0
      row = { page: number, id, values: valuesOf(payload(pages, place, length, kind)) }
    } catch (error) {
      if (!(error instanceof RangeError)) throw error
      lost += 1
      return
    }
    yield row
  }

  return {
    tree,
    *strayPage(number, kind) {
      const page = pages.read(number)
      const isLeaf = page?.[0] === LEAF[kind]
      if (!page || (!isLeaf && (kind === 'table' || page[0] !== BRANCH.index))) return
      for (const at of cellsOf(page, 0, isLeaf)) yield* cell(number, page, isLeaf ? at : at + 4, kind)
    },
    hasSeen: (page) => seen.has(page),
    lost: () => lost,
  }
}

const FILE_HEADER_BYTES = 100
const LEAF: Record<TreeKind, number> = { table: 13, index: 10 }
const BRANCH: Record<TreeKind, number> = { table: 5, index: 2 }

interface Place {
  page: Buffer
  at: number
}

function cellsOf(page: Buffer, start: number, isLeaf: boolean): number[] {
  const first = start + (isLeaf ? 8 : 12)
  const count = Math.min(page.readUInt16BE(start + 3), Math.floor((PAGE_BYTES - first) / 2))
  const cells = Array.from({ length: count }, (_, index) => page.readUInt16BE(first + 2 * index))
  return cells.filter((at) => at <= PAGE_BYTES - 4)
}

function varint(place: Place): number {
  let value = 0
  for (let byte = 0; byte < 8; byte++) {
    const next = place.page.readUInt8(place.at++)
    value = value * 128 + (next & 127)
    if (next < 128) return value
  }
  return value * 256 + place.page.readUInt8(place.at++)
}

/** The beginning of a long row lies in its page, and the rest in a chain of others. */
function payload(pages: DatabasePages, { page, at }: Place, length: number, kind: TreeKind): Buffer {
  const most = kind === 'table' ? PAGE_BYTES - 35 : Math.floor(((PAGE_BYTES - 12) * 64) / 255) - 23
  if (length <= most) return whole(page.subarray(at, at + length), length)
  if (length > pages.count * PAGE_BYTES) throw new RangeError('No row is that long')
  const least = Math.floor(((PAGE_BYTES - 12) * 32) / 255) - 23
  const fitting = least + ((length - least) % (PAGE_BYTES - 4))
  const here = fitting <= most ? fitting : least
  const parts = [page.subarray(at, at + here)]
  let next = page.readUInt32BE(at + here)
  for (let left = length - here; left > 0; left -= PAGE_BYTES - 4) {
    const more = pages.read(next)
    if (!more) throw new RangeError('The end of a row is missing')
    parts.push(more.subarray(4, 4 + Math.min(left, PAGE_BYTES - 4)))
    next = more.readUInt32BE(0)
  }
  return whole(Buffer.concat(parts), length)
}

function whole(bytes: Buffer, length: number): Buffer {
  if (bytes.length < length) throw new RangeError('A row is cut')
  return bytes
}

const INTEGER_BYTES = [0, 1, 2, 3, 4, 6, 8]

function valuesOf(bytes: Buffer): StoredValue[] {
  const place = { page: bytes, at: 0 }
  const end = varint(place)
  const types: number[] = []
  while (place.at < end) types.push(varint(place))
  return types.map((type) => valueOf(place, type))
}

function valueOf(place: Place, type: number): StoredValue {
  const { page, at } = place
  if (type === 0) return null
  if (type === 8 || type === 9) return type - 8
  const length = type <= 7 ? (INTEGER_BYTES[type] ?? 8) : Math.floor((type - 12) / 2)
  place.at += length
  if (type === 7) return page.readDoubleBE(at)
  if (type === 6) return page.readBigInt64BE(at)
  if (type < 6) return page.readIntBE(at, length)
  const bytes = whole(page.subarray(at, at + length), length)
  return type % 2 === 1 ? bytes.toString('utf8') : bytes
}
