/*
 * Joins a plug-in's fixed definition with the server records and provider statuses of this device
 * into one flat `PluginState`. Each connection is paired with its live record, one of them is
 * picked as active, and the status of its mode is copied to the top level.
 * `applyPluginIntegrationStatus` comes afterwards: it lays the status of an account over a state
 * derived before, and copies that state rather than changing it. Nothing is fetched or stored
 * here, so a newer status means another call.
 */
import type { CanvasWriterStatus } from '@quillstead/types/desktop-commands/application'
import type { DeviceToolProviderStatus } from '@quillstead/types/device-tools'
import type { PluginDefinition } from '../device-tools/index.ts'
import { derivePluginConnectionMode } from './connection-mode.ts'
import type { McpServerRecord } from './mcp/mcp-records.ts'
import type { PluginConnectionMode, PluginIntegrationSnapshot, PluginState } from './records.ts'

/** What a built-in plug-in is on this device, from its definition and everything it works by. */
export function derivePluginState(
  definition: PluginDefinition,
  servers: readonly McpServerRecord[],
  canvasWriter: CanvasWriterStatus | null = null,
  providerStatuses: ReadonlyMap<string, DeviceToolProviderStatus> = new Map(),
): PluginState {
  // A connection gets at most the one record that fits its kind. One of kind 'integration' gets
  // neither, so the search below can't pick it; its status comes in later through
  // `applyPluginIntegrationStatus`.
  const connections = definition.connections.map((connection) => ({
    definition: connection,
    server: connection.kind === 'mcp' ? findServer(definition.id, connection.mcp.serverName, servers) : undefined,
    providerStatus:
      connection.kind === 'device_provider' ? providerStatuses.get(connection.provider.providerId) : undefined,
  }))
  // Three separate searches, so that an enabled connection beats one that is merely present,
  // whatever their order. With a disabled server first and an enabled provider second, the second
  // search picks the provider; a single search for anything present would have stopped at the
  // server.
  const active =
    connections.find(({ server }) => server?.enabled) ??
    connections.find(({ providerStatus }) => providerStatus?.enabled === true) ??
    connections.find(({ server, providerStatus }) => server || providerStatus?.installed === true)
  // Undefined when a device provider is the active one, even if another connection has a server
  // record. `installed` then rests on the component alone.
  const server = active?.server
  const connectionModes = connections.map((one) =>
    derivePluginConnectionMode(one.definition, one.server, canvasWriter, one.providerStatus),
  )
  // With nothing present on this device, the choice falls to what could be used here.
  const activeConnectionId = active?.definition.id ?? firstChoice(definition.defaultConnectionId, connectionModes)
  // Every definition has its default connection.
  const mode = connectionModes.find(({ id }) => id === activeConnectionId)!

  const { id, localizationKey, displayName, description, iconUrl, version, officialSource, usage } = definition
  const { providerAccess, defaultConnectionId, hooks, providedTools, skills, features } = definition
  const component = componentFields(connections, activeConnectionId)
  return {
    id: `plugin:${id}`,
    name: id,
    localizationKey,
    displayName,
    description,
    iconUrl,
    version,
    developer: officialSource.developer,
    officialSourceName: officialSource.name,
    sourceUrl: officialSource.url,
    integrator: definition.integration.provider,
    providerAccess,
    catalogOrigin: 'quillstead_builtin',
    defaultConnectionId,
    activeConnectionId,
    connectionModes,
    canEnable: connectionModes.some(isAvailable),
    canRemove: false,

    installed: server !== undefined || component.installed,
    enabled: mode.enabled,
    connected: mode.connected,
    runtimeStatus: mode.runtimeStatus,
    runtimeState: mode.runtimeState,
    discoveredToolCount: mode.discoveredToolCount,
    lastErrorCode: mode.lastErrorCode,
    lastError: mode.lastError,
    lastErrorDetail: mode.lastErrorDetail,

    hooks,
    providedTools,
    skills,
    features,
    permissions: definition.permissions ?? [],
    activationContributions: definition.activationContributions,
    mcpCatalog: definition.connections.flatMap((one) => (one.kind === 'mcp' ? one.mcp.displayName : [])),
    requiredEnvironment: [],
    missingEnvironment: [],
    usageSummary: usage?.summary ?? '',
    usageSteps: usage?.steps ?? [],
    ...component.fields,
    raw: { definition, connections, server },
  }
}

