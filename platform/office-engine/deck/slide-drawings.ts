import { strToU8, zipSync } from 'fflate'
import { convertPptxToSvg } from 'pptx-glimpse'
import { pictureAddress } from '../scene-format.ts'
import type { OpenDeck, SlidePart } from './open-deck.ts'

/** Slides as SVG, still with their texts. Nobody else knows the library that makes it. */
export interface SlideDrawings {
  /** Of each slide, in their order. */
  svgs: readonly string[]
  /** What was drawn otherwise, in words. */
  simplified: readonly string[]
}

/** Before the id of a shape, where its drawing bears a name. */
export const SHAPE_LABEL = 'shape:'

export async function drawSlides(deck: OpenDeck): Promise<SlideDrawings> {
  // With fonts it would measure with them, and search the computer for them first.
  const options = { skipSystemFonts: true, textOutput: 'text' } as const
  const { slides, diagnostics } = await convertPptxToSvg(prepare(deck), options)
  const byNumber = new Map(slides.map(({ slideNumber, svg }) => [slideNumber, svg]))
  return {
    svgs: deck.slides.map((_, index) => withPictureAddresses(byNumber.get(index + 1) ?? EMPTY_SLIDE)),
    simplified: diagnostics
      .filter(({ source, severity }) => source.startsWith('renderer') && severity !== 'info')
      .map(({ slideNumber, message }) => (slideNumber === undefined ? message : `Slide ${slideNumber}: ${message}`)),
  }
}

const EMPTY_SLIDE =
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720" width="1280" height="720"><rect width="1280" height="720" fill="#fff"/></svg>'

/** Small names stand in place of the pictures, so no slide holds megabytes of them. */
function prepare({ parts, slides, pictures }: OpenDeck): Uint8Array {
  const files = Object.fromEntries(parts)
  for (const path of pictures.keys()) files[path] = strToU8(pictureAddress(path))
  for (const { path, xml } of slides) if (xml !== '') files[path] = strToU8(prepareSlide(xml))
  return zipSync(files, { level: 0 })
}

function prepareSlide(xml: SlidePart['xml']): string {
  return xml.replace(SHAPE_NAMES, nameById).replace(FRAMES, giveRowsHeights)
}

const SHAPE_NAMES = /<((?:\w+:)?cNvPr)\b((?:[^>"']|"[^"]*"|'[^']*')*)>/g

function nameById(tag: string, name: string, attributes: string): string {
  const id = /\sid=["'](\d+)["']/.exec(attributes)?.[1]
  if (id === undefined) return tag
  const others = attributes.replace(/\sname=(?:"[^"]*"|'[^']*')/, '')
  return `<${name} name="${SHAPE_LABEL}${id}"${others}>`
}

const FRAMES = /<(?:\w+:)?graphicFrame\b[^]*?<\/(?:\w+:)?graphicFrame>/g
/** As high as office programs make a row with one line. */
const MIN_ROW_HEIGHT = 370_840

/** Rows without a height grow with their texts in office programs. Here they would lie upon each other. */
function giveRowsHeights(frame: string): string {
  const rows = frame.match(/<(?:\w+:)?tr\b/g)?.length ?? 0
  if (rows === 0) return frame
  const height = Number(/<(?:\w+:)?ext\b[^>]*\scy="(\d+)"/.exec(frame)?.[1] ?? 0)
  const rowHeight = Math.max(MIN_ROW_HEIGHT, Math.floor(height / rows))
  return frame.replace(/(<(?:\w+:)?tr\b[^>]*\sh=")0(?=")/g, `$1${rowHeight}`)
}

/** The names come back as if they were pictures. */
function withPictureAddresses(svg: string): string {
  return svg.replace(/data:[\w/+.-]+;base64,(aHR0cHM6Ly9kZWNr[\w+/=]*)/g, (_, name: string) => atob(name))
}
