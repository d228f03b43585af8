import { EventEmitter } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import { EventDispatcher, type RawMessageEvent, WSClient } from '@larksuiteoapi/node-sdk'
import { Type } from '@sinclair/typebox'
import { createTurns } from '@quillstead/desktop-host-storage/turns'
import type { Event } from '../protocol.ts'
import { logCodes } from './codes-only.ts'
import { askForBot, type FeishuClient, identityOf, ServiceFailure } from './feishu-client.ts'
import { readMessage } from './incoming-message.ts'

export interface Connection {
  /** Until then the service sends a message again and again. */
  confirm(event: string): void
  /** The service has refused the bot something. If that's the bot itself, the connection doesn't count any more. */
  doubt(): void
  end(): void
}

export interface ConnectionOptions {
  account: string
  client: FeishuClient
  tell: (event: Event) => void
  /** For how long the service may leave a sign of life unanswered. Must be less than the time between two of them. */
  maxSilenceMs?: number
}

const MAX_CONNECTING_MS = 20_000
const MIN_PAUSE_MS = 1000
const MAX_PAUSE_MS = 60_000
/** An app that is refused may be allowed again. */
const MAX_PAUSE_REFUSED_MS = 600_000

/** Keeps a bot connected, however often the connection breaks. */
export function keepConnected({ account, client, tell, maxSilenceMs = 10_000 }: ConnectionOptions): Connection {
  const end = new AbortController()
  const confirmations = new EventEmitter().setMaxListeners(0)
  const nameOf = createNames(client)
  let state: Extract<Event, { event: 'connection' }>['state'] | null = null
  let disconnect = () => {}

  function change(to: NonNullable<typeof state>): void {
    if (end.signal.aborted || state === to) return
    state = to
    tell({ event: 'connection', account, state })
  }

  async function keep(): Promise<void> {
    change('connecting')
    for (let pause = MIN_PAUSE_MS; !end.signal.aborted; pause *= 2) {
      try {
        await connect()
        change('connecting')
        pause = MIN_PAUSE_MS
      } catch (error) {
        const isRefused = isRefusal(error)
        logCodes('Connection', [error])
        change(isRefused ? 'refused' : 'connecting')
        pause = Math.min(pause, isRefused ? MAX_PAUSE_REFUSED_MS : MAX_PAUSE_MS)
      }
      confirmations.removeAllListeners()
      // Not all at once when the service comes back.
      await delay(pause * (0.5 + Math.random() / 2), null, { signal: end.signal }).catch(() => {})
    }
  }

  /** Resolves when a connection that stood has broken. The library would be slow to try again, and silent about it. */
  async function connect(): Promise<void> {
    const bot = await askForBot(client)
    if (end.signal.aborted) return
    const takeTurn = createTurns()
    const broken = Promise.withResolvers<void>()
    const limit = setTimeout(() => broken.reject(new ServiceFailure('unreachable')), MAX_CONNECTING_MS)
    const identity = identityOf(client.app)
    const socket = new WSClient({
      ...identity,
      handshakeTimeoutMs: MAX_CONNECTING_MS,
      wsConfig: { pingTimeout: maxSilenceMs / 1000 },
      onReady() {
        clearTimeout(limit)
        change('connected')
      },
      onReconnecting: broken.resolve,
      onError: ({ message }) =>
        broken.reject(new ServiceFailure(message.includes('system busy') ? 'unreachable' : 'refused')),
    })
    // The service has its confirmation when the handler is done.
    const eventDispatcher = new EventDispatcher(identity).register({
      async 'im.message.receive_v1'(event) {
        const message = await takeTurn(() => readMessage(event as RawMessageEvent, bot, nameOf))
        if (!message) return
        const id = event.event_id ?? message.message
        const isWrittenDown = new Promise((resolve) => confirmations.once(id, resolve))
        tell({ event: 'message', id, account, ...message })
        await isWrittenDown
      },
    })
    disconnect = broken.resolve
    try {
      await socket.start({ eventDispatcher })
      await broken.promise
    } finally {
      clearTimeout(limit)
      socket.close({ force: true })
    }
  }

  void keep()
  return {
    confirm: (event) => void confirmations.emit(event),
    doubt: () => void askForBot(client).catch((error) => isRefusal(error) && disconnect()),
    end() {
      end.abort()
      disconnect()
    },
  }
}

function isRefusal(error: unknown): boolean {
  return error instanceof ServiceFailure && error.code === 'refused'
}

const Person = Type.Object({ data: Type.Object({ user: Type.Object({ name: Type.Optional(Type.String()) }) }) })
/** A message waits for its sender's name. */
const MAX_NAME_WAIT_MS = 2000

/** Answers the id of whoever's name the app may not read. */
function createNames(client: FeishuClient): (person: string) => Promise<string> {
  const names = new Map<string, string>()
  return async (person) => {
    const known = names.get(person)
    if (known !== undefined) return known
    const url = `/open-apis/contact/v3/users/${encodeURIComponent(person)}`
    const request = { method: 'GET', url, params: { user_id_type: 'open_id' }, timeout: MAX_NAME_WAIT_MS }
    try {
      const { data } = await client.ask(Person, request)
      names.set(person, data.user.name?.trim() || person)
    } catch (error) {
      if (!isRefusal(error)) return person
      names.set(person, person)
    }
    return names.get(person)!
  }
}
