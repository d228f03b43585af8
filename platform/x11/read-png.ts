import type { Pixels } from './png.ts'

// It becomes part of a thread's script, so Node's modules come from `process`.

const FIRST_CHUNK = 8
const CHANNELS: Record<number, 3 | 4> = { 2: 3, 6: 4 }

/** As the page engine writes them: eight bits a colour, every row after the other. */
export function readPng(file: Buffer): Pixels {
  let width = 0
  let height = 0
  let channels: 3 | 4 | undefined
  const packed: Buffer[] = []
  for (let at = FIRST_CHUNK; at < file.length;) {
    const length = file.readUInt32BE(at)
    const kind = file.toString('latin1', at + 4, at + 8)
    const data = file.subarray(at + 8, at + 8 + length)
    if (kind === 'IHDR') {
      width = data.readUInt32BE(0)
      height = data.readUInt32BE(4)
      if (data[8] === 8 && data[12] === 0) channels = CHANNELS[data[9]!]
    } else if (kind === 'IDAT') {
      packed.push(data)
    }
    at += length + 12
  }
  if (!channels) throw new Error('The picture is of an unknown kind')
  const rows = process.getBuiltinModule('node:zlib').inflateSync(Buffer.concat(packed))
  return { width, height, channels, samples: unfilter(rows, width * channels, height, channels) }
}

/** Each row begins with how it differs from its surroundings. */
function unfilter(rows: Uint8Array, length: number, height: number, channels: number): Uint8Array {
  // Above the first row and before each first pixel there is nothing: zeros.
  let above = new Uint8Array(length)
  const samples = new Uint8Array(length * height)
  for (let y = 0; y < height; y++) {
    const start = y * (length + 1)
    const row = samples.subarray(y * length, (y + 1) * length)
    row.set(rows.subarray(start + 1, start + 1 + length))
    undo(rows[start]!, row, above, channels)
    above = row
  }
  return samples
}

function undo(filter: number, row: Uint8Array, above: Uint8Array, channels: number): void {
  const { length } = row
  if (filter === 1) {
    for (let x = channels; x < length; x++) row[x]! += row[x - channels]!
  } else if (filter === 2) {
    for (let x = 0; x < length; x++) row[x]! += above[x]!
  } else if (filter === 3) {
    for (let x = 0; x < channels; x++) row[x]! += above[x]! >> 1
    for (let x = channels; x < length; x++) row[x]! += (row[x - channels]! + above[x]!) >> 1
  } else if (filter === 4) {
    for (let x = 0; x < channels; x++) row[x]! += above[x]!
    for (let x = channels; x < length; x++) {
      row[x]! += nearest(row[x - channels]!, above[x]!, above[x - channels]!)
    }
  }
}

/** Whichever is nearest to where the other two point. */
function nearest(before: number, above: number, corner: number): number {
  const pointed = before + above - corner
  const [a, b, c] = [Math.abs(pointed - before), Math.abs(pointed - above), Math.abs(pointed - corner)]
  if (a <= b && a <= c) return before
  return b <= c ? above : corner
}
