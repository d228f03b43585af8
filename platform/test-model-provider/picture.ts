import { crc32, deflateSync } from 'node:zlib'

const WIDTH = 120
const HEIGHT = 80

/** A PNG of a green hill below a blue sky, so that whoever looks for it in a document finds it. */
export const TEST_PICTURE: Buffer = encode((x, y) => {
  const isHill = y > HEIGHT * 0.75 - Math.sin((x / WIDTH) * Math.PI) * HEIGHT * 0.3
  return isHill ? [70, 140, 80] : [120, 180, 230]
})

function encode(colourAt: (x: number, y: number) => number[]): Buffer {
  const rows = Array.from({ length: HEIGHT }, (_, y) => [
    0,
    ...Array.from({ length: WIDTH }, (__, x) => colourAt(x, y)).flat(),
  ])
  const header = Buffer.alloc(13)
  header.writeUInt32BE(WIDTH, 0)
  header.writeUInt32BE(HEIGHT, 4)
  // 8 bits for each of three colours.
  header.set([8, 2], 8)
  const signature = Buffer.from('89504e470d0a1a0a', 'hex')
  const pixels = deflateSync(Buffer.from(rows.flat()))
  return Buffer.concat([signature, chunk('IHDR', header), chunk('IDAT', pixels), chunk('IEND', Buffer.alloc(0))])
}

function chunk(type: string, data: Buffer): Buffer {
  const named = Buffer.concat([Buffer.from(type, 'latin1'), data])
  const framed = Buffer.alloc(named.length + 8)
  framed.writeUInt32BE(data.length, 0)
  framed.set(named, 4)
  framed.writeUInt32BE(crc32(named), named.length + 4)
  return framed
}
