import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { createConnection } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { openBodyServer, type BodyServer } from './body-server.ts'

let portFile = ''

beforeEach(async () => {
  const folder = await mkdtemp(join(tmpdir(), 'body-server-'))
  portFile = join(folder, 'port')
  return () => rm(folder, { recursive: true })
})

async function open(): Promise<BodyServer> {
  const server = await openBodyServer({ portFile, warn: () => {} })
  if (!server) throw new Error('No port was opened')
  onTestFinished(server.close)
  return server
}

const offer = (server: BodyServer, isKept = false) =>
  server.offer('name', { status: 200, headers: [], body: Buffer.from('body'), isKept })

/** What the engine makes of an address by its rules. */
function resolved(server: BodyServer, url: string): string {
  const [, host, endpoint] = server.engineSwitches.get('host-resolver-rules')!.split(' ')
  return url.replace(host!, endpoint!)
}
const portOf = (server: BodyServer) => Number(new URL(resolved(server, offer(server))).port)

it('comes back on the port of the last start, unless somebody else has that', async () => {
  const first = await open()
  const port = portOf(first)
  first.close()
  expect(portOf(await open())).toBe(port)

  const third = await open()
  expect(portOf(third)).not.toBe(port)
  expect(await (await fetch(resolved(third, offer(third)))).text()).toBe('body')
  expect(Number(await readFile(portFile, 'utf8'))).toBe(portOf(third))
})

it.each(['', 'none', '80', '70000', '-1'])('does without a remembered port that reads %j', async (text) => {
  await writeFile(portFile, text)
  expect(portOf(await open())).toBe(Number(await readFile(portFile, 'utf8')))
})

it.each([
  [false, 'no-store', 404],
  [true, 'max-age=31536000, immutable', 200],
])('lets the engine keep only what is meant for it: %s', async (isKept, caching, statusAfterwards) => {
  const server = await open()
  const url = offer(server, isKept)
  expect((await fetch(resolved(server, url))).headers.get('cache-control')).toBe(caching)
  server.take(url)
  expect((await fetch(resolved(server, url))).status).toBe(statusAfterwards)
})

it('turns away whoever would hold connections until the process has no files left', async () => {
  const port = portOf(await open())
  const sockets = Array.from({ length: 150 }, () => createConnection(port, '127.0.0.1').on('error', () => {}))
  onTestFinished(() => sockets.forEach((socket) => socket.destroy()))
  await vi.waitFor(() => expect(sockets.some((socket) => socket.closed)).toBe(true))
})
