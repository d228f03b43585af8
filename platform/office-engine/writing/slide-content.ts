import type { XmlElement } from '@quillstead/office-package/xml'
import type { Origins } from '../deck/inherited-looks.ts'
import type { Page } from './page.ts'
import { paragraphsOf, readText, writeText } from './place-text.ts'
import type { PagePlan } from './plan-page.ts'
import type { Place, SlidePlaces } from './slide-places.ts'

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
export function fillSlide(places: SlidePlaces, plan: PagePlan, origins: Origins): void {
  for (const { place, text } of plan.texts) writeText(place.shape, text, paragraphsOf(place.shape), origins)
  const filled = new Set([...plan.texts, ...plan.visuals].map(({ place }) => place))
  for (const place of [places.title, ...places.others, ...places.visuals.map((visual) => visual.place)]) {
    if (place && !filled.has(place)) removeShape(place)
  }
}

export function removeShape({ shape, parent }: Place): void {
  parent.children = parent.children.filter((child) => child !== shape)
}

/**
 * Writes what has changed into the places where it stands, and leaves all else as somebody may have formatted it.
 * Answers false when the slide has no such places. `usual` are those of the slide's sample.
 */
export function changeTexts(
  places: SlidePlaces,
  changes: Partial<Page>,
  origins: Origins,
  usual: SlidePlaces | undefined,
): boolean {
  const { title, others } = places
  const wanted = [
    ...('title' in changes ? [{ place: title, text: changes.title, sample: usual?.title }] : []),
    ...('text' in changes
      ? [{ place: others.length === 1 ? others[0] : undefined, text: changes.text, sample: usual?.others[0] }]
      : []),
    ...(changes.items ?? []).map((text, index) => ({ place: others[index], text, sample: usual?.others[index] })),
  ]
  if (changes.items && changes.items.length !== others.length) return false
  if (wanted.some(({ place, text }) => !place && text?.trim())) return false
  for (const { place, text = '', sample } of wanted) {
    if (!place) continue
    if (text.trim() === '') removeShape(place)
    else if (text !== readText(place.shape, origins)) writeText(place.shape, text, looksOf(place, sample), origins)
  }
  return true
}

/** A text that was short has forgotten how its further lines looked. */
function looksOf({ shape }: Place, sample: Place | undefined): XmlElement[] {
  const own = paragraphsOf(shape)
  return sample ? [...own, ...paragraphsOf(sample.shape).slice(own.length)] : own
}
