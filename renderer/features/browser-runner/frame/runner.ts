import { deleteDB } from 'idb'
import { entranceOf, type PreviewBundle } from '../preview-bundle.ts'
import { PROTOCOL_VERSION, type ConnectMessage, type PageMessage, type RunnerMessage } from '../runner-messages.ts'
import { SITE_RUNNER } from '../site-runner.ts'
import { createSite, GONE, type Site, type SiteQuestion } from './site.ts'

/**
 * The document of a runner that shows one web site and runs no jobs. It holds the site's files; the service worker
 * beside it asks for them, and gives them to the site. All three are of one origin, which no other site has, so whatever
 * the site does to this document it does to itself. It ends with the preview.
 */
const worker = navigator.serviceWorker.register('/.service-worker.js').then(() => navigator.serviceWorker.ready)
// Whoever connects hears of a failure.
worker.catch(() => {})

let port: MessagePort | undefined
let site: Site | undefined

addEventListener('message', ({ source, data, ports }: MessageEvent<ConnectMessage>) => {
  // Other sites stand beside this frame and could speak to it, too.
  if (source === parent && data.type === 'connect') void connect(data, ports[0]!)
})

navigator.serviceWorker.addEventListener('message', ({ data, ports }: MessageEvent<SiteQuestion>) => {
  void Promise.resolve(site?.answer(data) ?? GONE).then((answer) => ports[0]!.postMessage(answer))
})

async function connect({ nonce }: ConnectMessage, pagePort: MessagePort): Promise<void> {
  port = pagePort
  port.onmessage = ({ data }: MessageEvent<PageMessage>) => void receive(data)
  try {
    await worker
  } catch (error) {
    return tell({ type: 'failure', code: 'service_worker_unavailable', message: String(error) })
  }
  const basics = { worker: true, webAssembly: true, cryptoSubtle: true, transferableArrayBuffer: true, engines: [] }
  const forPreviews = { serviceWorker: true, indexedDb: true, secureContext: isSecureContext }
  const more = { previewReleaseAcknowledgement: true, previewLazyResources: true, previewWorkerIsolation: true }
  const { runtimeRelease } = SITE_RUNNER
  const probe = { ...basics, ...forPreviews, ...more }
  port.postMessage({ type: 'connected', protocolVersion: PROTOCOL_VERSION, nonce, runtimeRelease, probe })
}

async function receive(message: PageMessage): Promise<void> {
  if (message.type === 'preview-install') install(message.requestId, message.bundle)
  else if (message.type === 'preview-resource-reply') site?.take(message)
  else if (message.type === 'preview-release') await forgetAll()
  else if (message.type === 'preview-release-request') {
    const { requestId, sessionId } = message
    try {
      // One that it doesn't know is gone as well: else nobody could ever clean up after it.
      await forgetAll()
      tell({ type: 'preview-released', requestId, sessionId })
    } catch (error) {
      tell({ type: 'preview-error', requestId, code: 'preview_release_failed', message: String(error) })
    }
  }
}

function install(requestId: string, bundle: PreviewBundle): void {
  const { sessionId, expiresAt } = bundle
  site = createSite(bundle, (request) => tell({ type: 'preview-resource-request', ...request }))
  tell({ type: 'preview-installed', requestId, sessionId, expiresAt, path: entranceOf(bundle) })
}

function tell(message: RunnerMessage): void {
  port?.postMessage(message)
}

/** This origin never comes back, so whatever stayed here would lie in the user's profile for ever. */
async function forgetAll(): Promise<void> {
  site = undefined
  localStorage.clear()
  const [databases, cacheNames, cookies, files, registrations] = await Promise.all([
    indexedDB.databases(),
    caches.keys(),
    cookieStore.getAll(),
    navigator.storage.getDirectory(),
    navigator.serviceWorker.getRegistrations(),
  ])
  const fileNames = await Array.fromAsync(files.keys())
  await Promise.all([
    ...databases.map(({ name }) => deleteDB(name!)),
    ...cacheNames.map((name) => caches.delete(name)),
    ...cookies.map(({ name }) => cookieStore.delete(name!)),
    ...fileNames.map((name) => files.removeEntry(name, { recursive: true })),
    ...registrations.map((registration) => registration.unregister()),
  ])
}
