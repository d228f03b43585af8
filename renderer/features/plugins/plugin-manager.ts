/*
 * Joins what the agent's tool servers, the canvas writer and the device providers report into one
 * list of plug-in states, and passes the user's changes back to them. A listing reads the three
 * sources side by side, derives a state per built-in definition, and then syncs the skills of
 * plug-ins in use before it answers. The dependencies are called through wrappers bound to the one
 * `assertOwner` given at creation. The only thing kept between calls is the outcome of skill
 * syncs, which lasts as long as the manager does.
 */
import type { CanvasWriterStatus } from '@quillstead/types/desktop-commands/application'
import type { DeviceToolProviderStatus } from '@quillstead/types/device-tools'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { messageOf } from '../../shell/diagnostics/thrown-values.ts'
import {
  builtinPluginDefinitions,
  type DeviceToolUpdateProgress,
  type getDeviceToolProviderStatus,
  type PluginConnection,
  type setDeviceToolProviderState,
  type updateDeviceToolProvider,
} from '../device-tools/index.ts'
import { canvasWriterMissing } from './canvas-writer.ts'
import { CANVAS_WRITER } from './connection-mode.ts'
import { testedCanvasWriter, testedProvider } from './connection-test.ts'
import type { McpClient } from './mcp/mcp-client.ts'
import type { McpServerConfig } from './mcp/mcp-create-request.ts'
import type { ConnectionTestResult, McpServerRecord, McpToolAccessChange } from './mcp/mcp-records.ts'
import type { McpWatcher } from './mcp/mcp-watch.ts'
import { type AssertOwner, silentOnceLeft, whileOwned } from './owned-calls.ts'
import { findConnection, managedElsewhere, switchPlugin } from './plugin-activation.ts'
import type { SyncPluginSkills } from './plugin-skills.ts'
import { derivePluginState } from './plugin-state.ts'
import type { CapabilityOperation, PluginState } from './records.ts'

export interface PluginManagerDependencies {
  mcp: McpClient
  getProviderStatus: typeof getDeviceToolProviderStatus
  setProviderState: typeof setDeviceToolProviderState
  updateProvider: typeof updateDeviceToolProvider
  getCanvasWriterStatus(): Promise<CanvasWriterStatus | null>
  syncSkills: SyncPluginSkills
  /** Has conversations offer what the agent may use of this device now. */
  refreshCapabilities(): Promise<void>
}

export type PluginManager = ReturnType<typeof createPluginManager>

/**
 * The built-in plug-ins of this device, and the user's tool servers. Everything is read anew each time: the agent and
 * the components are the ones who know.
 */
