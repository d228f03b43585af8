/**
 * The page's end of the bridge. This runs inside every page before the page's own scripts, and the page gets the one
 * object below: it can neither send on a channel of its own choosing nor reach `messages`.
 */
import type { DesktopBridge } from '@quillstead/types/desktop-bridge'
import type { PageMessages } from '../host/desktop-host.ts'
import {
  ALL_SENT_CHANNEL,
  eventChannel,
  EXTERNAL_DEEP_LINK_EVENT,
  INVOKE_CHANNEL,
  INVOKE_RESULT_CHANNEL,
  PERFORMANCE_PROBE_PROGRESS_CHANNEL,
  PERFORMANCE_PROBE_RESULT_CHANNEL,
  SHELL_INTERACTIVE_CHANNEL,
} from './channels.ts'

export function installPageObject(messages: PageMessages): void {
  // The page may replace these later; the bridge must go on working.
  const { TypeError, queueMicrotask } = globalThis

  // A deep link may arrive before the page listens for it: such links wait for the first listener.
  let waitingLinks: unknown[] | null = []
  const stopWaiting = messages.on(eventChannel(EXTERNAL_DEEP_LINK_EVENT), (payload) => waitingLinks?.push(payload))

  messages.on(ALL_SENT_CHANNEL, () => messages.send(ALL_SENT_CHANNEL))

  const bridge: DesktopBridge = {
    invoke: (command, payload) => messages.invoke(INVOKE_CHANNEL, command, payload ?? {}),
    invokeResult: (command, payload) => messages.invoke(INVOKE_RESULT_CHANNEL, command, payload ?? {}),

    on(event, handler) {
      if (typeof handler !== 'function') throw new TypeError('Desktop event handler must be a function')
      const deliver = (payload: unknown) => handler({ event, payload })
      const stopListening = messages.on(eventChannel(event), deliver)
      if (event === EXTERNAL_DEEP_LINK_EVENT && waitingLinks) {
        stopWaiting()
        for (const link of waitingLinks) queueMicrotask(() => deliver(link))
        waitingLinks = null
      }
      return stopListening
    },

    platform: messages.platform,
    startupTraceId: messages.env.QUILLSTEAD_STARTUP_TRACE_ID || null,
    reportShellInteractive: () => messages.send(SHELL_INTERACTIVE_CHANNEL),
    reportConversationPerformanceProbe: (payload) => messages.send(PERFORMANCE_PROBE_RESULT_CHANNEL, payload),
    reportConversationPerformanceProbeProgress: (payload) => messages.send(PERFORMANCE_PROBE_PROGRESS_CHANNEL, payload),
  }
  messages.expose('__QUILLSTEAD_DESKTOP__', Object.freeze(bridge))
}
