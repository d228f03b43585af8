import type { XConnection } from './connection.ts'
import type { Place } from './displays.ts'
import type { DisplayWays, PicturePart, Rectangle } from './picture-part.ts'

/** A picture above all windows, which takes no click and no key: whatever lies below goes on working. */
export interface FloatingPicture {
  /** How the parts are to be made now. */
  ways(): Promise<DisplayWays>
  /** It stays until something else is drawn there. In a window of another size than before the first one is whole. */
  draw(part: PicturePart): Promise<void>
  place(place: Place): Promise<void>
  /** Settles once nothing of it is seen. It comes back with the next part, which is to be whole. */
  hide(): Promise<void>
  raise(): void
  close(): void
}

interface Shape {
  Rectangles(operation: number, kind: number, window: number, x: number, y: number, rectangles: Rectangle[]): void
}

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
  let { width, height } = place
  client.CreateWindow(window, root, place.x, place.y, width, height, 0, DEPTH, INPUT_OUTPUT, visual, values)
  const context = client.AllocID()
  client.CreateGC(context, window, {})
  shape.Rectangles(SET, INPUT, window, 0, 0, [])
  // Until the first picture nothing of it is seen.
  const leaveNothing = () => shape.Rectangles(SET, OUTLINE, window, 0, 0, [])
  leaveNothing()
  client.MapWindow(window)
  await connection.settle()

  let pixmap = 0
  function forgetPicture(): void {
    if (pixmap) client.FreePixmap(pixmap)
    pixmap = 0
  }

  return {
    async ways() {
      const owner = await ask<number>((done) => client.GetSelectionOwner(compositor, done))
      return { isBlueFirst: display.image_byte_order === 0, isMixed: owner !== 0 }
    },
    async draw(part) {
      if (!pixmap) {
        pixmap = client.AllocID()
        client.CreatePixmap(pixmap, window, DEPTH, width, height)
      }
      const pixels = Buffer.from(part.pixels.buffer, part.pixels.byteOffset, part.pixels.length)
      client.PutImage(Z_PIXMAP, pixmap, context, part.width, part.height, part.x, part.y, 0, DEPTH, pixels)
      // As the window's background the display draws it anew by itself, whatever has covered it.
      client.ChangeWindowAttributes(window, { backgroundPixmap: pixmap })
      const outline: Rectangle[] = part.outline ?? [[0, 0, width, height]]
      for (let start = 0; start === 0 || start < outline.length; start += MAX_RECTANGLES) {
        const rectangles = outline.slice(start, start + MAX_RECTANGLES)
        shape.Rectangles(start === 0 ? SET : UNION, OUTLINE, window, 0, 0, rectangles)
      }
      client.ClearArea(window, part.x, part.y, part.width, part.height, 0)
      await connection.settle()
    },
    async place(wanted) {
      if (wanted.width !== width || wanted.height !== height) forgetPicture()
      ;({ width, height } = wanted)
      client.ConfigureWindow(window, { x: wanted.x, y: wanted.y, width, height })
      await connection.settle()
    },
    async hide() {
      leaveNothing()
      await connection.settle()
    },
    raise: () => client.ConfigureWindow(window, { stackMode: ABOVE }),
    close() {
      forgetPicture()
      client.FreeGC(context)
      client.DestroyWindow(window)
      client.FreeColormap(colours)
    },
  }
}
