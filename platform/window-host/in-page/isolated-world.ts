import { connectHost } from './host-connection.ts'
import { watchKeys } from './keys.ts'
import { watchLinks } from './links.ts'
import { PORT_EVENT, type FromPage, type ToPage } from './page-port.ts'
import { readPageState, watchPageState } from './page-state.ts'

/** Runs in a world of its own beside every document: it shares the page's elements, but no script object. */
export function startIsolatedWorld(): void {
  const host = connectHost((message) => {
    if (message[0] === 'keys') setChords(message[1])
    if (message[0] === 'answer' || message[0] === 'event') toPage(message)
  })
  const setChords = watchKeys(host.tell)
  watchLinks(host.tell)
  if (window !== window.top) return

  const { port1: port, port2: pagePort } = new MessageChannel()
  const toPage = (message: ToPage) => port.postMessage(message)
  port.onmessage = ({ data }: MessageEvent<FromPage>) => {
    try {
      host.tell(data)
    } catch (error) {
      if (data[0] === 'invoke') toPage(['answer', data[1], false, (error as Error).message])
      else reportError(error)
    }
  }

  host.tell(['document', location.href, readPageState()])
  watchPageState((state) => host.tell(['state', state]))
  window.dispatchEvent(new MessageEvent(PORT_EVENT, { ports: [pagePort] }))
}
