import type { Page } from './page.ts'
import { areaOf, type Place, type SlidePlaces, type VisualKind } from './slide-places.ts'
import { WritingError } from './writing-error.ts'

/** What of a page comes into which place. Places that are in neither list go. */
export interface PagePlan {
  texts: readonly { place: Place; text: string }[]
  visuals: readonly { place: Place; kind: VisualKind }[]
  /** How little the places suit: what goes, is joined, or stands where something else was meant to. */
  waste: number
  /** How many places for texts go. */
  open: number
}

export const VISUAL_KINDS = ['table', 'chart', 'picture'] as const

/** Refuses a page for which the places don't suffice. */
export function planPage(page: Page, places: SlidePlaces): PagePlan {
  if (VISUAL_KINDS.every((kind) => page[kind] == null) && textsIn(page).length === 0) {
    throw new WritingError('no_place', 'The page is empty. Give it a title, and what it is about.')
  }
  const { title, others } = places
  const { shown, free, strange } = placeVisuals(page, places)
  const ownTitle = title ? given(page.title) : []
  const rest = [...(title ? [] : given(page.title)), ...given(page.text), ...(page.items ?? []).flatMap(given)]
  const isJoined = free.length === 1 && rest.length > 1
  const texts = isJoined ? [joined(page, title !== undefined)] : rest
  if (texts.length > free.length) {
    throw new WritingError(
      'no_place',
      free.length === 0
        ? 'It has no place for a text beside that. Put it into the notes, or onto a page of its own.'
        : `It has ${free.length} places for texts, and this page has ${texts.length}. Leave some out, join them, or make two pages.`,
    )
  }
  const filled = [
    ...ownTitle.map((text) => ({ place: title!, text })),
    ...texts.map((text, index) => ({ place: free[index]!, text })),
  ]
  const all = (title ? 1 : 0) + others.length + places.visuals.length
  const left = all - filled.length - shown.length
  const open = free.length - texts.length
  return { texts: filled, visuals: shown, open, waste: left + strange * STRANGE + (isJoined ? rest.length : 0) }
}

/** A chart in a column for texts is worse than a few items that become points beside it. */
const STRANGE = 6

/** Into frames of their kind, else into another one, else into the largest place for a text. */
function placeVisuals(page: Page, { others, visuals }: SlidePlaces) {
  const frames = [...visuals]
  const free = [...others]
  const shown: { place: Place; kind: VisualKind }[] = []
  let strange = 0
  const take = (kind: VisualKind, place: Place): void => void shown.push({ place, kind })
  for (const kind of VISUAL_KINDS.filter((one) => page[one] != null)) {
    const same = frames.findIndex((frame) => frame.kind === kind)
    if (same !== -1) {
      take(kind, frames.splice(same, 1)[0]!.place)
      continue
    }
    strange += 1
    const [largest] = free.toSorted((one, other) => areaOf(other) - areaOf(one))
    if (frames.length > 0) take(kind, frames.shift()!.place)
    else if (largest) take(kind, free.splice(free.indexOf(largest), 1)[0]!)
    else throw new WritingError('no_place', `It has no place for a ${kind}.`)
  }
  return { shown, free, strange }
}

/** All that are given, its title too. */
export function textsIn({ title, text, items = [] }: Page): string[] {
  return [title, text, ...items].flatMap(given)
}

function given(text: string | undefined): string[] {
  return text === undefined || text.trim() === '' ? [] : [text]
}

/** Where there is but one place, items become points in it. */
function joined({ title, text, items = [] }: Page, hasTitle: boolean): string {
  const points = items.flatMap(given).map((item) => {
    const [first = '', ...others] = item.split('\n').filter((line) => line.trim() !== '')
    return [`- ${withoutMark(first)}`, ...others.map((line) => `  - ${withoutMark(line)}`)].join('\n')
  })
  return [...(hasTitle ? [] : given(title)), ...given(text), ...points].join('\n')
}

function withoutMark(line: string): string {
  return line.replace(/^\s*[-•*]\s+/, '')
}
