import type { HostWindow, Rect, WindowOptions } from '../../../shell/host/desktop-host.ts'
import type { DevtoolsConnection } from '../devtools/connection.ts'
import type { DevtoolsSession } from '../devtools/session.ts'
import { complainUnlessGone } from '../devtools/unawaited.ts'
import type { PageState } from '../in-page/wire.ts'
import type { Page } from '../pages/page.ts'
import { createNotices } from '../services/notices.ts'

export interface WindowDependencies {
  /** Called once the window has gone, whoever closed it. */
  gone(window: Window): void
  log: Pick<Console, 'warn'>
}

/** Live from the first moment; the engine's own window joins it as soon as there is one. */
export class Window implements HostWindow {
  readonly page: Page
  readonly options: WindowOptions
  readonly #dependencies: WindowDependencies
  readonly #notices = createNotices<{ closed: [] }>()
  readonly #complain: (error: unknown) => void
  #engineWindow: { engine: DevtoolsSession; targetId: string; windowId: number } | null = null
  #state: PageState
  #minimized = false
  #destroyed = false

  constructor(page: Page, options: WindowOptions, dependencies: WindowDependencies) {
    this.page = page
    this.options = options
    this.#dependencies = dependencies
    this.#complain = complainUnlessGone(dependencies.log)
    const { x = 0, y = 0, width, height } = options
    this.#state = { focused: true, visible: true, outer: { x, y, width, height }, inner: { width, height } }
    page.watchState((state) => this.#observe(state))
  }

  on: HostWindow['on'] = (event, listener) => this.#notices.on(event, listener)

  isDestroyed(): boolean {
    return this.#destroyed
  }

  isFocused(): boolean {
    return !this.#destroyed && this.#state.focused
  }

  isMinimized(): boolean {
    return this.#minimized
  }

  isVisible(): boolean {
    return !this.#destroyed
  }

  bounds(): Rect {
    return this.#state.outer
  }

  contentBounds(): Rect {
    const { outer, inner } = this.#state
    // The frame is as wide at the bottom as at the sides; the title bar takes the rest.
    const frame = Math.max(0, (outer.width - inner.width) / 2)
    return { x: outer.x + frame, y: outer.y + Math.max(0, outer.height - inner.height - frame), ...inner }
  }

  restore(): void {
    this.#minimized = false
    this.#setBounds({ windowState: 'normal' })
  }

  show(): void {
    if (this.#minimized) this.restore()
  }

  focus(): void {
    if (!this.#engineWindow) return
    const { engine, targetId } = this.#engineWindow
    engine.send('Target.activateTarget', { targetId }).catch(this.#complain)
  }

  destroy(): void {
    if (this.#engineWindow) {
      const { engine, targetId } = this.#engineWindow
      engine.send('Target.closeTarget', { targetId }).catch(this.#complain)
    }
    this.closed()
  }

  load(url: string): Promise<void> {
    return this.page.load(url)
  }

  /** Joins the window with a page of the engine. */
  async adopt(connection: DevtoolsConnection, sessionId: string, targetId: string): Promise<void> {
    const { engine } = connection
    this.page.attach(connection, sessionId, targetId)
    void connection.session(sessionId).closed.then(() => this.closed())
    const { windowId } = await engine.send('Browser.getWindowForTarget', { targetId })
    this.#engineWindow = { engine, targetId, windowId }
    const { x: left, y: top, width, height } = this.options
    this.#setBounds({ left, top, width, height })
  }

  closed(): void {
    if (this.#destroyed) return
    this.#destroyed = true
    this.page.destroyed()
    this.#notices.raise('closed')
    this.#dependencies.gone(this)
  }

  #setBounds(bounds: { left?: number; top?: number; width?: number; height?: number; windowState?: 'normal' }): void {
    if (!this.#engineWindow) return
    const { engine, windowId } = this.#engineWindow
    engine.send('Browser.setWindowBounds', { windowId, bounds }).catch(this.#complain)
  }

  #observe(state: PageState): void {
    // At its very beginning a document knows no sizes yet.
    if (state.outer.width > 0) this.#state = state
  }
}
