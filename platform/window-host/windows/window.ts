import type { Protocol } from 'devtools-protocol'
import type { HostWindow, Rect, WindowOptions } from '../../../shell/host/desktop-host.ts'
import type { DevtoolsConnection } from '../devtools/connection.ts'
import type { DevtoolsSession } from '../devtools/session.ts'
import type { PageState } from '../in-page/wire.ts'
import type { Page } from '../pages/page.ts'
import { createNotices } from '../services/notices.ts'

export interface WindowDependencies {
  /** Called once the window has gone, whoever closed it, and before others hear of it. */
  gone(): void
  /** Without a display there is a screen of no meaning. */
  isOnScreen: boolean
  complain(error: unknown): void
}

type WindowState = NonNullable<Protocol.Browser.Bounds['windowState']>

/** Live from the first moment; the engine's own window joins it as soon as there is one. */
export class Window implements HostWindow {
  readonly page: Page
  /** Place and sizes count; title bar, icon, spelling and timers are the same for all windows of the engine. */
  #options: WindowOptions
  readonly #dependencies: WindowDependencies
  readonly #notices = createNotices<{ closed: [] }>()
  #target: { engine: DevtoolsSession; targetId: string } | null = null
  /** The engine's number for the window around the page. */
  #windowId: number | null = null
  #page: PageState
  #isMinimized = false
  #isDestroyed = false
  #resizeRest: NodeJS.Timeout | undefined

