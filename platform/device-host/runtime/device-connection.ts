import { type CallOptions, ConnectError, createClient } from '@connectrpc/connect'
import type { DeviceEndpoint } from '@quillstead/agent-device/wire/endpoint'
import { DeviceProcess } from '@quillstead/agent-device/wire/messages'
import { TOKEN_HEADER } from '@quillstead/agent-device/wire/token'
import { deviceUnavailable } from '../errors.ts'
import type { ProcessBootstrap } from './process-bootstrap.ts'
import type { RuntimeServiceClient } from './runtime-service-client.ts'
import { createSocketTransport } from './socket-transport.ts'

const ACTIVATE_MS = 10_000

/** While it stands, the device process lives and stays. */
export interface DeviceConnection {
  /** For all methods of the agent protocol, whose schemas are loaded only then. */
  openClient(): Promise<RuntimeServiceClient>
  /** Tells the process who and what it works for. Answers the fingerprint of its vault, empty when that is broken. */
  activate(bootstrap: ProcessBootstrap, signal: AbortSignal): Promise<string>
  /** Resolves when the process has ended, or the connection with it. */
  lost: Promise<void>
  close(): void
}

/** Nothing when the process doesn't answer in time, or isn't the one that wrote the endpoint. */
export async function connectToDevice(
  { socketPath, token, runtimeInstanceId }: DeviceEndpoint,
  patienceMs: number,
): Promise<DeviceConnection | null> {
  const { transport, close } = createSocketTransport(socketPath)
  const process = createClient(DeviceProcess, transport)
  const headers = { [TOKEN_HEADER]: token }
  const options = (more: CallOptions): CallOptions => ({ headers, ...more })

  const attached = process.attach({}, options({}))[Symbol.asyncIterator]()
  const impatience = setTimeout(close, patienceMs)
  try {
    const greeting = await attached.next()
    if (greeting.done || greeting.value.runtimeInstanceId !== runtimeInstanceId) {
      close()
      return null
    }
  } catch (error) {
    close()
    if (error instanceof ConnectError) return null
    throw error
  } finally {
    clearTimeout(impatience)
  }

  return {
    async openClient() {
      const { createRuntimeServiceClient } = await import('./rpc-client.ts')
      return createRuntimeServiceClient(transport, token)
    },
    async activate(bootstrap, signal) {
      const request = { bootstrapJson: JSON.stringify(bootstrap) }
      try {
        return (await process.activate(request, options({ signal, timeoutMs: ACTIVATE_MS }))).vaultFingerprint
      } catch (error) {
        throw deviceUnavailable('The agent runtime did not take up its work', error)
      }
    },
    lost: attached.next().then(close, close),
    close,
  }
}
