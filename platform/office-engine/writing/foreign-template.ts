import { type EditableParts, openEditableParts } from '@quillstead/office-package/editable-parts'
import type { OfficeTarget } from '@quillstead/office-package/office-parts'
import { descendants, elementsOf, parseXml, type XmlElement } from '@quillstead/office-package/xml'
import { createOriginsReader } from '../deck/inherited-looks.ts'
import { DeckError } from '../deck/open-deck.ts'
import { forgetUnused, targetOf, withoutElements, withoutReferences } from './copy-slides.ts'
import { areArrangedAlike, nameOfLayout, unusedLayouts } from './samples.ts'
import { openSlideList } from './slide-list.ts'
import { placesOf, type SlidePlaces } from './slide-places.ts'

/**
 * Of anybody's presentation what new ones are made from: the slides that differ in their places, the layouts that none
 * of them uses, and what these need to look as they do.
 */
export function takeTemplate(file: Uint8Array): Uint8Array {
  const parts = openEditableParts(file)
  const slides = keepSamples(parts)
  const layouts = unusedLayouts(parts, slides)
  if (slides.length + layouts.length === 0) {
    throw new DeckError('no_slides', 'This presentation has no slide or layout with a place for a text')
  }
  keepLayouts(parts, new Set([...slides.flatMap(({ path }) => targetOf(parts, path, 'slideLayout') ?? []), ...layouts]))
  const main = targetOf(parts, '', 'officeDocument')!
  for (const [id, { path }] of parts.targets('')) if (path !== main) parts.forget('', id)
  clean(parts, main, new Set())
  const presentation = parseXml(parts.parts.get(main)!)
  // Nobody needs a password for a new presentation.
  presentation.children = elementsOf(presentation).filter(({ name }) => name !== 'modifyVerifier')
  // It may have been a slide show, or a file with macros.
  parts.write(main, presentation, PRESENTATION)
  parts.dropLoose()
  return parts.save()
}

/** Leaves out the layouts of these names. */
export function withoutLayouts(template: Uint8Array, names: readonly string[]): Uint8Array {
  const parts = openEditableParts(template)
  const layouts = [...parts.parts.keys()].filter((path) => /^ppt\/slideLayouts\/[^/]+\.xml$/.test(path))
  keepLayouts(parts, new Set(layouts.filter((path) => !names.includes(nameOfLayout(parts, path)))))
  parts.dropLoose()
  return parts.save()
}

const PRESENTATION = 'application/vnd.openxmlformats-officedocument.presentationml.presentation.main+xml'
const MOST_SLIDES = 24

function keepSamples(parts: EditableParts): { path: string; places: SlidePlaces }[] {
  const slides = openSlideList(parts)
  const originsOf = createOriginsReader(parts.parts)
  const kept: { path: string; places: SlidePlaces }[] = []
  for (const id of slides.ids()) {
    const path = slides.pathOf(id)
    const part = path === undefined ? undefined : parts.parts.get(path)
    const places = part && placesOf(parseXml(part), originsOf(path!))
    const isUseful = places && (places.title !== undefined || places.others.length + places.visuals.length > 0)
    if (isUseful && kept.length < MOST_SLIDES && !kept.some((one) => areArrangedAlike(one.places, places))) {
      kept.push({ path: path!, places })
    } else {
      slides.remove(id)
    }
  }
  return kept
}

/** Masters that lose all their layouts go with them. */
function keepLayouts(parts: EditableParts, kept: ReadonlySet<string>): void {
  const main = targetOf(parts, '', 'officeDocument')!
  const masters = [...parts.targets(main)].filter(([, { type }]) => type === 'slideMaster')
  const empty = masters.filter(([, { path }]) => {
    const layouts = [...parts.targets(path)].filter(([, { type }]) => type === 'slideLayout')
    const left = layouts.filter(([, target]) => !kept.has(target.path))
    if (left.length === layouts.length) return true
    dropReferences(parts, path, left)
    return false
  })
  dropReferences(parts, main, empty)
}

const NEEDED =
  /^(slide|slideLayout|slideMaster|theme|themeOverride|tableStyles|font|image|hyperlink|chart(?!Workbook)\w*|diagram\w+)$/
/** Programs ask before they follow others, or send what stands behind them. */
const HARMLESS_LINK = /^(https?|mailto):/i
const RISKY_ACTION = /^ppaction:\/\/(macro|program|ole)/i

/** Drops macros, embedded objects, comments, notes and links to elsewhere, wherever they are. */
function clean(parts: EditableParts, path: string, seen: Set<string>): void {
  if (seen.has(path) || !parts.parts.has(path)) return
  seen.add(path)
  const targets = [...parts.targets(path)]
  const isNeeded = ({ type, path: target, isExternal }: OfficeTarget): boolean => {
    if (isExternal) return type === 'hyperlink' && HARMLESS_LINK.test(target)
    // Links between slides lead nowhere in a new presentation.
    return NEEDED.test(type) && !(type === 'slide' && path.includes('/slides/'))
  }
  const dropped = targets.filter(([, target]) => !isNeeded(target))
  dropReferences(parts, path, dropped)
  if (/\/slide(s|Layouts|Masters)\//.test(path)) dropObjects(parts, path)
  for (const [, target] of parts.targets(path)) if (!target.isExternal) clean(parts, target.path, seen)
}

function dropReferences(parts: EditableParts, path: string, references: readonly (readonly [string, unknown])[]): void {
  if (references.length === 0) return
  const ids = references.map(([id]) => id)
  for (const id of ids) parts.forget(path, id)
  parts.write(path, withoutReferences(parseXml(parts.parts.get(path)!), new Set(ids)))
}

/** A click may start programs without any reference, and not every object has one. */
function dropObjects(parts: EditableParts, path: string): void {
  const isObject = (element: XmlElement): boolean =>
    element.name === 'graphicFrame' && !descendants(element, 'oleObj').next().done
  const root = withoutElements(
    parseXml(parts.parts.get(path)!),
    (element) => isObject(element) || RISKY_ACTION.test(element.attributes.action ?? ''),
  )
  forgetUnused(parts, path, root)
  parts.write(path, root)
}
