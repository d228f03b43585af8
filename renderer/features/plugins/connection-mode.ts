/*
 * Works out how one plug-in connection stands, in the same shape for integrations, device
 * providers and MCP servers. The fields that come straight from the connection are copied first,
 * and a helper for its kind adds the rest over them. A device provider is judged by its reported
 * status, an MCP connection by its server record and, for the canvas writer, by the state of the
 * companion in Figma as well. Nothing is requested or kept here: callers pass in what they have
 * read, and undefined or null stands for what isn't known.
 */
import type { CanvasWriterStatus } from '@quillstead/types/desktop-commands/application'
import type { DeviceToolProviderStatus } from '@quillstead/types/device-tools'
import { translate } from '../../shell/text/translate.ts'
import type { PluginConnection } from '../device-tools/index.ts'
import type { McpServerRecord } from './mcp/mcp-records.ts'
import type { PluginConnectionMode, PluginRuntimeStatus } from './records.ts'

/**
 * Picks the union member of one kind, so that a helper can read that kind's own field, such as
 * provider or mcp, without checking the kind again.
 */
type ConnectionOf<Kind extends PluginConnection['kind']> = Extract<PluginConnection, { kind: Kind }>
/** What each kind of connection knows better than the others. */
type ModeDetails = Omit<
  PluginConnectionMode,
  'id' | 'displayName' | 'description' | 'availability' | 'capability' | 'runtimeKind' | 'requirements'
>

/** How one way of connecting a plug-in is doing. */
export function derivePluginConnectionMode(
  connection: PluginConnection,
  server: McpServerRecord | undefined,
  canvasWriter: CanvasWriterStatus | null,
  providerStatus: DeviceToolProviderStatus | undefined,
): PluginConnectionMode {
  // The connection's kind leaves under the name runtimeKind.
  const { id, displayName, description, availability, capability, requirements, kind: runtimeKind } = connection
  const common = { id, displayName, description, availability, capability, runtimeKind, requirements }
  switch (connection.kind) {
    case 'integration':
      // The later availability replaces the one in common. ModeDetails leaves that field out, so
      // the helper's type has no place for one.
      return { ...common, availability: 'coming_soon', ...integrationDetails(connection) }
    case 'device_provider':
      // Spreading false adds nothing. The declared availability therefore stays unless the status
      // says outright that the provider is unsupported; a missing status or field changes nothing.
      return {
        ...common,
        ...(providerStatus?.supported === false && { availability: 'coming_soon' }),
        ...providerDetails(connection, providerStatus),
      }
    case 'mcp':
      // While the canvas writer's status is null, the declared availability stays.
      return {
        ...common,
        ...(id === CANVAS_WRITER && canvasWriter?.endpoint === '' && { availability: 'unavailable' }),
        ...serverDetails(connection, server, canvasWriter),
      }
  }
}

/**
 * The order of the checks decides. Being disabled outranks any error, and a connected server with
 * tools outranks an error it still carries: connected with 3 tools and a lastErrorCode gives
 * 'enabled', while the same error with 0 tools gives 'attention'. A server that is enabled but not
 * connected, with no error and no troubled state, also reads 'enabled'.
 */
export function mcpRuntimeStatus(server: McpServerRecord | undefined): PluginRuntimeStatus {
  if (!server) return 'inactive'
  const { enabled, connected, discoveredToolCount, lastErrorCode, lastError, runtimeState } = server
  if (!enabled) return 'disabled'
  if (connected && discoveredToolCount > 0) return 'enabled'
  // The state is trimmed and put in lower case to match the set, so ' Failed ' counts as 'failed'.
  const needsAttention = lastErrorCode || lastError || TROUBLED_STATES.has(runtimeState.trim().toLowerCase())
  return needsAttention ? 'attention' : 'enabled'
}

/** The plug-in in Figma both reads and draws. Older ones don't say so. */
export function isFullDuplex({ fullDuplexReady, companionConnected }: Partial<CanvasWriterStatus>): boolean {
  // With ?? an explicit false stands, even if a companion is connected. The connection counts only
  // when fullDuplexReady is null or undefined: { companionConnected: true } gives true, and adding
  // fullDuplexReady: false gives false.
  return fullDuplexReady ?? companionConnected === true
}