  constructor(page: Page, options: WindowOptions, dependencies: WindowDependencies) {
    this.page = page
    this.#options = options
    this.#dependencies = dependencies
    const { x = 0, y = 0, width, height } = options
    const outer = { x, y, width, height }
    this.#page = { focused: true, visible: true, outer, inner: { width, height }, pointer: { x, y }, dark: null }
    page.watchState((state) => this.#observe(state))
  }

  on: HostWindow['on'] = (event, listener) => this.#notices.on(event, listener)

  isDestroyed(): boolean {
    return this.#isDestroyed
  }

  isFocused(): boolean {
    return !this.#isDestroyed && this.#page.focused
  }

  isMinimized(): boolean {
    return this.#isMinimized
  }

  /** The engine hides no windows, it only minimizes them. */
  isVisible(): boolean {
    return !this.#isDestroyed
  }

  bounds(): Rect {
    return { ...this.#page.outer }
  }

  contentBounds(): Rect {
    const { outer, inner } = this.#page
    // The frame is as wide at the bottom as at the sides; the title bar takes the rest.
    const frame = Math.max(0, (outer.width - inner.width) / 2)
    return { x: outer.x + frame, y: outer.y + Math.max(0, outer.height - inner.height - frame), ...inner }
  }

  /** Where the pointer was last seen over the window, on the screen. */
  pointer(): { x: number; y: number } {
    return this.#page.pointer
  }

  restore(): void {
    this.#isMinimized = false
    this.#setBounds({ windowState: 'normal' })
  }

  show(): void {
    if (this.#isMinimized) this.restore()
  }

  focus(): void {
    if (!this.#target || this.#isDestroyed) return
    const { engine, targetId } = this.#target
    engine.send('Target.activateTarget', { targetId }).catch(this.#dependencies.complain)
  }

  destroy(): void {
    if (this.#target && !this.#isDestroyed) {
      const { engine, targetId } = this.#target
      engine.send('Target.closeTarget', { targetId }).catch(this.#dependencies.complain)
    }
    this.closed()
  }

  load(url: string): Promise<void> {
    return this.page.load(url)
  }

  /** Into this state, or back out of it. */
  toggle(state: WindowState): void {
    this.#readState()
      .then((current) => this.#setBounds({ windowState: current === state ? 'normal' : state }))
      .catch(this.#dependencies.complain)
  }

  isAdopted(): boolean {
    return this.#target !== null
  }

  /** Joins the window with a page of the engine. */
  async adopt(connection: DevtoolsConnection, attached: Protocol.Target.AttachedToTargetEvent): Promise<void> {
    const { engine } = connection
    const { targetId } = attached.targetInfo
    const session = connection.session(attached.sessionId)
    this.#target = { engine, targetId }
    // Until its page stands.
    const expression = `document.title = ${JSON.stringify(this.#options.title)}`
    session.send('Runtime.evaluate', { expression }).catch(this.#dependencies.complain)
    this.page.attach(connection, attached)
    void session.closed.then(() => {
      // With its whole engine gone, the window may get another.
      if (connection.isOpen()) this.closed()
    })
    const [{ windowId, bounds }, screen] = await Promise.all([
      engine.send('Browser.getWindowForTarget', { targetId }),
      this.#dependencies.isOnScreen ? readScreen(session) : null,
    ])
    this.#windowId = windowId
    if (screen) this.#options = fitInto(screen, this.#options)
    const { x: left = bounds.left, y: top = bounds.top, width, height } = this.#options
    if (left !== bounds.left || top !== bounds.top || width !== bounds.width || height !== bounds.height) {
      this.#setBounds({ left, top, width, height })
    }
  }

  /** Its engine has ended. The next one draws it where it was. */
  release(): void {
    this.#target = null
    this.#windowId = null
    this.#isMinimized = false
    this.#options = { ...this.#options, ...this.#page.outer }
    clearTimeout(this.#resizeRest)
    this.page.release()
  }

  closed(): void {
    if (this.#isDestroyed) return
    this.#isDestroyed = true
    clearTimeout(this.#resizeRest)
    this.#dependencies.gone()
    this.page.destroyed()
    this.#notices.raise('closed')
  }

  #setBounds(bounds: Protocol.Browser.Bounds): void {
    if (!this.#target || this.#windowId === null) return
    const { engine } = this.#target
    engine.send('Browser.setWindowBounds', { windowId: this.#windowId, bounds }).catch(this.#dependencies.complain)
  }

  async #readState(): Promise<WindowState> {
    if (!this.#target || this.#windowId === null) return 'normal'
    const { bounds } = await this.#target.engine.send('Browser.getWindowBounds', { windowId: this.#windowId })
    return bounds.windowState ?? 'normal'
  }

  #observe(state: PageState): void {
    // At its very beginning a document knows no sizes yet.
    if (state.outer.width === 0) return
    const wasVisible = this.#page.visible
    this.#page = state
    if (state.visible !== wasVisible) {
      this.#readState()
        .then((current) => void (this.#isMinimized = current === 'minimized'))
        .catch(this.#dependencies.complain)
    }
    clearTimeout(this.#resizeRest)
    this.#resizeRest = setTimeout(() => this.#keepMinimum(), 300)
  }

  /** The engine knows no smallest size: the window grows back once the user has let go. */
  #keepMinimum(): void {
    const { minWidth = 0, minHeight = 0 } = this.#options
    const { width, height } = this.#page.outer
    if (this.#isMinimized || (width >= minWidth && height >= minHeight)) return
    this.#setBounds({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) })
  }
}

/** What the system's own bars leave of the screen. */
async function readScreen(session: DevtoolsSession): Promise<Rect> {
  const { result } = await session.send('Runtime.evaluate', {
    expression: '[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]',
    returnByValue: true,
  })
  const [x, y, width, height] = result.value as [number, number, number, number]
  return { x, y, width, height }
}

/** The engine's sizes leave out a title bar that the system draws. */
const TITLE_BAR = 40

/** Makes a window smaller that is too large for the screen, and moves one that would reach beyond it. */
function fitInto(screen: Rect, options: WindowOptions): WindowOptions {
  const { x, y, minWidth = 0, minHeight = 0 } = options
  const most = { width: screen.width, height: screen.height - TITLE_BAR }
  const width = Math.min(options.width, most.width)
  const height = Math.min(options.height, most.height)
  const isSmaller = width < options.width || height < options.height
  return {
    ...options,
    x: x === undefined && isSmaller ? screen.x : x && Math.min(x, screen.x + screen.width - width),
    // Below the title bar, which would be out of reach otherwise.
    y: y === undefined && isSmaller ? screen.y + TITLE_BAR : y && Math.min(y, screen.y + screen.height - height),
    width,
    height,
    minWidth: Math.min(minWidth, most.width),
    minHeight: Math.min(minHeight, most.height),
  }
}
