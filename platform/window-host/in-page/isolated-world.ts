import { PORT_EVENT, type FromPage, type ToPage } from './page-port.ts'
import { createValueCodec } from './value-codec.ts'
import { readPageState, watchPageState } from './page-state.ts'
import { FROM_HOST, TO_HOST, type FromHost, type ToHost } from './wire.ts'

/** Runs in a world of its own beside every document: it shares the page's elements, but no script object. */
export function startIsolatedWorld(): void {
  if (window !== window.top) return
  const codec = createValueCodec({
    encode: (bytes) => bytes.toBase64(),
    decode: (text) => Uint8Array.fromBase64(text),
  })
  const global = globalThis as unknown as Record<string, (text: string) => void>
  const toHost = global[TO_HOST]!
  const tell = (message: ToHost) => toHost(codec.stringify(message))

  const { port1: port, port2: pagePort } = new MessageChannel()
  const toPage = (message: ToPage) => port.postMessage(message)
  port.onmessage = ({ data }: MessageEvent<FromPage>) => {
    try {
      tell(data)
    } catch (error) {
      if (data[0] === 'invoke') toPage(['answer', data[1], false, (error as Error).message])
      else reportError(error)
    }
  }
  global[FROM_HOST] = (text) => {
    const message = codec.parse(text) as FromHost
    toPage(message)
  }

  tell(['document', location.href, readPageState()])
  watchPageState((state) => tell(['state', state]))
  window.dispatchEvent(new MessageEvent(PORT_EVENT, { ports: [pagePort] }))
}
