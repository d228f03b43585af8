/*
 * Reduces the many flags of a plug-in to one status, and decides which filters and searches list
 * it. `statusOf` asks the attention filter itself, so mark and list follow the same rule for
 * plug-ins that can be used or installed. `chosenModeOf` settles which connection speaks for the
 * plug-in.
 */
import type { StateMark } from '../../../shell/kit/state-marks.ts'
import type { PluginConnectionMode, PluginState } from '../../plugins/index.ts'

/** How a plug-in is, as lists sort it and marks show it. */

export type PluginFilter = 'all' | 'enabled' | 'available' | 'attention'
export type PluginStatus = 'unavailable' | 'planned' | 'enabled' | 'disabled' | 'available' | 'attention'

/**
 * Three statuses share 'off', so the mark alone doesn't tell them apart.
 */
export const PLUGIN_STATUS_MARKS: Record<PluginStatus, StateMark> = {
  enabled: 'reached',
  available: 'open',
  disabled: 'off',
  unavailable: 'off',
  planned: 'off',
  attention: 'attention',
}

/**
 * The filters overlap: a complete, enabled plug-in whose runtime needs attention is under both.
 * With a variable missing from its environment it leaves 'enabled' and stays under 'attention'.
 */
export function isListedBy(filter: PluginFilter, plugin: PluginState): boolean {
  const { enabled, canEnable, missingEnvironment, runtimeStatus, providerAccess } = plugin
  const isComplete = missingEnvironment.length === 0
  switch (filter) {
    case 'all':
      return true
    case 'enabled':
      return enabled && isComplete
    case 'available':
      return !enabled && canEnable && isComplete
    case 'attention':
      return runtimeStatus === 'attention' || providerAccess === 'provider_approval_required' || !isComplete
  }
}

/**
 * Each text is searched by itself, so a query can't span two of them. A blank query is trimmed to
 * nothing, which every text includes, and finds all plug-ins.
 */
export function isFoundBy(query: string, plugin: PluginState): boolean {
  const { displayName, description, developer, officialSourceName, integrator } = plugin
  const { hooks, providedTools, skills, mcpCatalog } = plugin
  const texts = [displayName, description, developer, officialSourceName, integrator]
  const wanted = query.trim().toLocaleLowerCase()
  return [...texts, ...hooks, ...providedTools, ...skills, ...mcpCatalog].some((text) =>
    text.toLocaleLowerCase().includes(wanted),
  )
}

export function statusOf(plugin: PluginState): PluginStatus {
  const { enabled, canEnable, canInstallRuntime, runtimeStatus } = plugin
  // Comes first, so a plug-in that can't be used at all isn't marked for attention over a missing
  // variable.
  if (!enabled && !canEnable && !canInstallRuntime) {
    return chosenModeOf(plugin)?.availability === 'coming_soon' ? 'planned' : 'unavailable'
  }
  if (isListedBy('attention', plugin)) return 'attention'
  // Outranks the flag: enabled with a disabled runtime gives 'disabled'.
  if (runtimeStatus === 'disabled') return 'disabled'
  return enabled ? 'enabled' : 'available'
}

/** Of one way to connect it. */
export function modeStatusOf(mode: PluginConnectionMode | undefined): PluginStatus {
  if (!mode) return 'available'
  const { availability, runtimeStatus, enabled } = mode
  if (availability !== 'available') return availability === 'coming_soon' ? 'planned' : 'unavailable'
  // Both values are statuses too, so they pass through unchanged.
  if (runtimeStatus === 'attention' || runtimeStatus === 'disabled') return runtimeStatus
  return enabled ? 'enabled' : 'available'
}

/** The connection that works, else the one that would. */
export function chosenModeOf(plugin: PluginState): PluginConnectionMode | undefined {
  const { connectionModes, activeConnectionId, defaultConnectionId } = plugin
  const modeOf = (wanted: string) => connectionModes.find(({ id }) => id === wanted)
  // An active id that matches no connection falls back to the default; undefined when neither
  // matches.
  return modeOf(activeConnectionId) ?? modeOf(defaultConnectionId)
}

export function versionOf(plugin: PluginState): string {
  const { connectionModes, runtimeVersion, latestRuntimeVersion, version } = plugin
  const hasComponent = connectionModes.some(({ runtimeKind }) => runtimeKind === 'device_provider')
  // With a device provider and nothing installed, a latest version 2.1 is shown even if the
  // plug-in itself is 1.0. If that is empty too, the dash follows, not 1.0.
  return runtimeVersion || (hasComponent ? latestRuntimeVersion : version) || '—'
}
