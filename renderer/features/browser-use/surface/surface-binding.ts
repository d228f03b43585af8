/*
 * Turns a browser session into a small context and publishes it when it differs from the last one
 * published. `update` first remembers the websites if the profile is persistent, then compares the
 * context as JSON text with `lastPublished`. One `publicationId` serves the binding for its whole
 * life, so `clear` withdraws what `update` published. Failures of either call are logged and not
 * passed on to the caller.
 */
import {
  type BrowserSurfaceContext,
  type BrowserUseSession,
  PRODUCT_SURFACE_CONTEXT_VERSION,
} from '@quillstead/types/device-surfaces'
import { clearProductSurface, publishProductSurface } from '../../../conversation/workbench/services/product-surface.ts'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { messageOf } from '../../../shell/diagnostics/thrown-values.ts'
import { rememberBrowserSessionWebsites } from '../../../workbench-surfaces/browsing/recent-websites.ts'
import type { SurfaceInstance } from '../../../workbench-surfaces/surfaces/surface-types.ts'

/** Tells the agent which browser and which tab the user sees beside the conversation. */
export function createBrowserSurfaceBinding({ id, conversationId }: Pick<SurfaceInstance, 'id' | 'conversationId'>) {
  const publicationId = crypto.randomUUID()
  const logger = getLogger('BrowserProductSurface')
  let lastPublished = ''

  function contextOf({ browserSessionId, activeTabId, tabs }: BrowserUseSession): BrowserSurfaceContext {
    // With no active tab, or one missing from the list, `url` and `title` are undefined and are
    // left out of the context.
    const { url, title } = tabs.find(({ tabId }) => tabId === activeTabId) ?? {}
    return {
      schemaVersion: PRODUCT_SURFACE_CONTEXT_VERSION,
      conversationId,
      publicationId,
      surfaceInstanceId: id,
      kind: 'browser',
      visible: true,
      browserSessionId: browserSessionId.trim(),
      ...(activeTabId && { activeTabId }),
      ...(url && { url }),
      ...(title && { title }),
    }
  }

  return {
    /** Only what has changed is told. What didn't arrive is told with the next record. */
    async update(session: BrowserUseSession): Promise<void> {
      // Of a private visit nothing is kept.
      if (session.persistentProfile) rememberBrowserSessionWebsites(session, conversationId)
      const context = contextOf(session)
      // `contextOf` adds its members in a fixed order, so equal contexts give equal texts.
      const text = JSON.stringify(context)
      const { browserSessionId } = context
      if (!browserSessionId || text === lastPublished) return
      // Set before waiting, so an equal update that arrives during the call is not sent a second
      // time.
      lastPublished = text
      try {
        await publishProductSurface(context)
      } catch (error) {
        // Resets only its own text. If A fails after B has been recorded, B stays, and a repeated
        // B isn't sent again.
        if (lastPublished === text) lastPublished = ''
        const failure = { conversationId, browserSessionId, error: messageOf(error) }
        logger.warn('Failed to publish the visible browser resource binding', failure)
      }
    },
    async clear(): Promise<void> {
      try {
        await clearProductSurface({ conversationId, publicationId })
      } catch (error) {
        const failure = { conversationId, error: messageOf(error) }
        logger.warn('Failed to release the visible browser resource binding', failure)
      }
    },
  }
}
