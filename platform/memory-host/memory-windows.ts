/*
 * Keeps windows as plain state that changes at once: bounds, one of three display states and a
 * single shared focus. Each window gets a page with the next id, and the `live` map under that id
 * serves the lookups and tells when the last window has gone. Messages from all pages enter one
 * router, whose shell side is returned beside the windows.
 */
import { createPageMessages } from '@quillstead/window-host/pages/page-messages'
import { createNotices } from '@quillstead/window-host/services/notices'
import type {
  HostMessages,
  HostOverlay,
  HostWindow,
  HostWindows,
  OverlayOptions,
  Rect,
  WindowOptions,
} from '../../shell/host/desktop-host.ts'
import { createMemoryPage, type MemoryPage } from './memory-page.ts'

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

export interface MemoryWindowsSettings {
  platform: string
  env: Record<string, string | undefined>
  load(url: string): void | Promise<void>
  /**
   * Called in a later turn than the `destroy` that removed the last window.
   */
  allClosed(): void
}

export function createMemoryWindows(settings: MemoryWindowsSettings): {
  windows: MemoryWindows
  messages: HostMessages
} {
  const live = new Map<number, MemoryWindow>()
  const { host: messages, receive } = createPageMessages(console)
  let lastId = 0
  // Null once the focused window is blurred, hidden, minimized or destroyed; no other window
  // inherits the focus.
  let focused: MemoryWindow | null = null

  function createWindow(options: WindowOptions): MemoryWindow {
    const closed = createNotices<{ closed: [] }>()
    let bounds = { x: options.x ?? 0, y: options.y ?? 0, width: options.width, height: options.height }
    let state: 'shown' | 'minimized' | 'hidden' = 'shown'

    // Nothing is loaded yet, so the page script first runs with the first `load`.
    const page = createMemoryPage(++lastId, options.pageScript, { ...settings, receive })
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
        // Otherwise a destroyed window could hold the focus.
        if (!page.isDestroyed()) focused = window
      },
      destroy() {
        // Leaving the map first makes a repeated call, even one from a listener below, do nothing.
        // Those listeners also get null from `pageById`.
        if (!live.delete(page.id)) return
        window.blur()
        page.destroyed()
        closed.raise('closed')
        // In a later turn: whoever destroys windows may be ending the process.
        if (live.size === 0) setImmediate(settings.allClosed)
      },
      load: (url) => page.load(url),
      on: closed.on,
      close: () => window.destroy(),
      minimize() {
        // A minimized window still counts as visible; only hiding or destroying changes that.
        state = 'minimized'
        window.blur()
      },
      hide() {
        state = 'hidden'
        window.blur()
      },
      blur() {
        // Blurring a window in the background leaves the focus of another alone.
        if (focused === window) focused = null
      },
      moveTo: (next) => void (bounds = { ...next }),
    }
    live.set(page.id, window)
    focused = window
    return window
  }

  /** Among the live windows, though the user couldn't do anything with it. */
  function createOverlay({ bounds, pageScript }: OverlayOptions): HostOverlay {
    const look = { title: '', backgroundColor: '', spellcheck: false, backgroundThrottling: false }
    // `createWindow` takes the focus and `hide` then clears it, so the earlier holder is
    // remembered and put back.
    const inFront = focused
    const window = createWindow({ ...bounds, ...look, pageScript })
    // Taken before `Object.assign` replaces `hide` on this same object; calling `window.hide()`
    // from the replacement would recurse without end.
    const { hide } = window
    hide()
    focused = inFront
    return Object.assign(window, {
      setBounds: window.moveTo,
      showInactive: window.show,
      hide: async () => hide(),
      raise() {},
    })
  }

  return {
    windows: {
      create: createWindow,
      createOverlay,
      // A fresh array, so callers may destroy windows while walking it.
      all: () => [...live.values()],
      pageById: (id) => live.get(id)?.page ?? null,
      windowOf: (page) => live.get(page.id) ?? null,
    },
    messages,
  }
}
