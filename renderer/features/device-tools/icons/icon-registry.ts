import pictures from './icon-registry.json'
import { iconUrl } from './icon-url.ts'

/** The addresses of all pictures, by the slug of what they stand for. `scripts/draw-icons.ts` draws them. */
export const iconRegistry: ReadonlyMap<string, string> = new Map(
  Object.entries(pictures).map(([key, picture]) => [key, iconUrl(picture)]),
)
