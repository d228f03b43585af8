import type { HostWindow, Rect } from '../host/desktop-host.ts'

/** Owns the set of application windows. All are equal; one of them is the primary, which leads the start. */
export interface QuillsteadWindowManager {
  register<Window extends HostWindow>(window: Window, options?: { primary?: boolean }): Window
  /** Sends an event to the page of every window; answers how many it reached. */
  broadcast(event: string, payload: unknown): number
  /** The live windows in the order of their registration. */
  list(): HostWindow[]
  count(): number
  /** The window in front of the user: the focused one, else the primary, else the oldest. */
  getPreferred(): HostWindow | null
  getPrimary(): HostWindow | null
  focusPreferred(): boolean
}

export function createQuillsteadWindowManager({
  onLastWindowClosed,
}: {
  onLastWindowClosed(): void
}): QuillsteadWindowManager {
  const windows = new Set<HostWindow>()
  let primary: HostWindow | null = null

  function list(): HostWindow[] {
    return [...windows].filter(isLive)
  }

  function getPreferred(): HostWindow | null {
    const live = list()
    return live.find((window) => window.isFocused()) ?? live.find((window) => window === primary) ?? live[0] ?? null
  }

  function forget(window: HostWindow): void {
    windows.delete(window)
    if (window === primary) primary = list()[0] ?? null
    if (windows.size === 0) onLastWindowClosed()
  }

  return {
    register(window, options) {
      if (!isLive(window)) throw new Error('Quillstead window manager requires a live window')
      if (!windows.has(window)) window.on('closed', () => forget(window))
      windows.add(window)
      if (options?.primary || !isLive(primary)) primary = window
      return window
    },
    broadcast(event, payload) {
      const pages = list().flatMap(({ page }) => (page.isDestroyed() ? [] : [page]))
      for (const page of pages) page.send(`quillstead:event:${event}`, payload)
      return pages.length
    },
    list,
    count: () => list().length,
    getPreferred,
    getPrimary: () => (isLive(primary) ? primary : getPreferred()),
    focusPreferred: () => focusQuillsteadWindow(getPreferred()),
  }
}

/** Brings the window in front of the user, wherever it was. Answers false when there is none. */
export function focusQuillsteadWindow(window: HostWindow | null | undefined): boolean {
  if (!isLive(window)) return false
  if (window.isMinimized()) window.restore()
  if (!window.isVisible()) window.show()
  window.focus()
  return true
}

type Bounds = Pick<Rect, 'width' | 'height'> & Partial<Rect>

/** Where a new window goes: a little below and beside the one it comes from. */
export function cascadeQuillsteadWindowBounds(base: Rect | null | undefined, fallback: Bounds, offset = 32): Bounds {
  if (!base) return { ...fallback }
  return { x: base.x + offset, y: base.y + offset, width: base.width, height: base.height }
}

function isLive(window: HostWindow | null | undefined): window is HostWindow {
  return window ? !window.isDestroyed() : false
}
