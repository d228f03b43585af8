import { siteHeaders } from '@quillstead/types/site-rules'
import type { SiteAnswer, SiteQuestion } from './site.ts'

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

/** The page has 30 s for a file, and never answers while a script of the site waits for this answer. */
const MAX_ANSWER_MS = 60_000
const RUNNER = '/.runner'

const scope = self as unknown as WorkerScope

scope.addEventListener('activate', (event) => (event as LifeEvent).waitUntil(scope.clients.claim()))

scope.addEventListener('fetch', (event) => {
  const { request, respondWith } = event as FetchEvent
  const { origin, pathname } = new URL(request.url)
  // No file of a site has a dot at the front of its name: those are the runner's own.
  if (origin === location.origin && !pathname.startsWith('/.')) respondWith.call(event, answer(request))
})

/** The rules are put on here, where no script of the site can take them off. */
async function answer(request: Request): Promise<Response> {
  const { status, headers, bytes, runsScripts } = await askRunner({
    url: request.url,
    range: request.headers.get('range'),
  })
  return new Response(bytes, { status, headers: { ...headers, ...siteHeaders({ hasOrigin: true, runsScripts }) } })
}

async function askRunner(question: SiteQuestion): Promise<SiteAnswer> {
  const clients = await scope.clients.matchAll({ type: 'window', includeUncontrolled: true })
  const runner = clients.find(({ url }) => new URL(url).pathname === RUNNER)
  if (!runner) {
    // Whoever comes to clean up after it wants the runner, and not the site.
    return new URL(question.url).pathname === '/'
      ? { status: 302, headers: { Location: RUNNER }, runsScripts: false }
      : failed(410)
  }
  const { port1, port2 } = new MessageChannel()
  return new Promise((resolve) => {
    port1.onmessage = ({ data }: MessageEvent<SiteAnswer>) => resolve(data)
    setTimeout(() => resolve(failed(504)), MAX_ANSWER_MS)
    runner.postMessage(question, [port2])
  })
}

function failed(status: number): SiteAnswer {
  return { status, headers: {}, runsScripts: false }
}
