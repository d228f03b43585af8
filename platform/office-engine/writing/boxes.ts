import { parseXml } from '@quillstead/office-package/xml'
import { type createOriginsReader, placeholderOf } from '../deck/inherited-looks.ts'
import { type Box, everyShape, type Place, type SlidePlaces } from './slide-places.ts'

/** Letters and frames leave some air around them. */
export const AIR = 4

export function overlap(one: Box, other: Box): boolean {
  const { across, down } = sharedBy(one, other)
  return across > AIR && down > AIR
}

/** How much of the smaller one both have, as a part of it. */
export function sharedPart(one: Box, other: Box): number {
  const { across, down } = sharedBy(one, other)
  const smaller = Math.min(one.width * one.height, other.width * other.height)
  return across > 0 && down > 0 && smaller > 0 ? (across * down) / smaller : 0
}

/** What the layout and the master draw below a slide. */
export function shapesBelow(parts: ReadonlyMap<string, Uint8Array>, path: string, originsOf: OriginsReader): Place[] {
  return originsOf(path).parts.flatMap((outer) => {
    const part = parts.get(outer)
    return part ? everyShape(parseXml(part), originsOf(outer)) : []
  })
}

type OriginsReader = ReturnType<typeof createOriginsReader>

/** What stands on a slide beside its places, such as icons. Placeholders without a text don't show. */
export function ornamentsOn(shapes: readonly Place[], { title, others, visuals }: SlidePlaces): Place[] {
  const places = new Set([title, ...others, ...visuals.map(({ place }) => place)].map((place) => place?.shape))
  return shapes.filter(({ shape }) => !places.has(shape) && !placeholderOf(shape))
}

/** A ground behind all of the box does no harm. */
export function liesOn(box: Box, shapes: readonly Pick<Place, 'box'>[]): boolean {
  return shapes.some((other) => overlap(other.box, box) && !isWithin(box, other.box))
}

function sharedBy(one: Box, other: Box): { across: number; down: number } {
  return {
    across: Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x),
    down: Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y),
  }
}

function isWithin(box: Box, other: Box): boolean {
  const { across, down } = sharedBy(box, other)
  return across >= box.width - AIR && down >= box.height - AIR
}
