/*
 * Checks which error text a failed fetch carries, both before an answer arrives and in the middle
 * of its body, and that an abort reason comes through untouched. `withServer` listens on a port
 * that the system picks, hands its address to the test and closes afterwards.
 */
import { once } from 'node:events'
import { createServer, type AddressInfo, type Socket } from 'node:net'
import { expect, test } from 'vitest'
import { fetchWithKnownFailures } from './network.ts'

/** A server that answers each connection's first bytes in its own way; it is gone when `use` ends. */
async function withServer(answer: (socket: Socket) => void, use: (url: string) => Promise<void>): Promise<void> {
  const server = createServer((socket) => {
    // Without a listener, an error on the socket would be thrown and end the test run.
    socket.on('error', () => {})
    socket.once('data', () => answer(socket))
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  await use(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`)
  server.close()
}

test('failures carry the texts that callers know', async () => {
  let closedUrl = ''
  await withServer(
    (socket) => socket.resetAndDestroy(),
    async (url) => {
      closedUrl = url
      await expect(fetchWithKnownFailures(url)).rejects.toThrow(/^connection reset$/)
    },
  )
  // Nobody listens on this port any more, so the connection is refused instead of reset.
  await expect(fetchWithKnownFailures(closedUrl)).rejects.toThrow(/^net::ERR_CONNECTION_REFUSED$/)
  await expect(fetchWithKnownFailures('http://no-such-host.invalid/')).rejects.toThrow(/^failed to connect$/)
})

test('a connection lost within the answer tells so too', async () => {
  await withServer(
    (socket) => {
      // Only 3 of the 100 promised bytes arrive: fetch succeeds, and the failure shows when the
      // body is read.
      socket.write('HTTP/1.1 200 OK\r\ncontent-length: 100\r\n\r\nabc')
      setTimeout(() => socket.resetAndDestroy(), 20)
    },
    async (url) => {
      const response = await fetchWithKnownFailures(url)
      expect([response.status, response.url]).toEqual([200, url])
      await expect(response.arrayBuffer()).rejects.toThrow(/^connection reset$/)
    },
  )
})

test("the caller's own reason to stop passes unchanged", async () => {
  const reason = new Error('enough')
  await withServer(
    () => {},
    async (url) => {
      const stop = new AbortController()
      const hanging = fetchWithKnownFailures(url, { signal: stop.signal })
      stop.abort(reason)
      // `toBe` asks for the same object; a new error with the same text would not do.
      await expect(hanging).rejects.toBe(reason)
    },
  )
})
