import type { Off, PageMessages } from '../../../shell/host/known-to-pages.ts'
import { isOwnDocument } from './own-document.ts'
import { FROM_PAGE, ROAD_EVENT, TO_PAGE, type FromPage, type ToPage } from './page-road.ts'
import type { PageWorldSettings } from './wire.ts'

/**
 * Runs in the page's own world before any script of the page, and gives `pageScript` its messages. Whatever runs later
 * may replace built-ins to get hold of the road, so everything that touches it was taken aside here.
 */
export function startPageWorld(settings: PageWorldSettings, pageScript: (messages: PageMessages) => void): void {
  if (!isOwnDocument(settings.applicationRoots)) return
  window.addEventListener(
    ROAD_EVENT,
    (event) => {
      event.stopImmediatePropagation()
      const road = (event as MouseEvent).relatedTarget
      if (road) pageScript(createMessages(road, settings))
    },
    { capture: true, once: true },
  )
}

interface Call {
  resolve: (value: unknown) => void
  reject: (error: Error) => void
}

function createMessages(road: EventTarget, { platform, env }: PageWorldSettings): PageMessages {
  const { apply, defineProperty } = Reflect
  const { freeze } = Object
  const toNumber = Number
  const Answer = Promise
  const Failure = Error
  const Message = CustomEvent
  const dispatch = EventTarget.prototype.dispatchEvent
  const readDetail = Object.getOwnPropertyDescriptor(CustomEvent.prototype, 'detail')!.get!
  const report = reportError.bind(window)

  // Objects without a prototype and with numbered members: nothing here calls what a page could have replaced.
  const calls: Record<number, Call> = Object.create(null)
  const listeners: Record<string, Record<number, (payload: unknown) => void>> = Object.create(null)
  let lastId = 0

  function post(message: FromPage): void {
    const wasIgnored = apply(dispatch, road, [new Message(FROM_PAGE, { detail: message, cancelable: true })])
    if (wasIgnored) throw new Failure('A value could not be cloned')
  }

  function raise(channel: string, payload: unknown): void {
    const hearing = listeners[channel]
    for (const id in hearing) {
      try {
        hearing[toNumber(id)]?.(payload)
      } catch (error) {
        report(error)
      }
    }
  }

  function settle(id: number, succeeded: boolean, value: unknown): void {
    const call = calls[id]
    delete calls[id]
    if (succeeded) call?.resolve(value)
    else call?.reject(new Failure(value as string))
  }

  road.addEventListener(TO_PAGE, (event) => {
    const message = apply(readDetail, event, []) as ToPage
    if (message[0] === 'event') raise(message[1], message[2])
    else settle(message[1], message[2], message[3])
  })
  openWindowsThrough(post)

  return {
    invoke(channel, ...args) {
      const id = ++lastId
      return new Answer((resolve, reject) => {
        calls[id] = { resolve, reject }
        post(['invoke', id, channel, args])
      })
    },
    send: (channel, ...args) => post(['send', channel, args]),
    on(channel, listener): Off {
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
