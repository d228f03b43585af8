import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { chmod, mkdtemp, rm, rmdir } from 'node:fs/promises'
import type { createServer as createNetServer, Server, Socket } from 'node:net'
import path from 'node:path'
import { errorFrame, readFrame, resultFrame } from './broker-frames.ts'
import { ModelConnectionError } from './model-connection-error.ts'

/** Where programs of the same user on this computer reach the broker. */
export interface BrokerEndpoint {
  address: BrokerAddress
  /** Ends all connections too. */
  close(): Promise<void>
}

export type BrokerAddress = { socketPath: string } | { pipePath: string }

export interface BrokerEndpointOptions {
  createServer: typeof createNetServer
  /** Each connection carries one request. */
  answer(request: unknown): Promise<unknown>
  /** For the folder of the socket, unless that makes its path too long. */
  temporaryRoot: string
  logger: Pick<Console, 'debug'>
}

/** The shortest limit is that of macOS: 104 bytes, with the one that ends the path. */
const MAX_SOCKET_PATH_BYTES = 100

/** How long a connection may be silent before its request and after the reply. */
const MAX_SILENCE_MS = 10_000

export async function openBrokerEndpoint({
  createServer,
  answer,
  temporaryRoot,
  logger,
}: BrokerEndpointOptions): Promise<BrokerEndpoint> {
  const isPipe = process.platform === 'win32'
  const listenPath = isPipe ? newPipePath() : await newSocketPath([temporaryRoot, '/tmp'])
  const sockets = new Set<Socket>()
  const server = createServer((socket) => {
    sockets.add(socket)
    socket.once('close', () => sockets.delete(socket))
    socket.on('error', (error) => {
      const code = codeOf(error, 'SOCKET_ERROR')
      logger.debug('[model-credential-broker] client socket closed with error', { code })
    })
    void serveConnection(socket, answer)
  })

  async function cleanUp(occasion: 'failed_start' | 'stop'): Promise<void> {
    for (const socket of sockets) socket.destroy()
    const tryTo = (stage: string, step: Promise<unknown>) =>
      step.catch((error: unknown) => logDegradedCleanup(logger, `${occasion}_${stage}`, error))
    await tryTo('server_close', closeServer(server))
    if (isPipe) return
    await tryTo('socket_unlink', rm(listenPath, { force: true }))
    await tryTo('directory_remove', rmdir(path.dirname(listenPath)))
  }

  try {
    server.listen({ path: listenPath, exclusive: true, readableAll: false, writableAll: false })
    await once(server, 'listening')
    if (!isPipe) await chmod(listenPath, 0o600)
  } catch (error) {
    await cleanUp('failed_start')
    throw error
  }
  server.on('error', (error) => {
    logger.debug('[model-credential-broker] connection refused', { code: codeOf(error, 'SOCKET_ERROR') })
  })
  return {
    address: isPipe ? { pipePath: listenPath } : { socketPath: listenPath },
    close: () => cleanUp('stop'),
  }
}

export function logDegradedCleanup(logger: Pick<Console, 'debug'>, stage: string, error: unknown): void {
  const code = codeOf(error, 'CREDENTIAL_BROKER_CLEANUP_FAILED')
  logger.debug('[model-credential-broker] degraded cleanup', { stage, code })
}

export function codeOf(error: unknown, fallback: string): string {
  return String((error as { code?: unknown } | null)?.code ?? fallback)
}

async function serveConnection(socket: Socket, answer: BrokerEndpointOptions['answer']): Promise<void> {
  socket.setTimeout(MAX_SILENCE_MS, () => socket.destroy())
  const reply = await replyTo(socket, answer)
  if (socket.destroyed) return
  socket.setTimeout(MAX_SILENCE_MS)
  socket.end(reply)
  // Whatever else the client sends is dropped, so that the connection can end.
  socket.resume()
}

async function replyTo(socket: Socket, answer: BrokerEndpointOptions['answer']): Promise<Buffer> {
  try {
    const request = await readFrame(socket)
    // The answer may wait for the device.
    socket.setTimeout(0)
    return resultFrame(await answer(request))
  } catch (error) {
    return errorFrame(error)
  }
}

function newPipePath(): string {
  return String.raw`\\.\pipe\quillstead-model-credential-${process.pid}-${randomBytes(8).toString('hex')}`
}

/** In a new folder that only the user may enter, so nobody can have put anything there. */
async function newSocketPath(roots: string[]): Promise<string> {
  let cause: unknown
  for (const root of new Set(roots.filter((root) => root.trim()).map((root) => path.resolve(root.trim())))) {
    const prefix = path.join(root, 'quillstead-cb-')
    if (Buffer.byteLength(path.join(`${prefix}XXXXXX`, 'b.sock')) > MAX_SOCKET_PATH_BYTES) continue
    try {
      return path.join(await mkdtemp(prefix), 'b.sock')
    } catch (error) {
      cause = error
    }
  }
  const refusal = new ModelConnectionError(
    'CREDENTIAL_BROKER_ENDPOINT_UNAVAILABLE',
    'No secure short filesystem path is available for the model credential broker',
  )
  throw Object.assign(refusal, { cause })
}

async function closeServer(server: Server): Promise<void> {
  if (server.listening) await new Promise((resolve) => server.close(resolve))
}
