import type { Page } from './page.ts'
import { planPage, textsIn } from './plan-page.ts'
import { roomOf, type Sample } from './samples.ts'
import { WritingError } from './writing-error.ts'

/**
 * The sample that suits a page best: one of its layout, or else that with the largest places. `usual` is the layout
 * that the page has had so far.
 */
export function chooseSample(page: Page, samples: readonly Sample[], usual?: string): Sample {
  const { layout } = page
  const wanted = layout ?? usual
  const named = samples.filter((sample) => wanted !== undefined && isSameLayout(sample.layout, wanted))
  if (layout !== undefined && named.length === 0) {
    const names = [...new Set(samples.map((sample) => sample.layout))].join(', ')
    throw new WritingError('unknown_layout', `There is no layout "${layout}". Take one of these: ${names}.`)
  }
  const reasons = new Map<Sample, string>()
  const choose = (candidates: readonly Sample[]): Sample | undefined => {
    const possible = candidates.flatMap((sample) => {
      try {
        return [{ sample, room: roomOf(sample.places), waste: wasteOf(page, sample, samples) }]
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

/** Nobody minds the case or the sign between words. */
export function isSameLayout(name: string, other: string): boolean {
  const plain = (one: string): string => one.toLowerCase().replace(/[\s_-]+/g, '')
  return plain(name) === plain(other)
}

/** Refuses a sample that would be left half empty. */
function wasteOf(page: Page, sample: Sample, samples: readonly Sample[]): number {
  const { layout, places } = sample
  const { waste, open, visuals } = planPage(page, places)
  const hasOtherNumbers = samples.some((other) => other !== sample && other.layout === layout)
  if (open > 0 && hasOtherNumbers) throw new WritingError('no_place', 'It has places for more items.')
  const shown = new Set(visuals.map(({ place }) => place))
  // An empty placeholder goes without leaving a hole that anybody sees.
  const missing = places.visuals.find(({ place }) => place.shape.name === 'graphicFrame' && !shown.has(place))
  if (page.layout !== undefined && missing) {
    throw new WritingError('no_place', `It is made for a ${missing.kind}. Add one, or take another layout.`)
  }
  return waste
}
