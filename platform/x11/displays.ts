/*
 * Asks the display's RandR extension which monitors show a picture, and lists them with their
 * places in pixels and in scaled units. The scale factor is read first, from a property of the
 * root window, because each entry needs it. Then the outputs are questioned one after another, and
 * the whole screen steps in when none of them counts. Whoever listens for changes hears only that
 * there was one, and has to read the list again.
 */
import type { Done } from 'x11'
import type { XConnection } from './connection.ts'

export interface Place {
  x: number
  y: number
  width: number
  height: number
}

/** One monitor. */
export interface XDisplay {
  id: number
  name: string
  pixels: Place
  /** The pixels divided by the scale factor, which all monitors share. */
  bounds: Place
  scaleFactor: number
  rotation: number
  internal: boolean
  isPrimary: boolean
}

interface RandR {
  SelectInput(window: number, mask: number): void
  GetScreenResourcesCurrent(window: number, done: Done<{ config_timestamp: number; outputs: number[] }>): void
  GetOutputPrimary(window: number, done: Done<number>): void
  GetOutputInfo(output: number, time: number, done: Done<{ crtc: number; name: string }>): void
  GetCrtcInfo(crtc: number, time: number, done: Done<Crtc>): void
}

interface Crtc extends Place {
  rotation: number
}

const SCREEN_CHANGES = 1
/**
 * RandR gives the rotation as one bit among the low four and adds reflections above them, hence
 * the mask with 15: 18 is 2 plus a reflection of 16 and still yields 90.
 */
const ROTATIONS: Record<number, number> = { 1: 0, 2: 90, 4: 180, 8: 270 }
const BUILT_IN = /^(eDP|LVDS|DSI)/i
const USUAL_DPI = 96

/** The primary monitor first, then from left to right. At least one. */
export async function readDisplays(connection: XConnection): Promise<XDisplay[]> {
  const { ask, root } = connection
  const scaleFactor = await readScaleFactor(connection)
  const randr = await openRandR(connection)
  const resources = await ask<{ config_timestamp: number; outputs: number[] }>((done) =>
    randr.GetScreenResourcesCurrent(root, done),
  )
  const time = resources.config_timestamp
  const primary = await ask<number>((done) => randr.GetOutputPrimary(root, done))
  const displays: XDisplay[] = []
  const seen = new Set<number>()
  for (const id of resources.outputs) {
    const output = await ask<{ crtc: number; name: string }>((done) => randr.GetOutputInfo(id, time, done))
    // Monitors that show the same picture count once.
    if (!output.crtc || seen.has(output.crtc)) continue
    seen.add(output.crtc)
    const crtc = await ask<Crtc>((done) => randr.GetCrtcInfo(output.crtc, time, done))
    if (crtc.width === 0) continue
    const pixels = { x: crtc.x, y: crtc.y, width: crtc.width, height: crtc.height }
    displays.push({
      id,
      name: output.name,
      pixels,
      bounds: toLogical(pixels, scaleFactor),
      scaleFactor,
      rotation: ROTATIONS[crtc.rotation & 15] ?? 0,
      internal: BUILT_IN.test(output.name),
      isPrimary: id === primary,
    })
  }
  if (displays.length === 0) displays.push(wholeScreen(connection, scaleFactor))
  displays.sort((a, b) => Number(b.isPrimary) - Number(a.isPrimary) || a.bounds.x - b.bounds.x || a.id - b.id)
  // The primary output may be unset, or may have been passed over because another one shows the
  // same picture. Then the leftmost monitor takes its part; otherwise this changes nothing.
  displays[0]!.isPrimary = true
  return displays
}

/** Monitors were plugged in, turned or switched off. */
export async function onDisplaysChanged(connection: XConnection, listener: () => void): Promise<void> {
  const randr = await openRandR(connection)
  connection.client.on('event', ({ name }) => {
    if (name === 'RRScreenChangeNotify') listener()
  })
  // The handler is in place before the events are asked for, so that the first one isn't missed.
  randr.SelectInput(connection.root, SCREEN_CHANGES)
}

/** What desktops set for all programs. */
export async function readScaleFactor(connection: XConnection): Promise<number> {
  const settings = await connection.property(connection.root, 'RESOURCE_MANAGER')
  // A missing entry leads to NaN, which fails the comparison below and gives 1. An entry of 144
  // gives 144 / 96 = 1.5.
  const dpi = Number(/^Xft\.dpi:\s*([\d.]+)/m.exec(settings.toString('latin1'))?.[1])
  return dpi > 0 ? dpi / USUAL_DPI : 1
}

const openRandR = ({ ask, client }: XConnection) => ask<RandR>((done) => client.require('randr', done))

/**
 * Position and size are rounded each by itself, so the way back can miss by a pixel: at 1.5 a
 * width of 1921 becomes 1281, and toPixels makes 1922 of it.
 */
export function toLogical({ x, y, width, height }: Place, scaleFactor: number): Place {
  const scaled = (pixels: number) => Math.round(pixels / scaleFactor)
  return { x: scaled(x), y: scaled(y), width: scaled(width), height: scaled(height) }
}

export function toPixels({ x, y, width, height }: Place, scaleFactor: number): Place {
  const scaled = (length: number) => Math.round(length * scaleFactor)
  return { x: scaled(x), y: scaled(y), width: scaled(width), height: scaled(height) }
}

function wholeScreen({ display }: XConnection, scaleFactor: number): XDisplay {
  const { root, pixel_width: width, pixel_height: height } = display.screen[0]!
  const pixels = { x: 0, y: 0, width, height }
  const bounds = toLogical(pixels, scaleFactor)
  return { id: root, name: 'screen', pixels, bounds, scaleFactor, rotation: 0, internal: false, isPrimary: true }
}
