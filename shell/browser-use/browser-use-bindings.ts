/*
 * Binds the general browser session store and browser controller to this desktop shell: the store
 * gets the shared state database, the controller the host's views and page lookup, and the
 * caller's other options pass through unchanged.
 */
import {
  type BrowserSessionStore,
  type BrowserSessionStoreOptions,
  createBrowserSessionStore as createStore,
} from '@quillstead/native-device-host/browser-use/browser-session-store'
import {
  type BrowserUseController,
  type BrowserUseControllerOptions,
  createBrowserUseController as createController,
} from '@quillstead/native-device-host/browser-use/browser-use-controller'
import type { DesktopHost } from '../host/desktop-host.ts'
import { WINDOW_HOST_NAME } from '../host/host-name.ts'
import { createQuillsteadStateDbAccess } from '../state/quillstead-state-db.ts'

export { normalizeComputerUseRect, normalizeComputerUseUrl } from '@quillstead/native-device-host/browser-use/geometry'

/** The engine of the window host, as browser sessions name it. */
export const DEFAULT_BROWSER_ENGINE = `${WINDOW_HOST_NAME}_chromium`

/** Keeps browser sessions in the shared state database. */
export function createBrowserSessionStore(
  options: Omit<BrowserSessionStoreOptions, 'createStateDbAccess'>,
): BrowserSessionStore {
  // The options are spread first, so the shared database wins even over an option that slipped
  // past the type.
  return createStore({ ...options, createStateDbAccess: createQuillsteadStateDbAccess })
}

type HostPorts = Pick<BrowserUseControllerOptions, 'views' | 'pageById'>

/** Shows browsers in the windows of this host. */
export function createBrowserUseController(
  host: Pick<DesktopHost, 'views' | 'windows'>,
  options: Omit<BrowserUseControllerOptions, keyof HostPorts> & Partial<HostPorts>,
): BrowserUseController {
  // The options come last, so a caller's own `views` or `pageById` replaces the host's. `pageById`
  // is handed over detached from `host.windows` and so must work without it as `this`.
  return createController({ views: host.views, pageById: host.windows.pageById, ...options })
}
