/*
 * Plays a messaging platform within the test's own process. It writes a small executable script
 * that joins its input and output to a local socket, so whoever starts that program speaks with
 * the server here, in lines of JSON. Each request goes through answer() and its result returns
 * under the same id, while events go out through tell(). Tests read and change the state in
 * `platform`, which outlasts a connector; only `connected` is emptied when the current one goes.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { chmodSync, writeFileSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import path from 'node:path'
import { createInterface } from 'node:readline'
import type { App, Event, Refused, Request } from '@quillstead/feishu-connector/protocol'

type Message = Extract<Event, { event: 'message' }>
type Sent = Pick<Extract<Request, { do: 'send' }>, 'account' | 'thread' | 'replyTo' | 'markdown'>

/** A messaging platform behind a connector that only passes on what is said to it. The test plays the rest. */
export interface ScriptedPlatform {
  /** The connector's program. */
  program: string
  /** Each answer once, however often it came. */
  sent: Sent[]
  /** Accounts that are connected, with their apps. */
  connected: Map<string, App>
  /** Whatever the connector was asked for. */
  asked: Request[]
  /** Refuses requests of a kind until it is taken back. */
  refuse: Map<Request['do'], Refused['code']>
  /** How many connectors there were, and what is in the files of messages. */
  starts: number
  files: Map<string, { mediaType: string; content: string }>
  /** Somebody writes to the first account. It is repeated until it is confirmed. Answers the message's id. */
  hear(text: string, part?: Partial<Message>): string
  isConfirmed(message: string): boolean
  tell(event: Event): void
  /** The connector's process is gone. */
  killConnector(): void
  close(): Promise<void>
}

export const APP: App = { region: 'lark', appId: 'cli_0123456789abcdef', secret: 'marked-app-secret' }
const REPEAT_MS = 50

export async function openScriptedPlatform(folder: string): Promise<ScriptedPlatform> {
  const address = path.join(folder, 'platform')
  const program = path.join(folder, 'scripted-connector')
  // The script leaves when its input ends or when the server drops the socket, as both close the
  // connection. JSON.stringify makes the path a quoted literal within the script.
  const relay = `const socket = require('node:net').connect(${JSON.stringify(address)})
    process.stdin.pipe(socket).pipe(process.stdout)
    socket.on('close', () => process.exit(1))`
  writeFileSync(program, `#!/usr/bin/env node\n${relay}\n`)
  chmodSync(program, 0o755)

  const keys = new Set<string>()
  const unconfirmed = new Map<string, Message>()
  let connector: Socket | null = null

  // Notes a request before looking for a refusal, so `asked` also holds those refused. It uses
  // `platform`, which is assigned only further down, so no connector may start before
  // openScriptedPlatform() has returned.
  function answer(request: Request): object {
    platform.asked.push(request)
    const code = platform.refuse.get(request.do)
    if (code) return { code }
    switch (request.do) {
      case 'check':
        return { name: 'Quill' }
      case 'connect':
        platform.connected.set(request.account, request.app)
        // Put off to a microtask so that the reply to the request is written before the event.
        queueMicrotask(() => platform.tell({ event: 'connection', account: request.account, state: 'connected' }))
        return {}
      case 'disconnect':
        platform.connected.delete(request.account)
        return {}
      case 'send': {
        const { account, thread, replyTo, markdown, key } = request
        // A key that was seen before is answered as a success but not listed again, even if
        // another connector process sends it.
        if (!keys.has(key)) platform.sent.push({ account, thread, replyTo, markdown })
        keys.add(key)
        return {}
      }
      case 'fetch': {
        const file = platform.files.get(request.file)
        if (!file) return { code: 'gone' }
        // Fails if the file exists, so a leftover from an earlier fetch doesn't go unnoticed.
        writeFileSync(request.into, file.content, { flag: 'wx' })
        return { mediaType: file.mediaType }
      }
      case 'register':
        return { url: 'https://example.com/scan', expiresAt: Date.now() + 60_000 }
      case 'confirm':
        unconfirmed.delete(request.event)
        return {}
      default:
        return {}
    }
  }

  const server = createServer((socket) => {
    connector = socket
    platform.starts += 1
    socket.on('error', () => {})
    socket.on('close', () => {
      // An older socket may close after a new connector has come, and must not clear what belongs
      // to the new one.
      if (connector !== socket) return
      connector = null
      platform.connected.clear()
    })
    createInterface(socket).on('line', (line) => {
      const { id, ...request } = JSON.parse(line) as { id: number } & Request
      socket.write(`${JSON.stringify({ id, ...answer(request as Request) })}\n`)
    })
  })
  await once(server.listen(address), 'listening')
  const repeating = setInterval(() => {
    for (const message of unconfirmed.values()) if (platform.connected.has(message.account)) platform.tell(message)
  }, REPEAT_MS)

  const platform: ScriptedPlatform = {
    program,
    sent: [],
    connected: new Map(),
    asked: [],
    refuse: new Map(),
    starts: 0,
    files: new Map(),
    // While no account is connected, the message gets an empty one and is not repeated. Connect an
    // account first or name one in `part`.
    hear(text, part) {
      const message: Message = {
        event: 'message',
        id: randomUUID(),
        account: [...platform.connected.keys()][0] ?? '',
        message: randomUUID(),
        inGroup: false,
        sentAt: Date.now(),
        thread: 'chat',
        sender: { id: 'ou_ada', name: 'Ada' },
        text,
        files: [],
        ...part,
      }
      unconfirmed.set(message.id, message)
      platform.tell(message)
      return message.message
    },
    // Messages are kept by the event's id, but hear() answers the message's id, hence the search.
    // An id that was never heard counts as confirmed too.
    isConfirmed: (message) => ![...unconfirmed.values()].some((one) => one.message === message),
    // Without a connector the event is lost. Only messages are told again, by the interval above.
    tell: (event) => void connector?.write(`${JSON.stringify(event)}\n`),
    killConnector: () => void connector?.destroy(),
    async close() {
      clearInterval(repeating)
      // The server finishes closing only when no connection is open, so the socket has to go
      // first.
      connector?.destroy()
      await new Promise((resolve) => server.close(resolve))
    },
  }
  return platform
}
