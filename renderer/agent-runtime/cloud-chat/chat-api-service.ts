import { createConsoleLogger } from '../../shell/diagnostics/console-logger.ts'
import { isNetworkError } from '../../shell/diagnostics/network-failure.ts'
import { isAbortError, memberOf, messageOf, statusOf } from '../../shell/diagnostics/thrown-values.ts'
import { ApiError } from '../../shell/http/api-error.ts'
import { buildApiUrl } from '../../shell/http/api-origin.ts'
import { BaseApiService } from '../../shell/http/api-service.ts'
import { getHttpAuthConfig } from '../../shell/http/auth-config.ts'
import { AUTH_RECOVERY_HEADER } from '../../shell/http/observed-fetch.ts'
import { webFetch } from '../../shell/http/web-fetch.ts'
import { abortableRead, throwIfReadAborted } from '../../shell/support/abortable-read.ts'
import { translate } from '../../shell/text/translate.ts'
import { ChatRequestBuilder, type ChatStreamRequest } from './chat-request-builder.ts'

/** A piece of an answer. Only "done" means something here: it is the last one. */
export interface ChatStreamRecord {
  readonly type: string
  readonly [field: string]: unknown
}

const CONNECTION_TIMEOUT_MS = 30_000
const MAX_SILENCE_MS = 60_000
const MAX_RETRIES = 3
const RETRY_PAUSE_MS = 1000

/** Sends a message to the cloud service and answers what the agent says, while it says it. */
export class ChatApiService extends BaseApiService {
  constructor() {
    super('/v1/chat')
  }

  /** Nothing is sent before the first record is asked for. An answer that breaks off begins anew, a few times. */
  async *chat(request: ChatStreamRequest): AsyncGenerator<ChatStreamRecord, void, undefined> {
    for (let restarts = 0; ; restarts++) {
      const { body } = await connect(request)
      if (!body) throw new Error(translate('desktop.vnext.conversation.cloudChat.empty', {}, '无法获取响应流'))
      try {
        return yield* readRecords(body, request.signal)
      } catch (error) {
        if (restarts === MAX_RETRIES || request.signal?.aborted || !isBrokenConnection(error)) throw error
        logger.warn('流式读取错误，尝试重新开始', { restart: restarts + 1, error: messageOf(error) })
      }
      await pauseBefore(restarts + 1, request.signal)
    }
  }
}

export const chatApiService = new ChatApiService()

const logger = createConsoleLogger('ChatApiService')

/** Answers the first reply that isn't about the sign-in, which is renewed for this. */
export async function withAuthRetry(
  send: (token: string | null) => Promise<Response>,
  maxRetries = 1,
): Promise<Response> {
  const { tokenProvider, onAuthError } = getHttpAuthConfig()
  let response = await send(tokenProvider.getToken())
  for (let retries = 0; [401, 403].includes(response.status); retries++) {
    const token = retries < maxRetries ? await onAuthError?.(response.clone()) : null
    if (!token) {
      const message = translate('desktop.vnext.conversation.cloudChat.signedOut', {}, '认证失败，请重新登录')
      throw new ApiError(message, response.status)
    }
    response = await send(token)
  }
  return response
}

async function connect(request: ChatStreamRequest): Promise<Response> {
  const { signal } = request
  const url = buildApiUrl('/api/v1/chat/stream')
  for (let retries = 0; ; retries++) {
    throwIfReadAborted(signal)
    try {
      const response = await withAuthRetry((token) => post(url, request, token))
      if (response.ok) return response
      throw await refusalOf(response)
    } catch (error) {
      if (retries === MAX_RETRIES || signal?.aborted || !mayPass(error)) throw error
      logger.warn('The message is sent again', { retry: retries + 1, error: messageOf(error) })
    }
    await pauseBefore(retries + 1, signal)
  }
}

/** Only whoever can't stop it by themselves needs an end to the waiting. */
async function post(url: string, request: ChatStreamRequest, token: string | null): Promise<Response> {
  const timeout = new AbortController()
  const timer = setTimeout(() => timeout.abort(), CONNECTION_TIMEOUT_MS)
  try {
    return await webFetch(url, {
      method: 'POST',
      headers: { ...(token && { Authorization: `Bearer ${token}` }), [AUTH_RECOVERY_HEADER]: '1' },
      body: ChatRequestBuilder.buildFormData(request),
      signal: request.signal ?? timeout.signal,
    })
  } finally {
    clearTimeout(timer)
  }
}

async function refusalOf(response: Response): Promise<ApiError> {
  const { status, statusText } = response
  const body: unknown = await response.json().catch(() => ({}))
  const reason = `${status} ${statusText}`
  const fallback = translate('desktop.vnext.conversation.cloudChat.refused', { reason }, '请求失败: {reason}')
  const message = memberOf(body, 'message')
  return new ApiError(typeof message === 'string' && message ? message : fallback, status, body)
}

function mayPass(error: unknown): boolean {
  const status = statusOf(error) ?? 0
  if (status >= 400) return status >= 500
  return isAbortError(error) || isBrokenConnection(error)
}

function isBrokenConnection(error: unknown): boolean {
  if (error instanceof SilentAnswerError) return false
  return isNetworkError(error) || /network|timeout|ERR_INCOMPLETE_CHUNKED_ENCODING/.test(messageOf(error))
}

function pauseBefore(retry: number, signal: AbortSignal | undefined): Promise<void> {
  return abortableRead(new Promise((resolve) => setTimeout(resolve, retry * RETRY_PAUSE_MS)), signal)
}

/** Each line of the reply is a record in JSON, with or without the mark of a server-sent event. */
async function* readRecords(
  body: ReadableStream<Uint8Array>,
  signal: AbortSignal | undefined,
): AsyncGenerator<ChatStreamRecord, void, undefined> {
  const reader = body.getReader()
  const decoder = new TextDecoder()
  let rest = ''
  try {
    while (!signal?.aborted) {
      const { value, done } = await abortableRead(readBeforeSilence(reader), signal)
      // A line without an end is no record.
      if (done) return
      const [first = '', ...lines] = decoder.decode(value, { stream: true }).split('\n')
      lines.unshift(rest + first)
      rest = lines.pop() ?? ''
      for (const line of lines) {
        const record = parseRecord(line)
        if (record) yield record
        if (record?.type === 'done') return
      }
    }
  } finally {
    reader.cancel().catch(() => {})
    reader.releaseLock()
  }
}

function parseRecord(line: string): ChatStreamRecord | undefined {
  const text = line.trim().replace(/^data: ?/, '')
  if (!text) return undefined
  try {
    return JSON.parse(text) as ChatStreamRecord
  } catch {
    logger.warn('解析流式数据失败', { line })
    return undefined
  }
}

class SilentAnswerError extends Error {
  override readonly name = 'SilentAnswerError'

  constructor() {
    super(translate('desktop.vnext.conversation.cloudChat.silent', {}, '流式响应超时：长时间无数据'))
  }
}

async function readBeforeSilence(reader: ReadableStreamDefaultReader<Uint8Array>) {
  const silence = Promise.withResolvers<never>()
  const timer = setTimeout(() => silence.reject(new SilentAnswerError()), MAX_SILENCE_MS)
  try {
    return await Promise.race([reader.read(), silence.promise])
  } finally {
    clearTimeout(timer)
  }
}
