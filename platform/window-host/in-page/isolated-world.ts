import { limitContextMenu } from './context-menu.ts'
import { chooseFiles } from './file-chooser.ts'
import { copyText } from './copy-text.ts'
import { connectHost } from './host-connection.ts'
import { watchKeys } from './keys.ts'
import { watchLinks } from './links.ts'
import { PORT_EVENT, type FromPage, type ToPage } from './page-port.ts'
import { createPageStateWatch } from './page-state.ts'
import { createPanels } from './panels/panels.ts'
import type { IsolatedGlobal } from './wire.ts'

/** Runs in a world of its own beside every document: it shares the page's elements, but no script object. */
export function startIsolatedWorld(): void {
  const host = connectHost((message) => {
    if (message[0] === 'keys') setChords(message[1])
    if (message[0] === 'panel') drawPanel(message[1], message[2])
    if (message[0] === 'answer' || message[0] === 'event') toPage(message)
  })
  const setChords = watchKeys(host.tell)
  watchLinks(host.tell)
  limitContextMenu()
  if (window !== window.top) return

  const global = globalThis as unknown as IsolatedGlobal
  global.chooseFiles = chooseFiles
  global.copyText = copyText
  const drawPanel = createPanels((id, answer) => host.tell(['panel', id, answer]))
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

  const state = createPageStateWatch()
  host.tell(['document', location.href, state.read()])
  state.watch((changed) => host.tell(['state', changed]))
  window.dispatchEvent(new MessageEvent(PORT_EVENT, { ports: [pagePort] }))
}
