import { siteHeaders } from '@quillstead/types/site-rules'
import { GONE, type SiteAnswer, type SiteQuestion } from './site.ts'

/** What the types of pages leave out. */
interface WorkerScope extends EventTarget {
  clients: { claim(): Promise<void>; matchAll(options: object): Promise<Client[]> }
}
interface Client {
  url: string
  postMessage(message: SiteQuestion, ports: MessagePort[]): void
}
interface LifeEvent extends Event {
  waitUntil(work: Promise<unknown>): void
}
interface FetchEvent extends Event {
  request: Request
  respondWith(response: Promise<Response>): void
}

const RUNNER = '/.runner'

const scope = self as unknown as WorkerScope

scope.addEventListener('activate', (event) => (event as LifeEvent).waitUntil(scope.clients.claim()))

scope.addEventListener('fetch', (event) => {
  const fetching = event as FetchEvent
  const { origin, pathname } = new URL(fetching.request.url)
  // No file of a site has a dot at the front of its name: those are the runner's own.
  if (origin === location.origin && !pathname.startsWith('/.')) fetching.respondWith(answer(fetching.request))
})

/** The rules are put on here, where no script of the site can take them off. */
async function answer(request: Request): Promise<Response> {
  const { status, headers, bytes, runsScripts } = await askRunner({
    url: request.url,
    range: request.headers.get('range'),
  })
  const rules = siteHeaders({ hasOrigin: true, runsScripts })
  return new Response(status < 400 ? bytes : 'Not found', { status, headers: { ...headers, ...rules } })
}

async function askRunner(question: SiteQuestion): Promise<SiteAnswer> {
  const clients = await scope.clients.matchAll({ type: 'window', includeUncontrolled: true })
  const runner = clients.find(({ url }) => new URL(url).pathname === RUNNER)
  if (!runner) {
    // Whoever comes to clean up after it wants the runner, and not the site.
    return new URL(question.url).pathname === '/'
      ? { status: 302, headers: { Location: RUNNER }, runsScripts: false }
      : GONE
  }
  const { port1, port2 } = new MessageChannel()
  return new Promise((resolve) => {
    port1.onmessage = ({ data }: MessageEvent<SiteAnswer>) => resolve(data)
    runner.postMessage(question, [port2])
  })
}
