import { changedPart, type DisplayWays } from '@quillstead/x11/picture-part'
import type { Pixels } from '@quillstead/x11/png'
import { readPng } from '@quillstead/x11/read-png'

export interface PictureQuestion {
  /** A PNG file in Base64. */
  picture: string
  /** In the display's pixels. The engine's may be larger or smaller. */
  width: number
  height: number
  ways: DisplayWays
  /** The display has none yet. */
  isFirst: boolean
}

/** The thread's side. It becomes a script of its own, so Node's modules come from `process`. */
export function serve(): void {
  const port = process.getBuiltinModule('node:worker_threads').parentPort!
  let last: Pixels | null = null
  port.on('message', ({ picture, width, height, ways, isFirst }: PictureQuestion) => {
    const next = stretch(readPng(Buffer.from(picture, 'base64')), width, height)
    const part = changedPart(isFirst ? null : last, next, ways)
    last = next
    port.postMessage(part, part ? [part.pixels.buffer as ArrayBuffer] : [])
  })
}

function stretch(picture: Pixels, width: number, height: number): Pixels {
  if (picture.width === width && picture.height === height) return picture
  const { channels } = picture
  const samples = new Uint8Array(width * height * channels)
  for (let y = 0, to = 0; y < height; y++) {
    const row = Math.floor((y * picture.height) / height) * picture.width
    for (let x = 0; x < width; x++) {
      const from = (row + Math.floor((x * picture.width) / width)) * channels
      for (let channel = 0; channel < channels; channel++) samples[to++] = picture.samples[from + channel]!
    }
  }
  return { width, height, channels, samples }
}
