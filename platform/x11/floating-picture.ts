import type { XConnection } from './connection.ts'
import type { Place } from './displays.ts'
import type { Pixels } from './png.ts'

/** A picture above all windows, which takes no click and no key: whatever lies below goes on working. */
export interface FloatingPicture {
  /** Of the window's size. It stays until the next one. */
  draw(picture: Pixels & { channels: 4 }): Promise<void>
  place(place: Place): Promise<void>
  raise(): void
  close(): void
}

interface Shape {
  Rectangles(operation: number, kind: number, window: number, x: number, y: number, rectangles: Rectangle[]): void
}

type Rectangle = [x: number, y: number, width: number, height: number]

const DEPTH = 32
const INPUT_OUTPUT = 1
const TRUE_COLOUR = 4
const Z_PIXMAP = 2
const ABOVE = 0
const SET = 0
const UNION = 1
const OUTLINE = 0
const INPUT = 2
const MAX_RECTANGLES = 10_000
const VISIBLE_ALPHA = 128

/** The place counts in pixels. */
export async function openFloatingPicture(connection: XConnection, place: Place): Promise<FloatingPicture> {
  const { ask, client, display, root } = connection
  const shape = await ask<Shape>((done) => client.require('shape', done))
  const compositor = await connection.atom('_NET_WM_CM_S0')
  const visuals = Object.entries(display.screen[0]!.depths[DEPTH] ?? {})
  const visual = Number(visuals.find(([, { class: kind }]) => kind === TRUE_COLOUR)?.[0])
  if (!visual) throw new Error('The display has no translucent windows')

  const colours = client.AllocID()
  client.CreateColormap(colours, root, visual, 0)
  const window = client.AllocID()
  // No window manager frames it, moves it or gives it the keyboard.
  const values = { backgroundPixel: 0, borderPixel: 0, overrideRedirect: 1, colormap: colours }
  const { x, y, width, height } = place
  client.CreateWindow(window, root, x, y, width, height, 0, DEPTH, INPUT_OUTPUT, visual, values)
  shape.Rectangles(SET, INPUT, window, 0, 0, [])
  // Until the first picture nothing of it is seen.
  shape.Rectangles(SET, OUTLINE, window, 0, 0, [])
  client.MapWindow(window)
  await connection.settle()

  return {
    async draw(picture) {
      const hasCompositor = (await ask<number>((done) => client.GetSelectionOwner(compositor, done))) !== 0
      // As the window's background the display draws it anew by itself, whatever has covered it.
      const pixmap = client.AllocID()
      const context = client.AllocID()
      client.CreatePixmap(pixmap, window, DEPTH, picture.width, picture.height)
      client.CreateGC(context, pixmap, {})
      const pixels = toDisplayPixels(picture, display.image_byte_order === 0)
      client.PutImage(Z_PIXMAP, pixmap, context, picture.width, picture.height, 0, 0, 0, DEPTH, pixels)
      client.ChangeWindowAttributes(window, { backgroundPixmap: pixmap })
      client.FreeGC(context)
      client.FreePixmap(pixmap)
      const outline: Rectangle[] = hasCompositor ? [[0, 0, picture.width, picture.height]] : visibleParts(picture)
      for (let start = 0; start === 0 || start < outline.length; start += MAX_RECTANGLES) {
        const part = outline.slice(start, start + MAX_RECTANGLES)
        shape.Rectangles(start === 0 ? SET : UNION, OUTLINE, window, 0, 0, part)
      }
      client.ClearArea(window, 0, 0, 0, 0, 0)
      await connection.settle()
    },
    async place(wanted) {
      client.ConfigureWindow(window, { x: wanted.x, y: wanted.y, width: wanted.width, height: wanted.height })
      await connection.settle()
    },
    raise: () => client.ConfigureWindow(window, { stackMode: ABOVE }),
    close() {
      client.DestroyWindow(window)
      client.FreeColormap(colours)
    },
  }
}

/** Compositors want colours that are multiplied by their alpha already. */
function toDisplayPixels({ samples }: Pixels, isBlueFirst: boolean): Buffer {
  const pixels = Buffer.alloc(samples.length)
  const [red, green, blue, alpha] = isBlueFirst ? [2, 1, 0, 3] : [1, 2, 3, 0]
  for (let at = 0; at < samples.length; at += 4) {
    const opacity = samples[at + 3]!
    pixels[at + red!] = (samples[at]! * opacity) / 255
    pixels[at + green!] = (samples[at + 1]! * opacity) / 255
    pixels[at + blue!] = (samples[at + 2]! * opacity) / 255
    pixels[at + alpha!] = opacity
  }
  return pixels
}

/** Without a compositor a window has no translucent parts, only missing ones. */
export function visibleParts({ width, height, samples }: Pick<Pixels, 'width' | 'height' | 'samples'>): Rectangle[] {
  const parts: Rectangle[] = []
  let above = new Map<string, Rectangle>()
  for (let y = 0; y < height; y++) {
    const row = new Map<string, Rectangle>()
    for (let x = 0; x < width; x++) {
      const isVisible = (column: number) => samples[(y * width + column) * 4 + 3]! >= VISIBLE_ALPHA
      if (!isVisible(x)) continue
      const start = x
      while (x < width && isVisible(x)) x++
      const key = `${start} ${x}`
      const part: Rectangle = above.get(key) ?? [start, y, x - start, 0]
      if (part[3] === 0) parts.push(part)
      part[3]++
      row.set(key, part)
    }
    above = row
  }
  return parts
}
