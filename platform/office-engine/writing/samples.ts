import type { EditableParts } from '@quillstead/office-package/editable-parts'
import { childOf, descendants, elementsOf, parseXml, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { createOriginsReader, placeholderOf } from '../deck/inherited-looks.ts'
import { shapesBelow } from './boxes.ts'
import { SLIDE_TYPE, targetOf } from './copy-slides.ts'
import { drawn, paragraphsOf } from './place-text.ts'
import { openSlideList } from './slide-list.ts'
import {
  areaOf,
  type Box,
  everyShape,
  inReadingOrder,
  type Place,
  placesOf,
  roomWithoutTexts,
  type SlidePlaces,
} from './slide-places.ts'

/** A slide that new ones are copied from. */
export interface Sample {
  /** Its name for the agent. Those with another number of items share it. */
  layout: string
  path: string
  slide: XmlElement
  /** All that stands on it. */
  shapes: Place[]
  /** All that its layout and its master draw. */
  below: Place[]
  places: SlidePlaces
}

/** All slides of a presentation, and one for each layout that none of them uses. */
export function readSamples(source: EditableParts): Sample[] {
  const slides = openSlideList(source)
  const originsOf = createOriginsReader(source.parts)
  const read = (path: string): Omit<Sample, 'layout'> => {
    const slide = parseXml(source.parts.get(path)!)
    return {
      path,
      slide,
      shapes: everyShape(slide, originsOf(path)),
      below: shapesBelow(source.parts, path, originsOf),
      places: placesOf(slide, originsOf(path)),
    }
  }
  const own = slides.ids().flatMap((id) => slides.pathOf(id) ?? [])
  const shown = own.filter((path) => source.parts.has(path)).map(read)
  const model = roomiest(shown)
  const prompts = unusedLayouts(source, shown).map((layout) => {
    const isAlike = model && masterOf(source, layout) === masterOf(source, model.path)
    return read(slideFrom(layout, source, isAlike ? model.places : undefined))
  })
  const named = createNames()
  return [...shown, ...prompts].map((sample) => {
    const layout = nameOfLayout(source, targetOf(source, sample.path, 'slideLayout') ?? '')
    return { ...sample, layout: named(layout, sample.places) }
  })
}

/**
 * Some files have the same ones below each of many masters. Then those count that belong to the slide with the most room
 * for texts: others are made for titles.
 */
export function unusedLayouts(source: EditableParts, slides: readonly SlidePart[]): string[] {
  const model = roomiest(slides)
  const known = new Set(slides.map(({ path }) => nameOfLayout(source, targetOf(source, path, 'slideLayout') ?? '')))
  const layouts = [...source.parts.keys()].filter((path) => LAYOUT.test(path))
  const usual = layouts.filter((path) => model && masterOf(source, path) === masterOf(source, model.path))
  return [...usual, ...layouts.filter((path) => !usual.includes(path))].filter((path) => {
    const name = nameOfLayout(source, path)
    if (known.has(name) || promptsIn(source, path).length === 0) return false
    known.add(name)
    return true
  })
}

type SlidePart = Pick<Sample, 'path' | 'places'>

function roomiest<Slide extends SlidePart>(slides: readonly Slide[]): Slide | undefined {
  return slides.toSorted((one, other) => roomOf(other.places) - roomOf(one.places))[0]
}

/** Of a slide or a layout. */
function masterOf(source: EditableParts, path: string): string | undefined {
  return targetOf(source, targetOf(source, path, 'slideLayout') ?? path, 'slideMaster')
}

/** For texts. */
export function roomOf({ others }: SlidePlaces): number {
  return others.reduce((sum, place) => sum + areaOf(place), 0)
}

/** On one line and short, since the agent is told all of them, whoever has written them. */
export function nameOfLayout(parts: EditableParts, path: string): string {
  const part = parts.parts.get(path)
  const name = (part && childOf(parseXml(part), 'cSld')?.attributes.name) ?? ''
  return Array.from(name.replace(/\s+/g, ' ').trim()).slice(0, MOST_LETTERS).join('').trim() || 'Slide'
}

const MOST_LETTERS = 80

const LAYOUT = /^ppt\/slideLayouts\/[^/]+\.xml$/

/** Slides of layouts with one name share it if their places are the same, or differ in the number of items alone. */
function createNames(): (name: string, places: SlidePlaces) => string {
  const kinds = new Map<string, { kind: string; members: SlidePlaces[] }>()
  return (name, places) => {
    const { title, others, visuals } = places
    const isRow = others.length > 1
    const kind = [title !== undefined, isRow, ...visuals.map((visual) => visual.kind)].join()
    for (let number = 1; ; number += 1) {
      const free = number === 1 ? name : `${name} ${number}`
      const known = kinds.get(free)
      if (!known) kinds.set(free, { kind, members: [places] })
      if (!known || known.members.some((member) => areArrangedAlike(member, places))) return free
      const isOtherNumber = known.members.every((member) => member.others.length !== others.length)
      if (known.kind !== kind || !isRow || !isOtherNumber) continue
      known.members.push(places)
      return free
    }
  }
}

/** Whether two slides look alike but for what they say. */
export function areArrangedAlike(one: SlidePlaces, other: SlidePlaces): boolean {
  const cornersOf = ({ title, others, visuals }: SlidePlaces): { kind: string; box: Box }[] => [
    ...(title ? [{ kind: 'title', box: title.box }] : []),
    ...inReadingOrder(others).map(({ box }) => ({ kind: 'text', box })),
    ...visuals.map(({ kind, place }) => ({ kind, box: place.box })),
  ]
  const [places, others] = [cornersOf(one), cornersOf(other)]
  return (
    places.length === others.length &&
    places.every(({ kind, box }, index) => {
      const { kind: otherKind, box: near } = others[index]!
      // Tables are as high as their rows.
      const isSameSize = isNear(box.width, near.width) && (kind === 'table' || isNear(box.height, near.height))
      return kind === otherKind && isNear(box.x, near.x) && isNear(box.y, near.y) && isSameSize
    })
  )
}

/** Whether nothing stands on a slide that isn't where a copy of the sample would have it. */
export function isCopyOf(shapes: readonly Place[], sample: Sample): boolean {
  const { others, visuals } = sample.places
  const grown = [...others, ...visuals.map(({ place }) => place)].map((place) => {
    return { box: roomWithoutTexts(place, sample.places) }
  })
  return shapes.every(({ box }) =>
    [...sample.shapes, ...grown].some(({ box: other }) => {
      return isNear(box.x, other.x) && isNear(box.y, other.y) && isNear(box.width, other.width)
    }),
  )
}

function isNear(length: number, to: number): boolean {
  return Math.abs(length - to) <= TOLERANCE
}

const TOLERANCE = 6

/** Writes a slide with the prompts of a layout, and answers its path. `model` is how a slide beside it looks. */
function slideFrom(layout: string, source: EditableParts, model: SlidePlaces | undefined): string {
  const path = source.freePath('ppt/slides/slide#.xml')
  const slide = parseXml(EMPTY_SLIDE)
  const prompts = promptsIn(source, layout).map((shape) => promptOf(shape, model))
  childOf(childOf(slide, 'cSld'), 'spTree')!.children.push(...prompts)
  source.write(path, slide, SLIDE_TYPE)
  source.refer(path, { path: layout, type: 'slideLayout' })
  return path
}

/** The placeholders that people fill, and that of the slide's number. */
function promptsIn(source: EditableParts, layout: string): XmlElement[] {
  const tree = childOf(childOf(parseXml(source.parts.get(layout)!), 'cSld'), 'spTree')
  const shapes = tree ? elementsOf(tree).filter(({ name }) => name === 'sp') : []
  const typeOf = (shape: XmlElement): string => placeholderOf(shape)?.attributes.type ?? 'obj'
  const prompts = shapes.filter((shape) => placeholderOf(shape) && !/^(dt|ftr|hdr)$/.test(typeOf(shape)))
  return prompts.some((shape) => typeOf(shape) !== 'sldNum') ? prompts : []
}

/**
 * A placeholder that leaves its look to the layout, unless the file's own slides don't either: many have colours and
 * places of their own. Those without a number can't be found in the layout, so they say their place.
 */
function promptOf(shape: XmlElement, model: SlidePlaces | undefined): XmlElement {
  const { idx, type = 'obj' } = placeholderOf(shape)!.attributes
  const body = childOf(shape, 'txBody')
  const paragraph = childOf(body, 'p') ?? drawn('p')
  const text = type === 'sldNum' || textOf(paragraph).trim() !== '' ? paragraph : prompted(paragraph, type)
  const [names, frame, ...others] = elementsOf(shape)
  const like = type === 'title' ? model?.title : type === 'sldNum' ? undefined : model?.others[0]
  const place = idx === undefined ? elementsOf(frame!).filter(({ name }) => name === 'xfrm') : []
  const properties = (type === 'title' && like && childOf(like.shape, 'spPr')) || { ...frame!, children: place }
  // Further paragraphs show the levels below.
  const content = [...parseXml(EMPTY_BODY).children, like ? colouredLike(text, like) : text]
  return {
    ...shape,
    children: [
      names!,
      properties,
      ...others.flatMap((part) => (part === body ? [{ ...part, children: content }] : [])),
    ],
  }
}

/** Takes colour and font from a text that somebody has written. */
function colouredLike(paragraph: XmlElement, { shape }: Place): XmlElement {
  const [look] = descendants(paragraphsOf(shape)[0] ?? shape, 'rPr')
  if (!look || look.children.length === 0) return paragraph
  const children = elementsOf(paragraph).map((run) => {
    if (run.name !== 'r') return run
    const own = childOf(run, 'rPr') ?? drawn('rPr')
    return {
      ...run,
      children: [{ ...own, children: look.children }, ...elementsOf(run).filter(({ name }) => name === 't')],
    }
  })
  return { ...paragraph, children }
}

const PROMPTS: Partial<Record<string, string>> = { title: 'The title', ctrTitle: 'The title' }

/** An empty paragraph knows how a text in it looks. */
function prompted(paragraph: XmlElement, type: string): XmlElement {
  const look = childOf(paragraph, 'endParaRPr')
  const run = drawn('r', {}, [
    ...(look ? [{ ...look, name: 'rPr' }] : []),
    drawn('t', {}, [PROMPTS[type] ?? 'The text']),
  ])
  return { ...paragraph, children: [...elementsOf(paragraph).filter(({ name }) => name === 'pPr'), run] }
}

const EMPTY_BODY = '<p:txBody><a:bodyPr/><a:lstStyle/></p:txBody>'
const EMPTY_SLIDE =
  '<p:sld xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" ' +
  'xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships" ' +
  'xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main"><p:cSld><p:spTree><p:nvGrpSpPr>' +
  '<p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/></p:spTree></p:cSld>' +
  '<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr></p:sld>'
