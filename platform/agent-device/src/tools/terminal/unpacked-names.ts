import { open } from 'node:fs/promises'

/** Whether a zip archive holds nothing but files that may be put where their names lead. One that is missing does. */
export async function unpacksInside(archive: string, mayPut: (name: string) => Promise<boolean>): Promise<boolean> {
  const names = await plainNames(archive).catch((error: NodeJS.ErrnoException) => (error.code === 'ENOENT' ? [] : null))
  return names !== null && (await Promise.all(names.map(mayPut))).every(Boolean)
}

const END = Buffer.from('PK\x05\x06')
const END_BYTES = 22
const ENTRY = 0x02014b50
const ENTRY_BYTES = 46
const LONGEST_COMMENT = 0xffff
const MOST_BYTES = 1 << 20
/** In the upper half of what an entry tells of its file on Unix. */
const IS_LINK = 0xa000
const HAS_UTF8_NAME = 0x800
/** An entry may have another name here. */
const OTHER_NAME = Buffer.from('up')

/** Null for an archive with links, or one that programs may read in different ways. */
async function plainNames(archive: string): Promise<string[] | null> {
  await using file = await open(archive)
  const { size } = await file.stat()
  const read = async (from: number, length: number): Promise<Buffer> => {
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(length), position: from })
    return buffer.subarray(0, bytesRead)
  }
  const tailStart = Math.max(0, size - END_BYTES - LONGEST_COMMENT)
  const tail = await read(tailStart, size - tailStart)
  const end = tail.lastIndexOf(END)
  if (end < 0) return null
  const [length, start] = [tail.readUInt32LE(end + 12), tail.readUInt32LE(end + 16)]
  if (start + length !== tailStart + end || length > MOST_BYTES) return null

  const list = await read(start, length)
  const names: string[] = []
  for (let at = 0; at < list.length;) {
    if (list.readUInt32LE(at) !== ENTRY) return null
    const nameEnd = at + ENTRY_BYTES + list.readUInt16LE(at + 28)
    const extraEnd = nameEnd + list.readUInt16LE(at + 30)
    const isLink = (list.readUInt16LE(at + 40) & 0xf000) === IS_LINK
    const name = list.toString('utf8', at + ENTRY_BYTES, nameEnd).replaceAll('\\', '/')
    const isCertain = /^[\x20-\x7e]+$/.test(name) || (list.readUInt16LE(at + 8) & HAS_UTF8_NAME) !== 0
    if (isLink || !isCertain || list.subarray(nameEnd, extraEnd).includes(OTHER_NAME)) return null
    if (name.split('/').includes('..')) return null
    names.push(name)
    at = extraEnd + list.readUInt16LE(at + 32)
  }
  return names
}
