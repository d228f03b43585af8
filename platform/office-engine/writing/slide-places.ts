import { runsFromRight } from '@quillstead/office-package/text-direction'
import { childOf, elementsOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { isNumber, type Origins, placeholderOf } from '../deck/inherited-looks.ts'
import { EMU_PER_POINT } from '../deck/lay-paragraphs.ts'

/** In points, seen from the slide's upper left corner. */
export interface Box {
  x: number
  y: number
  width: number
  height: number
}

export interface Place {
  shape: XmlElement
  /** What it stands in: the slide, or a group. */
  parent: XmlElement
  box: Box
}

/** Where a slide has its content. */
export interface SlidePlaces {
  title: Place | undefined
  /** Of its other texts, in the order in which they are read. */
  others: Place[]
  /** The largest first. */
  visuals: { kind: VisualKind; place: Place }[]
}

export type VisualKind = 'table' | 'chart' | 'picture'

export function placesOf(slide: XmlElement, origins: Origins): SlidePlaces {
  const shapes = everyShape(slide, origins)
  const places = shapes.filter(({ shape }) => shape.name === 'sp' && isForText(shape))
  const titles = places.filter(({ shape }) => /^(ctrT|t)itle$/.test(placeholderOf(shape)?.attributes.type ?? ''))
  const title = titles.length === 1 ? titles[0] : titleAmong(titles.length > 0 ? titles : places, origins)
  const visuals = shapes.flatMap((place) => {
    const kind = kindOfVisual(place)
    return kind ? [{ kind, place }] : []
  })
  return {
    title,
    others: inReadingOrder(
      places.filter((place) => place !== title),
      !origins.countsSteps && areReadFromRight(places.map(({ shape }) => textOf(childOf(shape, 'txBody')!))),
    ),
    visuals: visuals.toSorted((one, other) => areaOf(other.place) - areaOf(one.place)),
  }
}

/** The upper one in the largest letters. Figures stand beside others that are as large, and a single text is none. */
function titleAmong(places: readonly Place[], origins: Origins): Place | undefined {
  if (places.length < 2) return undefined
  const sizes = new Map(places.map((place) => [place, sizeOfText(place.shape, origins)]))
  const largest = Math.max(...sizes.values())
  const [first, next] = places
    .filter((place) => sizes.get(place) === largest)
    .toSorted((one, other) => one.box.y - other.box.y)
  return first && next && next.box.y - first.box.y <= ROW_TOLERANCE ? undefined : first
}

function sizeOfText(shape: XmlElement, origins: Origins): number {
  const paragraphs = elementsOf(childOf(shape, 'txBody') ?? shape).filter(({ name }) => name === 'p')
  const paragraph = paragraphs.find((one) => textOf(one).trim() !== '')
  const run = paragraph && elementsOf(paragraph).find(({ name }) => name === 'r')
  const levels = origins.levelsOf(shape, Number(childOf(paragraph, 'pPr')?.attributes.lvl ?? 0))
  const looks = [childOf(run, 'rPr'), ...levels.map((level) => childOf(level, 'defRPr'))]
  return Number(looks.find((look) => look?.attributes.sz !== undefined)?.attributes.sz ?? 0)
}

/** What a chart or a table can take when no text stands beside it. */
export function roomWithoutTexts({ box }: Place, { title, others, visuals }: SlidePlaces): Box {
  if (visuals.length > 1) return box
  const boxes = [box, ...others.map((other) => other.box)]
  const [x, y] = [Math.min(...boxes.map((one) => one.x)), Math.min(...boxes.map((one) => one.y))]
  const right = Math.max(...boxes.map((one) => one.x + one.width))
  const bottom = Math.max(...boxes.map((one) => one.y + one.height))
  const isBelowTitle = !title || title.box.y + title.box.height <= y + 1 || title.box.x + title.box.width <= x + 1
  return isBelowTitle ? { x, y, width: right - x, height: bottom - y } : box
}

/** Tables grow: down to whatever stands below them, or to the margin of a slide of this height. */
export function roomToGrow(place: Place, { others, visuals }: SlidePlaces, slideHeight: number): Box {
  const { x, y, width, height } = place.box
  const below = [...others, ...visuals.map((visual) => visual.place)].flatMap(({ box, shape, parent }) => {
    const isBelow = box.y >= y + height - 1 && box.x < x + width && box.x + box.width > x
    return isBelow && parent.children.includes(shape) ? [box.y - BETWEEN] : []
  })
  const bottom = Math.min(slideHeight * (1 - MARGIN), ...below)
  return { x, y, width, height: Math.max(height, bottom - y) }
}

export function areaOf({ box }: Place): number {
  return box.width * box.height
}

/** Shapes, pictures and frames, also those in groups. */
export function everyShape(slide: XmlElement, origins: Origins): Place[] {
  const tree = childOf(childOf(slide, 'cSld'), 'spTree')
  return tree ? shapesIn(tree, origins, (box) => box) : []
}

/** Arabic and Hebrew slides begin at the right. */
export function inReadingOrder(places: readonly Place[], isFromRight = false): Place[] {
  return rowsOf(places).flatMap((row) => {
    const fromLeft = row.toSorted((one, other) => one.box.x - other.box.x)
    return isFromRight ? fromLeft.reverse() : fromLeft
  })
}

/** What most of the texts say, in whatever order they come. */
export function areReadFromRight(texts: readonly string[]): boolean {
  const directions = texts.map(runsFromRight)
  const count = (wanted: boolean): number => directions.filter((one) => one === wanted).length
  return count(true) > count(false)
}

/** Steps are numbered in the direction in which they are read. */
export function turnNumbers(shapes: readonly Place[]): void {
  for (const row of rowsOf(shapes.filter(({ shape }) => isNumber(shape)))) {
    const texts = inReadingOrder(row).map(({ shape }) => childOf(shape, 'txBody')!.children)
    for (const [index, { shape }] of inReadingOrder(row, true).entries()) {
      childOf(shape, 'txBody')!.children = texts[index]!
    }
  }
}

function rowsOf(places: readonly Place[]): Place[][] {
  const rows: Place[][] = []
  for (const place of places.toSorted((one, other) => one.box.y - other.box.y)) {
    const row = rows.at(-1)
    if (row && place.box.y - row[0]!.box.y <= ROW_TOLERANCE) row.push(place)
    else rows.push([place])
  }
  return rows
}

const ROW_TOLERANCE = 30
const BETWEEN = 12
/** Of the height of a slide. */
const MARGIN = 0.1
const WITHOUT_TEXT = new Set(['dt', 'ftr', 'sldNum', 'hdr', 'pic', 'chart', 'tbl', 'media', 'dgm', 'clipArt'])
/** The number of a step, an arrow, a large quotation mark. */
const ORNAMENT = /^(\d{1,2}\.?|[^\p{L}\p{N}]{1,2})$/u

function isForText(shape: XmlElement): boolean {
  const placeholder = placeholderOf(shape)
  const body = childOf(shape, 'txBody')
  const text = body ? textOf(body).trim() : ''
  if (text === '' || WITHOUT_TEXT.has(placeholder?.attributes.type ?? '')) return false
  return placeholder !== undefined || !ORNAMENT.test(text)
}

const VISUAL_PLACEHOLDERS: Partial<Record<string, VisualKind>> = { pic: 'picture', chart: 'chart', tbl: 'table' }
/** Small pictures, and those behind all of a slide, are part of its look. */
const PICTURE_AREA = { min: 20_000, max: 400_000 }

function kindOfVisual(place: Place): VisualKind | undefined {
  const { shape } = place
  if (shape.name === 'graphicFrame') {
    const [content] = elementsOf(childOf(childOf(shape, 'graphic'), 'graphicData') ?? shape)
    return content?.name === 'tbl' ? 'table' : content?.name === 'chart' ? 'chart' : undefined
  }
  const placeholder = childOf(childOf(elementsOf(shape)[0], 'nvPr'), 'ph')?.attributes.type
  if (shape.name === 'sp') return VISUAL_PLACEHOLDERS[placeholder ?? '']
  const area = areaOf(place)
  return placeholder !== undefined || (area >= PICTURE_AREA.min && area <= PICTURE_AREA.max) ? 'picture' : undefined
}

function shapesIn(parent: XmlElement, origins: Origins, seenFromSlide: (box: Box) => Box): Place[] {
  return elementsOf(parent).flatMap((shape) => {
    if (shape.name === 'grpSp') return shapesIn(shape, origins, (box) => seenFromSlide(seenFromGroup(shape, box)))
    const frame = FRAMES[shape.name]?.(shape, origins)
    return frame ? [{ shape, parent, box: seenFromSlide(frame) }] : []
  })
}

const FRAMES: Partial<Record<string, (shape: XmlElement, origins: Origins) => Box | undefined>> = {
  sp: (shape, origins) =>
    origins.chainOf(shape, 'spPr').reduce<Box | undefined>((box, one) => box ?? boxIn(childOf(one, 'xfrm')), undefined),
  pic: (shape) => boxIn(childOf(childOf(shape, 'spPr'), 'xfrm')),
  graphicFrame: (shape) => boxIn(childOf(shape, 'xfrm')),
}

function boxIn(transform: XmlElement | undefined, offset = 'off', extent = 'ext'): Box | undefined {
  const [from, size] = [childOf(transform, offset)?.attributes, childOf(transform, extent)?.attributes]
  if (!from || !size) return undefined
  const [x, y, width, height] = [from.x, from.y, size.cx, size.cy].map((length) => Number(length) / EMU_PER_POINT)
  return { x: x!, y: y!, width: width!, height: height! }
}

/** A group has a measure of its own for what is in it. */
function seenFromGroup(group: XmlElement, box: Box): Box {
  const transform = childOf(childOf(group, 'grpSpPr'), 'xfrm')
  const [outer, inner] = [boxIn(transform), boxIn(transform, 'chOff', 'chExt')]
  if (!outer || !inner || inner.width === 0 || inner.height === 0) return box
  const [across, down] = [outer.width / inner.width, outer.height / inner.height]
  return {
    x: outer.x + (box.x - inner.x) * across,
    y: outer.y + (box.y - inner.y) * down,
    width: box.width * across,
    height: box.height * down,
  }
}
