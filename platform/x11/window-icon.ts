import type { XConnection } from './connection.ts'
import { encodePng } from './png.ts'

const MAX_SIDE = 1024

/** The window's own icon as a data URL, of the sizes that it has the one for this many pixels. */
export async function iconOfWindow(connection: XConnection, window: number, size = 32): Promise<string | null> {
  const icons = readIcons(await connection.property(window, '_NET_WM_ICON'))
  const icon = icons.find(({ width }) => width >= size) ?? icons.at(-1)
  if (!icon) return null
  const png = await encodePng({ ...icon, channels: 4 })
  return `data:image/png;base64,${Buffer.from(png).toString('base64')}`
}

/** Width, height and so many pixels, one icon after the other. The smallest first. */
function readIcons(property: Buffer): { width: number; height: number; samples: Uint8Array }[] {
  const icons: ReturnType<typeof readIcons> = []
  for (let at = 0; at + 8 <= property.length;) {
    const width = property.readUInt32LE(at)
    const height = property.readUInt32LE(at + 4)
    at += 8
    if (!width || !height || width > MAX_SIDE || height > MAX_SIDE || at + width * height * 4 > property.length) break
    const samples = new Uint8Array(width * height * 4)
    for (let to = 0; to < samples.length; to += 4, at += 4) {
      samples[to] = property[at + 2]!
      samples[to + 1] = property[at + 1]!
      samples[to + 2] = property[at]!
      samples[to + 3] = property[at + 3]!
    }
    icons.push({ width, height, samples })
  }
  return icons.toSorted((a, b) => a.width - b.width)
}
