import type { DeviceDirectModelRoute } from '@quillstead/agent-protocol/runtime'
import { DeviceFailure } from '../failure.ts'
import type { CredentialOutcome, DeviceLog, ModelCredentials } from '../surroundings.ts'
import { anthropicFormat } from './providers/anthropic.ts'
import { createConnection } from './providers/connection.ts'
import type { ModelFormat, ModelReply, ModelRequest, ReplyPart } from './providers/model-format.ts'
import { openAiFormat } from './providers/openai.ts'
import { REFUSED_KEY, refusalOf } from './providers/refusals.ts'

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

interface UsedKey {
  /** Null for a provider that wants none. */
  value: string | null
  /** Says what the provider did with it. */
  report(outcome: CredentialOutcome): void
}

const NO_KEY: UsedKey = { value: null, report() {} }

/** Takes the key out of the vault for each call. Nothing but the call's headers ever holds it. */
export function createModelCalls(credentials: ModelCredentials, log: DeviceLog): ModelCalls {
  /** Models whose providers have refused what others of their format know. */
  const plainModels = new Set<string>()

  async function resolveKey({ credentialRef, connectionId }: DeviceDirectModelRoute): Promise<UsedKey> {
    if (credentialRef === '') return NO_KEY
    const { value, leaseId } = await credentials.resolve(credentialRef, connectionId).catch((error: unknown) => {
      const { code, status } = error as { code?: unknown; status?: unknown }
      log.warn('model_key_unavailable', { code, status })
      throw new DeviceFailure('UNAUTHENTICATED', status === 'invalid' ? REFUSED_KEY : MISSING_KEY)
    })
    // Only what the settings show of the connection depends on it.
    const report = (outcome: CredentialOutcome): void => {
      credentials.reportResult(leaseId, outcome).catch(() => log.warn('model_key_report_failed'))
    }
    // A key that was copied with its dots, or with words around it, fits into no request.
    if (/^[\x20-\x7e]+$/.test(value)) return { value, report }
    report('auth_rejected')
    throw new DeviceFailure('UNAUTHENTICATED', 'The key of this model connection can’t be right. Enter it again.')
  }

  return {
    async ask({ route, request, usedCallIds, signal, onPart }) {
      const { baseUrl, format } = usable(route)
      const { value: key, report } = await resolveKey(route)
      const connection = createConnection(signal)
      let outcome: CredentialOutcome = 'resolution_failed'

      async function send(isPlain: boolean): Promise<{ response: Response; refusal: DeviceFailure | null }> {
        const body = format.body(route.modelId, request, isPlain)
        const response = await connection.post(format.url(baseUrl), format.headers(key), body)
        return { response, refusal: await refusalOf(response, key) }
      }

      try {
        const model = `${baseUrl} ${route.modelId}`
        let answer = await send(plainModels.has(model))
        if (answer.refusal?.code === 'MODEL_REQUEST_REJECTED' && !plainModels.has(model)) {
          const plainAnswer = await send(true)
          if (!plainAnswer.refusal) {
            plainModels.add(model)
            answer = plainAnswer
          }
        }
        outcome = OUTCOMES[answer.response.status] ?? 'accepted'
        if (answer.refusal) throw answer.refusal

        const reader = format.createReader(usedCallIds)
        for await (const data of connection.events(answer.response)) reader.take(data).forEach(onPart)
        return reader.finish()
      } finally {
        report(outcome)
        connection.close()
      }
    },
  }
}

/** Whoever forbids something has known the key. */
const OUTCOMES: Readonly<Record<number, CredentialOutcome>> = { 401: 'auth_rejected', 429: 'rate_limited' }

const MISSING_KEY = 'The key of this model connection is missing. Enter it again.'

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
