import { createNotices, raiseCancelable } from '@quillstead/window-host/services/notices'
import type {
  Cancelable,
  HostMessages,
  HostPage,
  HostWindow,
  HostWindows,
  KeyChord,
  Off,
  PageMessages,
  Rect,
  WindowOptions,
} from '../../shell/host/desktop-host.ts'
import { crossBridge } from './page-value.ts'

export interface MemoryWindows extends HostWindows {
  create(options: WindowOptions): MemoryWindow
  /** The live windows, oldest first. */
  all(): MemoryWindow[]
}

export interface MemoryWindow extends HostWindow {
  page: MemoryPage
  options: WindowOptions
  /** What the user does with the window. */
  close(): void
  minimize(): void
  hide(): void
  blur(): void
  moveTo(bounds: Rect): void
}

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
  wantWindow(url: string): void
  /** Answers whether the shell kept the keys from the page. */
  pressKeys(chord: KeyChord): boolean
  log(level: string, text: string): void
}

export interface MemoryWindowsSettings {
  platform: string
  env: Record<string, string | undefined>
  load(url: string): void | Promise<void>
  allClosed(): void
}

export function createMemoryWindows(settings: MemoryWindowsSettings): {
  windows: MemoryWindows
  messages: HostMessages
} {
  const live = new Map<number, MemoryWindow>()
  const handlers = new Map<string, Parameters<HostMessages['handle']>[1]>()
  const reports = createNotices<Record<string, [event: { sender: HostPage }, ...args: unknown[]]>>()
  let lastId = 0
  let focused: MemoryWindow | null = null

  async function answer(sender: HostPage, channel: string, args: unknown[]): Promise<unknown> {
    const handler = handlers.get(channel)
    if (!handler) throw new Error(`Nobody handles "${channel}"`)
    return crossBridge(await handler({ sender }, ...args))
  }

  function createWindow(options: WindowOptions): MemoryWindow {
    const closed = createNotices<{ closed: [] }>()
    let bounds = { x: options.x ?? 0, y: options.y ?? 0, width: options.width, height: options.height }
    let state: 'shown' | 'minimized' | 'hidden' = 'shown'

    const page = createMemoryPage(++lastId, options.pageScript, {
      ...settings,
      answer,
      report: (sender, channel, args) => reports.raise(channel, { sender }, ...args),
      isDestroyed: () => !live.has(page.id),
    })
    const window: MemoryWindow = {
      page,
      options,
      isDestroyed: page.isDestroyed,
      isFocused: () => focused === window,
      isMinimized: () => state === 'minimized',
      isVisible: () => state !== 'hidden' && !page.isDestroyed(),
      bounds: () => ({ ...bounds }),
      contentBounds: () => ({ ...bounds }),
      restore: () => void (state = 'shown'),
      show: () => void (state = 'shown'),
      focus() {
        if (!page.isDestroyed()) focused = window
      },
      destroy() {
        if (!live.delete(page.id)) return
        window.blur()
        page.raiseDestroyed()
        closed.raise('closed')
        // In a later turn: whoever destroys windows may be ending the process.
        if (live.size === 0) setImmediate(settings.allClosed)
      },
      load: (url) => page.load(url),
      on: closed.on,
      close: () => window.destroy(),
      minimize() {
        state = 'minimized'
        window.blur()
      },
      hide() {
        state = 'hidden'
        window.blur()
      },
      blur() {
        if (focused === window) focused = null
      },
      moveTo: (next) => void (bounds = { ...next }),
    }
    live.set(page.id, window)
    focused = window
    return window
  }

  return {
    windows: {
      create: createWindow,
      all: () => [...live.values()],
      pageById: (id) => live.get(id)?.page ?? null,
      windowOf: (page) => live.get(page.id) ?? null,
    },
    messages: {
      handle(channel, handler) {
        if (handlers.has(channel)) throw new Error(`"${channel}" has a handler already`)
        handlers.set(channel, handler)
        return () => {
          if (handlers.get(channel) === handler) handlers.delete(channel)
        }
      },
      on: (channel, listener) => reports.on(channel, listener),
    },
  }
}

interface PageSurroundings {
  platform: string
  env: Record<string, string | undefined>
  load(url: string): void | Promise<void>
  answer(sender: HostPage, channel: string, args: unknown[]): Promise<unknown>
  report(sender: HostPage, channel: string, args: unknown[]): void
  isDestroyed(): boolean
}