export const CANVAS_WRITER = 'canvas_writer'
const UNRELEASED = 'device_provider_execution_not_released'
const FIGMA_DESKTOP_SERVER = 'quillstead-figma-desktop'
/**
 * States that call for attention even when no error is recorded. Entries must be in lower case,
 * because mcpRuntimeStatus lowers the state before it looks here.
 */
const TROUBLED_STATES = new Set([
  'authorization_required',
  'awaiting_external_runtime',
  'connected_empty',
  'failed',
  'unreachable',
])

/**
 * The answer is the same whatever the integration's state: inactive, with one code serving as both
 * state and error.
 */
function integrationDetails({ displayName, integration }: ConnectionOf<'integration'>): ModeDetails {
  const unavailable = 'binding_transport_unavailable'
  return {
    runtimeProviderId: integration.providerKey,
    runtimeProviderDisplayName: displayName,
    providedTools: integration.toolRefs,
    mcpDisplayName: '',
    configured: false,
    enabled: false,
    connected: false,
    runtimeStatus: 'inactive',
    runtimeState: unavailable,
    discoveredToolCount: 0,
    lastErrorCode: unavailable,
    lastError: translate(
      'desktop.skillMarket.plugin.integration.notGrantable',
      {},
      '此入口暂不支持为 Agent 授予该应用权限。',
    ),
    lastErrorDetail: '',
  }
}

/**
 * Gathers all that is amiss from the status and then reports the state and the error separately,
 * as they may come from different entries.
 */
function providerDetails(
  { availability, provider }: ConnectionOf<'device_provider'>,
  status: DeviceToolProviderStatus | undefined,
): ModeDetails {
  const { providerId, displayName, enabledTools } = provider
  const installed = status?.installed === true
  // Being enabled counts only for an installed provider. The check of installed also proves to the
  // compiler that status is there.
  const active = installed && status.enabled === true
  const released = availability === 'available'

  // What is amiss, the most important first: whether it is, the state that shows, and the error, if it is one.
  const troubles: ReadonlyArray<readonly [boolean, string, string]> = [
    [
      !status || status.authorization_status_available === false,
      'status_unavailable',
      'device_provider_status_unavailable',
    ],
    [status?.supported === false, 'unsupported', 'device_provider_unsupported'],
    [!installed || status.provisioned !== true, 'not_installed', 'device_provider_not_installed'],
    [status?.compatible === false, 'incompatible', 'device_provider_incompatible'],
    [!released, UNRELEASED, UNRELEASED],
    [status?.protocol_ready === false, 'unhealthy', 'device_provider_unhealthy'],
    [status?.host_identity_ready === false, 'host_identity_mismatch', 'device_provider_host_identity_mismatch'],
    [status?.permission_ready === false, 'authorization_required', 'authorization_required'],
    [!active, 'disabled', ''],
    [status?.operation_ok === false, 'unhealthy', 'device_provider_unhealthy'],
  ]
  // The filter keeps the order of the table, so moving a row changes what the user is told. Take a
  // released provider that is installed and provisioned but not enabled, with operation_ok false:
  // 'disabled' and 'unhealthy' remain, the state becomes 'disabled' and the error
  // 'device_provider_unhealthy'.
  const amiss = troubles.filter(([applies]) => applies)
  // Skips entries without a code, so a provider that is merely switched off has a state but no
  // error.
  const lastErrorCode = amiss.find(([, , code]) => code)?.[2] ?? ''
  // True only if nothing more important carries an error, since lastErrorCode is the first one
  // found.
  const isUnreleased = active && lastErrorCode === UNRELEASED

  // The tool count doesn't depend on errors as connected does. A released, active provider with 4
  // tools and permission_ready false is not connected, yet counts 4.
  return {
    runtimeProviderId: providerId,
    runtimeProviderDisplayName: displayName,
    providedTools: enabledTools,
    mcpDisplayName: displayName,
    configured: installed,
    enabled: active,
    connected: active && !lastErrorCode,
    runtimeStatus: statusOf(active, lastErrorCode),
    runtimeState: amiss[0]?.[1] ?? 'ready',
    discoveredToolCount: active && released ? enabledTools.length : 0,
    lastErrorCode,
    lastError: status?.error || (isUnreleased ? `The execution protocol of ${displayName} isn’t released yet` : ''),
    lastErrorDetail: componentOf(providerId, status),
  }
}

