/*
 * Tells for each layout what its sample shows and how many letters its places hold. Samples are
 * first reduced to one for each layout, and only those are read and measured.
 */
import type { Layout } from './page.ts'
import type { Sample } from './samples.ts'
import { readTexts } from './slide-content.ts'
import { lettersFor } from './text-room.ts'
import type { VisualSetting } from './visual-setting.ts'
import { readVisuals } from './visuals.ts'

/** Each layout once, with the most items that it can have. */
export function describeLayouts(samples: readonly Sample[], settingOf: (path: string) => VisualSetting): Layout[] {
  const largest = new Map<string, Sample>()
  for (const sample of samples) {
    const known = largest.get(sample.layout)
    // On a tie the earlier sample stays. Replacing one keeps its position in the map, so layouts
    // come in the order in which they were first met.
    if (!known || known.places.others.length < sample.places.others.length) largest.set(sample.layout, sample)
  }
  return [...largest.values()].map(({ layout, path, places }) => {
    const setting = settingOf(path)
    const { origins, measure } = setting
    const { title, others } = places
    const rooms = others.map(({ shape }) => lettersFor(shape, origins, measure))
    return {
      layout,
      sample: { ...readTexts(places, origins), ...readVisuals(places, setting) },
      room: {
        ...(title && { title: lettersFor(title.shape, origins, measure) }),
        ...(rooms.length === 1 && { text: rooms[0]! }),
        ...(rooms.length > 1 && { items: rooms }),
      },
    }
  })
}
