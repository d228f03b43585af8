import { fieldsOf, textParameter, type Fields } from '@quillstead/computer-use-helper/two-forms'
import type { HostOverlay, HostScreen, OverlayOptions, Rect } from '../host/desktop-host.ts'

export interface ComputerUseOverlayOptions {
  createOverlay(options: OverlayOptions): HostOverlay
  screen: Pick<HostScreen, 'connect' | 'nearest'>
  pageScript: string
  /** Where the application's page lies: its own address, or that of the development server. */
  applicationUrl: string
  /** The language of the window in front: the overlay's page knows none of the user's settings. */
  locale(): Promise<string>
  now(): string
  logger?: Pick<Console, 'warn'>
}

/** Marks on the screen what the agent does there. */
export interface ComputerUseOverlayManager {
  /** Once the overlay stands, this never fails. */
  show(request: Fields): Promise<{ status: 'shown'; windowLabel: string; rect: Rect }>
  hide(): Promise<{ status: 'hidden'; windowLabel: string }>
  destroy(): Promise<void>
}

const REST_MS = 60_000
const LABEL = 'computer-use-overlay'
const UPDATE = `quillstead:event:${LABEL}:update`
const HIDE = `quillstead:event:${LABEL}:hide`

export function createComputerUseOverlayManager(options: ComputerUseOverlayOptions): ComputerUseOverlayManager {
  const { createOverlay, screen, pageScript, applicationUrl, locale, now, logger = console } = options
  let current: { overlay: HostOverlay; settled: Promise<void>; isSettled: boolean } | null = null
  let pending: Fields | null = null
  let rest: NodeJS.Timeout | undefined

  function open(bounds: Rect): NonNullable<typeof current> {
    const overlay = createOverlay({ bounds, pageScript })
    // Closing ends the wait for the page: its load may never end.
    const closed = new Promise<void>((resolve) => {
      overlay.on('closed', () => {
        if (current?.overlay === overlay) forget()
        resolve()
      })
    })
    const opened = { overlay, settled: Promise.race([closed, load(overlay)]), isSettled: false }
    void opened.settled.then(() => (opened.isSettled = true))
    return opened
  }
  /** An agent that looks after each step soon marks the next one. */
  function endAfter(markMs: number): void {
    clearTimeout(rest)
    rest = setTimeout(() => void destroy(), markMs + REST_MS).unref()
  }
  async function load(overlay: HostOverlay): Promise<void> {
    try {
      const url = new URL(applicationUrl)
      url.searchParams.set('window', LABEL)
      url.searchParams.set('locale', await locale())
      if (overlay.isDestroyed()) return
      await overlay.load(url.href)
      if (pending && current?.overlay === overlay) overlay.page.send(UPDATE, pending)
    } catch (error) {
      if (!overlay.isDestroyed()) logger.warn(`[${LABEL}] load failed: ${(error as Error).message}`)
    }
  }
  function forget(): void {
    clearTimeout(rest)
    current = null
    pending = null
  }
  async function destroy(): Promise<void> {
    const overlay = current?.overlay
    forget()
    if (overlay && !overlay.isDestroyed()) overlay.destroy()
  }

  return {
    async show(request) {
      clearTimeout(rest)
      await screen.connect()
      const bounds = boundsOf(request.rect ?? request, screen)
      const payload = completePayload(request, bounds, now())
      pending = payload
      const { overlay, settled } = (current ??= open(bounds))
      overlay.setBounds(bounds)
      if (!overlay.isVisible()) overlay.showInactive()
      overlay.raise()
      await settled
      if (!overlay.isDestroyed()) overlay.page.send(UPDATE, payload)
      // Without an end the mark waits for the next one.
      if (payload.hideAfterMs) endAfter(Number(payload.hideAfterMs))
      return { status: 'shown', windowLabel: LABEL, rect: bounds }
    },
    async hide() {
      if (current?.isSettled && !current.overlay.isDestroyed()) {
        pending = null
        current.overlay.page.send(HIDE, {})
        await current.overlay.hide()
        endAfter(0)
      } else await destroy()
      return { status: 'hidden', windowLabel: LABEL }
    },
    destroy,
  }
}

/** What the request leaves out is taken from the display on which it lies. */
function boundsOf(value: unknown, screen: Pick<HostScreen, 'nearest'>): Rect {
  const wanted = fieldsOf(value)
  const whole = (name: string) => (Number.isFinite(wanted[name]) ? Math.round(wanted[name] as number) : null)
  const length = (name: string) => (whole(name) ? Math.max(1, whole(name)!) : null)
  const [x, y, width, height] = [whole('x'), whole('y'), length('width'), length('height')]
  const display = screen.nearest({ x: (x ?? 0) + (width ?? 1) / 2, y: (y ?? 0) + (height ?? 1) / 2 }).bounds
  return { x: x ?? display.x, y: y ?? display.y, width: width ?? display.width, height: height ?? display.height }
}

function completePayload(request: Fields, { width, height }: Rect, shownAt: string): Fields {
  const payload = request.payload && typeof request.payload === 'object' ? fieldsOf(request.payload) : request
  return {
    ...payload,
    id: textParameter(payload, 'id') || textParameter(request, 'id') || `${LABEL}:${Date.now()}`,
    frame: payload.frame ?? { width, height },
    shownAt: payload.shownAt ?? shownAt,
  }
}
