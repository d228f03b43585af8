import { once } from 'node:events'
import { createServer, type Socket } from 'node:net'
import { type BootstrapReceipt, type ProcessGreeting, readMessages } from '../../wire/process-channel.ts'
import { isSameToken } from '../../wire/token.ts'
import type { DeviceBootstrap } from '../surroundings.ts'
import type { Lifetime } from './lifetime.ts'

export interface ProcessServerOptions extends ProcessGreeting {
  socketPath: string
  token: string
  lifetime: Pick<Lifetime, 'clientCame'>
  activate(bootstrap: DeviceBootstrap): BootstrapReceipt
  onFailure(error: unknown): void
}

/** Answers what applications ask of the process itself. */
export async function serveProcess(options: ProcessServerOptions): Promise<{ close(): Promise<void> }> {
  const { socketPath, token, runtimeInstanceId, lifetime, activate, onFailure } = options
  const sockets = new Set<Socket>()

  async function serve(socket: Socket): Promise<void> {
    const send = (message: ProcessGreeting | BootstrapReceipt) => socket.write(`${JSON.stringify(message)}\n`)
    const nextMessage = readMessages(socket)
    if (!isSameToken(await nextMessage(), token)) return
    socket.once('close', lifetime.clientCame())
    send({ runtimeInstanceId })
    // Only an application of this very build has the token, so its bootstraps need no further look.
    for (let message; (message = await nextMessage()) !== undefined;) send(activate(message as DeviceBootstrap))
  }

  const server = createServer((socket) => {
    sockets.add(socket)
    socket.once('close', () => sockets.delete(socket))
    // An application that was killed.
    socket.on('error', () => {})
    serve(socket)
      .catch(onFailure)
      .finally(() => socket.destroy())
  })
  await once(server.listen(socketPath), 'listening')
  return {
    async close() {
      const closed = new Promise((resolve) => server.close(resolve))
      for (const socket of sockets) socket.destroy()
      await closed
    },
  }
}
