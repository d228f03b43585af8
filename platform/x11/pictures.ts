import { setTimeout as delay } from 'node:timers/promises'
import type { Done } from 'x11'
import type { XConnection } from './connection.ts'
import type { Place } from './displays.ts'
import type { Pixels } from './png.ts'

export type Picture = Pixels & { channels: 3 }

interface Composite {
  RedirectWindow(window: number, mode: number): void
}

const Z_PIXMAP = 2
const ALL_PLANES = 0xff_ff_ff_ff
const AUTOMATIC = 0
/** Programs need it to draw what was covered until now. */
const REDRAW_MS = 150

/** What stands on the screen there. The place counts in pixels. */
export async function pictureOfScreen(connection: XConnection, place: Place): Promise<Picture> {
  return readPicture(connection, connection.root, place)
}

/**
 * The whole window, also what others cover. Fails for a minimised one. The display may go on keeping a picture of the
 * window until the connection is closed, so take one that won't last.
 */
export async function pictureOfWindow(connection: XConnection, window: number): Promise<Picture> {
  const { ask, client } = connection
  const { width, height } = await ask<{ width: number; height: number }>((done) => client.GetGeometry(window, done))
  const whole = { x: 0, y: 0, width, height }
  const compositor = await connection.atom('_NET_WM_CM_S0')
  // With a compositor each window has a picture of its own already.
  if (await ask<number>((done) => client.GetSelectionOwner(compositor, done))) {
    return readPicture(connection, window, whole)
  }
  const composite = await ask<Composite>((done) => client.require('composite', done))
  composite.RedirectWindow(window, AUTOMATIC)
  await connection.settle()
  await delay(REDRAW_MS)
  return readPicture(connection, window, whole)
}

/** At most this wide and high, each pixel the mean of those that it stands for. */
export function shrink(picture: Picture, maxWidth: number, maxHeight = Infinity): Picture {
  const factor = Math.max(picture.width / maxWidth, picture.height / maxHeight)
  if (factor <= 1) return picture
  const width = Math.max(1, Math.round(picture.width / factor))
  const height = Math.max(1, Math.round(picture.height / factor))
  const samples = new Uint8Array(width * height * 3)
  let at = 0
  for (let y = 0; y < height; y++) {
    const top = Math.floor((y * picture.height) / height)
    const bottom = Math.max(top + 1, Math.floor(((y + 1) * picture.height) / height))
    for (let x = 0; x < width; x++) {
      const start = Math.floor((x * picture.width) / width)
      const end = Math.max(start + 1, Math.floor(((x + 1) * picture.width) / width))
      const count = (bottom - top) * (end - start)
      let red = 0
      let green = 0
      let blue = 0
      for (let row = top; row < bottom; row++) {
        for (let from = (row * picture.width + start) * 3, column = start; column < end; column++, from += 3) {
          red += picture.samples[from]!
          green += picture.samples[from + 1]!
          blue += picture.samples[from + 2]!
        }
      }
      samples[at++] = red / count
      samples[at++] = green / count
      samples[at++] = blue / count
    }
  }
  return { width, height, samples, channels: 3 }
}

async function readPicture(
  connection: XConnection,
  drawable: number,
  { x, y, width, height }: Place,
): Promise<Picture> {
  const { ask, client, display } = connection
  const { depth, data } = await ask<{ depth: number; data: Buffer }>((done: Done<{ depth: number; data: Buffer }>) =>
    client.GetImage(Z_PIXMAP, drawable, x, y, width, height, ALL_PLANES, done),
  )
  if (display.format[depth]?.bits_per_pixel !== 32 || depth > 32 || depth < 24 || depth === 30) {
    throw new Error(`Pictures of ${depth} bits a pixel can't be read`)
  }
  // The colours lie in 32 bits, blue lowest.
  const [red, green, blue] = display.image_byte_order === 0 ? [2, 1, 0] : [1, 2, 3]
  const samples = new Uint8Array(width * height * 3)
  for (let from = 0, to = 0; to < samples.length; from += 4) {
    samples[to++] = data[from + red!]!
    samples[to++] = data[from + green!]!
    samples[to++] = data[from + blue!]!
  }
  return { width, height, samples, channels: 3 }
}
