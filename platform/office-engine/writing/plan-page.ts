import type { Page } from './page.ts'
import { roomOf, type Sample } from './samples.ts'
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
  return { texts: filled, visuals: shown, open, waste: left + strange + (isJoined ? rest.length : 0) }
}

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

/**
 * The sample that suits a page best: one of its layout, or else that with the largest places. `usual` is the layout
 * that the page has had so far.
 */
export function chooseSample(page: Page, samples: readonly Sample[], usual?: string): Sample {
  const wanted = page.layout ?? usual
  const named = samples.filter(({ layout }) => wanted !== undefined && isSameLayout(layout, wanted))
  if (page.layout !== undefined && named.length === 0) {
    const names = [...new Set(samples.map(({ layout }) => layout))].join(', ')
    throw new WritingError('unknown_layout', `There is no layout "${page.layout}". Take one of these: ${names}.`)
  }
  const reasons: string[] = []
  const bestOf = (candidates: readonly Sample[]): Sample | undefined => {
    const possible = candidates.flatMap((sample) => {
      try {
        const { waste, open } = planPage(page, sample.places)
        // Where each number of items has an arrangement of its own, none is left half empty.
        const isForMore = open > 0 && samples.some((other) => other !== sample && other.layout === sample.layout)
        if (isForMore) throw new WritingError('no_place', `It wants at least ${sample.places.others.length} items.`)
        return [{ sample, waste, room: roomOf(sample.places) }]
      } catch (error) {
        if (!(error instanceof WritingError)) throw error
        reasons.push(error.message)
        return []
      }
    })
    return possible.toSorted((one, other) => one.waste - other.waste || other.room - one.room)[0]?.sample
  }
  const best = bestOf(named) ?? (page.layout === undefined ? bestOf(samples) : undefined)
  if (best) return best
  const start =
    page.layout === undefined
      ? 'No layout can show all of this page.'
      : `The layout "${page.layout}" can't show this page.`
  throw new WritingError('no_place', `${start} ${reasons.at(-1) ?? ''}`.trim())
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

/** Nobody minds the case or the sign between words. */
export function isSameLayout(name: string, other: string): boolean {
  const plain = (one: string): string => one.toLowerCase().replace(/[\s_-]+/g, '')
  return plain(name) === plain(other)
}
