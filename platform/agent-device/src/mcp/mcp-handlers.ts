import {
  type McpCreateRequest,
  type McpCredentials,
  McpCredentialVaultState,
  McpOrigin,
  McpTransportKind,
} from '@quillstead/agent-protocol/local_runtime'
import { DeviceFailure } from '../failure.ts'
import type { DeviceHandlers } from '../handlers.ts'
import { isOnThisComputer } from './addresses.ts'
import { ServerFailure } from './server-failure.ts'
import { hasCredentials, type ServerConfiguration, type ServerStore, type ToolServer } from './server-store.ts'
import type { ToolServers } from './tool-servers.ts'

/** The application gives up after 35 seconds. */
const MAX_WAIT_MS = 25_000
/** What pages can watch. */
const NAME = /^[\w.-]{1,96}$/

/** The user's tool servers, as pages list and change them. */
export function mcpHandlers(store: ServerStore, servers: ToolServers): DeviceHandlers {
  function messageOf(server: ToolServer) {
    const { configuration, allowedTools, inventory, owner } = server
    const { state, isConnected, failure } = servers.status(server)
    return {
      name: server.name,
      ...transportOf(configuration),
      authorizationKind: server.authorizationKind,
      origin: server.origin,
      ownerType: owner.type,
      ownerId: owner.id,
      ownerVersion: owner.version,
      enabled: server.isEnabled,
      toolFilterConfigured: allowedTools !== null,
      enabledTools: [...(allowedTools ?? [])],
      connected: isConnected,
      runtimeState: state,
      discoveredToolCount: inventory.tools.length,
      lastErrorCode: failure?.code ?? '',
      lastError: failure?.message ?? '',
      lastErrorDetail: failure?.detail ?? '',
      environmentKeys: Object.keys(configuration?.environment ?? {}),
      revision: BigInt(server.revision),
      credentialRevision: BigInt(server.credentialRevision),
      credentialVaultState: vaultStateOf(configuration),
      authorizationConfigured: Boolean(configuration?.token),
    }
  }

  function snapshotOf(server: ToolServer) {
    const { inventory, inventoryRevision, snapshotRevision, triedAt, connectedAt } = server
    const { state, isConnected, failure } = servers.status(server)
    return {
      server: messageOf(server),
      instanceId: server.instanceId,
      snapshotRevision: BigInt(snapshotRevision),
      inventoryRevision: BigInt(inventoryRevision),
      transportRevision: 1n,
      observationRevision: BigInt(snapshotRevision),
      tools: toolsOf(server),
      ...(triedAt !== null && { lastProbeAtUnixMs: BigInt(triedAt) }),
      ...(connectedAt !== null && { lastSuccessAtUnixMs: BigInt(connectedAt) }),
      ...((isConnected || failure) && { probeState: state }),
      ...(inventoryRevision > 0 && { promptCount: inventory.promptCount, resourceCount: inventory.resourceCount }),
    }
  }

  /** Answers why the server can't be used; null when it can, or may still come to that. */
  async function connect(server: ToolServer, isToLookAgain = false): Promise<ServerFailure | null> {
    const attempt = isToLookAgain ? servers.check(server) : servers.connect(server)
    const patience = Promise.withResolvers<null>()
    const timer = setTimeout(patience.resolve, MAX_WAIT_MS, null)
    try {
      return await Promise.race([attempt.then(() => null, asFailure), patience.promise])
    } finally {
      clearTimeout(timer)
    }
  }

  return {
    mcpList: () => ({ servers: store.list().map(messageOf) }),

    async mcpCreate(request) {
      const server = newServerOf(request)
      const known = store.find(server.name)
      if (known) {
        if (isSame(known, server)) return { server: messageOf(known) }
        const details = { reason: 'name_taken' }
        throw new DeviceFailure('RUNTIME_CONFLICT', 'There is another connection of this name', { details })
      }
      const created = store.create(server)
      const failure = created.isEnabled ? await connect(created) : null
      const present = store.find(server.name)
      if (present?.instanceId !== created.instanceId) {
        throw new DeviceFailure('RESOURCE_NOT_FOUND', 'This connection has been removed')
      }
      // The program of a plug-in may start later.
      if (failure && created.origin === McpOrigin.CUSTOM) {
        store.remove(present.name, present.revision)
        await servers.disconnect(created.instanceId)
        throw new DeviceFailure('RUNTIME_PRECONDITION_FAILED', failure.message, { details: { reason: failure.code } })
      }
      return { server: messageOf(present) }
    },

    async mcpSetEnabled({ name, expectedRevision, enabled }) {
      const server = store.change(name, Number(expectedRevision), { isEnabled: enabled })
      if (enabled) await connect(server)
      else await servers.disconnect(server.instanceId)
      return { server: messageOf(store.require(name)) }
    },

    mcpSetTools({ name, expectedRevision, toolFilterConfigured, enabledTools }) {
      const allowedTools = toolFilterConfigured ? [...new Set(enabledTools)].toSorted() : null
      return { server: messageOf(store.change(name, Number(expectedRevision), { allowedTools })) }
    },

    async mcpSetCredentials({ name, expectedRevision, credentials }) {
      const given = credentialsOf(credentials)
      const { configuration } = store.require(name)
      if (configuration) requireSafeToken({ ...configuration, ...given })
      const server = store.change(name, Number(expectedRevision), { credentials: given })
      await servers.disconnect(server.instanceId)
      if (server.isEnabled) await connect(server)
      return { server: messageOf(store.require(name)) }
    },

    async mcpRemove({ name, expectedRevision }) {
      const { instanceId } = store.require(name)
      store.remove(name, Number(expectedRevision))
      await servers.disconnect(instanceId)
      return {}
    },

    async mcpProbe({ name }) {
      const asked = store.require(name)
      // What is wrong stands in the answer.
      if (asked.isEnabled) await connect(asked, true)
      const server = store.require(name)
      const { promptCount, resourceCount } = server.inventory
      return { server: messageOf(server), tools: toolsOf(server), promptCount, resourceCount }
    },

    mcpInspect: ({ name }) => snapshotOf(store.require(name)),

    mcpUpdateToolAccess({ name, instanceId, operationId, expectedRevision, expectedInventoryRevision, changes }) {
      const appliedRevision = store.changeAccess(name, {
        instanceId,
        operationId,
        expectedRevision: Number(expectedRevision),
        expectedInventoryRevision: Number(expectedInventoryRevision),
        changes,
      })
      return { operationId, appliedRevision: BigInt(appliedRevision), snapshot: snapshotOf(store.require(name)) }
    },

    async *watchMcpServer({ name }, { signal }) {
      const { instanceId } = store.require(name)
      for (let told = 0; !signal.aborted;) {
        const change = store.nextChange(signal)
        const server = store.require(name)
        if (server.instanceId !== instanceId) {
          throw new DeviceFailure('RESOURCE_NOT_FOUND', 'This connection has been replaced')
        }
        if (server.snapshotRevision > told) yield snapshotOf(server)
        told = server.snapshotRevision
        await change
      }
    },

    mcpReadComponent: refuseComponent,
    mcpMaterializeComponent: refuseComponent,
  }
}

