/*
 * Attaches a native browser view over an element of the panel and moves it along with that
 * element. Triggers such as resizes, session changes and applied replies lead to `settle`, which
 * places the view now and then compares its rectangle frame by frame until a deadline. A view that
 * is shown only gets new bounds; otherwise an attach pass runs. A generation number ties
 * asynchronous work to the session and visibility it began under, so late replies can be told
 * apart and dropped.
 */
import type { BrowserUseRect, BrowserUseSession } from '@quillstead/types/device-surfaces'
import { watch } from 'vue'
import type { BrowserPanelHost } from './browser-panel-host.ts'
import { sessionIn } from './load-failure.ts'
import { boundsKey, type BrowserPanelLayout, measureBrowserView, roundedRect } from './view-rectangle.ts'

export interface BrowserViewPlacementOptions {
  host: Pick<
    BrowserPanelHost,
    | 'attachOwnedBrowserUsePanel'
    | 'detachOwnedBrowserUsePanel'
    | 'updateBrowserUsePanelBounds'
    | 'pruneBrowserUseSessions'
  >
  /** Over this element the site lies. */
  surface(): HTMLElement | null | undefined
  /**
   * Read only during a drag, for the inset between the panel's edge and the site.
   */
  panel(): HTMLElement | null | undefined
  layout(): BrowserPanelLayout & { readonly resizeSignal: number }
  /** Null while there is no conversation. */
  sessionId(): string | null
  ownerSessionKey(): string
  session(): BrowserUseSession | undefined
  /** Something lies over the panel, or stands in the site's place. */
  isHidden(): boolean
  ensureSession(): Promise<unknown>
  applySession(session: BrowserUseSession): void
  openHome(): Promise<void>
  showError(error: unknown): void
}

/**
 * How long the place is watched after a trigger. Starting, a change of session and the end of a
 * drag get the longer time.
 */
const SETTLE_MS = 420
const LONG_SETTLE_MS = 700
const PRUNING = { maxWarmSessions: 3, warmTtlMs: 15 * 60_000, suspendedTtlMs: 24 * 60 * 60_000 }

/**
 * Keeps the site exactly over its place in the panel. Call it in a component's setup, `start` once that has been drawn,
 * and `dispose` before it goes.
 */
