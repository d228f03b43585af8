import { limitContextMenu } from './context-menu.ts'
import { chooseFiles } from './file-chooser.ts'
import { connectHost, type HostConnection } from './host-connection.ts'
import { watchKeys } from './keys.ts'
import { watchLinks, watchNavigation } from './links.ts'
import { isOwnDocument, isSiteDocument } from './own-document.ts'
import { FROM_PAGE, ROAD_EVENT, TO_PAGE, type FromPage, type ToPage } from './page-road.ts'
import { createPageStateWatch } from './page-state.ts'
import { createPanels } from './panels/panels.ts'
import { followSite } from './site-document.ts'
import { createWindowWishes, type WantWindow } from './window-wishes.ts'
import type { IsolatedGlobal } from './wire.ts'

/** Runs in a world of its own beside every document: it shares the page's elements, but no script object. */
export function startIsolatedWorld(applicationRoots: readonly string[]): void {
  const isOwn = isOwnDocument(applicationRoots)
  const host = connectHost((message) => {
    if (message[0] === 'keys') setChords(message[1])
    if (message[0] === 'panel') drawPanel(message[1], message[2])
    if (message[0] === 'answer' || message[0] === 'event') toPage(message)
  })
  // What the scripts of any other document make up isn't the user's wish.
  const isMeant = (event: Event) => isOwn || event.isTrusted
  const setChords = watchKeys(host.tell, isMeant)
  const wantWindow = createWindowWishes(host.tell, isOwn)
  watchNavigation(host.tell, wantWindow, isOwn)
  watchLinks(wantWindow, isMeant)
  limitContextMenu()
  if (isSiteDocument()) followSite(window.parent)
  if (window !== window.top) return

  Object.assign(globalThis as unknown as IsolatedGlobal, { chooseFiles, tellHost: host.tell })
  const drawPanel = createPanels((id, answer) => host.tell(['panel', id, answer]))
  const state = createPageStateWatch()
  host.tell(['document', location.href, state.read()])
  state.watch((changed) => host.tell(['state', changed]))
  const toPage = openRoadToPage(host, wantWindow)
}

/** Answers how to tell the page's own world something. */
function openRoadToPage(host: HostConnection, wantWindow: WantWindow): (message: ToPage) => void {
  const road = document.createElement('div')
  const toPage = (message: ToPage) => void road.dispatchEvent(new CustomEvent(TO_PAGE, { detail: message }))

  road.addEventListener(FROM_PAGE, (event) => {
    const message = (event as CustomEvent<FromPage | null>).detail
    if (!message) return
    event.preventDefault()
    try {
      if (message[0] === 'window-wanted') wantWindow(message[1], false)
      else host.tell(message)
    } catch (error) {
      if (message[0] === 'invoke') toPage(['answer', message[1], false, (error as Error).message])
      else reportError(error)
    }
  })
  window.dispatchEvent(new MouseEvent(ROAD_EVENT, { relatedTarget: road }))
  return toPage
}