function refuseComponent(): never {
  throw new DeviceFailure('RESOURCE_NOT_FOUND', 'There is no such component')
}

function asFailure(error: unknown): ServerFailure {
  return error instanceof ServerFailure ? error : new ServerFailure('connection_lost')
}

function toolsOf({ inventory }: ToolServer) {
  return inventory.tools.map(({ name, description }) => ({ name, description }))
}

function transportOf(configuration: ServerConfiguration | null) {
  if (!configuration) return {}
  const { transport } = configuration
  return 'url' in transport
    ? { transportKind: McpTransportKind.STREAMABLE_HTTP, streamableHttp: { url: transport.url } }
    : {
        transportKind: McpTransportKind.STDIO,
        stdio: { command: transport.command, arguments: [...transport.args] },
      }
}

function vaultStateOf(configuration: ServerConfiguration | null): McpCredentialVaultState {
  if (!configuration) return McpCredentialVaultState.CORRUPT
  return hasCredentials(configuration) ? McpCredentialVaultState.AVAILABLE : McpCredentialVaultState.NOT_CONFIGURED
}

function newServerOf(request: McpCreateRequest) {
  const { name, transport, authorizationKind, enabled, toolFilterConfigured, enabledTools, credentials } = request
  if (!NAME.test(name)) {
    throw invalid('A name has 1 to 96 letters, digits, dots, hyphens and underscores', 'name_unusable')
  }
  const configuration = { transport: wayOf(transport), ...credentialsOf(credentials) }
  requireSafeToken(configuration)
  return {
    name,
    authorizationKind,
    origin: request.origin || McpOrigin.CUSTOM,
    owner: { type: request.ownerType, id: request.ownerId, version: request.ownerVersion },
    isEnabled: enabled,
    allowedTools: toolFilterConfigured ? [...new Set(enabledTools)].toSorted() : null,
    configuration,
  }
}

function wayOf(transport: McpCreateRequest['transport']): ServerConfiguration['transport'] {
  if (transport.case === 'stdio') {
    const { command, arguments: args } = transport.value
    if (command.trim() === '' || [command, ...args].some((text) => text.includes('\0'))) {
      throw invalid('The command is missing')
    }
    return { command, args: [...args] }
  }
  const url = URL.parse(transport.value?.url ?? '')
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) {
    throw invalid('An address begins with https:// or http://, and has no user name in it', 'address_unusable')
  }
  return { url: url.href }
}

function credentialsOf(credentials: McpCredentials | undefined): Pick<ServerConfiguration, 'environment' | 'token'> {
  const textOf = (bytes: Uint8Array | undefined) => Buffer.from(bytes ?? []).toString()
  const environment = Object.fromEntries(
    (credentials?.environment ?? []).map((variable) => [variable.name, textOf(variable.value)]),
  )
  const pairs = Object.entries(environment)
  if (pairs.some(([name, value]) => !/^[^=\0]+$/.test(name) || value.includes('\0'))) {
    throw invalid('A variable of the environment has no usable name or value')
  }
  const token = textOf(credentials?.bearerToken) || textOf(credentials?.oauthAccessToken)
  if (/[^\x21-\x7e]/.test(token)) throw invalid('The token has blanks or other characters that no token has')
  return { environment, token }
}

/** On its way to others everybody could read it. */
function requireSafeToken({ transport, token }: ServerConfiguration): void {
  if (token === '' || !('url' in transport)) return
  if (transport.url.startsWith('https:') || isOnThisComputer(transport.url)) return
  throw invalid('A token is only sent to addresses that begin with https://')
}

function isSame(known: ToolServer, { configuration, origin, owner }: ReturnType<typeof newServerOf>): boolean {
  const textOf = (...values: unknown[]) => JSON.stringify(values)
  return textOf(known.configuration, known.origin, known.owner) === textOf(configuration, origin, owner)
}

/** With a reason, pages have words of their own for it. */
function invalid(message: string, reason?: string): DeviceFailure {
  return new DeviceFailure('INVALID_REQUEST', message, { details: reason && { reason } })
}
