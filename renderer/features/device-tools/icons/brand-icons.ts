import pictures from './brand-icons.json'
import { iconUrl } from './icon-url.ts'

/** The few pictures that every page has at hand. `scripts/draw-icons.ts` draws them. */
export const brandIcons: ReadonlyMap<string, string> = new Map(Object.entries(pictures))

export function builtinBrandIconUrl(brand: string): string | undefined {
  const picture = brandIcons.get(brand)
  return picture && iconUrl(picture)
}
