/*
 * Turns what was learned by trying a connection into a test result for the user. For a device
 * provider the whole result is built from its status; for the canvas writer a finished probe is
 * taken and turned into a failure if the companion in Figma isn't ready. Both work from their
 * arguments alone. The companion's states and error codes are the same as in connection-mode.ts,
 * so a change to one belongs in both.
 */
import type { CanvasWriterStatus } from '@quillstead/types/desktop-commands/application'
import type { DeviceToolProviderStatus } from '@quillstead/types/device-tools'
import type { PluginConnection } from '../device-tools/index.ts'
import { componentOf, isFullDuplex } from './connection-mode.ts'
import type { ConnectionTestResult } from './mcp/mcp-records.ts'

/** What trying a component of this computer has shown. */
export function testedProvider(
  { displayName, provider }: Extract<PluginConnection, { kind: 'device_provider' }>,
  status: DeviceToolProviderStatus | null,
): ConnectionTestResult {
  const { providerId, enabledTools } = provider
  // This one code decides ok, connected, the state and the message.
  const errorCode = providerError(status)
  const ok = errorCode === ''
  const tools = ok ? enabledTools : []
  // An installed provider that fails has the state 'disabled' whatever the cause, so errorCode has
  // to tell a missing permission from a provider that is switched off. On failure toolCount is 0,
  // while tools still names the expected ones.
  return {
    ok,
    connected: ok,
    state: ok ? 'ready' : status?.installed === true ? 'disabled' : 'not_installed',
    toolCount: tools.length,
    promptCount: 0,
    resourceCount: 0,
    expectedTools: enabledTools,
    tools: enabledTools.map((name) => ({ name, description: '' })),
    errorCode,
    message: ok
      ? `${displayName} is enabled and healthy`
      : status?.error || `${displayName} is unavailable or disabled`,
    diagnostic: componentOf(providerId, status),
  }
}

/** The server answers, but draws only through its plug-in in Figma. */
export function testedCanvasWriter(
  probe: ConnectionTestResult,
  status: CanvasWriterStatus | null,
): ConnectionTestResult {
  // With no status to judge by, or with a companion that does both, the probe stands as it is,
  // failed or not.
  if (!status || isFullDuplex(status)) return probe
  const isOutdated = status.companionConnected
  // Counts and tools of the probe are kept; the fields below replace its verdict and its
  // explanation.
  return {
    ...probe,
    ok: false,
    connected: false,
    ...(isOutdated
      ? {
          state: 'companion_upgrade_required',
          errorCode: 'figma_companion_upgrade_required',
          message: 'Restart Quillstead Canvas Writer in the target Figma file, then test again.',
          diagnostic: 'The local MCP service is healthy, but the connected Companion is outdated.',
        }
      : {
          state: 'awaiting_companion',
          errorCode: 'figma_companion_not_connected',
          message: 'Open the target Figma file and run Quillstead Canvas Writer, then test again.',
          diagnostic: 'The local MCP service is healthy, but no Figma Companion is connected.',
        }),
  }
}

/** Empty when it works. */
function providerError(status: DeviceToolProviderStatus | null): string {
  // The first match wins, so later checks may rely on earlier ones. A provider that is both
  // disabled and without permission is reported as disabled. Installed and enabled must be true
  // outright, while the later flags fail only on an explicit false, so a field left out does no
  // harm.
  if (!status || status.authorization_status_available === false) return 'device_provider_status_unavailable'
  if (status.installed !== true) return 'device_provider_not_installed'
  if (status.compatible === false) return 'device_provider_incompatible'
  if (status.enabled !== true) return 'device_provider_disabled'
  if (status.protocol_ready === false) return 'device_provider_unhealthy'
  if (status.host_identity_ready === false) return 'device_provider_host_identity_mismatch'
  if (status.permission_ready === false) return 'authorization_required'
  return status.operation_ok === false ? 'device_provider_unhealthy' : ''
}
