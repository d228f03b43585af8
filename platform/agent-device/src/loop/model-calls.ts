import type { DeviceDirectModelRoute } from '@quillstead/agent-protocol/runtime'
import { createParser } from 'eventsource-parser'
import { DeviceFailure } from '../failure.ts'
import type { CredentialOutcome, DeviceLog, ModelCredentials } from '../surroundings.ts'
import { anthropicFormat } from './providers/anthropic.ts'
import { brokenOff, type ModelFormat, type ModelReply, type ModelRequest, type ReplyPart } from './providers/model-format.ts'
import { openAiFormat } from './providers/openai.ts'
import { refusalOf } from './providers/refusals.ts'

export interface ModelCalls {
  /** Fails with a `DeviceFailure` whose sentence the user may read, or with the reason of the signal. */
  ask(call: ModelCall): Promise<ModelReply>
}

export interface ModelCall {
  route: DeviceDirectModelRoute
  request: ModelRequest
  /** Of all calls that the run has made so far. */
  usedCallIds: ReadonlySet<string>
  signal: AbortSignal
  /** Hears what the user may see, as it comes. */
  onPart(part: ReplyPart): void
}

const FORMATS: ReadonlyMap<string, ModelFormat> = new Map([
  ['openai', openAiFormat],
  ['anthropic', anthropicFormat],
])

/** Some models think for minutes without a word. */
const LONGEST_SILENCE_MS = 4 * 60 * 1000

/** Takes the key out of the vault for each call. Nothing but the call's headers ever holds it. */
export function createModelCalls(credentials: ModelCredentials, log: DeviceLog): ModelCalls {
  /** Models whose providers have refused what others of their format know. */
  const plainModels = new Set<string>()

  async function resolveKey({ credentialRef, connectionId }: DeviceDirectModelRoute) {
    try {
      return await credentials.resolve(credentialRef, connectionId)
    } catch (error) {
      log.warn('model_key_unavailable', { code: error instanceof Error && 'code' in error ? error.code : undefined })
      throw new DeviceFailure('UNAUTHENTICATED', 'The key of this model connection is missing. Enter it again.')
    }
  }

  /** Only what the settings show of the connection depends on it. */
  function report(leaseId: string, outcome: CredentialOutcome): void {
    credentials.reportResult(leaseId, outcome).catch(() => log.warn('model_key_report_failed'))
  }

  return {
    async ask({ route, request, usedCallIds, signal, onPart }) {
      const { baseUrl, format } = usable(route)
      const { value: key, leaseId } = await resolveKey(route)
      const silence = new AbortController()
      const alarm = setTimeout(() => silence.abort(), LONGEST_SILENCE_MS)
      const either = AbortSignal.any([signal, silence.signal])

      /** Whatever the network says, which may be any error. */
      function failure(otherwise: DeviceFailure): unknown {
        if (signal.aborted) return signal.reason
        if (!silence.signal.aborted) return otherwise
        return new DeviceFailure('DEPENDENCY_TIMEOUT', 'The model has been silent for minutes.', { retryable: true })
      }

      async function send(isPlain: boolean): Promise<Response> {
        const body = JSON.stringify(format.body(route.modelId, request, isPlain))
        const headers = { ...format.headers(key), 'content-type': 'application/json', accept: 'text/event-stream' }
        try {
          // A redirect that is followed would hand on the key.
          return await fetch(format.url(baseUrl), { method: 'POST', headers, body, redirect: 'manual', signal: either })
        } catch {
          report(leaseId, 'resolution_failed')
          throw failure(unreachable())
        }
      }

      async function* eventsOf(response: Response): AsyncGenerator<string> {
        const events: string[] = []
        const parser = createParser({ onEvent: ({ data }) => void events.push(data) })
        try {
          for await (const text of response.body!.pipeThrough(new TextDecoderStream())) {
            alarm.refresh()
            parser.feed(text)
            yield* events.splice(0)
          }
        } catch {
          throw failure(brokenOff())
        }
      }

      try {
        const model = `${baseUrl} ${route.modelId}`
        let response = await send(plainModels.has(model))
        let refusal = await refusalOf(response, key)
        if (refusal?.code === 'MODEL_REQUEST_REJECTED' && !plainModels.has(model)) {
          response = await send(true)
          const plainRefusal = await refusalOf(response, key)
          if (!plainRefusal) plainModels.add(model)
          refusal = plainRefusal && refusal
        }
        const outcome = response.ok ? 'accepted' : OUTCOMES[response.status]
        if (outcome) report(leaseId, outcome)
        if (refusal) throw refusal

        const reader = format.createReader(usedCallIds)
        for await (const data of eventsOf(response)) reader.take(data).forEach(onPart)
        return reader.finish()
      } finally {
        clearTimeout(alarm)
      }
    },
  }
}

const OUTCOMES: Readonly<Record<number, CredentialOutcome>> = {
  401: 'auth_rejected',
  403: 'auth_rejected',
  429: 'rate_limited',
}

/** The application has tested the address, but keys shall not depend on that. */
function usable({ provider }: DeviceDirectModelRoute): { baseUrl: string; format: ModelFormat } {
  const format = FORMATS.get(provider?.apiFormat ?? '')
  const url = URL.parse(provider?.baseUrl ?? '')
  const isLocal = url !== null && /^(localhost|127\.0\.0\.1|\[::1\])$/.test(url.hostname)
  if (format && (url?.protocol === 'https:' || (url?.protocol === 'http:' && isLocal))) {
    return { baseUrl: provider!.baseUrl.trim().replace(/\/+$/, ''), format }
  }
  throw new DeviceFailure('MODEL_ROUTE_UNAVAILABLE', 'This model connection can’t be used. Connect the model again.')
}

function unreachable(): DeviceFailure {
  return new DeviceFailure('DEPENDENCY_UNAVAILABLE', 'The model provider can’t be reached.', { retryable: true })
}
