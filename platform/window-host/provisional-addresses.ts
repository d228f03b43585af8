/*
 * Answers the engine's requests from handlers registered by scheme. `host.handle` fills the map,
 * and `attach` has a session pause requests, whose engine address is turned into the canonical one
 * so that its scheme can pick the handler.
 */
import type { HostSchemes } from '../../shell/host/desktop-host.ts'
import type { DevtoolsSession } from './devtools/session.ts'
import { PAGE_ORIGIN } from './page-origin.ts'
import type { PageAddresses } from './pages/page.ts'

/** Serves the application's own scheme until `schemes/` stands. */
export function createProvisionalAddresses(): PageAddresses & { host: HostSchemes } {
  const handlers = new Map<string, Parameters<HostSchemes['handle']>[1]>()
  const toCanonicalUrl = (url: string) => (url.startsWith(PAGE_ORIGIN) ? `quillstead://app${url.slice(PAGE_ORIGIN.length)}` : url)

  return {
    host: {
      grantPrivileges() {},
      handle: (scheme, handler) => void handlers.set(scheme, handler),
      loadFile: () => Promise.reject(new Error('Files are not served yet')),
    },
    toCanonicalUrl,
    toEngineUrl: (url) => url.replace(/^quillstead:\/\/app/, PAGE_ORIGIN),
    attach(session: DevtoolsSession, page) {
      session.on('Fetch.requestPaused', async ({ requestId, request, resourceType }) => {
        const url = toCanonicalUrl(request.url)
        // `protocol` ends in a colon, as in "quillstead:", and the lookup needs the bare scheme.
        const handler = handlers.get(new URL(url).protocol.slice(0, -1))
        if (resourceType === 'Document' && !page.allowsNavigation(url)) {
          await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
        } else if (handler) {
          const response = await handler({ url, method: request.method, headers: new Headers(request.headers) })
          // The protocol takes the body as base64 in one piece, so the whole response is read into
          // memory first.
          await session.send('Fetch.fulfillRequest', {
            requestId,
            responseCode: response.status,
            responseHeaders: [...response.headers].map(([name, value]) => ({ name, value })),
            body: Buffer.from(await response.arrayBuffer()).toString('base64'),
          })
        } else {
          await session.send('Fetch.continueRequest', { requestId })
        }
      })
      // Documents are paused at any address, other resources only under the application's origin.
      session.send('Fetch.enable', {
        patterns: [{ urlPattern: `${PAGE_ORIGIN}/*` }, { urlPattern: '*', resourceType: 'Document' }],
      }).catch(() => {})
    },
  }
}
