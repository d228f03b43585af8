import type { SlideLeftOut } from '@quillstead/types/file-reference'
import { type ConversionDiagnostic, convertPptxToSvg } from 'pptx-glimpse'
import { createChartPlaces } from './chart-places.ts'
import { SLIDE_NUMBER } from './lay-paragraphs.ts'
import { type OpenDeck, targetsOf } from './open-deck.ts'
import { createPictureFills } from './picture-fills.ts'
import { prepareDeck } from './prepare-deck.ts'
import type { MeasureText } from './text-width.ts'

/** Slides as SVG, still with their texts. Nobody else knows the library that makes it. */
export interface SlideDrawings {
  /** In their order. */
  slides: readonly SlideDrawing[]
  /** What was drawn otherwise, in words. */
  simplified: readonly string[]
}

export interface SlideDrawing {
  svg: string
  leftOut: SlideLeftOut[]
}

export async function drawSlides(deck: OpenDeck, measure: MeasureText): Promise<SlideDrawings> {
  // With fonts it would measure with them, and search the computer for them first.
  const options = { skipSystemFonts: true, textOutput: 'text' } as const
  const charts = createChartPlaces(deck.parts, measure)
  const fills = createPictureFills(deck)
  const { slides, diagnostics } = await convertPptxToSvg(prepareDeck(deck, measure, charts, fills), options)
  const byNumber = new Map(slides.map(({ slideNumber, svg }) => [slideNumber, svg]))
  return {
    slides: deck.slides.map(({ path }, index) => {
      const svg = (byNumber.get(index + 1) ?? EMPTY_SLIDE).replace(EMPTY_PICTURES, '$1 $2/>')
      const leftOut = diagnostics.flatMap((remark) =>
        remark.slideNumber === index + 1 ? (leftOutBy(remark) ?? []) : [],
      )
      const lacksPicture = targetsOf(deck.parts, path).some((target) => deck.leftOut.has(target.path))
      if (lacksPicture || UNKNOWN_PICTURE.test(svg)) leftOut.push('pictures')
      const numbered = svg.replaceAll(SLIDE_NUMBER, String(index + 1))
      return {
        svg: fills.fill(charts.fill(withPictureAddresses(withFullOutlines(numbered)))),
        leftOut: [...new Set(leftOut)],
      }
    }),
    simplified: diagnostics
      .filter(({ source, severity }) => source.startsWith('renderer') && severity !== 'info')
      .map(({ slideNumber, message }) => (slideNumber === undefined ? message : `Slide ${slideNumber}: ${message}`)),
  }
}

const EMPTY_SLIDE =
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720" width="1280" height="720"><rect width="1280" height="720" fill="#fff"/></svg>'

/** It writes its attributes behind the end of an old drawing that is empty, and no XML can be read then. */
const EMPTY_PICTURES = /(<svg\b[^<>]*)\/ ([^<>]*[^/<>])>/g

/** It puts a grey box in place of older drawings that it can't read, and doesn't say on which slide. */
const UNKNOWN_PICTURE = />\[[EW]MF\]<\/text>/

function leftOutBy({ code, message }: ConversionDiagnostic): SlideLeftOut | undefined {
  switch (code.slice(code.indexOf('.') + 1)) {
    case 'unresolved-chart-skipped':
      return 'charts'
    case 'unresolved-smartart-skipped':
      return 'diagrams'
    case 'unresolved-image-skipped':
      return message.startsWith('OLE') ? 'objects' : 'pictures'
    case 'raw-element-skipped':
      return 'objects'
    default:
      return undefined
  }
}

/** The names come back as if they were pictures. */
function withPictureAddresses(svg: string): string {
  return svg.replace(/data:[\w/+.-]+;base64,(aHR0cHM6Ly9kZWNr[\w+/=]*)/g, (_, name: string) => atob(name))
}

/** The library scales a free shape with its outline, which then is too thin to be seen. */
function withFullOutlines(svg: string): string {
  return svg.replace(
    / d="([^"]*)" transform="scale\(([^,)]+), ([^)]+)\)"/g,
    (_, path: string, x: string, y: string) => {
      const scaled = path.replace(/([A-Z])([^A-Z]*)/g, (_command, letter: string, numbers: string) => {
        return letter + scaleNumbers(numbers, letter === 'A' ? [+x, +y, 1, 1, 1, +x, +y] : [+x, +y])
      })
      return ` d="${scaled}"`
    },
  )
}

/** Of an arc, the radii come before an angle and two choices. */
function scaleNumbers(numbers: string, scales: readonly number[]): string {
  let position = 0
  return numbers.replace(/[^\s,]+/g, (number) => String(Number(number) * scales[position++ % scales.length]!))
}
