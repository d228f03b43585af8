/**
 * What passes between the shell's side of the window host and the isolated world of a main-frame document, as texts of
 * the value codec.
 */
export type ToHost =
  | [kind: 'document', url: string, state: PageState]
  | [kind: 'state', state: PageState]
  | [kind: 'invoke', id: number, channel: string, args: unknown[]]
  | [kind: 'send', channel: string, args: unknown[]]

export type FromHost =
  | [kind: 'answer', id: number, succeeded: boolean, value: unknown]
  | [kind: 'event', channel: string, payload: unknown]

/** What only the page itself can tell of its window, in the screen's pixels. */
export interface PageState {
  focused: boolean
  visible: boolean
  outer: { x: number; y: number; width: number; height: number }
  inner: { width: number; height: number }
}

export interface PageWorldSettings {
  /** Where the application's own documents live, each ended by a slash. */
  applicationRoots: readonly string[]
  platform: string
  env: Record<string, string | undefined>
}

/** The isolated world's name; the engine gives the binding to no other world. */
export const ISOLATED_WORLD = 'window-host'
/** Global function of the isolated world: takes a text of `ToHost`. */
export const TO_HOST = 'toHost'
/** Global function of the isolated world: takes a text of `FromHost`. */
export const FROM_HOST = 'fromHost'
