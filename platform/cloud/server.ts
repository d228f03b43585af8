import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'
import { listenOnLoopback } from '../loopback.ts'
import type { ForceFailure } from './forced-failures.ts'
import type { Service, ServiceOptions } from './service.ts'
import type { Store } from './store.ts'

/** Stands in for the product's cloud on a single computer, so that nobody needs an account anywhere else. */
export interface Cloud {
  readonly port: number
  /** Settles when everything behind the listener stands. */
  readonly ready: Promise<void>
  /** These two once it is ready. */
  readonly store: Store
  readonly fail: ForceFailure
  /** The port is free again afterwards. */
  close(): Promise<void>
}

export interface CloudOptions extends ServiceOptions {
  /** Of the system's choice without one. */
  port?: number
}

/**
 * To load the service holds up the process for a tenth of a second, in which no page gets its files. Without a request
 * that happens only when the first page stands.
 */
const UNASKED_START_MS = 2000

/** Answers as soon as the port is open. All else is loaded later; requests that come sooner wait for it. */
export async function createCloud({ port = 0, ...options }: CloudOptions): Promise<Cloud> {
  // An import would read every member of the module, also those that load the platform's HTTP client.
  const { createServer } = process.getBuiltinModule('node:http')
  let service: Service | null = null
  let starting: Promise<Service> | null = null

  async function start(): Promise<Service> {
    try {
      const { startService } = await import('./service.ts')
      return (service = await startService(options))
    } catch (error) {
      options.log.error('[cloud] the service cannot be started', error)
      // The next request tries again.
      starting = null
      throw error
    }
  }
  const started = () => (starting ??= start())

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      const { app } = await started()
      app.routing(request, response)
    } catch {
      if (!response.headersSent) response.writeHead(503)
      response.end()
    }
  }

  const server = createServer((request, response) => void answer(request, response))
  // Whoever opens more must not use up the files of the whole process.
  server.maxConnections = 250
  // They are no longer the server's own, and would keep it from closing.
  const upgraded = new Set<Duplex>()
  server.on('upgrade', (request, socket: Duplex, head) => {
    upgraded.add(socket)
    socket.on('error', () => socket.destroy())
    socket.on('close', () => upgraded.delete(socket))
    started()
      .then(({ upgrade }) => upgrade(request, socket, head))
      .catch(() => socket.destroy())
  })
  const openedPort = await listenOnLoopback(server, port)
  server.on('error', (error) => options.log.error('[cloud] a connection has failed', error))
  const prompt = setTimeout(() => void started().catch(() => {}), UNASKED_START_MS)

  function running(): Service {
    if (!service) throw new Error('The cloud service is not ready yet')
    return service
  }

  return {
    port: openedPort,
    get ready() {
      return started().then(() => {})
    },
    get store() {
      return running().store
    },
    get fail() {
      return running().fail
    },
    async close() {
      clearTimeout(prompt)
      const closed = new Promise((resolve) => server.close(resolve))
      server.closeAllConnections()
      for (const socket of upgraded) socket.destroy()
      await closed
      const last = await starting?.catch(() => null)
      starting = null
      await last?.close()
    },
  }
}
