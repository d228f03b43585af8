/*
 * Turns the layers of a page, which are SVG texts, into pixels at the size of the viewport.
 * `readPictures` first takes the pictures they refer to out of the presentation, then `drawLayers`
 * draws each layer with them and cuts it down to the part that shows something. The order of the
 * layers is kept, because opacities are matched to them by index.
 */
import { PackageError } from '@quillstead/office-package/package-error'
import { unpack } from '@quillstead/office-package/unpack'
import { renderSvg } from '../render-svg.ts'
import { picturePath, type ScenePage } from '../scene-format.ts'
import { refuse } from './replies.ts'
import type { Viewport } from './viewport.ts'

/** What a layer shows of itself, and where. */
export interface DrawnLayer {
  x: number
  y: number
  width: number
  height: number
  /** With their opacity counted in. */
  pixels: Uint8Array
}

const MIB = 1024 * 1024
const LIMITS = { maxFiles: 1000, maxBytes: 256 * MIB, maxFileBytes: 64 * MIB }
/**
 * Counts the cropped pixels of all layers of a page together, since they stay in memory as long as
 * the page is played.
 */
const MAX_PIXEL_BYTES = 512 * MIB

/** The pictures that a page names, from its presentation. */
export function readPictures(page: ScenePage, source: Uint8Array): ReadonlyMap<string, Uint8Array> {
  // A set, so a picture that several layers show is asked for once. `picturePath` can answer
  // undefined for an address, which is taken out again below.
  const wanted = new Set(
    page.layers.flatMap((layer) => [...layer.matchAll(ADDRESSES)].map(([, address]) => picturePath(address!))),
  )
  wanted.delete(undefined)
  // Without pictures the presentation isn't unpacked at all.
  if (wanted.size === 0) return new Map()
  try {
    return unpack(source, LIMITS, (path) => wanted.has(path))
  } catch (error) {
    // A package that can't be read is a fault of the input and becomes a reply. Other errors go on
    // as they are.
    if (error instanceof PackageError) refuse('invalid_input', error.message)
    throw error
  }
}

/**
 * The space in front keeps `xlink:href` from matching. `matchAll` throws without the `g` flag.
 */
const ADDRESSES = / href="([^"]+)"/g

/** Draws each layer once, so that frames only have to lay them over each other. */
export function drawLayers(
  page: ScenePage,
  viewport: Viewport,
  pictures: ReadonlyMap<string, Uint8Array>,
): DrawnLayer[] {
  let bytes = 0
  return page.layers.map((layer) => {
    const drawn = cropped(draw(layer, page, viewport, pictures), viewport)
    bytes += drawn.pixels.length
    if (bytes > MAX_PIXEL_BYTES) refuse('too_large', 'This page has too much on it to be played')
    return drawn
  })
}

interface Picture {
  width: number
  height: number
  pixels: Uint8Array
}

function draw(
  layer: string,
  page: ScenePage,
  { width, height }: Viewport,
  pictures: ReadonlyMap<string, Uint8Array>,
): Picture {
  // The smaller ratio, so that the whole page fits: 1280 by 720 in 640 by 400 gives the smaller of
  // 0.5 and 0.556.
  const zoom = Math.min(width / page.width, height / page.height)
  return renderSvg(layer, { mode: 'zoom', value: zoom }, pictures, (image) => ({
    width: image.width,
    height: image.height,
    pixels: image.pixels,
  }))
}

/** Without what is empty around it, or lies outside. */
function cropped(picture: Picture, viewport: Viewport): DrawnLayer {
  const width = Math.min(picture.width, viewport.width)
  const height = Math.min(picture.height, viewport.height)
  // Reads each pixel as one number, which is 0 only if all four of its bytes are. The view needs
  // an offset that is a multiple of 4, or its constructor throws.
  const colours = new Uint32Array(picture.pixels.buffer, picture.pixels.byteOffset, picture.width * picture.height)
  // Starts as an inside-out box, which the first row with something in it puts right. `right` and
  // `bottom` are exclusive: columns 10 to 19 give 10 and 20.
  let [left, right, top, bottom] = [width, 0, height, 0]
  for (let y = 0; y < height; y += 1) {
    const row = y * picture.width
    let first = 0
    while (first < width && colours[row + first] === 0) first += 1
    if (first === width) continue
    let last = width - 1
    // Needs no bound, because `first` has already found a pixel in this row.
    while (colours[row + last] === 0) last -= 1
    left = Math.min(left, first)
    right = Math.max(right, last + 1)
    top = Math.min(top, y)
    bottom = y + 1
  }
  if (bottom === 0) return { x: 0, y: 0, width: 0, height: 0, pixels: new Uint8Array() }
  // A copy of its own, so the layer doesn't keep the full picture in memory.
  const pixels = new Uint32Array((right - left) * (bottom - top))
  for (let y = top; y < bottom; y += 1) {
    const row = y * picture.width
    pixels.set(colours.subarray(row + left, row + right), (y - top) * (right - left))
  }
  return { x: left, y: top, width: right - left, height: bottom - top, pixels: new Uint8Array(pixels.buffer) }
}