/** The state once a connection by an account has told how it is. */
export function applyPluginIntegrationStatus(
  plugin: PluginState,
  { pluginId, connectionId, status }: PluginIntegrationSnapshot,
): PluginState {
  // The id alone isn't enough: without the test of the kind, the status of an account could
  // overwrite a mode that runs by a server or a device provider.
  const isMeant = ({ id, runtimeKind }: PluginConnectionMode) => id === connectionId && runtimeKind === 'integration'
  // `name` holds the bare id of the definition, while `id` has "plugin:" before it, so a snapshot
  // has to carry the bare one.
  if (plugin.name !== pluginId || !plugin.connectionModes.some(isMeant)) {
    throw new Error('Plugin integration identity mismatch')
  }
  const connectionModes = plugin.connectionModes.map((mode): PluginConnectionMode => {
    if (!isMeant(mode)) return mode
    // For 'failed' this gives configured true, enabled and connected false, and 'attention' as the
    // runtime status. The error texts are emptied, so the reason shows only in `runtimeState`.
    return {
      ...mode,
      availability: status === 'unavailable' ? 'coming_soon' : 'available',
      configured: status !== 'not_connected' && status !== 'unavailable',
      enabled: status === 'enabled',
      connected: status === 'enabled',
      runtimeStatus: INTEGRATION_STATUS[status] ?? 'inactive',
      runtimeState: status,
      discoveredToolCount: 0,
      lastErrorCode: '',
      lastError: '',
      lastErrorDetail: '',
    }
  })
  const modeOf = (id: string) => connectionModes.find((mode) => mode.id === id)
  // The active connection isn't chosen anew, so a status for another connection changes that mode
  // but not the top-level fields. The first mode is there at the latest, since one has matched
  // above.
  const shown = modeOf(plugin.activeConnectionId) ?? modeOf(plugin.defaultConnectionId) ?? connectionModes[0]
  return {
    ...plugin,
    connectionModes,
    canEnable: connectionModes.some(isAvailable),
    installed: shown?.configured ?? false,
    enabled: shown?.enabled ?? false,
    connected: shown?.connected ?? false,
    runtimeStatus: shown?.runtimeStatus ?? 'inactive',
    runtimeState: shown?.runtimeState ?? '',
  }
}

/**
 * Statuses without an entry, such as 'finalizing' or 'cancelled', become 'inactive' where this is
 * read.
 */
const INTEGRATION_STATUS: Partial<Record<PluginIntegrationSnapshot['status'], PluginConnectionMode['runtimeStatus']>> =
  {
    enabled: 'enabled',
    disabled: 'disabled',
    blocked: 'attention',
    failed: 'attention',
  }

/** The default one, unless it can't work here and another can. */
function firstChoice(defaultId: string, modes: readonly PluginConnectionMode[]): string {
  // If the default is 'coming_soon' and two others are available, the first of those two wins. If
  // none is available, the default's id comes back all the same, so the caller still finds a mode.
  const available = modes.filter(isAvailable)
  return (available.find(({ id }) => id === defaultId) ?? available[0])?.id ?? defaultId
}

const isAvailable = ({ availability }: PluginConnectionMode) => availability === 'available'

/** Servers of the same name may be the user's own, or another plug-in's. */
function findServer(pluginId: string, serverName: string, servers: readonly McpServerRecord[]) {
  return servers.find(
    ({ name, origin, ownerId }) => name === serverName && origin === 'quillstead_plugin' && ownerId === pluginId,
  )
}

/** What is known of the component on this computer that the plug-in works by, where it has one. */
function componentFields(connections: PluginState['raw']['connections'], activeConnectionId: string) {
  const providers = connections.flatMap(({ definition, providerStatus }) =>
    definition.kind === 'device_provider' ? [{ ...definition, status: providerStatus }] : [],
  )
  // Falls back to the first provider even while a server is the active connection, so the
  // component's version and updates stay visible.
  const chosen = providers.find(({ id }) => id === activeConnectionId) ?? providers[0]
  const status = chosen?.status
  const installed = status?.installed === true
  // Null is kept apart from false, because it means that nobody has looked.
  const updateAvailable = status?.update_available ?? null
  const updateRequired = status?.blocked_update_required === true
  // A status that hasn't come yet counts as supported but not installed, so installing is offered
  // until the device says no. A required update is enough for `canUpdate` even if
  // `updateAvailable` is null, but only with the component installed.
  const fields = {
    canInstallRuntime: chosen !== undefined && !installed && status?.supported !== false,
    canUpdate: installed && (updateAvailable === true || updateRequired),
    runtimeVersion: status?.current_version || '',
    latestRuntimeVersion: status?.latest_version || status?.latest_tag || '',
    updateAvailable,
    updateRequired,
    updateChecked: status?.checked_latest === true,
    updateCheckError: status?.update_check_error || '',
    nativeComponentId: chosen?.provider.nativeComponentId ?? '',
    nativeTarget: status?.native_target ?? undefined,
    nativeMaterial: status?.native_material ?? undefined,
  }
  // `installed` stays outside `fields`, which the caller spreads last: inside, it would overwrite
  // the value that also counts the server.
  return { installed, fields }
}
