import { createParser } from 'eventsource-parser'
import { DeviceFailure } from '../../failure.ts'
import { brokenOff } from './model-format.ts'

/** One talk with a provider. Whatever goes wrong on the way is told in a sentence for the user. */
export interface Connection {
  post(url: string, headers: Record<string, string>, body: object): Promise<Response>
  /** The data of its events. */
  events(response: Response): AsyncIterable<string>
  close(): void
}

/** Some models think for minutes without a word. */
const MAX_SILENCE_MS = 4 * 60 * 1000
/** Of all that comes with it, which is far more than its text. */
const MAX_ANSWER = 64 * 1024 * 1024

export function createConnection(signal: AbortSignal): Connection {
  const silence = new AbortController()
  const alarm = setTimeout(() => silence.abort(), MAX_SILENCE_MS)
  const either = AbortSignal.any([signal, silence.signal])

  function failure(otherwise: DeviceFailure): unknown {
    if (signal.aborted) return signal.reason
    if (!silence.signal.aborted) return otherwise
    return new DeviceFailure('DEPENDENCY_TIMEOUT', 'The model has been silent for minutes.', { retryable: true })
  }

  return {
    async post(url, headers, body) {
      const json = { 'content-type': 'application/json', accept: 'text/event-stream' }
      const request = { method: 'POST', headers: { ...headers, ...json }, body: wellFormed(body), signal: either }
      try {
        // A redirect that is followed would hand on the key.
        return await fetch(url, { ...request, redirect: 'manual' })
      } catch {
        throw failure(new DeviceFailure('DEPENDENCY_UNAVAILABLE', UNREACHABLE, { retryable: true }))
      }
    },

    async *events(response) {
      const events: string[] = []
      const parser = createParser({ onEvent: ({ data }) => void events.push(data) })
      let length = 0
      try {
        for await (const text of response.body!.pipeThrough(new TextDecoderStream())) {
          alarm.refresh()
          length += text.length
          if (length > MAX_ANSWER) throw new Error('The answer has no end')
          parser.feed(text)
          yield* events.splice(0)
        }
      } catch {
        throw failure(brokenOff())
      }
    },

    close: () => clearTimeout(alarm),
  }
}

/** Providers refuse halves of characters, and would refuse all that follows in the conversation. */
function wellFormed(body: object): string {
  const json = JSON.stringify(body)
  // They are written as escapes, and looking at each value by itself takes much longer.
  if (!/\\ud[89a-f]/.test(json)) return json
  return JSON.stringify(body, (_name, value: unknown) => (typeof value === 'string' ? value.toWellFormed() : value))
}

const UNREACHABLE = 'The model provider can’t be reached.'
