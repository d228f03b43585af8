import type { Place } from './displays.ts'
import type { Pixels } from './png.ts'

/** What has changed in a floating picture, ready for the display. */
export interface PicturePart extends Place {
  /** In the display's own order. Compositors want the colours multiplied by their alpha. */
  pixels: Uint8Array
  /** What of the whole window is seen; null: all of it. */
  outline: Rectangle[] | null
}

export type Rectangle = [x: number, y: number, width: number, height: number]

export interface DisplayWays {
  isBlueFirst: boolean
  /** A compositor mixes the windows. Without one a window has no translucent parts, only missing ones. */
  isMixed: boolean
}

const VISIBLE_ALPHA = 128

/** Null when both are the same. Pictures of other sizes have nothing in common. */
export function changedPart(before: Pixels | null, picture: Pixels, ways: DisplayWays): PicturePart | null {
  const place = changedPlace(before, picture)
  if (!place) return null
  return {
    ...place,
    pixels: toDisplayPixels(picture, place, ways),
    outline: ways.isMixed ? null : visibleParts(picture),
  }
}

function changedPlace(before: Pixels | null, { width, height, samples, channels }: Pixels): Place | null {
  const whole = { x: 0, y: 0, width, height }
  if (before?.width !== width || before.height !== height || before.channels !== channels) return whole
  const old = before.samples
  const row = width * channels
  const isSameRow = (y: number) =>
    Buffer.compare(old.subarray(y * row, (y + 1) * row), samples.subarray(y * row, (y + 1) * row)) === 0
  let top = 0
  while (top < height && isSameRow(top)) top++
  if (top === height) return null
  let bottom = height
  while (isSameRow(bottom - 1)) bottom--
  let left = row
  let right = 0
  for (let y = top; y < bottom; y++) {
    const start = y * row
    let x = 0
    while (x < left && old[start + x] === samples[start + x]) x++
    left = x
    x = row
    while (x > right && old[start + x - 1] === samples[start + x - 1]) x--
    right = x
  }
  const x = Math.floor(left / channels)
  return { x, y: top, width: Math.ceil(right / channels) - x, height: bottom - top }
}

function toDisplayPixels(
  { width, samples, channels }: Pixels,
  place: Place,
  { isBlueFirst, isMixed }: DisplayWays,
): Uint8Array {
  const pixels = new Uint8Array(place.width * place.height * 4)
  const [red, green, blue, alpha] = isBlueFirst ? [2, 1, 0, 3] : [1, 2, 3, 0]
  let to = 0
  for (let y = place.y; y < place.y + place.height; y++) {
    let from = (y * width + place.x) * channels
    for (let x = 0; x < place.width; x++, from += channels, to += 4) {
      const opacity = channels === 4 ? samples[from + 3]! : 255
      const share = isMixed ? opacity / 255 : 1
      pixels[to + red!] = samples[from]! * share
      pixels[to + green!] = samples[from + 1]! * share
      pixels[to + blue!] = samples[from + 2]! * share
      pixels[to + alpha!] = opacity
    }
  }
  return pixels
}

/** Equal rows are one part. */
export function visibleParts({ width, height, samples, channels }: Pixels): Rectangle[] {
  if (channels === 3) return [[0, 0, width, height]]
  const isVisible = (x: number, y: number) => samples[(y * width + x) * 4 + 3]! >= VISIBLE_ALPHA
  const parts: Rectangle[] = []
  let above = new Map<string, Rectangle>()
  for (let y = 0; y < height; y++) {
    const row = new Map<string, Rectangle>()
    for (let x = 0; x < width; x++) {
      if (!isVisible(x, y)) continue
      const start = x
      while (x < width && isVisible(x, y)) x++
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
