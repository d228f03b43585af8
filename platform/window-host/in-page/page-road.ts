/**
 * What passes between the page's own world and the isolated one: events on an element that stands in no document and
 * that only these two know. They arrive within the call, which a message port's would not, and the engine copies their
 * contents from world to world.
 */
export type FromPage =
  | [kind: 'invoke', id: number, channel: string, args: unknown[]]
  | [kind: 'send', channel: string, args: unknown[]]
  | [kind: 'window-wanted', url: string]

export type ToPage =
  | [kind: 'answer', id: number, succeeded: boolean, value: unknown]
  | [kind: 'event', channel: string, payload: unknown]

/** Cancelled by whoever could read it: nothing arrives of what cannot be copied. */
export const FROM_PAGE = 'from-page'
export const TO_PAGE = 'to-page'

/** Brings the element, while no script of the page has run yet. */
export const ROAD_EVENT = 'window-host-road'

/** In a site: its script has pressed a link that stands in no document. The link is the event's `relatedTarget`. */
export const LOOSE_LINK = 'quillstead-loose-link'
