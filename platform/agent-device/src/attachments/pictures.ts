import { openInstalledResvg } from '@quillstead/office-engine/installed-resvg'
import { Resvg } from '@resvg/resvg-wasm'
import { imageSize } from 'image-size'
import { encode } from 'jpeg-js'

export interface Picture {
  mediaType: string
  width: number
  height: number
  /** Nothing when the picture can stay as it is. */
  bytes?: Uint8Array
}

const MAX_BYTES = 5 * 1024 * 1024
const MAX_SIDE = 2000
/** Providers scale down whatever is larger. */
const SCALED_SIDE = 1568
/** Drawing takes some 14 bytes for each. */
const MAX_PIXELS = 64_000_000
const QUALITY = 85

/**
 * As models take it: large ones are drawn smaller. Fails with a sentence that the user and the model may read. What the
 * picture is said to be doesn't count: providers refuse it if that is wrong, and with it the whole conversation.
 */
export async function modelPicture(bytes: Uint8Array): Promise<Picture> {
  const { mediaType, width, height, turned } = shapeOf(bytes)
  if (bytes.length <= MAX_BYTES && Math.max(width, height) <= MAX_SIDE) return { mediaType, width, height }
  if (width * height > MAX_PIXELS) throw new Error(`The picture is too large (${width} × ${height} pixels).`)
  return drawSmaller(bytes, { mediaType, width, height, turned })
}

/** As documents take it: upright, in a format that office programs know, and no larger than anybody prints it. */
export async function printablePicture(bytes: Uint8Array): Promise<Uint8Array> {
  const shape = shapeOf(bytes)
  const isPrintable = shape.turned === 1 && shape.mediaType !== 'image/webp' && bytes.length <= MAX_BYTES
  return isPrintable ? bytes : (await drawSmaller(bytes, shape)).bytes!
}

interface Shape {
  mediaType: string
  /** As people see it. */
  width: number
  height: number
  /** How the camera was held, from 1 to 8. */
  turned: number
}

function shapeOf(bytes: Uint8Array): Shape {
  const { type = '', width, height, orientation: turned = 1 } = readHeader(bytes)
  const mediaType = MEDIA_TYPES.get(type)
  if (mediaType === undefined) throw new Error(`Models can’t see pictures of this kind (${type}).`)
  return turned < 5 ? { mediaType, width, height, turned } : { mediaType, width: height, height: width, turned }
}

function readHeader(bytes: Uint8Array): ReturnType<typeof imageSize> {
  try {
    return imageSize(bytes)
  } catch {
    throw new Error('The picture is damaged.')
  }
}

/** What models that see take. */
const MEDIA_TYPES: ReadonlyMap<string, string> = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
])

async function drawSmaller(bytes: Uint8Array, { mediaType, width, height, turned }: Shape): Promise<Picture> {
  const scale = Math.min(1, SCALED_SIDE / Math.max(width, height))
  const [drawnWidth, drawnHeight] = turned < 5 ? [width, height] : [height, width]
  const source = `data:${mediaType};base64,${Buffer.from(bytes).toString('base64')}`
  const image = `<image width="${drawnWidth}" height="${drawnHeight}" href="${source}" ${turn(turned, width, height)}/>`
  return draw(image, { width, height }, scale)
}

/** Fails where nothing can be seen. */
async function draw(content: string, { width, height }: Pick<Shape, 'width' | 'height'>, scale: number) {
  await openInstalledResvg()
  const drawing = new Resvg(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${content}</svg>`,
    { fitTo: { mode: 'zoom', value: scale }, font: { loadSystemFonts: false } },
  ).render()
  const pixels = onWhite(drawing.pixels)
  const { data } = encode({ data: pixels, width: drawing.width, height: drawing.height }, QUALITY)
  return { mediaType: 'image/jpeg', width: drawing.width, height: drawing.height, bytes: data }
}

export interface PlacedPicture {
  png: Uint8Array
  /** From the upper left corner. */
  place: { x: number; y: number; width: number; height: number }
}

/** A page that consists of pictures, such as a scan, as large as models see it. */
export async function drawPage(
  pictures: readonly PlacedPicture[],
  { width, height, turned }: { width: number; height: number; turned: number },
): Promise<Picture> {
  const images = pictures.map(({ png, place: { x, y, ...size } }) => {
    const source = `data:image/png;base64,${Buffer.from(png).toString('base64')}`
    const extent = `width="${size.width}" height="${size.height}" preserveAspectRatio="none"`
    return `<image x="${x}" y="${y}" ${extent} href="${source}"/>`
  })
  const isOnItsSide = turned % 180 !== 0
  const upright = isOnItsSide ? { width: height, height: width } : { width, height }
  const middle = `translate(${upright.width / 2} ${upright.height / 2})`
  const turning = `${middle} rotate(${turned}) translate(${-width / 2} ${-height / 2})`
  return draw(`<g transform="${turning}">${images.join('')}</g>`, upright, SCALED_SIDE / Math.max(width, height))
}

/** Puts the picture upright, as its camera says. */
function turn(turned: number, width: number, height: number): string {
  const matrix = [
    [1, 0, 0, 1, 0, 0],
    [-1, 0, 0, 1, width, 0],
    [-1, 0, 0, -1, width, height],
    [1, 0, 0, -1, 0, height],
    [0, 1, 1, 0, 0, 0],
    [0, 1, -1, 0, width, 0],
    [0, -1, -1, 0, width, height],
    [0, -1, 1, 0, 0, height],
  ][turned - 1]
  return matrix ? `transform="matrix(${matrix.join(' ')})"` : ''
}

/** Colours come with their transparency counted in. What can't be drawn leaves nothing at all. */
function onWhite(pixels: Uint8Array): Uint8Array {
  let isEmpty = true
  for (let pixel = 0; pixel < pixels.length; pixel += 4) {
    const alpha = pixels[pixel + 3]!
    if (alpha > 0) isEmpty = false
    if (alpha === 255) continue
    for (let colour = pixel; colour < pixel + 3; colour += 1) pixels[colour] = pixels[colour]! + 255 - alpha
  }
  if (isEmpty) throw new Error('The picture can’t be made smaller.')
  return pixels
}
