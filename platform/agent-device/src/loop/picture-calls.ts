import { isPublicAddress } from '@quillstead/desktop-host-storage/public-addresses'
import { setTimeout as delay } from 'node:timers/promises'
import type { ModelAddress } from '@quillstead/agent-protocol/runtime'
import { providerEndpoint } from '@quillstead/types/provider-endpoints'
import { listOrEmpty, parseJson, readMember, textOrEmpty } from '@quillstead/types/untested-values'
import { DeviceFailure } from '../failure.ts'
import { isConnected } from '../ledger/model-routes.ts'
import type { CredentialOutcome, DeviceLog, ModelCredentials } from '../surroundings.ts'
import { ToolFailure } from '../tool-contract/tool-failure.ts'
import { download } from '../tools/web/download.ts'
import { createAccess, isLocal, outcomeOf } from './providers/access.ts'
import { createConnection } from './providers/connection.ts'
import { openAiFormat } from './providers/openai.ts'
import { failureIn, refusalOf } from './providers/refusals.ts'

/** Models that make pictures. Each picture may cost money, so nothing is asked for twice. */
export interface PictureCalls {
  /** The wanted model, or else that of new conversations: connections may end, and begin, after a message was sent. */
  choose(wanted: ModelAddress | undefined): ModelAddress | undefined
  /** Fails with a sentence for the user and the model, or with the reason of the signal. */
  make(maker: ModelAddress, prompt: string, signal: AbortSignal): Promise<Uint8Array>
}

const MAX_BYTES = 64 * 1024 * 1024
const MAX_FETCH_MS = 60_000
const FETCHES = 3
const PAUSE_MS = 500

export function createPictureCalls(credentials: ModelCredentials, log: DeviceLog): PictureCalls {
  const openAccess = createAccess(credentials, log)

  async function ask(maker: ModelAddress, prompt: string, signal: AbortSignal): Promise<unknown> {
    const access = await openAccess(maker)
    const { baseUrl, key, report } = access
    const connection = createConnection(signal, access.isLocal)
    let outcome: CredentialOutcome = 'resolution_failed'
    try {
      const headers = { ...openAiFormat.headers(key), accept: 'application/json' }
      const url = providerEndpoint(baseUrl, 'openai', '/images/generations')
      const response = await connection.post(url, headers, { model: maker.modelId, prompt })
      outcome = outcomeOf(response)
      const refusal = await refusalOf(response, key)
      if (refusal) throw refusal
      let text = ''
      for await (const part of connection.events(response)) text += part
      const [picture] = listOrEmpty(readMember(parseJson(text), 'data'))
      if (picture === undefined) throw failureIn(text, key)
      return picture
    } catch (error) {
      const isTooLong = error instanceof DeviceFailure && error.code === 'MODEL_CONTEXT_EXCEEDED'
      throw isTooLong ? new ToolFailure(`This description is too long for ${maker.modelId}.`) : error
    } finally {
      report(outcome)
      connection.close()
    }
  }

  const isReady = (maker: ModelAddress | undefined): boolean =>
    maker !== undefined &&
    isConnected(credentials, maker) &&
    (maker.credentialRef === '' || credentials.hasKey(maker.credentialRef))

  return {
    choose: (wanted) => [wanted, credentials.connections()?.defaultRoute?.pictureMaker].find(isReady),

    async make(maker, prompt, signal) {
      const picture = await ask(maker, prompt, signal)
      const address = textOrEmpty(readMember(picture, 'url'))
      if (/^https?:/i.test(address)) return fetchPicture(address, isLocal(maker.provider!.baseUrl), signal)
      // Some write the whole picture into its address.
      const encoded = textOrEmpty(readMember(picture, 'b64_json')) || address
      return Buffer.from(encoded.replace(/^data:[^,]*,/, ''), 'base64')
    },
  }
}

/** It lies on some other server, which gets no key. It is paid for by now, so one failure isn't the end. */
async function fetchPicture(address: string, isFromHere: boolean, signal: AbortSignal): Promise<Uint8Array> {
  for (let fetches = 1; ; fetches++) {
    try {
      const { status, bytes, isTruncated } = await download(address, {
        signal: AbortSignal.any([signal, AbortSignal.timeout(MAX_FETCH_MS)]),
        mostBytes: () => MAX_BYTES,
        isAllowed: (host) => isFromHere || isPublicAddress(host),
        mayBeLedTo: async () => true,
      })
      if (status === 200 && !isTruncated) return bytes
    } catch {
      signal.throwIfAborted()
    }
    if (fetches === FETCHES) throw new ToolFailure(`The picture is made, but can’t be fetched. It lies at ${address}`)
    await delay(PAUSE_MS, undefined, { signal })
  }
}
