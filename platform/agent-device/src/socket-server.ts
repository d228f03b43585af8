import { createServer, type ServerHttp2Session } from 'node:http2'
import { Code, ConnectError, type ConnectRouter, type Interceptor } from '@connectrpc/connect'
import { connectNodeAdapter } from '@connectrpc/connect-node'
import { SESSION_OPTIONS } from '../wire/session-options.ts'
import { isSameToken, TOKEN_HEADER } from '../wire/token.ts'

export interface SocketServerOptions {
  /** A Unix socket, or a named pipe of Windows. */
  socketPath: string
  /** Only who knows it gets an answer. */
  token: string
  routes(router: ConnectRouter): void
}

export interface SocketServer {
  /** Ends all calls. */
  close(): Promise<void>
}

export async function serveOnSocket({ socketPath, token, routes }: SocketServerOptions): Promise<SocketServer> {
  const sessions = new Set<ServerHttp2Session>()
  // Compressing costs more than it saves when both ends share a machine.
  const handler = connectNodeAdapter({ routes, interceptors: [requireToken(token)], acceptCompression: [] })
  const server = createServer(SESSION_OPTIONS, handler)
  server.on('session', (session) => {
    sessions.add(session)
    session.once('close', () => sessions.delete(session))
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(socketPath, resolve)
  })
  return {
    async close() {
      const closed = new Promise((resolve) => server.close(resolve))
      for (const session of sessions) session.destroy()
      await closed
    },
  }
}

function requireToken(token: string): Interceptor {
  return (next) => async (request) => {
    if (isSameToken(request.header.get(TOKEN_HEADER), token)) return next(request)
    throw new ConnectError('Unknown caller', Code.Unauthenticated)
  }
}
