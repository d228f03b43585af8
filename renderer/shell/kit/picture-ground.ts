import type { ObjectDirective } from 'vue'

/** For pictures, or what stands around them (`layPicturesOnGround`). */
export const vPictureGround: ObjectDirective<HTMLElement> = { created: layPicturesOnGround }

/**
 * Where the sheet shows through a picture, its writing may be as dark or as light as the sheet itself, and vanish. The
 * styles then lay it on a ground of the other kind.
 */
export function layPicturesOnGround(part: HTMLElement): void {
  part.addEventListener('load', ({ target }) => void noteWriting(target), { capture: true })
}

async function noteWriting(picture: EventTarget | null): Promise<void> {
  if (!(picture instanceof HTMLImageElement)) return
  const address = picture.src
  const writing = isPhoto(address) ? null : await readWriting(picture)
  if (picture.src !== address) return
  if (writing) picture.dataset['writing'] = writing
  else delete picture.dataset['writing']
}

/** They hide the sheet, and take long to look at. */
function isPhoto(address: string): boolean {
  return /^data:image\/jpe?g\b|\.jpe?g($|[?#])/i.test(address)
}

async function readWriting(picture: HTMLImageElement): Promise<Writing | null> {
  const { naturalWidth, naturalHeight, src } = picture
  const isTooLarge = naturalWidth * naturalHeight > MAX_PIXELS
  // Nobody may look at pictures of the web. Most of them are made for white pages.
  if (isTooLarge || (/^https?:/i.test(src) && !src.startsWith(location.origin))) return 'dark'
  try {
    if (!src.startsWith('quillstead-')) return writingOf(drawSmall(picture))
    const address = URL.createObjectURL(await (await fetch(src)).blob())
    try {
      const copy = new Image()
      copy.src = address
      await copy.decode()
      return writingOf(drawSmall(copy))
    } finally {
      URL.revokeObjectURL(address)
    }
  } catch {
    // It may have ended meanwhile.
    return 'dark'
  }
}

function drawSmall(picture: HTMLImageElement): Uint8ClampedArray {
  const canvas = new OffscreenCanvas(SIDE, SIDE)
  const context = canvas.getContext('2d', { willReadFrequently: true })!
  context.imageSmoothingQuality = 'high'
  context.drawImage(picture, 0, 0, SIDE, SIDE)
  return context.getImageData(0, 0, SIDE, SIDE).data
}

type Writing = 'dark' | 'light'

/** Null for a picture that hides the sheet, or has colours that show on any. */
export function writingOf(pixels: ArrayLike<number>): Writing | null {
  let [clear, edge, dark, light] = [0, 0, 0, 0]
  for (let at = 0; at < pixels.length; at += 4) {
    const [red, green, blue, cover] = [pixels[at]!, pixels[at + 1]!, pixels[at + 2]!, pixels[at + 3]!]
    if (cover < 128) clear++
    // Only what touches the sheet: a chart may have a white field of its own, and its figures beside it.
    if (cover < 16 || cover > 240) continue
    const brightness = (0.3 * red + 0.59 * green + 0.11 * blue) / 255
    edge += cover
    if (brightness < 0.45) dark += cover
    if (brightness > 0.7) light += cover
  }
  // Round corners alone don't count.
  if (clear < pixels.length / 4 / 20) return null
  if (dark > edge / 5) return 'dark'
  return light > edge / 2 ? 'light' : null
}

const SIDE = 128
/** Above that the window would stand still for a moment. */
const MAX_PIXELS = 12_000_000
