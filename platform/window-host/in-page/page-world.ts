import type { PageMessages } from '../../../shell/host/known-to-pages.ts'
import type { PageWorldSettings } from './wire.ts'
import { PORT_EVENT, type FromPage, type ToPage } from './page-port.ts'

/**
 * Runs in the page's own world before any script of the page, and gives `pageScript` its messages. Whatever runs later
 * may replace built-ins to get hold of the port, so everything that touches it was taken aside here.
 */
export function startPageWorld(settings: PageWorldSettings, pageScript: (messages: PageMessages) => void): void {
  if (window !== window.top || !settings.applicationRoots.some((root) => location.href.startsWith(root))) return
  window.addEventListener(PORT_EVENT, (event) => {
    event.stopImmediatePropagation()
    const [port] = (event as MessageEvent).ports
    if (port) pageScript(createMessages(port, settings))
  }, { capture: true, once: true })
}

interface Call {
  resolve: (value: unknown) => void
  reject: (error: Error) => void
}

function createMessages(port: MessagePort, { platform, env }: PageWorldSettings): PageMessages {
  const { apply, defineProperty } = Reflect
  const { freeze } = Object
  const toNumber = Number
  const Answer = Promise
  const Failure = Error
  const report = reportError.bind(window)
  const post = port.postMessage.bind(port) as (message: FromPage) => void
  const readData = Object.getOwnPropertyDescriptor(MessageEvent.prototype, 'data')!.get!

  // Objects without a prototype and with numbered members: nothing here calls what a page could have replaced.
  const calls: Record<number, Call> = Object.create(null)
  const listeners: Record<string, Record<number, (payload: unknown) => void>> = Object.create(null)
  let lastId = 0
  openWindowsThrough(post)

  port.onmessage = (event) => {
    const message = apply(readData, event, []) as ToPage
    if (message[0] === 'event') {
      const hearing = listeners[message[1]]
      for (const id in hearing) {
        try {
          hearing[toNumber(id)]?.(message[2])
        } catch (error) {
          report(error)
        }
      }
      return
    }
    const [, id, succeeded, value] = message
    const call = calls[id]
    delete calls[id]
    if (succeeded) call?.resolve(value)
    else call?.reject(new Failure(value as string))
  }

  return {
    invoke(channel, ...args) {
      const id = ++lastId
      return new Answer((resolve, reject) => {
        post(['invoke', id, channel, args])
        calls[id] = { resolve, reject }
      })
    },
    send: (channel, ...args) => post(['send', channel, args]),
    on(channel, listener): () => void {
      const id = ++lastId
      const hearing = (listeners[channel] ??= Object.create(null) as Record<number, (payload: unknown) => void>)
      hearing[id] = listener
      return () => void delete hearing[id]
    },
    expose: (name, value) => void defineProperty(window, name, { value: freeze(value), enumerable: true }),
    platform,
    env,
  }
}

/**
 * A window that the page opens never knows its opener, so it gets null either way. Left to the engine it would show for
 * a moment as a browser window, even when the shell refuses it.
 */
function openWindowsThrough(post: (message: FromPage) => void): void {
  const engineOpen = window.open.bind(window)
  const Address = URL
  window.open = function open(url = 'about:blank', target = '_blank', features) {
    if (target !== '_blank' && target !== '') return engineOpen(url, target, features)
    post(['window-wanted', new Address(url, document.baseURI).href])
    return null
  }
}
