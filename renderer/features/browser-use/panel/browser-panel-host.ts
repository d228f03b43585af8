/*
 * Gathers the shell client, the leases, the settings and the state of covering layers into one
 * object that is handed to the panel. A test can thus mount the panel on a substitute.
 */
import type { BrowserPanelRequest, BrowserUseSession } from '@quillstead/types/device-surfaces'
import type { Ref } from 'vue'
import type {
  markBrowserUseInteractiveLeaseStale,
  subscribeBrowserUseInteractiveLeases,
} from '../../../shell/bridge/browser-use-lease.ts'
import type {
  loadQuillsteadBrowserUseSettings,
  saveQuillsteadBrowserUseSettings,
} from '../../../shell/state/browser-use-settings.ts'
import type { BrowserUseClient } from '../browser-use-client.ts'

/** All that the panel needs of the page around it. */
export interface BrowserPanelHost extends BrowserUseClient {
  attachOwnedBrowserUsePanel(request: BrowserPanelRequest): Promise<BrowserUseSession>
  /**
   * May resolve to null, unlike attaching, so a caller can't count on a session in the reply.
   */
  detachOwnedBrowserUsePanel(request: { browserSessionId: string }): Promise<BrowserUseSession | null>

  subscribeBrowserUseInteractiveLeases: typeof subscribeBrowserUseInteractiveLeases
  markBrowserUseInteractiveLeaseStale: typeof markBrowserUseInteractiveLeaseStale

  loadQuillsteadBrowserUseSettings: typeof loadQuillsteadBrowserUseSettings
  saveQuillsteadBrowserUseSettings: typeof saveQuillsteadBrowserUseSettings

  /** The site lies over the page, so it gives way to both. */
  isGlobalBlockingLayerActive: Readonly<Ref<boolean>>
  /**
   * Like the one above it is a ref, so the panel can watch it instead of asking.
   */
  isNativeSurfaceOccluded: Readonly<Ref<boolean>>
}
