import type { PreviewResourceReply } from '../../../renderer/features/browser-runner/preview-resource-server.ts'
import {
  PROTOCOL_VERSION,
  type ConnectMessage,
  type PageMessage,
} from '../../../renderer/features/browser-runner/runner-messages.ts'
import { changeSites } from './sites.ts'

/**
 * The smallest runner that can show web sites: it keeps them, and its service worker serves them. It runs nothing, and
 * what it shows is kept apart by its origin alone.
 */
const ready = navigator.serviceWorker.register('/service-worker.js').then(() => navigator.serviceWorker.ready)
/** The service worker waits for these, by the ids of its questions. */
const questions = new Map<string, MessagePort>()
let port: MessagePort

addEventListener('message', ({ data, ports }: MessageEvent<ConnectMessage>) => {
  if (data.type === 'connect') void connect(data, ports[0]!)
})

navigator.serviceWorker.addEventListener('message', ({ data, ports }: MessageEvent<object>) => {
  const requestId = crypto.randomUUID()
  questions.set(requestId, ports[0]!)
  port.postMessage({ type: 'preview-resource-request', requestId, ...data })
})

async function connect({ nonce, runtimeRelease }: ConnectMessage, pagePort: MessagePort): Promise<void> {
  await ready
  port = pagePort
  port.onmessage = ({ data }: MessageEvent<PageMessage>) => void answer(data)
  const basics = { worker: true, webAssembly: true, cryptoSubtle: true, transferableArrayBuffer: true, engines: [] }
  const forPreviews = { serviceWorker: true, indexedDb: true, secureContext: isSecureContext }
  const more = { previewReleaseAcknowledgement: true, previewLazyResources: true, previewWorkerIsolation: true }
  const probe = { ...basics, ...forPreviews, ...more }
  port.postMessage({ type: 'connected', protocolVersion: PROTOCOL_VERSION, nonce, runtimeRelease, probe })
}

async function answer(message: PageMessage): Promise<void> {
  if (message.type === 'preview-install') {
    const { requestId, bundle } = message
    const { sessionId, capabilityKey, expiresAt, entrypoint } = bundle
    await changeSites((sites) => sites.put(bundle))
    const path = `/application-preview/${sessionId}/${capabilityKey}/site/${entrypoint}`
    port.postMessage({ type: 'preview-installed', requestId, sessionId, expiresAt, path })
  } else if (message.type === 'preview-release-request') {
    const { requestId, sessionId } = message
    // One that it doesn't know is gone as well: else nobody could ever clean up after it.
    await changeSites((sites) => sites.delete(sessionId))
    port.postMessage({ type: 'preview-released', requestId, sessionId })
  } else if (message.type === 'preview-resource-reply') {
    passOn(message)
  }
}

function passOn({ requestId, status, bytes }: PreviewResourceReply): void {
  questions.get(requestId)?.postMessage({ status, bytes })
  questions.delete(requestId)
}
