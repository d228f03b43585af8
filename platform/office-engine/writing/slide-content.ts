import { isDeepStrictEqual } from 'node:util'
import type { XmlElement } from '@quillstead/office-package/xml'
import type { Origins } from '../deck/inherited-looks.ts'
import type { Page } from './page.ts'
import { changeText } from './change-text.ts'
import { paragraphsOf, readText, writeText } from './place-text.ts'
import { planPage, VISUAL_KINDS } from './plan-page.ts'
import { type Place, roomWithoutTexts, type SlidePlaces, type VisualKind } from './slide-places.ts'
import type { VisualSetting } from './visual-setting.ts'
import { changeVisual, readVisuals, writeVisual } from './visuals.ts'

/** The texts of a slide, as the agent would write them. */
export function readTexts({ title, others }: SlidePlaces, origins: Origins): Page {
  const texts = others.map(({ shape }) => readText(shape, origins))
  return {
    ...(title && { title: readText(title.shape, origins) }),
    ...(texts.length === 1 && { text: texts[0]! }),
    ...(texts.length > 1 && { items: texts }),
  }
}

/** Places for which the page has nothing go. */
export function fillSlide(places: SlidePlaces, page: Page, setting: VisualSetting): void {
  const { texts, visuals } = planPage(page, places)
  for (const { place, text } of texts) {
    writeText(place.shape, text, paragraphsOf(place.shape), setting.origins)
  }
  const filled = new Set([...texts, ...visuals].map(({ place }) => place))
  for (const place of [places.title, ...places.others, ...places.visuals.map((visual) => visual.place)]) {
    if (place && !filled.has(place)) removeShape(place)
  }
  const isAlone = texts.every(({ place }) => place === places.title)
  for (const { place, kind } of visuals) {
    const box = isAlone && kind !== 'picture' ? roomWithoutTexts(place, places) : place.box
    writeVisual(kind, page, { ...place, box }, places, setting)
  }
}

/**
 * Writes what has changed into the places where it stands, and leaves all else as somebody may have formatted it.
 * Answers false when the slide has no such places. `usual` are those of the slide's sample; `mayShrink` says whether
 * places may go when there are fewer items.
 */
export function changeSlide(
  places: SlidePlaces,
  changes: Partial<Page>,
  usual: SlidePlaces | undefined,
  setting: VisualSetting,
  mayShrink = false,
): boolean {
  const { title, others, visuals } = places
  const given = changes.items ?? []
  const items = mayShrink && given.length > 0 ? others.map((_, index) => given[index] ?? '') : given
  const texts = [
    ...('title' in changes ? [{ place: title, text: changes.title, sample: usual?.title }] : []),
    ...('text' in changes ? [{ place: onlyOne(others), text: changes.text, sample: usual?.others[0] }] : []),
    ...items.map((text, index) => ({ place: others[index], text, sample: usual?.others[index] })),
  ]
  const before = readVisuals(places, setting)
  const isChanged = (kind: VisualKind): boolean => kind in changes && !isDeepStrictEqual(changes[kind], before[kind])
  const shown = VISUAL_KINDS.filter(isChanged).map((kind) => ({
    kind,
    place: visuals.find((visual) => visual.kind === kind)?.place,
    isGiven: changes[kind] != null,
  }))
  if (changes.items && (items.length !== others.length || given.length > others.length)) return false
  if (texts.some(({ place, text }) => !place && text?.trim())) return false
  // A chart takes the room of a text that goes.
  const isFreed = texts.some(({ place, text }) => place && place !== title && !text?.trim())
  if (isFreed && !mayShrink && visuals.some(({ kind }) => kind !== 'picture')) return false
  if (shown.some(({ place, isGiven }) => !place && isGiven)) return false

  for (const { place, text, sample } of texts) {
    if (!place) continue
    if (!text?.trim()) removeShape(place)
    else if (text !== readText(place.shape, setting.origins)) {
      changeText(place.shape, text, looksOf(place, sample), setting.origins)
    }
  }
  // Those who can't see a picture hear the title.
  const content = { ...changes, ...(title && { title: readText(title.shape, setting.origins) }) }
  for (const { kind, place, isGiven } of shown) {
    if (!place) continue
    if (!isGiven) removeShape(place)
    else if (!changeVisual(kind, content, place, setting)) writeVisual(kind, content, place, places, setting)
  }
  return true
}

function onlyOne(places: readonly Place[]): Place | undefined {
  return places.length === 1 ? places[0] : undefined
}

function removeShape({ shape, parent }: Place): void {
  parent.children = parent.children.filter((child) => child !== shape)
}

/** A text that was short has forgotten how its further lines looked. */
function looksOf({ shape }: Place, sample: Place | undefined): XmlElement[] {
  const own = paragraphsOf(shape)
  return sample ? [...own, ...paragraphsOf(sample.shape).slice(own.length)] : own
}