export function createBrowserViewPlacement(options: BrowserViewPlacementOptions) {
  const { host, sessionId, session, isHidden } = options
  /** What began under an earlier number no longer counts. */
  let generation = 0
  let isDisposed = false
  /** Where the view is known to be. */
  let attachedKey = ''
  // True from before the host is asked to attach, whereas the key is set only after its reply.
  // Hiding the panel in between therefore still detaches.
  let mayBeAttached = false

  const attachFrame = createFrame()
  const boundsFrame = createFrame()
  const settleFrame = createFrame()
  let isAttaching = false
  let attachAgain = false
  // This one waits for the next frame, `queuedRect` for the running host call. Both keep just the
  // newest rectangle.
  let pendingRect: BrowserUseRect | null = null
  let isSending = false
  let queuedRect: BrowserUseRect | null = null
  let settleUntil = 0
  let lastSeenKey = ''

  const isStale = (begunIn: number) => begunIn !== generation
  const measure = () => (isDisposed ? null : measureBrowserView(options.surface(), options.panel(), options.layout()))
  const isShown = () => attachedKey !== '' && session()?.panel.visible === true

  /** Moves the view to where it belongs, and watches the place for a while. */
  function settle(delay = SETTLE_MS): void {
    if (isDisposed) return
    // The deadline only moves outward. A long settle at 1000 ms lasts until 1700; a short one at
    // 1100 would end at 1520 and changes nothing.
    settleUntil = Math.max(settleUntil, performance.now() + delay)
    place(measure())
    if (!settleFrame.isWanted()) settleFrame.request(watchPlace)
  }

  function watchPlace(time: number): void {
    const rect = measure()
    // While there is no room, the last key is kept and the view isn't touched.
    const key = rect ? boundsKey(sessionId() ?? '', rect) : lastSeenKey
    if (key !== lastSeenKey) {
      lastSeenKey = key
      place(rect)
    }
    if (time < settleUntil) settleFrame.request(watchPlace)
  }

  function place(rect: BrowserUseRect | null): void {
    if (rect && isShown()) queueBounds(rect)
    else schedule()
  }

  /** Has the view attached with the next frame, if it isn't. */
  function schedule(): void {
    if (isDisposed) return
    const begunIn = generation
    // Replaces a pass still waiting, so the one that runs carries the current generation.
    attachFrame.cancel()
    attachFrame.request(() => void attachOnce(begunIn))
  }

  async function attachOnce(begunIn: number): Promise<void> {
    if (isStale(begunIn)) return
    // Passes don't overlap. However many come during one, a single further pass follows it.
    if (isAttaching) {
      attachAgain = true
      return
    }
    isAttaching = true
    try {
      await attach(begunIn)
    } catch (error) {
      if (!isStale(begunIn)) options.showError(error)
    } finally {
      isAttaching = false
      if (attachAgain) {
        attachAgain = false
        schedule()
      }
    }
  }

  async function attach(begunIn: number): Promise<void> {
    // Each reply brings the next pass, so what is away isn't taken away again.
    if (isHidden()) return mayBeAttached ? detach(false) : undefined
    const browserSessionId = sessionId()
    // Measured before the session is begun, so a panel without room doesn't create one, and again
    // afterwards, since the panel may have moved during the wait.
    if (!measure() || !browserSessionId) return
    await options.ensureSession()
    const rect = measure()
    if (isStale(begunIn) || !rect) return
    const key = boundsKey(browserSessionId, rect)
    // This also ends the circle in which an applied reply settles the view and so asks for another
    // pass.
    if (attachedKey === key) return

    mayBeAttached = true
    const ownerSessionKey = options.ownerSessionKey()
    const attached = sessionIn(
      await host.attachOwnedBrowserUsePanel({ browserSessionId, ownerSessionKey, rect, visible: true }),
    )
    // The id from the beginning is passed on, because the current session may be another one by
    // now.
    if (isStale(begunIn) || isHidden()) return detach(false, browserSessionId)
    // Must be set before the reply is applied: applying settles at once, and without the key that
    // would count as not attached.
    attachedKey = key
    options.applySession(attached)
    // Not awaited, so a slow home page doesn't hold up later passes.
    options.openHome().catch((error: unknown) => {
      if (!isStale(begunIn)) options.showError(error)
    })
    const now = measure()
    // The panel moved during the call. The view is there already, so new bounds are enough and the
    // remembered pass is dropped.
    if (now && boundsKey(browserSessionId, now) !== key) {
      attachAgain = false
      queueBounds(now)
    }
  }

  function queueBounds(rect: BrowserUseRect): void {
    if (isHidden() || !sessionId()) return
    const begunIn = generation
    pendingRect = roundedRect(rect)
    // A frame already asked for will pick up the rectangle just stored: three moves within one
    // frame make one call.
    if (boundsFrame.isWanted()) return
    boundsFrame.request(() => {
      const latest = pendingRect
      pendingRect = null
      if (latest) void sendBounds(latest, begunIn)
    })
  }

  async function sendBounds(rect: BrowserUseRect, begunIn: number): Promise<void> {
    const browserSessionId = sessionId()
    if (isStale(begunIn) || isHidden() || !browserSessionId) return
    if (isSending) {
      queuedRect = rect
      return
    }
    isSending = true
    try {
      const { updated } = await host.updateBrowserUsePanelBounds({ browserSessionId, rect, visible: true })
      // The key follows only what the host confirms; otherwise a later pass would take the view to
      // be in place.
      if (updated && !isStale(begunIn)) attachedKey = boundsKey(browserSessionId, rect)
    } catch {
      // A move that fails falls back to attaching anew.
      schedule()
    }
    isSending = false
    const next = queuedRect
    queuedRect = null
    if (next && !isDisposed) queueBounds(next)
  }

  /** A view that doesn't go is no news for the user. */
  async function detach(prunes = true, browserSessionId = sessionId()): Promise<void> {
    if (!browserSessionId) return
    mayBeAttached = false
    try {
      const detached = await host.detachOwnedBrowserUsePanel({ browserSessionId })
      if (detached) options.applySession(sessionIn(detached))
    } catch {
      return
    }
    if (prunes) await prune()
  }

  async function prune(): Promise<void> {
    await host.pruneBrowserUseSessions(PRUNING).catch(() => undefined)
  }

  async function leave(browserSessionId: string): Promise<void> {
    await host.detachOwnedBrowserUsePanel({ browserSessionId }).catch(() => undefined)
    await prune()
  }

  function beginAnew(): void {
    // An attach frame still waiting isn't cancelled here; its old number stops it when it runs.
    generation += 1
    attachedKey = ''
    boundsFrame.cancel()
    pendingRect = null
    queuedRect = null
  }

  watch(sessionId, (_, left) => {
    beginAnew()
    // The old session's view is taken away by `leave`, so the new session starts with nothing to
    // detach.
    mayBeAttached = false
    if (left) void leave(left)
    settle(LONG_SETTLE_MS)
  })
  watch(isHidden, (hidden) => {
    beginAnew()
    // No pruning here, unlike when the session is left or the panel goes.
    if (hidden) void detach(false)
    else settle()
  })
  watch(
    () => options.layout().resizing,
    (resizing) => follow(resizing, resizing ? SETTLE_MS : LONG_SETTLE_MS),
  )
  watch(
    () => options.layout().resizeSignal,
    () => follow(options.layout().resizing, LONG_SETTLE_MS),
  )
  // A crash, or cleared data: the place is the same, yet nothing is there any more.
  watch(
    () => [sessionId(), session()?.panel.visible === true] as const,
    ([id, isVisible], [idBefore, wasVisible]) => {
      // Hiding the panel clears the key beforehand, so an ordinary detach doesn't bring the view
      // back through here.
      if (id !== idBefore || isVisible || !wasVisible || !attachedKey) return
      attachedKey = ''
      settle()
    },
  )

  function follow(resizing: boolean, delay: number): void {
    // During a drag the bounds are sent directly, without the extra watching that settling brings.
    const rect = resizing && isShown() ? measure() : null
    if (rect) queueBounds(rect)
    else settle(delay)
  }

  // It reports changes of size only. A surface that merely moves is noticed by the frames of
  // `settle`.
  const resizes = new ResizeObserver(() => settle())
  const settleAfterResize = () => settle()

  return {
    settle,
    schedule,
    /** Changes whenever earlier replies have become worthless. */
    generation: () => generation,
    start(): void {
      const surface = options.surface()
      if (!surface || isDisposed) return
      resizes.observe(surface)
      window.addEventListener('resize', settleAfterResize)
      settle(LONG_SETTLE_MS)
    },
    dispose(): void {
      if (isDisposed) return
      beginAnew()
      // Before the detach below, whose reply would otherwise settle the view again.
      isDisposed = true
      attachAgain = false
      attachFrame.cancel()
      settleFrame.cancel()
      resizes.disconnect()
      window.removeEventListener('resize', settleAfterResize)
      void detach()
    },
  }
}

/** One call with the next frame, at most. */
function createFrame() {
  let id: number | undefined
  return {
    isWanted: () => id !== undefined,
    request(step: (time: number) => void): void {
      id = requestAnimationFrame((time) => {
        // Cleared before the step runs, so that `watchPlace` can ask for its next frame from
        // inside this one.
        id = undefined
        step(time)
      })
    },
    cancel(): void {
      if (id !== undefined) cancelAnimationFrame(id)
      id = undefined
    },
  }
}
