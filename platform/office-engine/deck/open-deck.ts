import { childOf, descendants, parseXml, type XmlElement } from '@quillstead/office-package/xml'
import { unpack } from '@quillstead/office-package/unpack'
import { imageSize } from 'image-size'

/** A presentation whose sizes were tested. */
export interface OpenDeck {
  parts: ReadonlyMap<string, Uint8Array>
  /** In the order in which they are shown. */
  slides: readonly SlidePart[]
  /** By their paths: those that can be drawn. */
  pictures: ReadonlyMap<string, Uint8Array>
  /** Those that can't, and why. */
  leftOut: ReadonlyMap<string, string>
}

export interface SlidePart {
  /** Stays the same when slides are moved. */
  id: string
  path: string
  /** The one that people see on the slide. */
  number: number
  /** Empty when it isn't there, or is no XML. */
  xml: string
}

export class DeckError extends Error {
  override readonly name = 'DeckError'
  readonly code: 'too_long' | 'no_slides'

  constructor(code: DeckError['code'], message: string) {
    super(message)
    this.code = code
  }
}

const MIB = 1024 * 1024
const LIMITS = { maxFiles: 10_000, maxBytes: 256 * MIB, maxFileBytes: 64 * MIB }
/** Drawing one takes some 8 bytes for each. */
const MAX_PIXELS = 50_000_000
const PICTURE = /\.(png|jpe?g|jfif|gif|bmp|tiff?|webp|heic|avif|ico)$/i
const DRAWN_FORMATS = ['png', 'jpg', 'gif']

/** The slides of a part of a deck have the numbers that they have there. */
export function openDeck(bytes: Uint8Array, numbers?: readonly number[]): OpenDeck {
  const parts = unpack(bytes, LIMITS)
  const pictures = new Map<string, Uint8Array>()
  const leftOut = new Map<string, string>()
  for (const [path, part] of parts) {
    if (!PICTURE.test(path)) continue
    const problem = problemOf(part)
    if (problem === undefined) pictures.set(path, part)
    else leftOut.set(path, `The picture ${path.split('/').at(-1)} is left out: ${problem}.`)
  }
  return { parts, slides: slidesIn(parts, numbers), pictures, leftOut }
}

function problemOf(picture: Uint8Array): string | undefined {
  try {
    const { type = '', width, height } = imageSize(picture)
    if (!DRAWN_FORMATS.includes(type)) return `it is of another kind (${type})`
    return width * height > MAX_PIXELS ? `it is too large (${width} × ${height} pixels)` : undefined
  } catch {
    return 'it is damaged'
  }
}

function slidesIn(parts: ReadonlyMap<string, Uint8Array>, numbers?: readonly number[]): SlidePart[] {
  const main = targetsOf(parts, '').find(({ type }) => type === 'officeDocument')?.path ?? 'ppt/presentation.xml'
  const presentation = parts.get(main)
  if (!presentation) throw new DeckError('no_slides', 'This is no presentation')
  const targets = new Map(targetsOf(parts, main).map(({ id, path }) => [id, path]))
  const list = childOf(parseXml(presentation), 'sldIdLst')
  const slides = [...(list ? descendants(list, 'sldId') : [])].map((slide, index) => {
    const path = targets.get(relationOf(slide)) ?? ''
    const id = slide.attributes.id ?? `p${index + 1}`
    return { id, path, number: numbers?.[index] ?? index + 1, xml: new TextDecoder().decode(parts.get(path)) }
  })
  if (slides.length === 0) throw new DeckError('no_slides', 'This presentation has no slides')
  const areNamed =
    new Set(slides.map(({ id }) => id)).size === slides.length && slides.every(({ id }) => /^\d{1,10}$/.test(id))
  return areNamed ? slides : slides.map((slide, index) => ({ ...slide, id: `p${index + 1}` }))
}

/** Where it stands what a part refers to. */
export function relationsPath(path: string): string {
  const folder = path.slice(0, path.lastIndexOf('/') + 1)
  return `${folder}_rels/${path.slice(folder.length)}.rels`
}

function relationOf({ attributes }: XmlElement): string {
  return Object.entries(attributes).find(([name]) => name.endsWith(':id'))?.[1] ?? ''
}

/** What a part refers to; an empty path stands for the whole package. */
export function targetsOf(
  parts: ReadonlyMap<string, Uint8Array>,
  path: string,
): { id: string; type: string; path: string }[] {
  const folder = path.slice(0, path.lastIndexOf('/') + 1)
  const relations = parts.get(relationsPath(path))
  if (!relations) return []
  return [...descendants(parseXml(relations), 'Relationship')].map(
    ({ attributes: { Id = '', Type = '', Target = '' } }) => ({
      id: Id,
      type: Type.slice(Type.lastIndexOf('/') + 1),
      path: new URL(Target, `part:///${folder}`).pathname.slice(1),
    }),
  )
}
