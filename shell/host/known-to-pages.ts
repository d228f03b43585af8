/** The part of the host contract that code inside a page uses too: without Node. */

/** What the page script gets inside a page. */
export interface PageMessages {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
  send(channel: string, ...args: unknown[]): void
  on(channel: string, listener: (payload: unknown) => void): Off
  expose(name: string, value: object): void
  platform: string
  env: Record<string, string | undefined>
}

/** Stops listening. Calling it again does nothing. */
export type Off = () => void

/** `key` matches in either letter case; `command` is Command on macOS and Control elsewhere. */
export interface KeyChord {
  key: string
  command: boolean
  shift: boolean
}

/**
 * Who wants a window: the application's own page, or the user, who has pressed a link that stands in the file of a foreign
 * document; or such a document by itself. What it knows may stand in the address then.
 */
export type WindowWish = 'application' | 'written-link' | 'document'

export interface Rect {
  x: number
  y: number
  width: number
  height: number
}

/** 'sign-in': the site wants a name and a password before it shows anything. */
export type WebDialogKind = 'alert' | 'confirm' | 'prompt' | 'sign-in'
