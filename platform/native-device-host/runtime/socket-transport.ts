import { connect } from 'node:net'
import type { Transport } from '@connectrpc/connect'
import { createGrpcTransport, Http2SessionManager } from '@connectrpc/connect-node'
import { SESSION_OPTIONS } from '@quillstead/agent-device/wire/session-options'

export interface SocketTransport {
  transport: Transport
  /** Ends the connection and all calls on it. */
  close(): void
}

/** The way to a device that listens on a Unix socket, or on a named pipe of Windows. */
export function createSocketTransport(socketPath: string): SocketTransport {
  const baseUrl = 'http://device'
  const sessionManager = new Http2SessionManager(
    baseUrl,
    {},
    {
      ...SESSION_OPTIONS,
      createConnection: () => connect(socketPath),
    },
  )
  return {
    transport: createGrpcTransport({ baseUrl, sessionManager, acceptCompression: [] }),
    close: () => sessionManager.abort(),
  }
}
