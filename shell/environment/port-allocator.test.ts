/*
 * Runs the port allocator against real loopback sockets and a registry file in a fresh temporary
 * folder for each test. Services ask for ports, and the tests compare the answers with what the
 * file then holds. Listeners opened through the shared list stay bound until the clean-up, which
 * closes them before it removes the folder.
 */
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { type AddressInfo, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createPortAllocator } from './port-allocator.ts'

let folder: string
let registryPath: string
const servers: Server[] = []

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'port-allocator-'))
  // The "runtime" folder isn't made here, so the first save has to cope with its absence.
  registryPath = path.join(folder, 'runtime', 'ports.json')
})
afterEach(async () => {
  // Taking the servers out of the list keeps the next clean-up from closing them a second time.
  await Promise.all(servers.splice(0).map((server) => new Promise((resolve) => server.close(resolve))))
  await rm(folder, { recursive: true, force: true })
})

/**
 * Each call starts with an empty memory, so a port that a second allocator knows can only have
 * come from the file.
 */
const allocator = (env: NodeJS.ProcessEnv = {}) => createPortAllocator({ namespace: 'test', registryPath, env })
const recorded = async () => JSON.parse(await readFile(registryPath, 'utf8')).ports

/**
 * Port 0 lets the system choose; the listener stays open so that the allocator finds the port
 * taken.
 */
async function occupy(port = 0): Promise<number> {
  const server = createServer()
  servers.push(server)
  await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve))
  return (server.address() as AddressInfo).port
}

it('gives a service its port again, and a new one when that is taken', async () => {
  const port = await allocator().allocate(' web ')
  expect(await allocator().allocate('web')).toBe(port)
  expect(await recorded()).toEqual({ web: port })
  if (process.platform !== 'win32') expect((await stat(registryPath)).mode & 0o777).toBe(0o600)

  await occupy(port)
  const next = await allocator().allocate('web')
  expect(next).not.toBe(port)
  expect(await recorded()).toEqual({ web: next })
})

it('never gives two services one port, though neither has bound it yet', async () => {
  const { allocate, snapshot } = allocator()
  const free = await allocate('first')
  // Nothing listens on this port, so a trial bind would succeed; only the allocator's record of
  // owners keeps the second and third service off it.
  const ports = await Promise.all([
    allocate('first'),
    allocate('second', { preferredPort: free }),
    allocate('third', { preferredPort: free }),
  ])
  expect(ports[0]).toBe(free)
  expect(new Set(ports).size).toBe(3)
  expect(await recorded()).toEqual(snapshot().ports)
})

it('takes a configured port while it is free, the variable before the preference', async () => {
  // Opened and closed again merely to learn a port number that is free at the moment.
  const server = createServer()
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const free = (server.address() as AddressInfo).port
  await new Promise((resolve) => server.close(resolve))

  const busy = await occupy()
  const { allocate } = allocator({ WEB_PORT: String(free), BUSY_PORT: String(busy), BAD_PORT: '70000' })
  expect(await allocate('web', { envName: 'WEB_PORT', preferredPort: busy })).toBe(free)
  // A valid but busy port falls back to one the system chooses, whereas a malformed one is an
  // error.
  expect(await allocate('busy', { envName: 'BUSY_PORT' })).not.toBe(busy)
  await expect(allocate('bad', { envName: 'BAD_PORT' })).rejects.toThrow(
    'BAD_PORT must be a TCP port between 1 and 65535',
  )
  // UNSET is missing from the environment, so the preference is examined and the message names it
  // instead of the variable.
  await expect(allocate('bad', { envName: 'UNSET', preferredPort: 0.5 })).rejects.toThrow('preferredPort must be')
})

it('forgets a port, and ignores a registry of another namespace', async () => {
  const { allocate, release } = allocator()
  await allocate('web')
  // The calls run one after another: the second finds the key gone, and a blank key matches
  // nothing rather than throwing as it does in allocate.
  expect([await release(' web '), await release('web'), await release(' ')]).toEqual([true, false, false])
  expect(await recorded()).toEqual({})

  await writeFile(registryPath, JSON.stringify({ namespace: 'other', ports: { web: 4000 } }))
  expect(await allocator().release('web')).toBe(false)
  // Broken JSON is reported, not treated as an empty registry, so allocation stops before anything
  // is written over it.
  await writeFile(registryPath, '{"namespace"')
  await expect(allocator().allocate('web')).rejects.toThrow(SyntaxError)
})
