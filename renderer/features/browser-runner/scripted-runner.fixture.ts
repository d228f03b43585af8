import { vi } from 'vitest'
import type { ConnectMessage, PageMessage, RunnerCapabilityProbe } from './runner-messages.ts'

type Heard<Type extends PageMessage['type']> = Extract<PageMessage, { type: Type }>

/** Stands where the frame would be: it hears what the page says, and says what the test wants. */
export class ScriptedRunner {
  /** Of all frames, in order. */
  readonly heard: PageMessage[] = []
  readonly hellos: ConnectMessage[] = []
  /** The origins of the frames that were shown. */
  readonly origins: string[] = []
  readonly document = {
    createElement: (name: string) => document.createElement(name),
    body: { append: (frame: HTMLIFrameElement) => this.#show(frame) },
  }
  probe: RunnerCapabilityProbe
  /** Part of its answer to the page's first word. */
  acknowledgement: object = {}
  /** Called for each message, once it has been heard. */
  answer: (message: PageMessage) => void = () => {}
  frame!: HTMLIFrameElement
  #port!: MessagePort

  constructor(probe: Partial<RunnerCapabilityProbe> = {}) {
    const basics = { worker: true, webAssembly: true, cryptoSubtle: true, transferableArrayBuffer: true }
    const forPreviews = { serviceWorker: true, indexedDb: true, secureContext: true }
    this.probe = { ...basics, ...forPreviews, engines: ['python', 'presentation'], ...probe }
  }

  get options() {
    const runner = { runnerUrl: 'https://runner.test/', runtimeRelease: 'test-runner@1' }
    return { ...runner, document: this.document as unknown as Document }
  }

  say(message: object): void {
    this.#port.postMessage(message)
  }

  /** The last message of that kind. */
  hears<Type extends PageMessage['type']>(type: Type): Promise<Heard<Type>> {
    return vi.waitFor(() => {
      const message = this.heard.findLast((heard) => heard.type === type)
      if (!message) throw new Error(`The page has not said ${type}`)
      return message as Heard<Type>
    })
  }

  /** As often as the frame is loaded anew. */
  load(): void {
    this.frame.dispatchEvent(new Event('load'))
  }

  #show(frame: HTMLIFrameElement): void {
    this.frame = frame
    this.origins.push(new URL(frame.src).origin)
    const connect = (hello: ConnectMessage, _origin: string, [port]: [MessagePort]) => this.#greet(hello, port)
    Object.defineProperty(frame, 'contentWindow', { value: { postMessage: connect } })
    queueMicrotask(() => this.load())
  }

  #greet(hello: ConnectMessage, port: MessagePort): void {
    const { protocolVersion, nonce, runtimeRelease } = hello
    this.hellos.push(hello)
    this.#port = port
    port.onmessage = ({ data }: MessageEvent<PageMessage>) => {
      this.heard.push(data)
      this.answer(data)
    }
    const { probe, acknowledgement } = this
    this.say({ type: 'connected', protocolVersion, nonce, runtimeRelease, probe, ...acknowledgement })
  }
}
