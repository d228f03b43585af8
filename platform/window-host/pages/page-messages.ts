/*
 * Carries messages from pages to the shell's handlers and listeners, which register through `host`
 * and are found by channel name in the two maps that `receive` reads. An 'invoke' goes to the one
 * handler of its channel, and the outcome returns to the asking document. A 'send' goes to every
 * listener of its channel and gets no answer.
 */
import type { HostMessages, HostPage } from '../../../shell/host/desktop-host.ts'
import type { DocumentMessage } from '../in-page/wire.ts'
import type { PageDocument } from './page-link.ts'

export interface PageMessageRouter {
  host: HostMessages
  receive(sender: HostPage, document: PageDocument, message: DocumentMessage): void
}

type Handler = Parameters<HostMessages['handle']>[1]
type Listener = Parameters<HostMessages['on']>[1]

/** Brings what pages ask and report to whoever handles the channel. */
export function createPageMessages(log: Pick<Console, 'error'>): PageMessageRouter {
  const handlers = new Map<string, Handler>()
  const listeners = new Map<string, Set<{ hear: Listener }>>()

  // `receive` doesn't wait for this, so answers may leave in another order than the questions
  // came; the id tells them apart.
  async function answer(sender: HostPage, document: PageDocument, id: number, channel: string, args: unknown[]) {
    try {
      const handler = handlers.get(channel)
      if (!handler) throw new Error(`Nobody answers on "${channel}"`)
      document.post(['answer', id, true, await handler({ sender }, ...args)])
    } catch (error) {
      // Only the text leaves the shell: stacks and members of errors may hold paths and secrets.
      document.post(['answer', id, false, error instanceof Error ? error.message : String(error)])
    }
  }

  function hear(sender: HostPage, channel: string, args: unknown[]): void {
    for (const listener of listeners.get(channel) ?? []) {
      try {
        listener.hear({ sender }, ...args)
      } catch (error) {
        log.error(`[window-host] a listener on "${channel}" failed`, error)
      }
    }
  }

  return {
    host: {
      handle(channel, handler) {
        if (handlers.has(channel)) throw new Error(`"${channel}" has a handler already`)
        handlers.set(channel, handler)
        return () => {
          // A late call, after another handler has taken the channel, must not remove that one.
          if (handlers.get(channel) === handler) handlers.delete(channel)
        }
      },
      on(channel, listener) {
        const hearing = listeners.get(channel) ?? new Set()
        listeners.set(channel, hearing)
        // The wrapper makes each registration distinct: a function added twice is heard twice, and
        // each returned function removes just its own entry.
        const entry = { hear: listener }
        hearing.add(entry)
        return () => void hearing.delete(entry)
      },
    },
    receive(sender, document, message) {
      if (message[0] === 'invoke') void answer(sender, document, message[1], message[2], message[3])
      if (message[0] === 'send') hear(sender, message[1], message[2])
    },
  }
}
