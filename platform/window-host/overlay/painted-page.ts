import { connectDisplay } from '@quillstead/x11/connection'
import { readScaleFactor, toPixels } from '@quillstead/x11/displays'
import { openFloatingPicture } from '@quillstead/x11/floating-picture'
import type { Rect } from '../../../shell/host/desktop-host.ts'
import type { Page } from '../pages/page.ts'
import type { ViewTarget } from '../views/view-engine.ts'
import { createPainting } from './painting.ts'
import { startPictureThread } from './picture-thread.ts'

/** A page without a window: its pictures float above all windows of the display. */
export interface PaintedPage {
  place(bounds: Rect): void
  /** Before that nothing is painted. */
  show(): void
  hide(): Promise<void>
  raise(): void
  close(): void
  /** When anything that it needs has ended, whoever ended it. */
  readonly closed: Promise<void>
}

export interface PaintedPageDependencies {
  /** The name of the X11 display. It fails where nobody can draw over the screens. */
  display(): string
  /** In the engine of the websites: that of the windows paints white behind every page. */
  openTab(): Promise<ViewTarget>
  complain(error: unknown): void
}

export async function openPaintedPage(
  page: Page,
  bounds: Rect,
  { display, openTab, complain }: PaintedPageDependencies,
): Promise<PaintedPage> {
  using unfinished = new DisposableStack()
  const connection = await connectDisplay(display(), complain)
  unfinished.defer(connection.close)
  const scaleFactor = await readScaleFactor(connection)
  const floating = await openFloatingPicture(connection, toPixels(bounds, scaleFactor))
  const thread = startPictureThread()
  unfinished.defer(thread.close)
  const tab = await openTab()
  unfinished.defer(() => void tab.close().catch(complain))
  const { session } = tab
  const painting = createPainting({ session, floating, changedPart: thread.changedPart, complain })
  unfinished.defer(painting.stop)

  function place(wanted: Rect): void {
    painting.place(toPixels(wanted, scaleFactor))
    const { width, height } = wanted
    session
      .send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 0, mobile: false })
      .catch(complain)
  }
  place(bounds)
  const { isMixed } = await floating.ways()
  const transparency = { name: 'prefers-reduced-transparency', value: isMixed ? 'no-preference' : 'reduce' }
  await Promise.all([
    // Tabs in the background don't draw.
    session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    session.send('Emulation.setDefaultBackgroundColorOverride', { color: { r: 0, g: 0, b: 0, a: 0 } }),
    session.send('Emulation.setEmulatedMedia', { features: [transparency] }),
  ])
  page.on('load-finished', painting.start)
  page.attach(
    { engine: tab.engine, session: (id) => (id === OWN_SESSION ? session : tab.frameSession(id)) },
    { sessionId: OWN_SESSION, targetInfo: { targetId: tab.targetId }, waitingForDebugger: false },
  )

  const displayEnded = Promise.withResolvers<void>()
  connection.onEnd(displayEnded.resolve)
  const resources = unfinished.move()
  return {
    place,
    show: painting.show,
    hide: painting.hide,
    raise: floating.raise,
    close() {
      floating.close()
      resources.dispose()
    },
    closed: Promise.race([session.closed, displayEnded.promise, thread.closed]),
  }
}

/** The tab is attached already; sessions of its frames have names by the engine. */
const OWN_SESSION = ''
