import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import type { ConnectionList } from '@quillstead/agent-device/wire/vault-messages'
import { onTestFinished, vi } from 'vitest'
import { createDesktopModelConnectionService } from './desktop-model-connections.ts'
import { openLegacyVault, PLAIN_CRYPTOGRAPHY, temporaryFolder } from './legacy-vault.fixture.ts'
import { createModelConnectionOperationStore } from './model-connection-operation-store.ts'
import { createModelConnectionStore } from './model-connection-store.ts'

export const OWNER = { localOwnerId: 'device-one' }

/** Everything that connections need, in a folder of its own: real stores, a real vault and a provider to connect to. */
export async function openConnections(replaced: { fetchImpl?: typeof fetch } = {}) {
  vi.spyOn(console, 'info').mockReturnValue()
  const folder = await temporaryFolder()
  const stores = {
    credentialStore: await openLegacyVault(),
    operationStore: createModelConnectionOperationStore({
      stateDbPath: () => path.join(folder, 'state.db'),
      ...PLAIN_CRYPTOGRAPHY,
    }),
    connectionStore: createModelConnectionStore({ storePath: path.join(folder, 'connections.json') }),
  }
  const provider = await startProvider()
  const logger = { warn: vi.fn() }
  const keepConnections = vi.fn<(list: ConnectionList) => Promise<void>>(async () => {})
  const options = {
    ...stores,
    keepConnections,
    localOwnerService: { requireCurrentOwner: () => OWNER },
    presetCatalogPath: path.join(import.meta.dirname, '../../resources/model-preset-catalog.json'),
    logger,
    ...replaced,
  }
  const service = createDesktopModelConnectionService(options)

  /** The connection, with whatever its key is good for. */
  async function connected(connectionId = 'custom:one') {
    const connection = await stores.connectionStore.get({ ...OWNER, connectionId })
    const credentialRef = connection?.credential_ref
    if (!connection || !credentialRef) return { connection, key: null }
    const request = { ...OWNER, credentialRef, purpose: 'inference' as const }
    const key = await stores.credentialStore.resolve(request).then(
      ({ value }) => value,
      ({ code }: { code: string }) => code,
    )
    return { connection, key }
  }

  return { ...stores, options, service, provider, logger, keepConnections, connected }
}

export type Connections = Awaited<ReturnType<typeof openConnections>>

/** A connection to an address of the user's own, as a page sends it. */
export function draftFor(baseUrl: string, fields: object = {}) {
  return {
    connection_id: 'custom:one',
    provider_id: 'custom',
    kind: 'custom_endpoint',
    base_url: baseUrl,
    allow_insecure_http: true,
    ...fields,
  }
}

export interface TestProvider {
  baseUrl: string
  /** Of all requests, the oldest first. */
  requests: { url: string; headers: IncomingHttpHeaders }[]
  /** Gives its models to whoever has a good key or none, until it is replaced. */
  answer(response: ServerResponse): void
  /** Leaves the next request to the caller. */
  intercept(): Promise<ServerResponse>
}

async function startProvider(): Promise<TestProvider> {
  const server = createServer((request, response) => {
    const { url = '', headers } = request
    provider.requests.push({ url, headers })
    provider.answer(response)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(async () => {
    server.closeAllConnections()
    await once(server.close(), 'close')
  })
  const { port } = server.address() as AddressInfo
  const provider: TestProvider = {
    baseUrl: `http://127.0.0.1:${port}/v1`,
    requests: [],
    answer: listModels,
    intercept() {
      const { answer } = provider
      return new Promise((resolve) => {
        provider.answer = (response) => {
          provider.answer = answer
          resolve(response)
        }
      })
    },
  }
  return provider
}

function listModels(response: ServerResponse): void {
  const { authorization, 'x-api-key': key } = response.req.headers
  const isAccepted = String(authorization ?? key ?? 'good').includes('good')
  response.writeHead(isAccepted ? 200 : 401)
  response.end(JSON.stringify({ data: [{ id: 'large' }, { id: ' small ' }, { id: 'large' }, {}, null] }))
}
