import { deflateSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { encodePng, type Pixels } from './png.ts'
import { readPng } from './read-png.ts'

const WIDTH = 5
const ROW = WIDTH * 4
const samples = Uint8Array.from({ length: ROW * 3 }, (_, index) => (index * index * 7) % 256)
const picture: Pixels = { width: WIDTH, height: 3, channels: 4, samples }
const at = (x: number, y: number) => (x < 0 || y < 0 ? 0 : samples[y * ROW + x]!)

/** What is taken off each sample, by the number of the filter. */
const EXPECTED: ((x: number, y: number) => number)[] = [
  () => 0,
  (x, y) => at(x - 4, y),
  (x, y) => at(x, y - 1),
  (x, y) => Math.floor((at(x - 4, y) + at(x, y - 1)) / 2),
  (x, y) => {
    const candidates = [at(x - 4, y), at(x, y - 1), at(x - 4, y - 1)]
    const [before, above, corner] = candidates as [number, number, number]
    const distances = candidates.map((value) => Math.abs(before + above - corner - value))
    return candidates[distances.indexOf(Math.min(...distances))]!
  },
]

test.each(EXPECTED.keys().toArray())('rows packed by filter %d are read as they were', async (filter) => {
  const plain = Buffer.from(await encodePng(picture))
  const rows = [0, 1, 2].flatMap((y) => {
    const row = Array.from({ length: ROW }, (_, x) => (at(x, y) - EXPECTED[filter]!(x, y)) & 255)
    return [filter, ...row]
  })
  const packed = deflateSync(Buffer.from(rows))
  const size = Buffer.alloc(4)
  size.writeUInt32BE(packed.length)
  const start = plain.indexOf('IDAT') - 4
  const file = Buffer.concat([plain.subarray(0, start), size, Buffer.from('IDAT'), packed, Buffer.alloc(4)])
  expect(readPng(file)).toEqual(picture)
})
