import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { WebSocketServer } from 'ws'
import { CONNECTION_SETTINGS, createTestBot, type ServedBot, type TestBot, type TestBotOptions } from './bot.ts'

/** A small service that speaks Feishu's protocol, and Lark's, for a connector that is started with its address. */
export interface TestFeishu {
  url: string
  createBot(options?: TestBotOptions): TestBot
  /** Somebody scans the code with this address and lets it make a bot, or doesn't. */
  scan(url: string, consent: TestBotOptions | 'denied' | 'expired'): TestBot | null
  /** Nobody reaches it until it comes back. */
  vanish(): void
  /** How often somebody has tried while it was gone. */
  readonly missed: number
  comeBack(): void
  close(): Promise<void>
}

export interface TestFeishuOptions {
  /** For bots that don't say it themselves. */
  repeatAfterMs?: number
  /** Posts with such a text are refused as malformed. */
  malformed?: RegExp
}

/** What the service answers when it refuses: HTTP's status, then its own code. */
const REFUSALS = {
  wrongSecret: [200, 10014],
  invalidToken: [400, 99991663],
  malformed: [400, 230001],
  /** Some refusals look like successes but for the code. */
  withdrawn: [200, 230011],
  noSuchFile: [400, 234003],
} as const

export async function createTestFeishu({ repeatAfterMs, malformed }: TestFeishuOptions = {}): Promise<TestFeishu> {
  const bots = new Set<ServedBot>()
  /** By device code. */
  const registrations = new Map<string, ServedBot | 'pending' | 'denied' | 'expired'>()
  let isAway = false
  let missed = 0

  const addBot = (options: TestBotOptions): ServedBot => {
    const bot = createTestBot({ repeatAfterMs, ...options })
    bots.add(bot)
    return bot
  }
  const botOf = (appId: unknown, secret: unknown) =>
    [...bots].find(({ app }) => app.appId === appId && app.secret === secret)

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname } = new URL(request.url!, url)
    const body = await text(request)
    const refuse = ([status, code]: readonly [number, number]) => reply(response, status, { code, msg: 'refused' })

    if (pathname === '/oauth/v1/app/registration') {
      return register(new URLSearchParams(body), request.headers.host!.endsWith('larksuite.com'), response)
    }
    if (pathname === '/callback/ws/endpoint') {
      const { AppID, AppSecret } = JSON.parse(body) as Record<string, string>
      if (!botOf(AppID, AppSecret)) return refuse(REFUSALS.wrongSecret)
      const address = `${url.replace('http', 'ws')}/?app=${AppID}&service_id=1`
      return reply(response, 200, { code: 0, data: { URL: address, ClientConfig: CONNECTION_SETTINGS } })
    }
    if (pathname === '/open-apis/auth/v3/tenant_access_token/internal') {
      const { app_id: appId, app_secret: secret } = JSON.parse(body) as Record<string, string>
      const bot = botOf(appId, secret)
      if (!bot) return refuse(REFUSALS.wrongSecret)
      const token = randomUUID()
      bot.tokens.add(token)
      return reply(response, 200, { code: 0, tenant_access_token: token, expire: 7200 })
    }

    const token = request.headers.authorization?.replace('Bearer ', '') ?? ''
    const bot = [...bots].find(({ tokens }) => tokens.has(token))
    if (!bot) return refuse(REFUSALS.invalidToken)
    if (pathname === '/open-apis/bot/v3/info') {
      return reply(response, 200, { code: 0, bot: { app_name: bot.name, open_id: bot.id } })
    }
    const [, person] = /^\/open-apis\/contact\/v3\/users\/(.+)$/.exec(pathname) ?? []
    if (person) return reply(response, 200, { code: 0, data: { user: { name: bot.people.get(person) } } })
    const [, message, file] =
      /^\/open-apis\/im\/v1\/messages(?:\/(.+)\/(?:reply|resources\/(.+)))?$/.exec(pathname) ?? []
    if (file) {
      const found = bot.files.get(file)
      if (!found || !bot.threadOf(message!)) return refuse(REFUSALS.noSuchFile)
      response.writeHead(200, { 'content-type': found.mediaType, 'content-length': found.bytes.length })
      return void response.end(found.bytes)
    }

    const said = JSON.parse(body) as { receive_id?: string; msg_type: string; content: string; uuid?: string }
    const thread = message ? bot.threadOf(message) : said.receive_id
    if (!thread) return refuse(REFUSALS.withdrawn)
    const content = JSON.parse(said.content) as { text?: string; zh_cn?: { content: { text: string }[][] } }
    const words =
      content.text ??
      content
        .zh_cn!.content.flat()
        .map((element) => element.text)
        .join('')
    if (said.msg_type === 'post' && malformed?.test(words)) return refuse(REFUSALS.malformed)
    const id = bot.say(said.uuid ?? '', { replyTo: message ?? null, thread, type: said.msg_type, text: words })
    reply(response, 200, { code: 0, data: { message_id: id } })
  }

  /** Who has a Lark account gets the bot's secret from Lark alone. */
  function register(form: URLSearchParams, isLark: boolean, response: ServerResponse): void {
    if (form.get('action') === 'begin') {
      const code = randomUUID()
      registrations.set(code, 'pending')
      const scanned = `https://accounts.feishu.cn/scan?code=${code}`
      const timing = { interval: 0.05, expires_in: 600 }
      return reply(response, 200, { device_code: code, verification_uri_complete: scanned, ...timing })
    }
    const state = registrations.get(form.get('device_code') ?? '') ?? 'expired'
    if (state === 'pending') return reply(response, 400, { error: 'authorization_pending' })
    if (state === 'denied') return reply(response, 400, { error: 'access_denied' })
    if (state === 'expired') return reply(response, 400, { error: 'expired_token' })
    const { region, appId, secret } = state.app
    const isElsewhere = region === 'lark' && !isLark
    const user = { user_info: { open_id: 'ou_owner', tenant_brand: region } }
    reply(response, 200, isElsewhere ? user : { ...user, client_id: appId, client_secret: secret })
  }

  const server = createServer((request, response) => {
    answer(request, response).catch((error: unknown) => response.destroy(error as Error))
  })
  server.on('connection', (socket) => {
    if (!isAway) return
    missed += 1
    socket.destroy()
  })
  const sockets = new WebSocketServer({ server })
  sockets.on('connection', (socket, request) => {
    const app = new URL(request.url!, url).searchParams.get('app')
    const bot = [...bots].find((each) => each.app.appId === app)
    if (bot) bot.connect(socket)
    else socket.terminate()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  return {
    url,
    createBot: (options = {}) => addBot(options),
    scan(address, consent) {
      const bot = typeof consent === 'string' ? null : addBot(consent)
      registrations.set(new URL(address).searchParams.get('code')!, bot ?? (consent as 'denied' | 'expired'))
      return bot
    },
    vanish() {
      isAway = true
      server.closeAllConnections()
      for (const bot of bots) bot.cutConnections()
    },
    get missed() {
      return missed
    },
    comeBack: () => void (isAway = false),
    async close() {
      for (const bot of bots) bot.close()
      const closed = once(server, 'close')
      server.close()
      server.closeAllConnections()
      await closed
    },
  }
}

function reply(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
}
