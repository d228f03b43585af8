import type { BrowserUseRect } from '@quillstead/types/device-surfaces'
import type { HostPage, Off, WebView } from '../../../shell/host/desktop-host.ts'

export interface BrowserPanelsOptions {
  /** The view that a panel of this session shows, which is opened for it if need be. Null: it can't be had now. */
  viewOf(browserSessionId: string): Promise<WebView | null>
  /** A page has gone away, and its panel with it. */
  dropped(browserSessionId: string): void
}

export interface BrowserPanels {
  /** Settles once the view stands there. The page's earlier panel gives way. */
  attach(page: HostPage, panel: PanelPlace): Promise<void>
  /** Answers false when the page has no panel of this session. */
  update(page: HostPage, panel: PanelPlace): Promise<boolean>
  /** Without a session: whatever the page shows. Answers whose panel it was. */
  detach(page: HostPage, browserSessionId?: string): Promise<string | null>
  /** On all pages. */
  detachAll(): Promise<void>
  /** The session has another id from now on. */
  rename(browserSessionId: string, next: string): void
  /** Has the panels of a session show another tab. */
  refresh(browserSessionId: string): Promise<void>
  of(browserSessionId: string): { attached: boolean; visible: boolean }
}

export interface PanelPlace {
  browserSessionId: string
  rect: BrowserUseRect
  visible: boolean
}

interface Panel extends PanelPlace {
  shown: WebView | null
  /** One step after the other: the latest place wins. */
  turn: Promise<void>
  off(): void
}

/** Where pages show browsers. A page has one panel; a session may be shown by several pages. */
export function createBrowserPanels({ viewOf, dropped }: BrowserPanelsOptions): BrowserPanels {
  const panels = new Map<HostPage, Panel>()

  function place(page: HostPage, panel: Panel): Promise<void> {
    const step = panel.turn.then(async () => {
      const isWanted = () => panels.get(page) === panel && panel.visible
      const view = isWanted() ? await viewOf(panel.browserSessionId) : null
      if (panel.shown && panel.shown !== view) await panel.shown.hide(page)
      panel.shown = null
      if (!view || !isWanted()) return
      await view.show(page, panel.rect)
      panel.shown = view
    })
    panel.turn = step.catch(() => {})
    return step
  }

  async function remove(page: HostPage): Promise<void> {
    const panel = panels.get(page)
    if (!panel) return
    panels.delete(page)
    panel.off()
    await place(page, panel)
  }

  /** Nobody takes back what a page has asked for when its document ends. */
  function watch(page: HostPage): Off {
    const drop = () => {
      const panel = panels.get(page)
      remove(page).catch(() => {})
      if (panel) dropped(panel.browserSessionId)
    }
    const offs = [page.on('document', drop), page.on('destroyed', drop)]
    return () => {
      for (const off of offs) off()
    }
  }

  return {
    async attach(page, wanted) {
      const known = panels.get(page)
      if (known && known.browserSessionId !== wanted.browserSessionId) await remove(page)
      const panel = panels.get(page) ?? { ...wanted, shown: null, turn: Promise.resolve(), off: watch(page) }
      Object.assign(panel, wanted)
      panels.set(page, panel)
      await place(page, panel)
    },
    async update(page, wanted) {
      const panel = panels.get(page)
      if (panel?.browserSessionId !== wanted.browserSessionId) return false
      Object.assign(panel, wanted)
      await place(page, panel)
      return true
    },
    async detach(page, browserSessionId) {
      const panel = panels.get(page)
      if (!panel || (browserSessionId && panel.browserSessionId !== browserSessionId)) return null
      await remove(page)
      return panel.browserSessionId
    },
    async detachAll() {
      await Promise.all([...panels.keys()].map(remove))
    },
    rename(browserSessionId, next) {
      for (const panel of panels.values())
        if (panel.browserSessionId === browserSessionId) panel.browserSessionId = next
    },
    async refresh(browserSessionId) {
      const showing = [...panels].filter(([, panel]) => panel.browserSessionId === browserSessionId)
      await Promise.all(showing.map(([page, panel]) => place(page, panel)))
    },
    of(browserSessionId) {
      const own = [...panels.values()].filter((panel) => panel.browserSessionId === browserSessionId)
      return { attached: own.length > 0, visible: own.some(({ visible }) => visible) }
    },
  }
}
