import { strFromU8, strToU8, zipSync } from 'fflate'
import { pictureAddress } from '../scene-format.ts'
import type { ChartPlaces } from './chart-places.ts'
import { createOriginsReader } from './inherited-looks.ts'
import { layTexts } from './lay-texts.ts'
import { type OpenDeck, relationsPath, type SlidePart, targetsOf } from './open-deck.ts'
import type { PictureFills } from './picture-fills.ts'
import type { MeasureText } from './text-width.ts'

/** Before the id of a shape, where its drawing bears a name. */
export const SHAPE_LABEL = 'shape:'

/** The presentation as the library wants it. Small names stand in place of the pictures, so no slide holds megabytes. */
export function prepareDeck(
  deck: OpenDeck,
  measure: MeasureText,
  charts: ChartPlaces,
  fills: PictureFills,
): Uint8Array {
  const files = Object.fromEntries(deck.parts)
  const originsOf = createOriginsReader(deck.parts)
  for (const [path, part] of deck.parts) {
    if (!WITH_SHAPES.test(path)) continue
    files[path] = strToU8(new TextDecoder().decode(part).replace(LAYOUTS, '<$1></$1>').replace(SHAPES, prepareShape))
  }
  for (const path of deck.pictures.keys()) files[path] = strToU8(pictureAddress(path))
  const outerParts = new Set<string>()
  for (const slide of deck.slides) {
    if (slide.xml === '') continue
    const origins = originsOf(slide.path)
    for (const path of origins.parts) outerParts.add(path)
    const prepared = prepareSlide(charts.hold(slide.xml, slide.path, origins))
    files[slide.path] = strToU8(
      layTexts(fills.hold(prepared, slide.path), { origins, measure, slideNumber: slide.number }),
    )
    Object.assign(files, relationsOfDiagrams(deck.parts, slide))
  }
  for (const path of outerParts) {
    const part = files[path]
    if (part) files[path] = strToU8(layTexts(fills.hold(strFromU8(part), path), { origins: originsOf(path), measure }))
  }
  return zipSync(files, { level: 0 })
}

const WITH_SHAPES = /^ppt\/(slideLayouts|slideMasters|diagrams)\/[^/]*\.xml$/
/** Those of a master: the library would read them all, while slides name their own. */
const LAYOUTS = /<((?:\w+:)?sldLayoutIdLst)>[^]*?<\/\1>/
const SHAPES = /<((?:\w+:)?)sp[\s>][^]*?<\/\1sp>/g

function prepareShape(shape: string): string {
  return giveTextsColour(givePathsSizes(shape))
}

/** Unless a path says otherwise, its points are measured as the shape is. */
function givePathsSizes(shape: string): string {
  const [, width, height] = /<a:ext cx="(\d+)" cy="(\d+)"/.exec(shape) ?? []
  return width ? shape.replace(/<a:path(?=[\s>])(?![^>]*\s[wh]=)/g, `<a:path w="${width}" h="${height}"`) : shape
}

/** The style of a shape has a colour for its text, which is mostly white on a fill. */
function giveTextsColour(shape: string): string {
  const [, colour] = /<a:fontRef\b[^>/]*>([^]*?)<\/a:fontRef>/.exec(shape) ?? []
  if (!colour?.trim()) return shape
  const levels = [1, 2, 3, 4, 5].map(
    (level) => `<a:lvl${level}pPr><a:defRPr><a:solidFill>${colour}</a:solidFill></a:defRPr></a:lvl${level}pPr>`,
  )
  return shape.replace(/<a:lstStyle\s*(?:\/>|><\/a:lstStyle>)/, `<a:lstStyle>${levels.join('')}</a:lstStyle>`)
}

function prepareSlide(xml: SlidePart['xml']): string {
  return xml.replace(SHAPES, prepareShape).replace(SHAPE_NAMES, nameById).replace(FRAMES, takePicture)
}

const SHAPE_NAMES = /<((?:\w+:)?cNvPr)\b((?:[^>"']|"[^"]*"|'[^']*')*)>/g

function nameById(tag: string, name: string, attributes: string): string {
  const id = /\sid=["'](\d+)["']/.exec(attributes)?.[1]
  if (id === undefined) return tag
  const others = attributes.replace(/\sname=(?:"[^"]*"|'[^']*')/, '')
  return `<${name} name="${SHAPE_LABEL}${id}"${others}>`
}

const FRAMES = /<(?:\w+:)?graphicFrame\b[^]*?<\/(?:\w+:)?graphicFrame>/g
const FORMS =
  /<((?:\w+:)?)AlternateContent\b[^]*?<\1Fallback\b[^>]*>((?:(?!<\1AlternateContent\b)[^])*)<\/\1Fallback>\s*<\/\1AlternateContent>/

/** Only the last form of an embedded object has a picture of it. */
function takePicture(frame: string): string {
  return /<(?:\w+:)?oleObj\b/.test(frame) ? frame.replace(FORMS, '$2') : frame
}

const DRAWING_OF_DIAGRAM = 'http://schemas.microsoft.com/office/2007/relationships/diagramDrawing'
const RELATIONS = 'http://schemas.openxmlformats.org/package/2006/relationships'

/** Office programs name the drawing of a diagram in the slide. The library looks for it in the diagram's own relations. */
function relationsOfDiagrams(parts: OpenDeck['parts'], slide: SlidePart): Record<string, Uint8Array> {
  const targets = targetsOf(parts, slide.path)
  const drawings = targets.filter(({ type }) => type === 'diagramDrawing')
  const diagrams = targets.filter(({ type }) => type === 'diagramData')
  const found = diagrams.flatMap(({ path }): [string, Uint8Array][] => {
    const part = parts.get(path)
    if (!part || targetsOf(parts, path).some(({ type }) => type === 'diagramDrawing')) return []
    const [, name] = /<(?:\w+:)?dataModelExt\b[^>]*\srelId="([^"]+)"/.exec(new TextDecoder().decode(part)) ?? []
    const named = drawings.find(({ id }) => id === name)
    const drawing = named ?? (diagrams.length === 1 ? drawings[0] : undefined)
    if (!drawing) return []
    const own = new TextDecoder().decode(parts.get(relationsPath(path)))
    const entry = `<Relationship xmlns="${RELATIONS}" Id="drawing" Type="${DRAWING_OF_DIAGRAM}" Target="/${drawing.path}"/>`
    const end = own.search(/<\/(\w+:)?Relationships>\s*$/)
    const whole =
      end < 0
        ? `<Relationships xmlns="${RELATIONS}">${entry}</Relationships>`
        : own.slice(0, end) + entry + own.slice(end)
    return [[relationsPath(path), strToU8(whole)]]
  })
  return Object.fromEntries(found)
}
