import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import type { Readable, Writable } from 'node:stream'
import { DevtoolsError, type DevtoolsSession } from './session.ts'

export interface DevtoolsConnection {
  /** The engine itself. */
  readonly engine: DevtoolsSession
  /** A target that the engine has reported with 'Target.attachedToTarget'; ask for it in that event's turn. */
  session(sessionId: string): DevtoolsSession
  /** False from the moment when the engine has ended, by itself or by `close`. */
  isOpen(): boolean
  /** Ends the engine in good order: it exits by itself when its pipe closes. */
  close(): void
}

type Events = ProtocolMapping.Events

interface Message {
  id?: number
  method?: keyof Events
  params?: unknown
  sessionId?: string
  result?: unknown
  error?: { code: number; message: string }
}

interface PendingCall {
  method: string
  resolve: (result: unknown) => void
  reject: (error: DevtoolsError) => void
}

const ENGINE = ''

/** Speaks the DevTools protocol over a pair of pipes: JSON texts, each ended by a zero byte. */
export function connectDevtools(pipe: { requests: Writable; replies: Readable }): DevtoolsConnection {
  const sessions = new Map<string, Session>()
  let lastId = 0
  let open = true

  function openSession(sessionId: string): Session {
    const session = new Session(
      (id, method, params) => {
        const target = sessionId === ENGINE ? undefined : sessionId
        pipe.requests.write(JSON.stringify({ id, method, params, sessionId: target }) + '\0')
      },
      () => ++lastId,
    )
    sessions.set(sessionId, session)
    if (!open) session.end('The page engine has ended')
    return session
  }

  function closed(): void {
    if (!open) return
    open = false
    for (const session of sessions.values()) session.end('The page engine has ended')
  }

  const engine = openSession(ENGINE)

  pipe.replies.on(
    'data',
    splitAtZeroBytes((text) => {
      const message = JSON.parse(text) as Message
      const session = sessions.get(message.sessionId ?? ENGINE)
      if (message.id !== undefined) session?.settle(message.id, message)
      else if (message.method) session?.raise(message.method, message.params)
      // Told by the target that was attached to: the engine for a window, a page for its frames.
      if (message.method === 'Target.detachedFromTarget') {
        const { sessionId } = message.params as Events['Target.detachedFromTarget'][0]
        sessions.get(sessionId)?.end('The page has gone away')
        sessions.delete(sessionId)
      }
    }),
  )
  pipe.replies.on('close', closed)
  // The engine's end shows as a broken pipe on either side; 'close' follows and tells everybody.
  pipe.replies.on('error', closed)
  pipe.requests.on('error', closed)

  return {
    engine,
    session: (sessionId) => sessions.get(sessionId) ?? openSession(sessionId),
    isOpen: () => open,
    close: () => pipe.requests.end(),
  }
}

class Session implements DevtoolsSession {
  readonly closed: Promise<void>
  readonly #markClosed: () => void
  readonly #write: (id: number, method: string, params: unknown) => void
  readonly #nextId: () => number
  readonly #pending = new Map<number, PendingCall>()
  readonly #listeners = new Map<string, Set<(detail: never) => void>>()
  #ended: string | null = null

  constructor(write: (id: number, method: string, params: unknown) => void, nextId: () => number) {
    this.#write = write
    this.#nextId = nextId
    const { promise, resolve } = Promise.withResolvers<void>()
    this.closed = promise
    this.#markClosed = resolve
  }

  send: DevtoolsSession['send'] = (method, ...params) => {
    return new Promise((resolve, reject) => {
      if (this.#ended) return reject(new DevtoolsError(`${method}: ${this.#ended}`, 'CLOSED'))
      const id = this.#nextId()
      this.#pending.set(id, { method, resolve: resolve as (result: unknown) => void, reject })
      this.#write(id, method, params[0])
    })
  }

  on: DevtoolsSession['on'] = (event, listener) => {
    const listeners = this.#listeners.get(event) ?? new Set()
    this.#listeners.set(event, listeners)
    // A wrapper, so that the same function can listen twice.
    const entry = (detail: never) => listener(...([detail] as never))
    listeners.add(entry)
    return () => void listeners.delete(entry)
  }

  settle(id: number, answer: Message): void {
    const call = this.#pending.get(id)
    if (!call) return
    this.#pending.delete(id)
    if (answer.error) call.reject(new DevtoolsError(`${call.method}: ${answer.error.message}`, answer.error.code))
    else call.resolve(answer.result)
  }

  raise(event: keyof Events, detail: unknown): void {
    for (const listener of this.#listeners.get(event) ?? []) listener(detail as never)
  }

  end(reason: string): void {
    if (this.#ended) return
    this.#ended = reason
    for (const call of this.#pending.values()) call.reject(new DevtoolsError(`${call.method}: ${reason}`, 'CLOSED'))
    this.#pending.clear()
    this.#markClosed()
  }
}

/** A message may span many chunks and a chunk hold many messages. */
function splitAtZeroBytes(receive: (text: string) => void): (chunk: Buffer) => void {
  let earlier: Buffer[] = []
  return (chunk) => {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const last = chunk.subarray(start, end)
      const message = earlier.length ? Buffer.concat([...earlier, last]) : last
      earlier = []
      start = end + 1
      receive(message.toString())
    }
    if (start < chunk.length) earlier.push(chunk.subarray(start))
  }
}
