import { isDesktopClient } from '../bridge/desktop-bridge.ts'
import { getLogger } from '../diagnostics/logger.ts'
import { getDesktopHttpAuthConfig } from './auth-config.ts'
import { desktopIpcFetch, isLoopbackHttpUrl } from './loopback-fetch.ts'
import { createObservedFetch, createRequestLog, type AppFetch } from './observed-fetch.ts'

export interface HttpTransport {
  fetchFn: AppFetch
  mode: 'desktop-ipc-fetch' | 'browser-fetch'
}

/** Requests to services on this computer go through the shell: a page may not send them. */
export function selectHttpTransport(url: string): HttpTransport {
  return isDesktopClient() && isLoopbackHttpUrl(url)
    ? { fetchFn: desktopIpcFetch, mode: 'desktop-ipc-fetch' }
    : { fetchFn: (input, init) => fetch(input, init), mode: 'browser-fetch' }
}

/** A fetch for URLs that may lead to this computer. */
export const appFetch = createObservedFetch({
  send: (url) => selectHttpTransport(url).fetchFn,
  authConfig: getDesktopHttpAuthConfig,
  isCurrent: () => true,
  log: createRequestLog(getLogger('DesktopHttp'), (url) => selectHttpTransport(url).mode),
})