export function createPluginManager(assertOwner: AssertOwner, dependencies: PluginManagerDependencies) {
  // The client is wrapped by itself and then laid over the `mcp` of the wrapped dependencies. So
  // `switchPlugin`, which is handed `owned`, works through the same wrapped client as the methods
  // below.
  const mcp = whileOwned(dependencies.mcp, assertOwner)
  const owned = { ...whileOwned(dependencies, assertOwner), mcp }
  const logger = getLogger('QuillsteadCapabilityMarket')
  /** By plug-in and version, with what went wrong. Each succeeds once. */
  const reconciliations = new Map<string, Promise<string | undefined>>()

  // Failure becomes null, so an unreachable writer doesn't make the whole listing fail. Callers
  // can't tell that null from one the dependency answered itself: both mean that nothing is known.
  async function readCanvasWriter(): Promise<CanvasWriterStatus | null> {
    try {
      return await owned.getCanvasWriterStatus()
    } catch (error) {
      logger.warn('Canvas Writer runtime status is unavailable', { error })
      return null
    }
  }

  // Only a connection test passes `verifies`; a listing leaves it out. As with the canvas writer,
  // null means that the status couldn't be read.
  async function readProvider({ provider }: ProviderConnection, verifies?: { verifyAuthorization: true }) {
    const { providerId, tool } = provider
    try {
      return await owned.getProviderStatus({ tool, checkLatest: true, ...verifies })
    } catch (error) {
      logger.warn('Device Provider status is unavailable', { providerId, error })
      return null
    }
  }

  async function readProviders(): Promise<Map<string, DeviceToolProviderStatus>> {
    const connections = builtinPluginDefinitions.flatMap((plugin) => plugin.connections).filter(isProvider)
    // Connections may share a provider. Keyed by its id, it is asked once, by the last connection
    // that names it.
    const byProvider = new Map(connections.map((connection) => [connection.provider.providerId, connection]))
    const statuses = await Promise.all(
      [...byProvider].map(async ([providerId, connection]) => [providerId, await readProvider(connection)] as const),
    )
    // Providers without a status are left out instead of being stored as null, so that a lookup
    // gives undefined for "unknown".
    return new Map(statuses.flatMap(([providerId, status]) => (status ? [[providerId, status]] : [])))
  }

  /** Answers what went wrong. */
  function reconcileSkills({ name: pluginId, version, skills: skillNames }: PluginState): Promise<string | undefined> {
    const key = `${pluginId}@${version}`
    const known = reconciliations.get(key)
    // This may still be pending: two listings at the same time share one sync instead of importing
    // the same skills twice.
    if (known) return known
    // The stored promise resolves either way, to undefined for success or to the error's text. A
    // rejection would fail the `Promise.all` of the listing, and with it the plug-ins that are
    // well.
    const reconciliation = owned.syncSkills({ pluginId, version, skillNames, enabled: true }).then(
      () => undefined,
      (error: unknown) => {
        // Forgetting the failure lets the next listing try again, while those already waiting
        // still get the text. Rejection handlers run later than the code below, so the entry is
        // set before it is deleted here.
        reconciliations.delete(key)
        logger.warn('Bundled Plugin Skill reconciliation failed', { pluginId, version, error })
        return messageOf(error) || String(error)
      },
    )
    reconciliations.set(key, reconciliation)
    return reconciliation
  }

  /** A plug-in whose skills the agent doesn't have can't do what it promises. */
  async function withSkills(plugin: PluginState): Promise<PluginState> {
    // Skills are synced just for a plug-in that is installed, enabled and has some. For others the
    // agent isn't asked.
    const isUsed = plugin.installed && plugin.enabled && plugin.skills.length > 0
    const failure = isUsed ? await reconcileSkills(plugin) : undefined
    // Compared with undefined and not by truthiness, so that even a failure with an empty text
    // counts as one. The plug-in is then only shown as off and in error: `installed` stays, and
    // nothing is switched off at the agent.
    if (failure === undefined) return plugin
    return {
      ...plugin,
      enabled: false,
      connected: false,
      runtimeState: 'error',
      lastErrorCode: 'PLUGIN_SKILL_RECONCILIATION_FAILED',
      lastError: 'Bundled Plugin Skill could not be reconciled',
      lastErrorDetail: failure,
    }
  }

  return {
    /** In the order of the catalog, and in its words. */
    async listPlugins(): Promise<PluginState[]> {
      // The last two turn their failures into null or a missing entry. Only a failure to list the
      // servers fails the listing.
      const [servers, canvasWriter, providers] = await Promise.all([
        mcp.listConfiguredMcp(),
        readCanvasWriter(),
        readProviders(),
      ])
      const plugins = builtinPluginDefinitions.map((plugin) =>
        derivePluginState(plugin, servers, canvasWriter, providers),
      )
      return Promise.all(plugins.map(withSkills))
    },

    // The check concerns enabling alone; switching off goes through even when the writer isn't
    // running. Only a definite `running: false` stops it: with an unknown status (null) the
    // comparison is `undefined === false`, and the switch goes ahead.
    async setPluginEnabled(plugin: PluginState, enabled: boolean, connectionId = chosenConnection(plugin)) {
      // Else the connection that works would be given up for one that never can.
      if (enabled && connectionId === CANVAS_WRITER && (await readCanvasWriter())?.running === false) {
        throw canvasWriterMissing()
      }
      await switchPlugin(plugin, enabled, connectionId, owned)
    },

    async installPluginRuntime(plugin: PluginState): Promise<DeviceToolProviderStatus> {
      const { displayName, provider } = componentOf(plugin, 'installable Device Provider runtime')
      const { tool } = provider
      // Installing and updating use the same call. They differ in what follows: here the answer is
      // tested and may throw, whereas `updatePluginRuntime` hands it back as it came.
      const status = await owned.updateProvider({ tool })
      // It comes to life once the agent rests.
      if (status.activation_pending === true) return status
      // Using the computer works only after the user has allowed it.
      const isOperable = tool === 'computer_use' || status.operation_ok === true
      // A missing `compatible` passes, since only an explicit false refuses, but a missing
      // `operation_ok` doesn't. So `{ installed: true }` is enough for `computer_use` and an error
      // for any other tool.
      if (!status.installed || status.compatible === false || !isOperable) {
        throw new Error(status.error || `${displayName} could not be installed`)
      }
      // Reached only by a runtime that passed the test above. If the refresh fails, the install
      // rejects, although the component is already there.
      await owned.refreshCapabilities()
      return status
    },

    async updatePluginRuntime(
      plugin: PluginState,
      _scope?: object,
      onProgress?: (progress: DeviceToolUpdateProgress) => void,
    ): Promise<DeviceToolProviderStatus> {
      const { tool } = componentOf(plugin, 'independently updatable runtime').provider
      // Without a listener this is undefined, and spreading undefined adds no `onProgress` key to
      // the request.
      const heard = onProgress && { onProgress: silentOnceLeft(onProgress, assertOwner) }
      const status = await owned.updateProvider({ tool, ...heard })
      // The update is done by now. Its status would be lost to the caller if a failed refresh were
      // thrown, so it is only logged.
      await owned.refreshCapabilities().catch((error: unknown) => {
        logger.warn('device capability contribution refresh after update failed', { error })
      })
      return status
    },

    // What a test does depends on the kind of connection: an integration is refused, a device
    // provider is read anew with its authorization verified, and what remains is probed through
    // its server, which exists only once the connection has been enabled.
    async testPluginConnection(plugin: PluginState, connectionId: string): Promise<ConnectionTestResult> {
      const { connection, server } = findConnection(plugin, connectionId)
      if (connection.kind === 'integration') throw managedElsewhere()
      if (connection.kind === 'device_provider') {
        return testedProvider(connection, await readProvider(connection, { verifyAuthorization: true }))
      }
      if (!server) throw new Error('Enable this Plugin connection before testing it')
      const probe = await mcp.testMcp(server)
      // A probe that failed is returned as it is. Only one that succeeded is judged further by the
      // writer's own status, because a server that answers doesn't yet mean that the writer can be
      // used.
      const isWriter = probe.ok && connectionId === CANVAS_WRITER
      return isWriter ? testedCanvasWriter(probe, await readCanvasWriter()) : probe
    },

    /** Those of plug-ins are shown with them. */
    async listMcp(): Promise<McpServerRecord[]> {
      const servers = await mcp.listConfiguredMcp()
      return servers.filter(({ origin }) => origin !== 'quillstead_plugin')
    },

    installMcp(): Promise<never> {
      return Promise.reject(new Error('Only Quillstead-owned MCP definitions can be installed from this catalog'))
    },

    async addMcp(name: string, config: McpServerConfig): Promise<void> {
      await mcp.addMcp(name, config)
    },

    async setMcpEnabled(server: McpServerRecord, enabled: boolean): Promise<void> {
      await mcp.setMcpEnabled(server, enabled)
    },

    async setMcpTools(server: McpServerRecord, toolNames: readonly string[]): Promise<void> {
      await mcp.setMcpTools(server, toolNames)
    },

    removeMcp: (server: McpServerRecord) => mcp.removeMcp(server),
    testMcp: (server: McpServerRecord) => mcp.testMcp(server),

    async authorizeMcp(
      server: McpServerRecord,
      _scope?: object,
      onOperation?: (operation: CapabilityOperation) => void,
    ): Promise<CapabilityOperation> {
      // The listener hears the same operation that is returned, once, and before the caller's own
      // `await` continues.
      const operation = await mcp.authorizeMcp(server)
      onOperation?.(operation)
      return operation
    },

    inspectMcp: (server: McpServerRecord) => mcp.inspect(server),

    // The signal is handed on as it is, so ending the watch stays with the caller; only the two
    // callbacks are wrapped.
    watchMcp: (server: McpServerRecord, { signal, onSnapshot, onError }: McpWatcher) =>
      mcp.watch(server, {
        signal,
        onSnapshot: silentOnceLeft(onSnapshot, assertOwner),
        onError: silentOnceLeft(onError, assertOwner),
      }),

    updateMcpToolAccess: (server: McpServerRecord, change: McpToolAccessChange) => mcp.updateToolAccess(server, change),

    nativeComponents: whileOwned(dependencies.mcp.components, assertOwner),
  }
}

type ProviderConnection = Extract<PluginConnection, { kind: 'device_provider' }>
/**
 * Has no return type on purpose of narrowing: TypeScript infers a type predicate from the body, on
 * which the `filter` above and `componentOf` rely. Declared as `boolean`, it would no longer
 * narrow and they wouldn't compile.
 */
const isProvider = (connection: PluginConnection) => connection.kind === 'device_provider'

/**
 * The default also stands in for an empty active id, not just for a missing one.
 */
function chosenConnection({ activeConnectionId, defaultConnectionId }: PluginState): string {
  return activeConnectionId || defaultConnectionId
}

/**
 * `wanted` serves only the error text. The component is looked up by the connection in use, so a
 * plug-in whose provider belongs to a connection that isn't chosen is refused too.
 */
function componentOf(plugin: PluginState, wanted: string): ProviderConnection {
  const { connection } = findConnection(plugin, chosenConnection(plugin))
  if (!isProvider(connection)) throw new Error(`Plugin ${plugin.displayName} has no ${wanted}`)
  return connection
}
