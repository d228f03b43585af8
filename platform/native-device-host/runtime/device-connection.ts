import { connect } from 'node:net'
import type { DeviceEndpoint } from '@quillstead/agent-device/wire/endpoint'
import {
  type BootstrapReceipt,
  type ProcessGreeting,
  readMessages,
} from '@quillstead/agent-device/wire/process-channel'
import { deviceUnavailable } from '../errors.ts'
import type { ProcessBootstrap } from './process-bootstrap.ts'
import type { RuntimeServiceClient } from './runtime-service-client.ts'

/** While it stands, the device process lives and stays. */
export interface DeviceConnection {
  /** Tells the process who and what it works for. One that takes too long to answer is given up. */
  activate(bootstrap: ProcessBootstrap, signal: AbortSignal): Promise<BootstrapReceipt>
  /** For all methods of the agent protocol, once the process is active. Their schemas are loaded only for this. */
  openClient(): Promise<RuntimeServiceClient>
  /** Resolves when the process has ended, or the connection with it. */
  lost: Promise<void>
  close(): void
}

const ACTIVATION_MS = 15_000

/** Answers "absent" when nobody listens there or it isn't that process, "hanging" when it is but says nothing. */
export async function connectToDevice(
  { processSocketPath, socketPath, token, runtimeInstanceId }: DeviceEndpoint,
  patienceMs: number,
): Promise<DeviceConnection | 'absent' | 'hanging'> {
  const socket = connect(processSocketPath)
  const lost = new Promise<void>((resolve) => socket.once('close', () => resolve()))
  const nextMessage = readMessages(socket)
  const ask = (message: unknown) => {
    socket.write(`${JSON.stringify(message)}\n`)
    return nextMessage()
  }

  // A socket that fails closes too, and that is waited for.
  socket.on('error', () => {})
  let isHanging = false
  const impatience = setTimeout(() => {
    isHanging = !socket.connecting
    socket.destroy()
  }, patienceMs)
  const greeting = (await ask(token)) as ProcessGreeting | undefined
  clearTimeout(impatience)
  if (greeting?.runtimeInstanceId !== runtimeInstanceId) {
    socket.destroy()
    return isHanging ? 'hanging' : 'absent'
  }

  return {
    async activate(bootstrap, signal) {
      const impatience = setTimeout(() => socket.destroy(), ACTIVATION_MS)
      const { promise: aborted, resolve: abort } = Promise.withResolvers<void>()
      const giveUp = () => abort()
      signal.addEventListener('abort', giveUp)
      const receipt = (await Promise.race([ask(bootstrap), aborted])) as BootstrapReceipt | undefined
      signal.removeEventListener('abort', giveUp)
      clearTimeout(impatience)
      signal.throwIfAborted()
      if (!receipt) throw deviceUnavailable('The agent runtime did not take up its work')
      return receipt
    },
    async openClient() {
      const [{ createRuntimeServiceClient }, { createSocketTransport }] = await Promise.all([
        import('./rpc-client.ts'),
        import('./socket-transport.ts'),
      ])
      const { transport, close } = createSocketTransport(socketPath)
      void lost.then(close)
      return createRuntimeServiceClient(transport, token)
    },
    lost,
    close: () => socket.destroy(),
  }
}
