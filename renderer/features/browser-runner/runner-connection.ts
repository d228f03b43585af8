import { BrowserRunnerExecutionError } from './runner-execution-error.ts'
import {
  MAX_ANSWER_MILLIS,
  parseAcknowledgement,
  parseRunnerMessage,
  PROTOCOL_VERSION,
  type ConnectMessage,
  type PageMessage,
  type RunnerCapabilityProbe,
  type RunnerMessage,
} from './runner-messages.ts'

export interface BrowserRunnerClientOptions {
  /** The root of an origin that isn't the page's. */
  runnerUrl: string
  /** The runner has to be this one. */
  runtimeRelease: string
  /** Shows web sites, and runs nothing else. */
  previewOnly?: boolean
  handshakeTimeoutMillis?: number
  document?: Document
  window?: Window
}

export interface ConnectionEvents {
  receive(message: RunnerMessage): void
  /** All that the runner had is gone. It comes back after a reload, and never after the end. */
  lost(cause: 'reload' | 'end'): void
}

/** Out of sight, yet as large as a screen. It has an origin of its own, which keeps its scripts away from the page. */
const FRAME = `<iframe
  sandbox="allow-scripts allow-same-origin"
  allow="cross-origin-isolated"
  referrerpolicy="no-referrer"
  tabindex="-1"
  aria-hidden="true"
  style="position: fixed; inset-block-start: 0; inset-inline-start: -20000px; inline-size: 1280px; block-size: 720px; border: 0"
></iframe>`

const ENGINES = new Set(['python-environment', 'python', 'static-validate', 'esbuild', 'presentation'])

/** The hidden frame in which the runner lives, and the port to it. */
export class RunnerConnection {
  readonly origin: string
  /** Drawn anew for each port. Whatever belongs to an earlier one is void. */
  generation = ''
  /** Set while the runner can be spoken to. */
  probe: RunnerCapabilityProbe | undefined
  isEnded = false
  readonly #options: BrowserRunnerClientOptions
  readonly #events: ConnectionEvents
  readonly #document: Document
  readonly #frame: HTMLIFrameElement
  #port: MessagePort | undefined
  #isMounted = false
  #isLoaded = false
  #epoch = 0
  #ready: Promise<void> | undefined
  #handshake: PromiseWithResolvers<void> | undefined

  constructor(options: BrowserRunnerClientOptions, events: ConnectionEvents) {
    const { runnerUrl, document = globalThis.document, window = globalThis.window } = options
    this.#options = options
    this.#document = document
    this.#events = events
    const url = new URL(runnerUrl, window.location.href)
    requireRunnerUrl(url, window.location.origin)
    this.origin = url.origin
    const template = document.createElement('template')
    template.innerHTML = FRAME
    this.#frame = template.content.querySelector('iframe')!
    this.#frame.src = url.href
  }

  /** All who call share one handshake. When it fails, the connection has ended. */
  connect(): Promise<void> {
    if (this.isEnded) return Promise.reject(new Error('Browser Runner client is disposed'))
    this.#ready ??= this.#shakeHands()
    return this.#ready
  }

  /** Says nothing without a port. The buffers are gone afterwards. */
  post(message: PageMessage, buffers: ArrayBuffer[] = []): void {
    this.#port?.postMessage(message, buffers)
  }

  end(): void {
    if (this.isEnded) return
    this.isEnded = true
    this.#frame.removeEventListener('load', this.#loaded)
    this.#handshake?.reject(new Error('Browser Runner client was disposed'))
    this.#closePort()
    this.#frame.remove()
    this.#events.lost('end')
  }

