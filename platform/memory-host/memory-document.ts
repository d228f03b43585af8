import type { DocumentMessage, FromHost } from '@quillstead/window-host/in-page/wire'
import type { PageDocument } from '@quillstead/window-host/pages/page-link'
import { createNotices } from '@quillstead/window-host/services/notices'
import type { PageMessages } from '../../shell/host/desktop-host.ts'
import { crossBridge } from './page-value.ts'

export interface MemoryDocument extends PageDocument {
  messages: PageMessages
  /** What page scripts have exposed. */
  globals: Record<string, object>
  /** Answers the message as it arrives, unless the document has ended. */
  post<Message extends FromHost>(message: Message): Message
  /** Another document takes its place, or the window has closed for this reason. */
  end(reason?: Error): void
  /** Settles when another document has taken its place, and fails with the window. */
  ended: Promise<void>
}

export interface MemoryDocumentOptions {
  url: string
  platform: string
  env: Record<string, string | undefined>
  receive(document: MemoryDocument, message: DocumentMessage): void
}

/** The page's end of the bridge. Calls of a document that has ended never settle. */
export function createMemoryDocument({ url, platform, env, receive }: MemoryDocumentOptions): MemoryDocument {
  const events = createNotices<Record<string, [payload: unknown]>>()
  const calls = new Map<number, (succeeded: boolean, value: unknown) => void>()
  const { promise: ended, resolve, reject } = Promise.withResolvers<void>()
  ended.catch(() => {})
  let lastId = 0
  let isOver = false

  function take(message: FromHost): void {
    if (isOver) return
    if (message[0] === 'event') events.raise(message[1], message[2])
    if (message[0] === 'answer') calls.get(message[1])?.(message[2], message[3])
  }

  function tell(message: DocumentMessage): void {
    const copy = crossBridge(message)
    queueMicrotask(() => receive(document, copy))
  }

  const document: MemoryDocument = {
    url,
    contextId: '',
    globals: {},
    ended,
    messages: {
      platform,
      env,
      invoke: (channel, ...args) =>
        new Promise((answer, fail) => {
          const id = ++lastId
          calls.set(id, (succeeded, value) => (succeeded ? answer(value) : fail(new Error(value as string))))
          tell(['invoke', id, channel, args])
        }),
      send: (channel, ...args) => tell(['send', channel, args]),
      on: events.on,
      expose: (name, value) => void (document.globals[name] = value),
    },
    post(message) {
      const copy = crossBridge(message)
      queueMicrotask(() => take(copy))
      return copy
    },
    end(reason) {
      isOver = true
      if (reason) reject(reason)
      else resolve()
    },
  }
  return document
}
