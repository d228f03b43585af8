/*
 * Hands out an overlay at once while the painting behind it is still being opened. Until then
 * bounds and visibility are only remembered in `place` and `isVisible`, and open() applies them
 * when the painted page is ready. Whatever ends the painting, a failure to open included, destroys
 * the overlay too.
 */
import type { HostOverlay, HostWindows, Rect } from '../../../shell/host/desktop-host.ts'
import type { Page } from '../pages/page.ts'
import { createNotices } from '../services/notices.ts'
import type { PaintedPage, PaintedPageDependencies } from './painted-page.ts'

export interface OverlayDependencies extends PaintedPageDependencies {
  createPage(pageScript: string): Page
}

/** An overlay is live from the first moment. What paints it is loaded with the first one, and joins it when it stands. */
export function createOverlays(dependencies: OverlayDependencies): HostWindows['createOverlay'] {
  const { createPage, complain } = dependencies

  return function createOverlay({ bounds, pageScript }): HostOverlay {
    const notices = createNotices<{ closed: [] }>()
    const page = createPage(pageScript)
    let place: Rect = { ...bounds }
    let isVisible = false
    let painted: PaintedPage | null = null

    function destroy(): void {
      // Once open() settles, its finally comes back here; the check keeps 'closed' from being
      // raised again.
      if (page.isDestroyed()) return
      painted?.close()
      page.destroyed()
      notices.raise('closed')
    }

    async function open(): Promise<void> {
      const { openPaintedPage } = await import('./painted-page.ts')
      const opened = await openPaintedPage(page, place, dependencies)
      // Destroyed while opening: destroy() found `painted` still null, so the new painting has to
      // be closed here.
      if (page.isDestroyed()) return opened.close()
      painted = opened
      // The bounds may have changed since they were passed to openPaintedPage.
      painted.place(place)
      if (isVisible) painted.show()
      await opened.closed
    }
    open().catch(complain).finally(destroy)

    return {
      page,
      isDestroyed: () => page.isDestroyed(),
      isVisible: () => isVisible && !page.isDestroyed(),
      bounds: () => ({ ...place }),
      setBounds(next) {
        place = { ...next }
        painted?.place(place)
      },
      showInactive() {
        isVisible = true
        painted?.show()
      },
      async hide() {
        isVisible = false
        await painted?.hide()
      },
      raise: () => painted?.raise(),
      load: (url) => page.load(url),
      destroy,
      on: notices.on,
    }
  }
}