  async #shakeHands(): Promise<void> {
    const epoch = ++this.#epoch
    const { handshakeTimeoutMillis = MAX_ANSWER_MILLIS } = this.#options
    const handshake = Promise.withResolvers<void>()
    this.#handshake = handshake
    const deadline = setTimeout(
      () => handshake.reject(new Error('Browser Runner handshake timed out')),
      handshakeTimeoutMillis,
    )
    try {
      if (!this.#isMounted) this.#mount()
      else if (this.#isLoaded) this.#openPort()
      await handshake.promise
    } catch (error) {
      // After a reload another attempt goes on.
      if (epoch === this.#epoch) this.end()
      throw error
    } finally {
      clearTimeout(deadline)
    }
  }

  #mount(): void {
    this.#isMounted = true
    this.#frame.addEventListener('load', this.#loaded)
    this.#document.body.append(this.#frame)
  }

  readonly #loaded = (): void => {
    this.#isLoaded = true
    if (!this.#port) return this.#openPort()
    this.#closePort()
    this.#events.lost('reload')
    this.#handshake?.reject(
      new BrowserRunnerExecutionError('runner_reloaded', false, 'Runner reloaded during handshake'),
    )
    this.#ready = undefined
    // Whoever needs the runner next hears of a failure.
    this.connect().catch(() => {})
  }

  #openPort(): void {
    if (this.isEnded || this.#port) return
    const { runtimeRelease, previewOnly } = this.#options
    this.generation = crypto.randomUUID()
    const runner = this.#frame.contentWindow
    if (!runner) {
      this.#handshake?.reject(new Error('Browser Runner frame has no window'))
      return
    }
    const { port1, port2 } = new MessageChannel()
    this.#port = port1
    port1.addEventListener('message', this.#receive)
    port1.start()
    const hello: ConnectMessage = {
      type: 'connect',
      protocolVersion: PROTOCOL_VERSION,
      nonce: this.generation,
      runtimeRelease,
      ...(previewOnly && { clientProfile: 'preview-only/1' }),
    }
    runner.postMessage(hello, this.origin, [port2])
  }

  #closePort(): void {
    this.#port?.removeEventListener('message', this.#receive)
    this.#port?.close()
    this.#port = undefined
    this.probe = undefined
  }

  readonly #receive = ({ data }: MessageEvent<unknown>): void => {
    const message = parseRunnerMessage(data)
    if (message?.type === 'connected') this.#takeAcknowledgement(data)
    else if (message) this.#events.receive(message)
  }

  #takeAcknowledgement(value: unknown): void {
    if (this.probe) return
    const { runtimeRelease, previewOnly = false } = this.#options
    const answer = parseAcknowledgement(value)
    if (answer?.nonce !== this.generation || answer.runtimeRelease !== runtimeRelease) {
      this.#handshake?.reject(new Error('Browser Runner connection acknowledgement mismatch'))
    } else if (!isUsable(answer.probe, previewOnly)) {
      this.#handshake?.reject(new Error('Browser Runner capability probe is unusable'))
    } else {
      this.probe = answer.probe
      this.#handshake?.resolve()
    }
  }
}

function requireRunnerUrl(url: URL, ownOrigin: string): void {
  const isLocal = url.hostname === 'localhost' || url.hostname.endsWith('.localhost')
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && isLocal)) {
    throw new Error('Browser Runner URL must use HTTPS')
  }
  if (url.href !== `${url.origin}/`) throw new Error('Browser Runner URL must be an exact credential-free origin root')
  if (url.origin === ownOrigin) throw new Error('Browser Runner must use a distinct origin')
}

function isUsable(probe: RunnerCapabilityProbe, previewOnly: boolean): boolean {
  const { engines } = probe
  const hasBasics = probe.worker && probe.webAssembly && probe.cryptoSubtle && probe.transferableArrayBuffer
  const servesItsClient = previewOnly
    ? engines.length === 0 && probe.serviceWorker && probe.indexedDb && probe.secureContext
    : engines.length > 0
  const areKnown = engines.every((engine) => ENGINES.has(engine)) && new Set(engines).size === engines.length
  return hasBasics && servesItsClient && areKnown
}
