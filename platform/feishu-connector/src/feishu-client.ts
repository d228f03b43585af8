import { Readable } from 'node:stream'
import { json } from 'node:stream/consumers'
import { Client, DefaultCache, defaultHttpInstance, Domain, LoggerLevel } from '@larksuiteoapi/node-sdk'
import type { HttpInstance, HttpRequestOptions } from '@larksuiteoapi/node-sdk'
import { type Static, type TSchema, Type } from '@sinclair/typebox'
import { Value } from '@sinclair/typebox/value'
import type { App, Refused } from '../protocol.ts'
import { CODES_ONLY } from './codes-only.ts'

/** Asks the service in a bot's name. What isn't done fails as a `ServiceFailure`. */
export interface FeishuClient {
  app: App
  ask<Schema extends TSchema>(answer: Schema, request: HttpRequestOptions<object>): Promise<Static<Schema>>
  download(request: HttpRequestOptions<object>): Promise<{ bytes: Readable; mediaType: string; size: number }>
}

export class ServiceFailure extends Error {
  readonly code: Refused['code']
  /** The service's own. */
  readonly number: number | undefined

  constructor(code: Refused['code'], number?: number) {
    super(`${code} ${number ?? ''}`.trim())
    this.code = code
    this.number = number
  }
}

export function createFeishuClient(app: App): FeishuClient {
  const identify = () => new Client({ ...identityOf(app), httpInstance: refusing() })
  let client = identify()

  async function request(options: HttpRequestOptions<object>): Promise<unknown> {
    try {
      return await client.request<unknown>(options)
    } catch (error) {
      if (!(error instanceof ServiceFailure && INVALID_TOKEN.has(error.number!))) throw error
      // The token was taken back before its time. With another secret there won't be a new one.
      client = identify()
      return client.request<unknown>(options)
    }
  }

  return {
    app,
    async ask(answer, options) {
      const reply = await request(options)
      if (!Value.Check(answer, reply)) throw new ServiceFailure('unreachable')
      return reply
    },
    async download(options) {
      const reply = await request({ ...options, method: 'GET', responseType: 'stream', $return_headers: true })
      const { data, headers } = reply as { data: Readable; headers: Record<string, string | undefined> }
      const mediaType = headers['content-type']?.split(';')[0]!.trim() ?? 'application/octet-stream'
      return { bytes: data, mediaType, size: Number(headers['content-length'] ?? 0) }
    },
  }
}

/** By default the library would share tokens between secrets, and print what it was doing when something failed. */
export function identityOf({ appId, secret, region }: App) {
  return {
    appId,
    appSecret: secret,
    domain: region === 'lark' ? Domain.Lark : Domain.Feishu,
    cache: new DefaultCache(),
    logger: CODES_ONLY,
    loggerLevel: LoggerLevel.error,
  }
}

const Bot = Type.Object({ bot: Type.Object({ app_name: Type.String(), open_id: Type.String() }) })

/** Who the bot is in chats. With any other id the library would neither connect nor fail. */
export async function askForBot(client: FeishuClient): Promise<{ openId: string; name: string }> {
  if (!/^cli_[0-9a-f]{16}$/i.test(client.app.appId)) throw new ServiceFailure('refused')
  const { bot } = await client.ask(Bot, { method: 'GET', url: '/open-apis/bot/v3/info' })
  return { openId: bot.open_id, name: bot.app_name }
}

const INVALID_TOKEN = new Set([99991661, 99991663, 99991664, 99991668])

/** All others are refusals for good. */
const MEANINGS = new Map<number, Refused['code']>([
  // Too many requests.
  [99991400, 'unreachable'],
  [230020, 'unreachable'],
  [230001, 'malformed'],
  [230025, 'malformed'],
  [230099, 'malformed'],
  // A message or topic that was taken back.
  [230011, 'gone'],
  [230019, 'gone'],
  [230110, 'gone'],
])

/** The library takes an answer that says no for one that says yes, unless HTTP says no, too. */
function refusing(): HttpInstance {
  // It answers bodies alone, unlike what its type says.
  const http = defaultHttpInstance as HttpInstance
  async function checked<Reply>(request: Promise<Reply>): Promise<Reply> {
    const reply = await request.catch(async (error: unknown) => {
      throw await failureOf(error)
    })
    const { code, headers } = Object(reply) as { code?: unknown; headers?: object }
    // Only files come with their headers.
    if (code === 0 || headers) return reply
    throw failureFor(code)
  }
  return {
    ...http,
    request: (options) => checked(http.request(options)),
    post: (url, body, options) => checked(http.post(url, body, options)),
  }
}

async function failureOf(error: unknown): Promise<ServiceFailure> {
  const { response } = Object(error) as { response?: { status: number; data: unknown } }
  if (!response || response.status === 429 || response.status >= 500) return new ServiceFailure('unreachable')
  const body = response.data instanceof Readable ? await json(response.data).catch(() => null) : response.data
  return failureFor((Object(body) as { code?: unknown }).code)
}

/** An answer without a code isn't the service's, but that of a network that wants to be signed in to. */
function failureFor(number: unknown): ServiceFailure {
  if (typeof number !== 'number') return new ServiceFailure('unreachable')
  return new ServiceFailure(MEANINGS.get(number) ?? 'refused', number)
}
