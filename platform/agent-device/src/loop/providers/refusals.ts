import { DeviceFailure } from '../../failure.ts'

/** Why a provider doesn't answer, in a sentence for the user; null when it does. */
export async function refusalOf(response: Response, key: string | null): Promise<DeviceFailure | null> {
  const { ok, status, headers } = response
  if (ok && !/html/i.test(headers.get('content-type') ?? '')) return null
  if (status === 401) {
    await response.body?.cancel()
    return new DeviceFailure('UNAUTHENTICATED', key === null ? WANTED_KEY : REFUSED_KEY)
  }
  const text = await beginningOf(response).catch(() => '')
  const quote = quotation(text, key)
  if (status === 429 || status === 408 || status >= 500) {
    return new DeviceFailure('DEPENDENCY_UNAVAILABLE', `The model provider can’t answer at the moment.${quote}`, {
      retryable: true,
      retryAfterMs: retryAfterMs(headers.get('retry-after')),
    })
  }
  if (status === 403) {
    return new DeviceFailure('MODEL_ROUTE_UNAVAILABLE', `The model provider doesn’t allow this.${quote}`)
  }
  if (status === 404 || status < 400) {
    const message = `The model provider has no such model, or another address.${quote}`
    return new DeviceFailure('MODEL_ROUTE_UNAVAILABLE', message)
  }
  return TOO_LONG.test(text)
    ? new DeviceFailure('MODEL_CONTEXT_EXCEEDED', 'This conversation is too long for the model.', {
        details: { maxTokens: statedWindow(messageIn(text)) },
      })
    : new DeviceFailure('MODEL_REQUEST_REJECTED', `The model provider refuses this request.${quote}`)
}

export const REFUSED_KEY = 'The model provider refuses the key. Enter it again in the settings.'
const WANTED_KEY = 'The model provider wants a key. Enter one in the settings.'

/** There is no common code for it. */
const TOO_LONG =
  /context.{0,20}(length|window|size|limit)|(prompt|input|request|messages).{0,40}too (long|large)|too many .{0,9}tokens/is

/**
 * Most say how many tokens were asked and how many the model takes: the smaller number is its window. Some add the
 * length of the answer to what was asked, as in "150000 + 64000 > 200000".
 */
function statedWindow(message: string): number | undefined {
  const text = message.replace(/(?<=\d),(?=\d{3})/g, '')
  const [, answer, all] = /\d+ *\+ *(\d+) *> *(\d+)/.exec(text) ?? []
  if (all !== undefined) return Number(all) - Number(answer)
  const windows = (text.match(/\d+/g) ?? []).map(Number).filter((number) => number >= MIN_WINDOW)
  return windows.length > 0 ? Math.min(...windows) : undefined
}

const MIN_WINDOW = 1000

const MAX_READ = 64 * 1024

async function beginningOf({ body }: Response): Promise<string> {
  let text = ''
  if (!body) return text
  for await (const part of body.pipeThrough(new TextDecoderStream())) {
    text += part
    if (text.length > MAX_READ) break
  }
  return text
}

const MAX_QUOTE = 300

/** Providers quote the key that they refuse, in part or whole. */
function quotation(text: string, key: string | null): string {
  const message = messageIn(text).replace(/\s+/g, ' ').trim()
  if (message === '' || message.startsWith('<')) return ''
  const short = message.length > MAX_QUOTE ? `${message.slice(0, MAX_QUOTE)}…` : message
  return ` It says: “${short.replace(/\S+/g, (word) => (key !== null && sharesPart(word, key) ? '…' : word))}”`
}

function messageIn(text: string): string {
  try {
    const { error, message } = JSON.parse(text) as { error?: { message?: unknown } | string; message?: unknown }
    return String((typeof error === 'object' ? error.message : error) ?? message ?? '')
  } catch {
    return text
  }
}

const TELLING_PART = 6

/** Keys are also quoted with some of their characters hidden. */
function sharesPart(word: string, key: string): boolean {
  for (let start = 0; start + TELLING_PART <= word.length; start += 1) {
    if (key.includes(word.slice(start, start + TELLING_PART))) return true
  }
  return false
}

function retryAfterMs(header: string | null): number | undefined {
  if (header === null) return undefined
  const ms = /^\d+(\.\d+)?$/.test(header) ? Number(header) * 1000 : Date.parse(header) - Date.now()
  return Number.isFinite(ms) ? Math.max(0, Math.round(ms)) : undefined
}
