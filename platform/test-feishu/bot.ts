import { randomBytes, randomUUID } from 'node:crypto'
import type { App } from '@quillstead/feishu-connector/protocol'
import type { WebSocket } from 'ws'
import { decodeFrame, encodeFrame, METHOD } from './frames.ts'

/** A bot as people and its maker see it. */
export interface TestBot {
  app: App
  name: string
  /** Somebody writes to it. Answers the message's id. It's sent until the bot's program confirms it. */
  hear(message: string | Written): string
  isConfirmed(message: string): boolean
  /** What it has said, oldest first. */
  said: readonly Said[]
  /** How many connections its program has. */
  readonly connections: number
  /** What was connected with the old secret goes on until it's cut. */
  resetSecret(): App
  /** Its connections stay open, but nothing is sent, read or answered any more. */
  fallSilent(): void
  cutConnections(): void
}

export interface Written {
  text?: string
  /** A person, unless it's said to be another bot. */
  from?: { id: string; name: string; isBot?: boolean }
  /** The name of the group that it's written in. */
  group?: string
  topic?: string
  /** In a group. */
  isToBot?: boolean
  file?: { name: string; bytes: Uint8Array; mediaType: string }
  image?: { bytes: Uint8Array; mediaType: string }
}

export interface Said {
  /** The message that it replies to. */
  replyTo: string | null
  /** The chat or topic that it went to. */
  thread: string
  type: string
  text: string
}

/** The bot as the service works for it. */
export interface ServedBot extends TestBot {
  id: string
  tokens: Set<string>
  files: Map<string, { bytes: Uint8Array; mediaType: string }>
  people: Map<string, string>
  threadOf(message: string): string | undefined
  /** Takes a message back, whoever has written it. */
  say(key: string, said: Said): string
  connect(socket: WebSocket): void
  close(): void
}

export interface TestBotOptions {
  name?: string
  region?: App['region']
  /** What isn't confirmed by then is sent again. */
  repeatAfterMs?: number
}

const ANNA: Required<Written>['from'] = { id: 'ou_anna', name: 'Anna' }

export function createTestBot({ name = 'Quill', region = 'feishu', repeatAfterMs = 3000 }: TestBotOptions): ServedBot {
  const id = `ou_${randomUUID()}`
  const sockets = new Set<WebSocket>()
  const silent = new WeakSet<WebSocket>()
  const threads = new Map<string, string>()
  /** By the event's id. */
  const unconfirmed = new Map<string, { message: string; repetition: NodeJS.Timeout }>()
  const saidByKey = new Map<string, string>()
  const said: Said[] = []

  function deliver(event: { header: { event_id: string } }): void {
    // Of several connections any one gets it.
    const socket = [...sockets].find((each) => !silent.has(each))
    const headers = { type: 'event', message_id: event.header.event_id, sum: '1', seq: '0', trace_id: 'trace' }
    socket?.send(encodeFrame(METHOD.data, headers, event))
  }

  const bot: ServedBot = {
    id,
    name,
    app: { region, appId: `cli_${randomBytes(8).toString('hex')}`, secret: newSecret() },
    said,
    tokens: new Set(),
    files: new Map(),
    people: new Map(),
    get connections() {
      return sockets.size
    },

    hear(written) {
      const { from = ANNA, group, topic, ...rest } = typeof written === 'string' ? { text: written } : written
      const message = `om_${randomUUID()}`
      const chat = `oc_${group ?? from.id}`
      threads.set(message, topic ? `omt_${topic}` : chat)
      bot.people.set(from.id, from.name)
      const event = {
        schema: '2.0',
        header: { event_id: randomUUID(), event_type: 'im.message.receive_v1', app_id: bot.app.appId },
        event: {
          sender: { sender_id: { open_id: from.id }, sender_type: from.isBot ? 'app' : 'user' },
          message: {
            message_id: message,
            create_time: String(Date.now()),
            chat_id: chat,
            chat_type: group ? 'group' : 'p2p',
            ...(topic && { thread_id: `omt_${topic}` }),
            ...contentOf(bot, rest),
          },
        },
      }
      const repetition = setInterval(deliver, repeatAfterMs, event)
      unconfirmed.set(event.header.event_id, { message, repetition })
      deliver(event)
      return message
    },
    isConfirmed: (message) => threads.has(message) && ![...unconfirmed.values()].some((one) => one.message === message),

    threadOf: (message) => threads.get(message),
    say(key, words) {
      const former = saidByKey.get(key)
      if (key && former) return former
      const message = `om_${randomUUID()}`
      threads.set(message, words.thread)
      saidByKey.set(key, message)
      said.push(words)
      return message
    },

    resetSecret() {
      bot.tokens.clear()
      return (bot.app = { ...bot.app, secret: newSecret() })
    },
    fallSilent() {
      for (const socket of sockets) silent.add(socket)
    },
    cutConnections() {
      for (const socket of sockets) socket.terminate()
    },

    connect(socket) {
      sockets.add(socket)
      socket.on('close', () => sockets.delete(socket))
      socket.on('message', (bytes: Buffer) => {
        if (silent.has(socket)) return
        const { headers, payload } = decodeFrame(bytes)
        if (headers.type === 'ping')
          return socket.send(encodeFrame(METHOD.control, { type: 'pong' }, CONNECTION_SETTINGS))
        if ((payload as { code: number }).code !== 200) return
        clearInterval(unconfirmed.get(headers.message_id!)?.repetition)
        unconfirmed.delete(headers.message_id!)
      })
    },
    close() {
      bot.cutConnections()
      for (const { repetition } of unconfirmed.values()) clearInterval(repetition)
    },
  }
  return bot
}

/** In seconds. */
export const CONNECTION_SETTINGS = { PingInterval: 0.5, ReconnectCount: -1, ReconnectInterval: 0.1, ReconnectNonce: 0 }

function contentOf({ id, name, files }: ServedBot, { text = '', isToBot, file, image }: Written): object {
  const key = randomUUID()
  if (file) {
    files.set(key, file)
    return { message_type: 'file', content: JSON.stringify({ file_key: key, file_name: file.name }) }
  }
  if (image) {
    files.set(key, image)
    if (!text) return { message_type: 'image', content: JSON.stringify({ image_key: key }) }
    const lines = [[{ tag: 'text', text }], [{ tag: 'img', image_key: key }]]
    return { message_type: 'post', content: JSON.stringify({ title: '', content: lines }) }
  }
  return {
    message_type: 'text',
    content: JSON.stringify({ text: isToBot ? `@_user_1 ${text}` : text }),
    ...(isToBot && { mentions: [{ key: '@_user_1', id: { open_id: id }, name }] }),
  }
}

function newSecret(): string {
  return `secret-${randomUUID()}`
}
