import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { sizedHeaders, type EngineAnswer } from './engine-answers.ts'

/**
 * Hands large answers to the engine over a connection of their own. On the debugging pipe a MiB takes 25 ms, during
 * which no page gets an answer from the shell. Only this process and the engine know the addresses, and not for long.
 */
export interface BodyServer {
  /** Host and port. */
  readonly endpoint: string
  offer(answer: EngineAnswer): string
  /** Ends the offer at this address, if there is one, and gives it back. */
  take(url: string): EngineAnswer | undefined
  close(): void
}

export async function openBodyServer(): Promise<BodyServer> {
  // An import would read every member of the module, also those that load the platform's HTTP client: 40 ms of a start.
  const { createServer } = process.getBuiltinModule('node:http')
  const offers = new Map<string, EngineAnswer>()
  const server = createServer((request, response) => serve(offers.get(request.url!.slice(1)), request, response))
  // A connection that the engine leaves unread would for ever keep one of the few that it opens.
  server.timeout = OFFER_LIFETIME_MS
  server.unref()
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', resolve)
  })
  const endpoint = `127.0.0.1:${(server.address() as AddressInfo).port}`
  const root = `http://${endpoint}/`

  return {
    endpoint,
    offer(answer) {
      const secret = randomUUID()
      offers.set(secret, answer)
      setTimeout(() => offers.delete(secret), OFFER_LIFETIME_MS).unref()
      return root + secret
    },
    take(url) {
      const answer = offers.get(url.replace(root, ''))
      offers.delete(url.replace(root, ''))
      return answer
    },
    close() {
      offers.clear()
      server.close()
      server.closeAllConnections()
    },
  }
}

const OFFER_LIFETIME_MS = 60_000
const NOT_KEPT = { name: 'cache-control', value: 'no-store' }

function serve(answer: EngineAnswer | undefined, request: IncomingMessage, response: ServerResponse): void {
  request.resume()
  if (!answer) return void response.writeHead(404).end()
  // The engine would keep it under an address that never comes again.
  const headers = [...sizedHeaders(answer).filter(({ name }) => name !== 'cache-control'), NOT_KEPT]
  response.writeHead(answer.status, headers.flatMap(({ name, value }) => [name, value])).end(answer.body)
}
