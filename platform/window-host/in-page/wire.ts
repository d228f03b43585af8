import type { KeyChord, Rect, WebDialogKind, WindowWish } from '../../../shell/host/known-to-pages.ts'

/**
 * What passes between the shell's side of the window host and the isolated world of a document, as texts of the value
 * codec. Long texts go in slices, so that others get their turn on the pipe.
 */
export type ToHost = DocumentMessage | FrameMessage

/** Counts only from the document in the page's main frame. */
export type DocumentMessage =
  | [kind: 'document', url: string, state: PageState]
  | [kind: 'state', state: PageState]
  | [kind: 'invoke', id: number, channel: string, args: unknown[]]
  | [kind: 'send', channel: string, args: unknown[]]
  | [kind: 'panel', id: number, answer: PanelAnswer]
  /** What the user does in the website that is drawn there. */
  | [kind: 'view', id: number, input: ViewInput]
  /** The text with this number waits to be fetched in so many slices. */
  | [kind: 'long', id: number, slices: number]
  /** The whole of such a text, from a document that may be gone before it is fetched. */
  | [kind: 'whole', id: number, text: string]

/** What the user did in any frame. */
export type FrameMessage =
  | [kind: 'key', chord: number]
  | [kind: 'menu-wanted']
  /** In the main frame, and to an address that the engine asks nobody for. */
  | [kind: 'navigation-wanted', url: string]
  | [kind: 'window-wanted', url: string, wish: WindowWish]

export type FromHost =
  | [kind: 'answer', id: number, succeeded: boolean, value: unknown]
  | [kind: 'event', channel: string, payload: unknown]
  | [kind: 'keys', chords: KeyChord[]]
  /** Drawn over the page, or drawn anew; null takes it away. */
  | [kind: 'panel', id: number, panel: Panel | null]

export type Panel = MenuPanel | NoticePanel | PathPanel

export interface MenuPanel {
  kind: 'menu'
  entries: MenuEntry[]
}

/** Without a label: a line between others. */
export interface MenuEntry {
  label: string
  keys?: string
  action?: number
  entries?: MenuEntry[]
}

export interface NoticePanel {
  kind: 'notice'
  title: string
  text: string
  isCode: boolean
  /** 'folded': only a mark is left, which has it again. */
  state: 'open' | 'copied' | 'not-copied' | 'folded'
}

/** A question for folders or for a path to save to, where the system has no dialog for it. */
export interface PathPanel {
  kind: 'path'
  purpose: 'folders' | 'save'
  many: boolean
  /** The folder that is shown, and what it holds: its folders first. */
  folder: string
  entries: { name: string; path: string; isFolder: boolean }[]
  parent: string | null
  /** Suggested for the file. */
  fileName: string
  /** Why the last answer could not be used. */
  problem?: 'closed-folder' | 'no-name' | 'existing-file'
}

export type PanelAnswer =
  | { dismissed: true }
  | { action: number }
  | { copy: true }
  | { unfold: true }
  | { enter: string }
  | { choose: string[] }
  | { save: string }

/** In CSS pixels of the website's own viewport. The modifiers are those of the debugging protocol. */
export type ViewInput =
  | {
      kind: 'mouse'
      type: MouseType
      x: number
      y: number
      button: number
      buttons: number
      clicks: number
      modifiers: number
    }
  | { kind: 'wheel'; x: number; y: number; deltaX: number; deltaY: number; modifiers: number }
  | {
      kind: 'key'
      isDown: boolean
      key: string
      code: string
      keyCode: number
      text: string
      repeat: boolean
      modifiers: number
    }
  | { kind: 'text'; text: string }
  /** Not decided yet: an input method still asks. */
  | { kind: 'composition'; text: string }
  | { kind: 'copy'; cuts: boolean }
  | ({ kind: 'dialog' } & DialogAnswer)

export interface DialogAnswer {
  accept: boolean
  /** Of a question for text, or the name to sign in with. */
  text: string
  password: string
}

export type MouseType = 'mousePressed' | 'mouseReleased' | 'mouseMoved'

/** What comes with the pictures of a website, as JSON. */
export interface ViewChange {
  place?: Rect
  /** The shape of the pointer. */
  cursor?: string
  title?: string
  dialog?: Dialog | null
}

export interface Dialog {
  kind: WebDialogKind
  message: string
  /** What the field holds at first. */
  text: string
}

/** Each piece of that stream: a byte for what it is, four for its length with the highest first, then so many bytes. */
export const VIEW_CHANGE = 0
export const VIEW_PICTURE = 1
export const VIEW_HEAD_LENGTH = 5

/** What only the page itself can tell of its window, in the screen's pixels. */
export interface PageState {
  focused: boolean
  visible: boolean
  outer: Rect
  inner: { width: number; height: number }
  pointer: { x: number; y: number }
  /** Whether the page is drawn in dark colours; null before there is much to see. */
  dark: boolean | null
}

export interface PageWorldSettings {
  /** Where the application's own documents live. */
  applicationRoots: readonly string[]
  platform: string
  env: Record<string, string | undefined>
}

/** The isolated world's name; the engine gives the binding to no other world. */
export const ISOLATED_WORLD = 'window-host'

/** Functions on the isolated world's global object: `toHost(text)`, and what the shell calls there. */
export const TO_HOST = 'toHost'
export interface IsolatedGlobal {
  toHost(text: string): void
  fromHost(text: string): void
  /** One of several texts that make up a message. */
  fromHostSlice(id: number, slice: string, isLast: boolean): void
  fetchSlice(id: number, index: number): string
  /** Opens the engine's file chooser; only a call with the rights of a user's click may. */
  chooseFiles(accept: string, many: boolean): Promise<File[]>
  /** For scripts that come later than the document. */
  tellHost(message: ToHost): void
}

export const SLICE_LENGTH = 128 * 1024
