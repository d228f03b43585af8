import { McpRuntimeState } from '@quillstead/agent-protocol/local_runtime'
import { errorTrace } from '../error-trace.ts'
import type { DeviceLog } from '../surroundings.ts'
import type { ServerConnection } from './server-connection.ts'
import { ServerFailure, type ServerFailureCode } from './server-failure.ts'
import type { ServerStore, ToolServer } from './server-store.ts'

/** Keeps the enabled servers connected. What they say goes into the store. */
export interface ToolServers {
  /** Called when the device is ready, and again when programs are found elsewhere. */
  begin(searchPath: string): void
  status(server: ToolServer): ServerStatus
  /** Resolves once the server has said what it has. Fails with a `ServerFailure`. */
  connect(server: ToolServer): Promise<void>
  /** Asks it anew for what it has, and connects if need be. */
  check(server: ToolServer): Promise<void>
  /** Answers as the server does, unchecked. */
  call(server: ToolServer, tool: string, args: object, signal: AbortSignal): Promise<Record<string, unknown>>
  /** For a server that is off, gone, or reached in another way now. */
  disconnect(instanceId: string): Promise<void>
  close(): Promise<void>
}

export interface ServerStatus {
  state: McpRuntimeState
  isConnected: boolean
  failure: ServerFailure | null
}

const MAX_STARTS_AT_ONCE = 4
const PAUSES_MS = [1000, 2000, 4000, 8000, 16_000]
/** One that has held for so long begins anew with short pauses. */
const STEADY_MS = 60_000
/** Other tools are often announced one by one. */
const NEWS_MS = 500

/** What time may mend without the user. */
const PASSING: ReadonlySet<ServerFailureCode> = new Set([
  'connection_lost',
  'server_ended',
  'server_silent',
  'server_unreachable',
  'external_runtime_unavailable',
])

/** Behind an address nobody tells when the server goes. */
const UNREACHED: ReadonlySet<ServerFailureCode> = new Set(['server_unreachable', 'external_runtime_unavailable'])

