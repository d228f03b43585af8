/*
 * Decides whether the kernel's answers fit the page that was asked for. `requirePage` compares a
 * prepared frame with the wanted viewport, source and slide, and `objectsOfTexts` turns its texts
 * into places in the object list. `requirePicks` needs those places later, to tell whether a hit
 * on a text names the object in which the text stands. A mismatch throws, and what is accepted is
 * passed on without copying.
 */
import type { Unproven } from '../playback-client/identity.ts'
import { sameViewport, type Viewport } from '../playback-client/viewport.ts'
import { isDigest } from './document-information.ts'

/** A slide as it is shown: its picture, and what can be pointed at. */
export interface PreparedPage {
  /** Names this state of the page. */
  view: string
  info: PageInformation
  /** Red, green, blue and opacity of each pixel, row by row. */
  pixels: Uint8Array
}

export interface PageInformation {
  viewport: Viewport
  page: { sourceSha256: string; slide: string }
  objects: { object: ObjectIdentity }[]
  textFrames: { object: ObjectIdentity }[]
}

export interface ObjectIdentity {
  part: string
  nativeId: number
}

/** What was asked for. */
export interface WantedPage {
  viewport: Viewport
  expectedSourceSha256: string
  slide: string
}

export function requirePage(
  { status, view, info }: { status?: unknown; view?: unknown; info?: unknown },
  pixels: Uint8Array,
  { viewport, expectedSourceSha256, slide }: WantedPage,
): PreparedPage {
  const shown = info as Unproven<PageInformation> | undefined
  // Four bytes to a pixel: a frame of 2 by 1 needs exactly 8.
  const byteLength = viewport.width * viewport.height * 4
  const isWanted =
    status === 'prepared' &&
    isDigest(view) &&
    sameViewport(shown?.viewport, viewport) &&
    shown?.page?.sourceSha256 === expectedSourceSha256 &&
    shown.page.slide === slide
  if (!isWanted || !Number.isSafeInteger(byteLength) || byteLength !== pixels.length) {
    throw new Error('Invalid editor page frame')
  }
  return { view, info: info as PageInformation, pixels }
}

/** For each text the place of the object that it stands in. */
export function objectsOfTexts({ objects, textFrames }: PageInformation): number[] {
  const places = new Map(objects.map(({ object }, index) => [keyOf(object), index]))
  // Equal identities fall together in the map: two such objects give a size of 1, and a text could
  // not be tied to one of them.
  if (places.size !== objects.length) throw new Error('Duplicate editor object identity')
  return textFrames.map(({ object }) => {
    const place = places.get(keyOf(object))
    if (place === undefined) throw new Error('Invalid editor text object identity')
    return place
  })
}

function keyOf({ part, nativeId }: ObjectIdentity): string {
  // As a JSON pair, since plain joining would make 'a1' with 2 and 'a' with 12 the same key.
  return JSON.stringify([part, nativeId])
}

export interface PickQuery {
  maxHits: number
}

export interface PickResult {
  /** There was more. */
  truncated: boolean
  hits: PickHit[]
}

/** By its place among the objects of the view. */
export interface PickHit {
  object: number
  kind: 'exact' | 'nearby'
  textFrame?: number | null
}

export function requirePicks(
  results: readonly unknown[],
  limits: readonly number[],
  objectCount: number,
  textObjects: readonly number[],
): PickResult[] {
  for (const [index, result] of results.entries()) {
    const { truncated, hits } = (result ?? {}) as Partial<PickResult>
    const limit = limits[index]!
    // With a limit of 2, `truncated` is believable only beside 2 hits; beside 1 the kernel would
    // have stopped too early.
    const isWithin = Array.isArray(hits) && hits.length <= limit && (truncated !== true || hits.length === limit)
    if (typeof truncated !== 'boolean' || !isWithin) throw new Error('Invalid editor pick limit')
    const found = new Set<number>()
    for (const { object, kind, textFrame } of hits) {
      const isObject = Number.isInteger(object) && object >= 0 && object < objectCount && !found.has(object)
      // A hit without a text may have null or nothing here. A place beyond the list reads
      // undefined, which equals no object.
      const isText = (textFrame ?? null) === null || textObjects[textFrame!] === object
      if (!isObject || !isText || (kind !== 'exact' && kind !== 'nearby'))
        throw new Error('Invalid editor pick identity')
      found.add(object)
    }
  }
  return results as PickResult[]
}