/**
 * Takes the chosen error, not the whole list. Since 'unsupported' stands near the top of the
 * table, only an unavailable status can hide it.
 */
function statusOf(active: boolean, lastErrorCode: string): PluginRuntimeStatus {
  // Nobody can do anything about it.
  if (lastErrorCode === 'device_provider_unsupported') return 'inactive'
  // An error outranks the switch: a disabled provider that also has an error shows 'attention',
  // not 'disabled'.
  return lastErrorCode ? 'attention' : active ? 'enabled' : 'disabled'
}

/** The component with its version, or nothing while that is unknown. */
export function componentOf(providerId: string, status: DeviceToolProviderStatus | null | undefined): string {
  return status?.current_version ? `${providerId} ${status.current_version}` : ''
}

/**
 * For most servers the record tells everything. The canvas writer must also have a companion that
 * can read and draw, which the server's record doesn't show.
 */
function serverDetails(
  { id, mcp }: ConnectionOf<'mcp'>,
  server: McpServerRecord | undefined,
  canvasWriter: CanvasWriterStatus | null,
): ModeDetails {
  // A writer whose server is missing or disabled is treated like any other server, so it reads
  // 'inactive' or 'disabled' instead of asking for the companion.
  const isWriter = id === CANVAS_WRITER && server?.enabled === true
  // An unknown status doesn't count as ready: connected becomes false, but the companion's errors
  // are left out and the server's own state is shown.
  const writerReady = isWriter && canvasWriter !== null && isFullDuplex(canvasWriter)
  const details = {
    runtimeProviderId: mcp.serverName,
    runtimeProviderDisplayName: mcp.displayName,
    providedTools: mcp.enabledTools,
    mcpDisplayName: mcp.displayName,
    configured: server !== undefined,
    enabled: server?.enabled === true,
    connected: isWriter ? writerReady : server?.connected === true,
    discoveredToolCount: server?.discoveredToolCount ?? 0,
  }
  // Has to come before mcpRuntimeStatus, which would call a connected server with tools 'enabled'
  // although the companion isn't ready.
  if (isWriter && canvasWriter && !writerReady) {
    return { ...details, runtimeStatus: 'attention', ...missingCompanion(canvasWriter) }
  }
  // A ready writer shows 'ready' whatever state the server reports. Without a server record the
  // state is 'not_installed' and the errors are empty.
  return {
    ...details,
    runtimeStatus: mcpRuntimeStatus(server),
    runtimeState: writerReady ? 'ready' : (server?.runtimeState ?? 'not_installed'),
    lastErrorCode: server ? errorCodeOf(server) : '',
    lastError: server?.lastError ?? '',
    lastErrorDetail: server?.lastErrorDetail ?? '',
  }
}

/**
 * Called once full duplex is ruled out. A companion that is connected nevertheless must be an
 * outdated one, so the user is told to restart it and not to open it.
 */
function missingCompanion({ companionConnected }: CanvasWriterStatus) {
  return companionConnected === true
    ? {
        runtimeState: 'companion_upgrade_required',
        lastErrorCode: 'figma_companion_upgrade_required',
        lastError: 'Quillstead Canvas Writer Companion must be restarted to load the full-duplex runtime',
        lastErrorDetail: 'Close and rerun Quillstead Canvas Writer in the target Figma file.',
      }
    : {
        runtimeState: 'awaiting_companion',
        lastErrorCode: 'figma_companion_not_connected',
        lastError: 'Quillstead Canvas Writer Companion is not connected',
        lastErrorDetail: 'Open the target Figma file and run the Quillstead Canvas Writer development plugin.',
      }
}

/**
 * The general code gets a more telling one for the Figma desktop server alone; from another server
 * 'external_runtime_unavailable' passes unchanged.
 */
function errorCodeOf({ name, lastErrorCode }: McpServerRecord): string {
  const isFigmaClosed = name === FIGMA_DESKTOP_SERVER && lastErrorCode === 'external_runtime_unavailable'
  return isFigmaClosed ? 'figma_desktop_mcp_not_running' : lastErrorCode
}
