import { promisify } from 'node:util'
import { crc32, deflate } from 'node:zlib'

export interface Pixels {
  width: number
  height: number
  /** Red, green and blue of each pixel, row by row; with four channels its alpha too. */
  samples: Uint8Array
  channels: 3 | 4
}

const START = Buffer.from('89504e470d0a1a0a', 'hex')
const COLOUR_TYPES = { 3: 2, 4: 6 }
const QUICK = 3

export async function encodePng({ width, height, samples, channels }: Pixels): Promise<Uint8Array> {
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  header.set([8, COLOUR_TYPES[channels]], 8)
  // Each row begins with how it is filtered: not at all.
  const row = width * channels
  const rows = Buffer.alloc(height * (row + 1))
  for (let y = 0; y < height; y++) rows.set(samples.subarray(y * row, (y + 1) * row), y * (row + 1) + 1)
  const packed = await promisify<Buffer, { level: number }, Buffer>(deflate)(rows, { level: QUICK })
  return Buffer.concat([START, chunk('IHDR', header), chunk('IDAT', packed), chunk('IEND', Buffer.alloc(0))])
}

function chunk(kind: string, data: Buffer): Buffer {
  const length = Buffer.alloc(4)
  length.writeUInt32BE(data.length)
  const body = Buffer.concat([Buffer.from(kind, 'latin1'), data])
  const sum = Buffer.alloc(4)
  sum.writeUInt32BE(crc32(body))
  return Buffer.concat([length, body, sum])
}