export function createToolServers(store: ServerStore, log: DeviceLog): ToolServers {
  const links = new Map<string, Link>()
  let searchPath: string | null = null
  let isClosed = false

  function linkTo(server: ToolServer): Link {
    let link = links.get(server.instanceId)
    if (!link) {
      link = { instanceId: server.instanceId, ended: new AbortController(), opened: null, failure: null, attempts: 0 }
      links.set(server.instanceId, link)
    }
    return link
  }

  function open({ instanceId }: ToolServer): Promise<ServerConnection> {
    // It may have been switched off since somebody wanted it.
    const server = store.list().find((candidate) => candidate.instanceId === instanceId)
    if (isClosed || !server?.isEnabled) return Promise.reject(new ServerFailure('connection_lost'))
    const link = linkTo(server)
    return (link.connection ??= establish(server, link))
  }

  async function establish({ instanceId, configuration }: ToolServer, link: Link): Promise<ServerConnection> {
    clearTimeout(link.retry)
    const { signal } = link.ended
    // Most people have no server, and need none of this.
    const { connectServer } = await import('./server-connection.ts')
    let connection: ServerConnection | undefined
    try {
      if (!configuration) throw new ServerFailure('configuration_unreadable')
      connection = await connectServer({
        configuration,
        searchPath: searchPath ?? '',
        signal,
        onLost: (failure) => link.opened !== null && lose(link, failure),
        onOtherTools: () => (link.news ??= setTimeout(readNews, NEWS_MS, link).unref()),
      })
      const inventory = await connection.look(signal)
      link.opened = Date.now()
      link.failure = null
      store.observe(instanceId, { inventory, triedAt: link.opened, connectedAt: link.opened })
      return connection
    } catch (error) {
      await connection?.close()
      signal.throwIfAborted()
      const failure = error instanceof ServerFailure ? error : new ServerFailure('not_a_tool_server')
      lose(link, failure)
      throw failure
    }
  }

  function lose(link: Link, failure: ServerFailure): void {
    if (links.get(link.instanceId) !== link) return
    if (link.opened !== null && Date.now() - link.opened > STEADY_MS) link.attempts = 0
    Object.assign(link, { connection: undefined, opened: null, failure })
    store.observe(link.instanceId, { triedAt: Date.now() })
    const pause = PAUSES_MS[link.attempts]
    if (pause === undefined || !PASSING.has(failure.code)) return
    link.attempts += 1
    link.retry = setTimeout(() => void tryToOpen(link.instanceId), pause).unref()
  }

  /** What goes wrong is kept with the link. */
  async function tryToOpen(instanceId: string): Promise<void> {
    const server = store.list().find((candidate) => candidate.instanceId === instanceId)
    if (!server?.isEnabled || isClosed) return
    await open(server).catch(() => {})
  }

  function readNews(link: Link): void {
    delete link.news
    link.connection
      ?.then((connection) => connection.look(link.ended.signal))
      .then((inventory) => store.observe(link.instanceId, { inventory }))
      .catch((error: unknown) => {
        if (!link.ended.signal.aborted) log.warn('tool_server_not_read', errorTrace(error))
      })
  }

  async function disconnect(instanceId: string): Promise<void> {
    const link = links.get(instanceId)
    if (!link) return
    links.delete(instanceId)
    clearTimeout(link.retry)
    clearTimeout(link.news)
    link.ended.abort()
    const connection = await link.connection?.catch(() => null)
    await connection?.close()
  }

  async function openAll(): Promise<void> {
    const waiting = store.list().map(({ instanceId }) => instanceId)
    const openNext = async () => {
      for (let next = waiting.shift(); next !== undefined; next = waiting.shift()) await tryToOpen(next)
    }
    await Promise.all(Array.from({ length: MAX_STARTS_AT_ONCE }, openNext))
  }

  return {
    begin(path) {
      const isFirst = searchPath === null
      searchPath = path
      if (isFirst) void openAll()
    },

    status({ instanceId, isEnabled, inventory }) {
      const link = links.get(instanceId)
      const isConnected = link !== undefined && link.opened !== null
      const failure = link?.failure ?? null
      return { state: stateOf(isEnabled, isConnected, inventory.tools.length, failure), isConnected, failure }
    },

    async connect(server) {
      await open(server)
    },

    async check(server) {
      const wasOpen = links.get(server.instanceId)?.opened != null
      const connection = await open(server)
      if (!wasOpen) return
      try {
        const inventory = await connection.look(linkTo(server).ended.signal)
        store.observe(server.instanceId, { inventory, triedAt: Date.now() })
      } catch (error) {
        if (!(error instanceof ServerFailure)) throw error
        await disconnect(server.instanceId)
        await open(server)
      }
    },

    async call(server, tool, args, signal) {
      const connection = await unlessAborted(open(server), signal)
      const link = links.get(server.instanceId)
      try {
        return await connection.call(tool, args, signal)
      } catch (error) {
        if (!(error instanceof ServerFailure)) throw error
        if (link?.opened != null && UNREACHED.has(error.code)) {
          lose(link, error)
          await connection.close()
        }
        // A server that was started anew doesn't know this connection any more, and has done nothing.
        if (error.code !== 'not_a_tool_server') throw error
        if (link && links.get(server.instanceId) === link) await disconnect(server.instanceId)
        return (await unlessAborted(open(server), signal)).call(tool, args, signal)
      }
    },

    disconnect,

    async close() {
      isClosed = true
      await Promise.all([...links.keys()].map(disconnect))
    },
  }
}

interface Link {
  instanceId: string
  ended: AbortController
  /** While one is there, or on its way. */
  connection?: Promise<ServerConnection>
  /** Since when it is there. */
  opened: number | null
  /** Of the last attempt. */
  failure: ServerFailure | null
  attempts: number
  retry?: NodeJS.Timeout
  news?: NodeJS.Timeout
}

function stateOf(
  isEnabled: boolean,
  isConnected: boolean,
  toolCount: number,
  failure: ServerFailure | null,
): McpRuntimeState {
  if (!isEnabled) return McpRuntimeState.DISABLED
  if (isConnected) return toolCount > 0 ? McpRuntimeState.READY : McpRuntimeState.CONNECTED_EMPTY
  if (!failure) return McpRuntimeState.NOT_STARTED
  return failure.code === 'sign_in_required' ? McpRuntimeState.AWAITING_AUTHORIZATION : McpRuntimeState.FAILED
}

async function unlessAborted<Value>(promise: Promise<Value>, signal: AbortSignal): Promise<Value> {
  const aborted = Promise.withResolvers<never>()
  const abort = () => aborted.reject(signal.reason as Error)
  signal.addEventListener('abort', abort)
  if (signal.aborted) abort()
  try {
    return await Promise.race([promise, aborted.promise])
  } finally {
    signal.removeEventListener('abort', abort)
  }
}
