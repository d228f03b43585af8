import type { RasterBackend, RasterReply } from '@quillstead/quilloffice/contracts/components'
import { MAX_FRAME_IMAGE_BYTES } from '@quillstead/quilloffice/contracts/limits'
import type { DrawnLayer } from './layers.ts'
import { refuse } from './replies.ts'
import type { Viewport } from './viewport.ts'

/** A job for the raster module, which says what the words mean. */
export interface Frame {
  words: Uint32Array
  images: Uint8Array
}

export interface ShownLayer extends DrawnLayer {
  /** From 0 to 1. */
  opacity: number
}

/**
 * What has to be drawn one after the other: a frame takes 64 MiB of layers only, so what the first ones show is the
 * lowest layer of the next.
 */
export function framesOf(layers: readonly ShownLayer[], viewport: Viewport): ShownLayer[][] {
  const canvas = viewport.width * viewport.height * 4
  const groups: ShownLayer[][] = [[]]
  let bytes = 0
  for (const layer of layers) {
    if (layer.opacity === 0 || layer.pixels.length === 0) continue
    if (bytes + layer.pixels.length > MAX_FRAME_IMAGE_BYTES) {
      groups.push([])
      bytes = canvas
      if (bytes + layer.pixels.length > MAX_FRAME_IMAGE_BYTES)
        refuse('too_large', 'This page can’t be played at this size')
    }
    groups.at(-1)!.push(layer)
    bytes += layer.pixels.length
  }
  return groups
}

/** Draws all groups but the last, which is the frame that is wanted. Answers a reply that has no pixels when one fails. */
export function lastFrame(
  groups: readonly ShownLayer[][],
  viewport: Viewport,
  raster: RasterBackend,
): Frame | RasterReply {
  let below: ShownLayer[] = []
  for (const group of groups.slice(0, -1)) {
    const { words, images } = frameOf([...below, ...group], viewport)
    const reply = raster.rasterImages(words, images)
    if (reply.status !== 0) return reply
    below = [{ x: 0, y: 0, width: viewport.width, height: viewport.height, pixels: reply.pixels, opacity: 1 }]
  }
  return frameOf([...below, ...groups.at(-1)!], viewport)
}

const HEADER = 12
const LAYER = 6
const FORMAT = 1

function frameOf(layers: readonly ShownLayer[], { width, height, background }: Viewport): Frame {
  const words = new Uint32Array(HEADER + layers.length * LAYER)
  words.set([0, FORMAT, width, height, layers.length, colourOf(background)])
  let offset = 0
  layers.forEach(({ x, y, pixels, opacity, ...size }, index) => {
    words.set([offset, x, y, size.width, size.height, Math.round(opacity * 255)], HEADER + index * LAYER)
    offset += pixels.length
  })
  return { words, images: joined(layers.map(({ pixels }) => pixels)) }
}

/** From frame to frame mostly the same layers show, only with another opacity. */
function joined(parts: readonly Uint8Array[]): Uint8Array {
  const [first] = parts
  if (!first) return new Uint8Array()
  const last = lastJoined.get(first)
  if (last?.parts.length === parts.length && last.parts.every((part, index) => part === parts[index]))
    return last.images
  const images = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0))
  let offset = 0
  for (const part of parts) {
    images.set(part, offset)
    offset += part.length
  }
  lastJoined.set(first, { parts, images })
  return images
}

const lastJoined = new WeakMap<Uint8Array, { parts: readonly Uint8Array[]; images: Uint8Array }>()

/** As the bytes of a pixel lie in memory. */
function colourOf([red = 0, green = 0, blue = 0, alpha = 255]: readonly number[]): number {
  const part = (value: number): number => Math.round((value * alpha) / 255)
  return (part(red) | (part(green) << 8) | (part(blue) << 16) | (alpha << 24)) >>> 0
}
