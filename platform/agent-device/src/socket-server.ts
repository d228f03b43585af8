import { createServer, type ServerHttp2Session } from 'node:http2'
import type { ConnectRouter } from '@connectrpc/connect'
import { connectNodeAdapter } from '@connectrpc/connect-node'

export interface SocketServer {
  /** Ends all calls. */
  close(): Promise<void>
}

/** Serves the routes on a Unix socket, or on a named pipe of Windows. */
export async function serveOnSocket(socketPath: string, routes: (router: ConnectRouter) => void): Promise<SocketServer> {
  const sessions = new Set<ServerHttp2Session>()
  // Compressing costs more than it saves when both ends share a machine.
  const server = createServer(connectNodeAdapter({ routes, acceptCompression: [] }))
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
