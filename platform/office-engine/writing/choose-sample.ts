import { placeholderOf } from '../deck/inherited-looks.ts'
import { liesOn, ornamentsOn, sharedPart } from './boxes.ts'
import type { Page } from './page.ts'
import { planPage, textsIn, VISUAL_KINDS } from './plan-page.ts'
import { roomOf, type Sample } from './samples.ts'
import { type Box, type Place, roomWithoutTexts, type VisualKind } from './slide-places.ts'
import { WritingError } from './writing-error.ts'

/**
 * The sample that suits a page best: one of its layout, or else that with the largest places.
 */
export function chooseSample(page: Page, samples: readonly Sample[], { usual, isFirst, fits }: SampleChoice): Sample {
  const { layout } = page
  const wanted = layout ?? usual
  const cover = isFirst && wanted === undefined && isForCover(page) ? coverAmong(page, samples) : undefined
  if (cover) return cover
  const named = samples.filter((sample) => wanted !== undefined && isSameLayout(sample.layout, wanted))
  if (layout !== undefined && named.length === 0) {
    const names = [...new Set(samples.map((sample) => sample.layout))].join(', ')
    throw new WritingError('unknown_layout', `There is no layout "${layout}". Take one of these: ${names}.`)
  }
  const reasons = new Map<Sample, string>()
  const choose = (candidates: readonly Sample[]): Sample | undefined => {
    const possible = candidates.flatMap((sample) => {
      try {
        return [{ sample, room: roomOf(sample.places), waste: wasteOf(page, sample, samples, fits) }]
      } catch (error) {
        if (!(error instanceof WritingError)) throw error
        reasons.set(sample, error.message)
        return []
      }
    })
    return possible.toSorted((one, other) => one.waste - other.waste || other.room - one.room)[0]?.sample
  }
  const best = choose(named) ?? (layout === undefined ? choose(samples) : undefined)
  if (best) return best

  const numbers = named.map(({ places }) => places.others.length)
  const [fewest, most] = [Math.min(...numbers), Math.max(...numbers)]
  const items = textsIn({ ...page, title: '' }).length
  const reason =
    fewest < most && (items < fewest || items > most)
      ? `It has places for ${fewest} to ${most} items, and this page has ${items}.`
      : [...reasons.values()].at(-1)
  const whole = layout === undefined ? 'No layout can show all of this page.' : `"${layout}" can't show this page.`
  throw new WritingError('no_place', `${whole} ${reason ?? ''}`.trim())
}

export interface SampleChoice {
  /** The layout that the page has had so far. */
  usual?: string | undefined
  /** Whether the presentation begins with it. */
  isFirst?: boolean
  /** Whether a text has room in a place of a sample. */
  fits(text: string, place: Place, sample: Sample): boolean
}

/** With a title, and at most a line. */
function isForCover(page: Page): boolean {
  const texts = textsIn({ ...page, title: '' })
  const isLine = texts.length === 0 || (texts.length === 1 && !/\n|^\s*[-•*]\s/.test(texts[0]!.trim()))
  return textsIn({ title: page.title ?? '' }).length > 0 && isLine && VISUAL_KINDS.every((kind) => page[kind] == null)
}

function coverAmong(page: Page, samples: readonly Sample[]): Sample | undefined {
  const isCover = ({ places: { title } }: Sample): boolean =>
    title !== undefined && placeholderOf(title.shape)?.attributes.type === 'ctrTitle'
  const cover = samples.find(isCover) ?? samples[0]
  try {
    return cover && planPage(page, cover.places) && cover
  } catch (error) {
    if (error instanceof WritingError) return undefined
    throw error
  }
}

/** Nobody minds the case or the sign between words. */
export function isSameLayout(name: string, other: string): boolean {
  const plain = (one: string): string => one.toLowerCase().replace(/[\s_-]+/g, '')
  return plain(name) === plain(other)
}

/** Refuses a sample that would be left half empty. */
function wasteOf(page: Page, sample: Sample, samples: readonly Sample[], fits: SampleChoice['fits']): number {
  const { layout, places, shapes, below } = sample
  const { texts, waste, open, visuals } = planPage(page, places)
  const hasOtherNumbers = samples.some((other) => other !== sample && other.layout === layout)
  if (open > 0 && hasOtherNumbers) throw new WritingError('no_place', 'It has places for more items.')
  const shown = new Set(visuals.map(({ place }) => place))
  // An empty placeholder goes without leaving a hole that anybody sees.
  const missing = places.visuals.find(({ place }) => place.shape.name === 'graphicFrame' && !shown.has(place))
  if (page.layout !== undefined && missing) {
    throw new WritingError('no_place', `It is made for a ${missing.kind}. Add one, or take another layout.`)
  }
  const isAlone = texts.every(({ place }) => place === places.title)
  const others = [...texts.map(({ place }) => place), ...ornamentsOn([...below, ...shapes], places)]
  const troubleOf = ({ kind, place }: (typeof visuals)[number]): number => {
    const { width, height } = LEAST_ROOM[kind]
    const box = isAlone && kind !== 'picture' ? roomWithoutTexts(place, places) : place.box
    const needed = height + (kind === 'table' ? (page.table?.length ?? 0) * USUAL_ROW : 0)
    const missing = 1 - Math.min(1, box.width / width, box.height / needed)
    return missing * TOO_SMALL + (liesOn(box, others) ? COVERING : 0)
  }
  const isCovered = (place: Place): boolean =>
    texts.some((other) => other.place !== place && sharedPart(other.place.box, place.box) > COVERED)
  const tight = texts.filter(({ place, text }) => !fits(text, place, sample) || isCovered(place))
  return waste + tight.length * TIGHT + visuals.reduce((sum, visual) => sum + troubleOf(visual), 0)
}

/** A text that is far too long for its place is worse than a few empty places. */
const TIGHT = 6
/** Nobody likes a chart that stands on icons, and nobody can read one that is a strip. */
const COVERING = 20
const TOO_SMALL = 80
/** Tables need more for each row. */
const LEAST_ROOM: Record<VisualKind, Pick<Box, 'width' | 'height'>> = {
  chart: { width: 240, height: 140 },
  table: { width: 240, height: 0 },
  picture: { width: 80, height: 80 },
}
/** With a text of one or two lines. */
const USUAL_ROW = 45
/** Frames may touch each other where no letters stand. */
const COVERED = 0.3
