import type { Origins } from '../deck/inherited-looks.ts'
import type { MeasureText } from '../deck/text-width.ts'
import type { Layout } from './page.ts'
import type { Sample } from './samples.ts'
import { readTexts } from './slide-content.ts'
import { lettersFor } from './text-room.ts'

/** Each layout once, with the most items that it can have. */
export function describeLayouts(
  samples: readonly Sample[],
  originsOf: (path: string) => Origins,
  measure: MeasureText,
): Layout[] {
  const largest = new Map<string, Sample>()
  for (const sample of samples) {
    const known = largest.get(sample.layout)
    if (!known || known.places.others.length < sample.places.others.length) largest.set(sample.layout, sample)
  }
  return [...largest.values()].map(({ layout, path, places }) => {
    const origins = originsOf(path)
    const { title, others } = places
    const rooms = others.map(({ shape }) => lettersFor(shape, origins, measure))
    return {
      layout,
      sample: readTexts(places, origins),
      room: {
        ...(title && { title: lettersFor(title.shape, origins, measure) }),
        ...(rooms.length === 1 && { text: rooms[0]! }),
        ...(rooms.length > 1 && { items: rooms }),
      },
    }
  })
}
