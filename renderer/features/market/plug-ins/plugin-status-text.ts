/*
 * Turns the state of a plug-in or of one of its connections into translated text for the screen.
 * Error codes are looked up in a table, with a general failure text for those it lacks, while
 * access and install labels start from the connection that `chosenModeOf` picks.
 */
import { type MessageKey, translate, translateValue } from '../../../shell/text/translate.ts'
import type { PluginConnectionMode, PluginState } from '../../plugins/index.ts'
import { chosenModeOf } from './plugin-status.ts'

/** Why a connection can't be used, and what helps. Empty when nothing is amiss. */
export function pluginConnectionStatusText(mode: PluginConnectionMode | undefined): string {
  if (!mode) return ''
  const { lastErrorCode, lastError } = mode
  // Handled before the table, since this text is chosen by the provider's id and not by the error
  // code. The code has no entry below, so without this branch it would get the general failure
  // text.
  if (lastErrorCode === 'device_provider_unsupported') {
    return translateValue(
      'desktop.skillMarket.plugin.deviceProvider.unsupported',
      mode.runtimeProviderId,
      {},
      lastError,
    )
  }
  const key = TEXTS.get(lastErrorCode)
  // `||` also passes over an empty name, so the connection's own name steps in.
  const provider = mode.runtimeProviderDisplayName || mode.displayName
  // Servers of plug-ins fail as others do.
  return key
    ? translate(key, { provider })
    : translateValue('desktop.skillMarket.mcp.failure', lastErrorCode, {}, lastError)
}

/** What the plug-in will be able to see and do. */
export function requiredAccessOf(plugin: PluginState): string {
  // Listed permissions win, as in "Read files · Draw"; the capability of the chosen connection
  // counts only when there are none.
  if (plugin.permissions.length > 0) return plugin.permissions.map(({ displayName }) => displayName).join(' · ')
  const capability = chosenModeOf(plugin)?.capability
  // The key is built from the value, so each capability needs a text under this prefix.
  return capability ? translate(`desktop.skillMarket.plugin.accessCapability.${capability}`) : ''
}

/**
 * Names the provider of the chosen connection, or the plug-in itself when there is no connection
 * or its provider has no name.
 */
export function installLabelOf(plugin: PluginState): string {
  const provider = chosenModeOf(plugin)?.runtimeProviderDisplayName || plugin.displayName
  return translate('desktop.skillMarket.plugin.installRuntime', { provider })
}

/** On a button, which needs no arrow. */
export function enableLabel(): string {
  // Cuts the arrow only at the very end, with the space before it: "Enable →" becomes "Enable".
  return translate('desktop.skillMarket.plugin.enable').replace(/\s*→$/, '')
}

/**
 * Read only when a text is asked for, so it may stand below the functions, but none of them can
 * look up a code while this module is still loading.
 */
const TEXTS: ReadonlyMap<string, MessageKey> = new Map([
  ['device_provider_not_installed', 'desktop.skillMarket.plugin.deviceProvider.notInstalled'],
  [
    'device_provider_bundled_runtime_unavailable',
    'desktop.skillMarket.plugin.deviceProvider.bundledRuntimeUnavailable',
  ],
  ['device_provider_status_unavailable', 'desktop.skillMarket.plugin.deviceProvider.statusUnavailable'],
  ['device_provider_incompatible', 'desktop.skillMarket.plugin.deviceProvider.incompatible'],
  ['device_provider_disabled', 'desktop.skillMarket.plugin.deviceProvider.disabled'],
  ['device_provider_unhealthy', 'desktop.skillMarket.plugin.deviceProvider.unhealthy'],
  ['device_provider_host_identity_mismatch', 'desktop.skillMarket.plugin.deviceProvider.hostIdentityMismatch'],
  ['device_provider_execution_not_released', 'desktop.skillMarket.plugin.deviceProvider.executionNotReleased'],
  ['figma_desktop_mcp_not_running', 'desktop.skillMarket.plugin.figmaDesktopMcpNotRunning'],
  ['figma_companion_not_connected', 'desktop.skillMarket.plugin.canvasWriter.companionNotConnected'],
  ['figma_companion_upgrade_required', 'desktop.skillMarket.plugin.canvasWriter.companionUpgradeRequired'],
  ['authorization_required', 'desktop.skillMarket.plugin.authorizationRequired'],
  ['external_runtime_unavailable', 'desktop.skillMarket.plugin.mcpRuntimeUnavailable'],
])