interface LoadablePage extends MemoryPage {
  load(url: string): Promise<void>
  raiseDestroyed(): void
}

interface MemoryDocument {
  messages: PageMessages
  globals: Record<string, object>
  deliver(channel: string, payload: unknown): void
}

function createMemoryPage(id: number, pageScript: string, surroundings: PageSurroundings): LoadablePage {
  const notices = createNotices<{
    'will-navigate': [event: Cancelable, url: string]
    'window-wanted': [url: string]
    document: []
    'load-finished': []
    destroyed: []
    console: [level: string, text: string]
  }>()
  const keyWatches = new Set<{ chords: KeyChord[]; listener(index: number): void }>()
  let isLoading = true

  function isCurrent(document: MemoryDocument): boolean {
    return document === current && !surroundings.isDestroyed()
  }

  function createDocument(): MemoryDocument {
    const events = createNotices<Record<string, [payload: unknown]>>()
    const document: MemoryDocument = {
      globals: {},
      deliver: (channel, payload) => events.raise(channel, payload),
      messages: {
        platform: surroundings.platform,
        env: surroundings.env,
        async invoke(channel, ...args) {
          const copy = crossBridge(args) as unknown[]
          const [outcome] = await Promise.allSettled([surroundings.answer(page, channel, copy)])
          if (!isCurrent(document)) return new Promise(() => {})
          if (outcome.status === 'fulfilled') return outcome.value
          const { reason } = outcome
          throw new Error(reason instanceof Error ? reason.message : String(reason))
        },
        send(channel, ...args) {
          const copy = crossBridge(args) as unknown[]
          queueMicrotask(() => surroundings.report(page, channel, copy))
        },
        on: events.on,
        expose: (name, value) => void (document.globals[name] = value),
      },
    }
    return document
  }

  let current = createDocument()

  const page = {
    id,
    url: '',
    sent: [] as MemoryPage['sent'],
    get messages() {
      return current.messages
    },
    exposed<T>(name: string): T {
      const value = current.globals[name]
      if (!value) throw new Error(`No page script has exposed "${name}"`)
      return value as T
    },
    isDestroyed: surroundings.isDestroyed,
    isLoading: () => isLoading,
    send(channel: string, payload: unknown) {
      if (surroundings.isDestroyed()) return
      const copy = crossBridge(payload)
      const document = current
      page.sent.push({ channel, payload: copy })
      queueMicrotask(() => {
        if (isCurrent(document)) document.deliver(channel, copy)
      })
    },
    /** The script sees what page scripts have exposed; a test may add more, a `document` for example. */
    async evaluate<T>(script: string): Promise<T> {
      return new Function('globals', 'script', 'with (globals) { return eval(script) }')(current.globals, script) as T
    },
    capturePng: async () => new Uint8Array(Buffer.from(ONE_PIXEL, 'base64')),
    openDevTools: () => undefined,
    on: notices.on,
    captureKeys(chords: KeyChord[], listener: (index: number) => void): Off {
      const watch = { chords, listener }
      keyWatches.add(watch)
      return () => void keyWatches.delete(watch)
    },
    async load(url: string) {
      isLoading = true
      page.url = url
      const document = (current = createDocument())
      await Promise.resolve()
      if (!isCurrent(document)) return
      notices.raise('document')
      new Function('messages', pageScript)(document.messages)
      await surroundings.load(url)
      if (!isCurrent(document)) return
      isLoading = false
      notices.raise('load-finished')
    },
    reload: () => page.load(page.url),
    async navigate(url: string) {
      if (raiseCancelable((event) => notices.raise('will-navigate', event, url))) return false
      await page.load(url)
      return true
    },
    wantWindow: (url: string) => notices.raise('window-wanted', url),
    pressKeys(pressed: KeyChord) {
      const hits = [...keyWatches].flatMap(({ chords, listener }) => {
        const index = chords.findIndex((chord) => isSameChord(chord, pressed))
        return index < 0 ? [] : [() => listener(index)]
      })
      for (const hit of hits) hit()
      return hits.length > 0
    },
    log: (level: string, text: string) => notices.raise('console', level, text),
    raiseDestroyed: () => notices.raise('destroyed'),
  }
  return page
}

function isSameChord(one: KeyChord, other: KeyChord): boolean {
  return one.key.toLowerCase() === other.key.toLowerCase() && one.command === other.command && one.shift === other.shift
}

const ONE_PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
