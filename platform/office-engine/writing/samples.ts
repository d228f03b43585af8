import type { EditableParts } from '@quillstead/office-package/editable-parts'
import { childOf, elementsOf, parseXml, type XmlElement } from '@quillstead/office-package/xml'
import { createOriginsReader, placeholderOf } from '../deck/inherited-looks.ts'
import { SLIDE_TYPE, targetOf } from './copy-slides.ts'
import { openSlideList } from './slide-list.ts'
import { type Box, placesOf, type SlidePlaces } from './slide-places.ts'

/** A slide that new ones are copied from. */
export interface Sample {
  /** Its name for the agent. Those with another number of items share it. */
  layout: string
  path: string
  slide: XmlElement
  places: SlidePlaces
}

/** All slides of a presentation, and one for each layout that none of them uses. */
export function readSamples(source: EditableParts): Sample[] {
  const slides = openSlideList(source)
  const paths = slides.ids().flatMap((id) => slides.pathOf(id) ?? [])
  const layouts = unusedLayouts(source, paths)
  const originsOf = createOriginsReader(source.parts)
  const named = createNames()
  return [...paths, ...layouts.map((path) => slideFrom(path, source))].map((path) => {
    const slide = parseXml(source.parts.get(path)!)
    const places = placesOf(slide, originsOf(path))
    const layout = targetOf(source, path, 'slideLayout') ?? ''
    return { path, slide, places, layout: named(nameOfLayout(source, layout), places) }
  })
}

/** Some files have the same ones below each of many masters. */
export function unusedLayouts(source: EditableParts, slides: readonly string[]): string[] {
  const known = new Set(slides.map((path) => nameOfLayout(source, targetOf(source, path, 'slideLayout') ?? '')))
  return [...source.parts.keys()].filter((path) => {
    const name = LAYOUT.test(path) ? nameOfLayout(source, path) : undefined
    if (name === undefined || known.has(name) || promptsIn(source, path).length === 0) return false
    known.add(name)
    return true
  })
}

export function nameOfLayout(parts: EditableParts, path: string): string {
  const part = parts.parts.get(path)
  return (part && childOf(parseXml(part), 'cSld')?.attributes.name?.trim()) || 'Slide'
}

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
    ...others.map(({ box }) => ({ kind: 'text', box })),
    ...visuals.map(({ kind, place }) => ({ kind, box: place.box })),
  ]
  const [places, others] = [cornersOf(one), cornersOf(other)]
  const isNear = (length: number, to: number): boolean => Math.abs(length - to) <= TOLERANCE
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

const TOLERANCE = 6

/** Writes a slide with the prompts of a layout, and answers its path. */
function slideFrom(layout: string, source: EditableParts): string {
  const path = source.freePath('ppt/slides/slide#.xml')
  const slide = parseXml(EMPTY_SLIDE)
  childOf(childOf(slide, 'cSld'), 'spTree')!.children.push(...promptsIn(source, layout).map(promptOf))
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

/** A placeholder that leaves its look to the layout. Those without a number can't be found there, so they say their place. */
function promptOf(shape: XmlElement): XmlElement {
  const isNumbered = placeholderOf(shape)?.attributes.idx !== undefined
  return {
    ...shape,
    children: elementsOf(shape).flatMap((part) => {
      if (part.name === 'nvSpPr') return [part]
      if (part.name === 'spPr') {
        return [{ ...part, children: isNumbered ? [] : elementsOf(part).filter(({ name }) => name === 'xfrm') }]
      }
      if (part.name !== 'txBody') return []
      // Further paragraphs show the levels below.
      const [first] = elementsOf(part).filter(({ name }) => name === 'p')
      return [{ ...part, children: [...parseXml(EMPTY_BODY).children, ...(first ? [first] : [])] }]
    }),
  }
}

const EMPTY_BODY = '<p:txBody><a:bodyPr/><a:lstStyle/></p:txBody>'
const EMPTY_SLIDE =
  '<p:sld xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" ' +
  'xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships" ' +
  'xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main"><p:cSld><p:spTree><p:nvGrpSpPr>' +
  '<p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/></p:spTree></p:cSld>' +
  '<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr></p:sld>'
