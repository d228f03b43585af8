import { readFile } from 'node:fs/promises'
import { type AddressInfo, createServer } from 'node:net'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { isJsonObject } from '@quillstead/types/json-object'
import { replaceCacheFile } from './cache-file.ts'

export interface PortAllocatorOptions {
  /** Ports of another namespace's registry file are ignored. */
  namespace: string
  registryPath: string
  env?: NodeJS.ProcessEnv
}

export interface PortRequest {
  /** The environment variable that may name the port. */
  envName?: string
  /** Used unless that variable is set. */
  preferredPort?: number
}

export interface PortAllocator {
  /**
   * A loopback port for a named service, the same as on earlier runs while it is free. It isn't held: another process
   * may take it before the caller does.
   */
  allocate(key: string, request?: PortRequest): Promise<number>
  /** Forgets the port of a key; false when it has none. */
  release(key: string): Promise<boolean>
  snapshot(): { namespace: string; ports: Record<string, number>; registryPath: string }
}

export function createPortAllocator({
  namespace,
  registryPath,
  env = process.env,
}: PortAllocatorOptions): PortAllocator {
  if (!namespace) throw new Error('createPortAllocator requires namespace')
  if (!registryPath) throw new Error('createPortAllocator requires registryPath')
  const ports = new Map<string, number>()
  let lastTurn: Promise<unknown> = Promise.resolve()

  /** One change at a time, each written before the next begins; a failed one doesn't stop those behind it. */
  function inTurn<T>(change: () => Promise<T>): Promise<T> {
    const turn = lastTurn.then(change)
    lastTurn = turn.catch(() => {})
    return turn
  }

  async function load(): Promise<void> {
    if (ports.size > 0) return
    for (const [key, port] of await readRegistry(registryPath, namespace)) ports.set(key, port)
  }

  async function save(): Promise<void> {
    const record = { namespace, updatedAt: new Date().toISOString(), ports: sortedPorts() }
    await replaceCacheFile(registryPath, `${JSON.stringify(record, null, 2)}\n`)
  }

  function sortedPorts(): Record<string, number> {
    return Object.fromEntries([...ports].toSorted(([a], [b]) => a.localeCompare(b)))
  }

  /** Services that were given a port may not have bound it yet. */
  function belongsToAnother(port: number, key: string): boolean {
    return ports.entries().some(([owner, taken]) => taken === port && owner !== key)
  }

  async function isFreeFor(key: string, port: number | undefined): Promise<boolean> {
    return port !== undefined && !belongsToAnother(port, key) && (await canBind(port))
  }

  async function choosePort(key: string, request: PortRequest): Promise<number> {
    const configured = configuredPort(env, request)
    if (configured !== undefined && (await isFreeFor(key, configured))) return configured
    let port = await listenOnce(0)
    while (belongsToAnother(port, key)) port = await listenOnce(0)
    return port
  }

  return {
    allocate(key, request = {}) {
      return inTurn(async () => {
        const name = key.trim()
        if (!name) throw new Error('Port allocation key is required')
        await load()
        const remembered = ports.get(name)
        if (remembered !== undefined && (await isFreeFor(name, remembered))) return remembered
        const port = await choosePort(name, request)
        ports.set(name, port)
        await save()
        return port
      })
    },
    release(key) {
      return inTurn(async () => {
        await load()
        if (!ports.delete(key.trim())) return false
        await save()
        return true
      })
    },
    snapshot: () => ({ namespace, ports: sortedPorts(), registryPath }),
  }
}

async function readRegistry(registryPath: string, namespace: string): Promise<[string, number][]> {
  let text: string
  try {
    text = await readFile(registryPath, 'utf8')
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return []
    throw error
  }
  const record: unknown = JSON.parse(text)
  if (!isJsonObject(record) || record.namespace !== namespace || !isJsonObject(record.ports)) return []
  return Object.entries(record.ports).filter((entry): entry is [string, number] => isPort(entry[1]))
}

function configuredPort(env: NodeJS.ProcessEnv, { envName, preferredPort }: PortRequest): number | undefined {
  const fromEnvironment = envName === undefined ? undefined : env[envName]
  if (fromEnvironment === undefined && preferredPort === undefined) return undefined
  const port = Number(fromEnvironment ?? preferredPort)
  if (isPort(port)) return port
  const source = fromEnvironment === undefined ? 'preferredPort' : envName
  throw new Error(`${source} must be a TCP port between 1 and 65535`)
}

async function canBind(port: number): Promise<boolean> {
  return listenOnce(port).then(
    () => true,
    () => false,
  )
}

/** Opens a listener and closes it again; answers its port. 0 lets the system choose. */
async function listenOnce(port: number): Promise<number> {
  const { promise, resolve, reject } = Promise.withResolvers<number>()
  const server = createServer()
  server.once('error', reject)
  server.listen({ port, host: '127.0.0.1', exclusive: true }, () => {
    const { port: bound } = server.address() as AddressInfo
    server.close(() => resolve(bound))
  })
  return promise
}

function isPort(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 1 && Number(value) <= 65535
}
