/*
 * Serves the files of installed sites from under `/application-preview/`. A request's address
 * names the session, the key and the file; the site is looked up in the database, and bytes that
 * were not installed with it are asked of the runner's window over a message channel.
 */
import { findSite } from './sites.ts'

/** What the types of pages leave out. */
interface WorkerScope extends EventTarget {
  clients: { claim(): Promise<void>; matchAll(options: object): Promise<Client[]> }
}
interface Client {
  url: string
  postMessage(message: object, ports: MessagePort[]): void
}
interface LifeEvent extends Event {
  waitUntil(work: Promise<unknown>): void
}
interface FetchEvent extends Event {
  request: Request
  respondWith(response: Promise<Response>): void
}

const scope = self as unknown as WorkerScope

// Takes over pages that were loaded before this worker became active, without a reload.
scope.addEventListener('activate', (event) => (event as LifeEvent).waitUntil(scope.clients.claim()))

scope.addEventListener('fetch', (event) => {
  const fetching = event as FetchEvent
  // `/application-preview/s1/k1/site/parts/main.js` gives `s1`, `k1` and `parts/main.js`. Other
  // paths give nothing, and the browser then fetches them as usual.
  const [, sessionId, key, path] =
    /^\/application-preview\/([^/]+)\/([^/]+)\/site\/(.+)$/.exec(new URL(fetching.request.url).pathname) ?? []
  if (sessionId && key && path) fetching.respondWith(serve(sessionId, key, decodeURIComponent(path)))
})

async function serve(sessionId: string, key: string, path: string): Promise<Response> {
  const site = await findSite(sessionId)
  // An unknown session has no key and so fails the same comparison as a wrong key.
  if (site?.capabilityKey !== key || site.expiresAt <= Date.now()) {
    const headers = { 'content-type': 'text/html' }
    return new Response('<script>parent.postMessage("Gone", "*")</script>', { status: 410, headers })
  }
  const file = site.files.find((candidate) => candidate.path === path)
  if (!file) return new Response('Not found', { status: 404 })
  const { status, bytes } = file.bytes ? { status: 200, bytes: file.bytes } : await askPage(sessionId, path)
  return new Response(bytes, { status, headers: { 'content-type': file.mediaType } })
}

/** By way of the runner, which stands beside the site. */
async function askPage(sessionId: string, path: string): Promise<{ status: number; bytes?: Uint8Array<ArrayBuffer> }> {
  // The runner may have loaded before any worker controlled it, so uncontrolled windows count too.
  const clients = await scope.clients.matchAll({ type: 'window', includeUncontrolled: true })
  // Sites are windows of this origin as well, but their paths are longer.
  const runner = clients.find(({ url }) => new URL(url).pathname === '/')
  if (!runner) return { status: 503 }
  const { port1, port2 } = new MessageChannel()
  return new Promise((resolve) => {
    port1.onmessage = ({ data }: MessageEvent<{ status: number }>) => resolve(data)
    runner.postMessage({ sessionId, path }, [port2])
  })
}
