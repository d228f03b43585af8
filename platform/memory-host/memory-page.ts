import type { PageMessageRouter } from '@quillstead/window-host/pages/page-messages'
import { createNotices, raiseCancelable } from '@quillstead/window-host/services/notices'
import type { Cancelable, HostPage, KeyChord, Off, PageMessages, WindowWish } from '../../shell/host/desktop-host.ts'
import { createMemoryDocument, type MemoryDocument } from './memory-document.ts'

export interface MemoryPage extends HostPage {
  /** The current document's; `options.pageScript` has run with it, and a test may hand it to a script of its own. */
  messages: PageMessages
  /** An object that a page script has exposed in the current document. */
  exposed<T>(name: string): T
  /** What the shell sent to this page, oldest first. */
  sent: { channel: string; payload: unknown }[]
  url: string
  /** A new document in the same page, as after "Reload". Calls of the old document never settle. */
  reload(): Promise<void>
  /** The page follows a link; answers whether the shell let it. */
  navigate(url: string): Promise<boolean>
  /** The page asks for a new window. */
  wantWindow(url: string, wish?: WindowWish): void
  /** Answers whether the shell kept the keys from the page. */
  pressKeys(chord: KeyChord): boolean
  log(level: string, text: string): void
}

export interface PageSurroundings {
  platform: string
  env: Record<string, string | undefined>
  load(url: string): void | Promise<void>
  receive: PageMessageRouter['receive']
}

export interface LoadablePage extends MemoryPage {
  load(url: string): Promise<void>
  destroyed(): void
}

export function createMemoryPage(id: number, pageScript: string, surroundings: PageSurroundings): LoadablePage {
  const notices = createNotices<{
    'will-navigate': [event: Cancelable, url: string]
    'window-wanted': [url: string, wish: WindowWish]
    document: []
    'load-finished': []
    destroyed: []
    console: [level: string, text: string]
  }>()
  let keyWatches: { chords: KeyChord[]; listener(index: number): void }[] = []
  let isLoading = false
  let isDestroyed = false

  const createDocument = (url: string) =>
    createMemoryDocument({ url, ...surroundings, receive: (...message) => surroundings.receive(page, ...message) })
  let current = createDocument('about:blank')

  async function finish(document: MemoryDocument): Promise<void> {
    await Promise.resolve()
    if (document !== current) return
    notices.raise('document')
    new Function('messages', pageScript)(document.messages)
    try {
      await surroundings.load(document.url)
    } finally {
      if (document === current) isLoading = false
    }
    if (document === current) notices.raise('load-finished')
  }

  const page: LoadablePage = {
    id,
    sent: [],
    get url() {
      return current.url
    },
    get messages() {
      return current.messages
    },
    exposed<T>(name: string): T {
      const value = current.globals[name]
      if (!value) throw new Error(`No page script has exposed "${name}"`)
      return value as T
    },
    isDestroyed: () => isDestroyed,
    isLoading: () => isLoading && !isDestroyed,
    send(channel, payload) {
      if (isDestroyed) return
      const event = current.post(['event', channel, payload])
      page.sent.push({ channel, payload: event[2] })
    },
    /** The script sees what page scripts have exposed; a test may add more, a `document` for example. */
    async evaluate<T>(script: string): Promise<T> {
      refuseDestroyed()
      return new Function('globals', 'script', 'with (globals) { return eval(script) }')(current.globals, script) as T
    },
    async capturePng() {
      refuseDestroyed()
      return new Uint8Array(Buffer.from(ONE_PIXEL, 'base64'))
    },
    openDevTools: () => undefined,
    on: notices.on,
    captureKeys(chords: KeyChord[], listener: (index: number) => void): Off {
      const watch = { chords, listener }
      keyWatches.push(watch)
      return () => void (keyWatches = keyWatches.filter((other) => other !== watch))
    },
    async load(url) {
      try {
        refuseDestroyed()
        current.end()
        current = createDocument(url)
        isLoading = true
        await Promise.race([finish(current), current.ended])
      } catch (error) {
        throw new Error(`${url} cannot be loaded: ${(error as Error).message}`, { cause: error })
      }
    },
    reload: () => page.load(page.url),
    async navigate(url) {
      if (raiseCancelable((event) => notices.raise('will-navigate', event, url))) return false
      await page.load(url)
      return true
    },
    wantWindow: (url, wish = 'application') => notices.raise('window-wanted', url, wish),
    pressKeys(pressed) {
      for (const { chords, listener } of keyWatches) {
        const index = chords.findIndex((chord) => isSameChord(chord, pressed))
        if (index < 0) continue
        listener(index)
        return true
      }
      return false
    },
    log: (level, text) => notices.raise('console', level, text),
    destroyed() {
      isDestroyed = true
      current.end(new Error(CLOSED))
      notices.raise('destroyed')
    },
  }

  function refuseDestroyed(): void {
    if (isDestroyed) throw new Error(CLOSED)
  }

  return page
}

const CLOSED = 'The window has been closed'

function isSameChord(one: KeyChord, other: KeyChord): boolean {
  return one.key.toLowerCase() === other.key.toLowerCase() && one.command === other.command && one.shift === other.shift
}

const ONE_PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
