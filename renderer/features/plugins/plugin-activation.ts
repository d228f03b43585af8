import { getLogger } from '../../shell/diagnostics/logger.ts'
import { translate } from '../../shell/text/translate.ts'
import {
  builtinPluginDefinitions,
  type PluginConnection,
  type setDeviceToolProviderState,
} from '../device-tools/index.ts'
import type { McpClient } from './mcp/mcp-client.ts'
import type { McpServerRecord } from './mcp/mcp-records.ts'
import type { SyncPluginSkills } from './plugin-skills.ts'
import type { PluginState } from './records.ts'
import { QuillsteadPluginActivationRollbackError } from './rollback-errors.ts'

export interface PluginActivationDependencies {
  mcp: Pick<McpClient, 'addMcp' | 'setMcpEnabled' | 'setMcpTools'>
  setProviderState: typeof setDeviceToolProviderState
  syncSkills: SyncPluginSkills
  refreshCapabilities(): Promise<void>
}

/** Switches one connection of a plug-in together with the plug-in's skills. When these fail, it is switched back. */
export async function switchPlugin(
  plugin: PluginState,
  enabled: boolean,
  connectionId: string,
  dependencies: PluginActivationDependencies,
): Promise<void> {
  const { connection, server } = findConnection(plugin, connectionId)
  if (connection.kind === 'integration') throw managedElsewhere()
  if (connection.kind === 'device_provider') await switchProvider(plugin, enabled, connection, dependencies)
  else if (enabled) await startServer(plugin, connection, server, dependencies)
  else await stopServer(plugin, connection, server, dependencies)
}

/** A connection of a plug-in, with what the state has recorded for it. */
export function findConnection({ displayName, name, raw }: PluginState, connectionId: string) {
  const plugin = builtinPluginDefinitions.find(({ id }) => id === name)
  if (!plugin) throw new Error(`Unknown Quillstead Plugin: ${name}`)
  const connection = plugin.connections.find(({ id }) => id === connectionId)
  if (!connection) throw new Error(`Unknown ${displayName} connection mode: ${connectionId}`)
  const recorded = raw.connections.find(({ definition }) => definition.id === connectionId)
  return { connection, server: recorded?.server, providerStatus: recorded?.providerStatus }
}

/** Connections by an account are made by a port of their own. */
export function managedElsewhere(): Error {
  const fallback = '此应用需要通过 Agent 应用授权入口管理。'
  return new Error(translate('desktop.skillMarket.plugin.integration.managedElsewhere', {}, fallback))
}

type ConnectionOf<Kind extends PluginConnection['kind']> = Extract<PluginConnection, { kind: Kind }>

async function switchProvider(
  plugin: PluginState,
  enabled: boolean,
  connection: ConnectionOf<'device_provider'>,
  { setProviderState, syncSkills, refreshCapabilities }: PluginActivationDependencies,
): Promise<void> {
  requireAvailable(connection)
  const { providerId, tool, displayName } = connection.provider
  const { providerStatus } = findConnection(plugin, connection.id)
  if (enabled && providerStatus?.provisioned !== true) {
    throw new Error(`${displayName} is platform-managed but its signed runtime is unavailable`)
  }
  const wasEnabled = providerStatus?.enabled === true
  const change = (isOn: boolean) => setProviderState({ tool, operation: isOn ? 'enable' : 'disable' })

  await change(enabled)
  await orUndo(
    async () => {
      await switchSkills(plugin, enabled, syncSkills)
      await refreshCapabilities()
    },
    async () => {
      await change(wasEnabled)
      await refreshCapabilities()
    },
    `Quillstead Plugin Skill synchronization failed and Device Provider ${providerId} could not be restored`,
  )
}

async function stopServer(
  plugin: PluginState,
  { mcp: { serverName } }: ConnectionOf<'mcp'>,
  server: McpServerRecord | undefined,
  { mcp, syncSkills }: PluginActivationDependencies,
): Promise<void> {
  const stopped = server?.enabled && (await mcp.setMcpEnabled(server, false))
  await orUndo(
    () => switchSkills(plugin, false, syncSkills),
    async () => stopped && mcp.setMcpEnabled(stopped, true),
    `Quillstead Plugin Skill deactivation failed and MCP ${serverName} could not be restored`,
  )
}

async function startServer(
  plugin: PluginState,
  connection: ConnectionOf<'mcp'>,
  known: McpServerRecord | undefined,
  { mcp, syncSkills }: PluginActivationDependencies,
): Promise<void> {
  requireAvailable(connection)
  // Only one connection of a plug-in works at a time.
  for (const { definition, server } of plugin.raw.connections) {
    if (definition.id !== connection.id && server?.enabled) await mcp.setMcpEnabled(server, false)
  }
  const server = known
    ? await migrateToolFilter(plugin, connection, known, mcp)
    : await addServer(plugin, connection, mcp)
  const started = server.enabled ? server : await mcp.setMcpEnabled(server, true)
  await orUndo(
    () => switchSkills(plugin, true, syncSkills),
    () => mcp.setMcpEnabled(started, false),
    `Quillstead Plugin Skill activation failed and MCP ${connection.mcp.serverName} could not be disabled`,
  )
}

function addServer(
  { name, version }: PluginState,
  { id, mcp: { serverName, url, auth, enabledTools } }: ConnectionOf<'mcp'>,
  mcp: PluginActivationDependencies['mcp'],
): Promise<McpServerRecord> {
  const quillstead = { owner_type: 'plugin', owner_id: name, manifest_version: version, connection_id: id }
  return mcp.addMcp(serverName, { url, auth, enabled: true, tools: { include: enabledTools }, quillstead })
}

/** A newer version of the plug-in may have other tools than the one that made the server. */
async function migrateToolFilter(
  { name, version }: PluginState,
  { id, mcp: { serverName, enabledTools } }: ConnectionOf<'mcp'>,
  server: McpServerRecord,
  mcp: PluginActivationDependencies['mcp'],
): Promise<McpServerRecord> {
  const isSame = new Set(server.enabledTools).symmetricDifference(new Set(enabledTools)).size === 0
  if (isSame || (!server.ownerVersion && !server.toolFilterConfigured)) return server
  getLogger('QuillsteadCapabilityMarket').info('Migrating Quillstead Plugin MCP tool filter', {
    pluginId: name,
    connectionId: id,
    serverName,
    fromVersion: server.ownerVersion || 'unknown',
    toVersion: version,
    previousTools: server.enabledTools,
    nextTools: enabledTools,
  })
  return mcp.setMcpTools(server, enabledTools)
}

async function switchSkills(plugin: PluginState, enabled: boolean, syncSkills: SyncPluginSkills): Promise<void> {
  const { name: pluginId, version, skills: skillNames } = plugin
  if (skillNames.length > 0) await syncSkills({ pluginId, version, skillNames, enabled })
}

function requireAvailable({ availability, displayName }: PluginConnection): void {
  if (availability !== 'available') throw new Error(`${displayName} is coming soon`)
}

async function orUndo(step: () => Promise<unknown>, undo: () => Promise<unknown>, bothFailed: string): Promise<void> {
  try {
    await step()
  } catch (failure) {
    await undo().catch((undoFailure: unknown) => {
      throw new QuillsteadPluginActivationRollbackError(bothFailed, [failure, undoFailure])
    })
    throw failure
  }
}
