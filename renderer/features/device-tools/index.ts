/** What others take of the device's tools. */
export {
  getDeviceToolProviderStatus,
  setDeviceToolProviderState,
  updateDeviceToolProvider,
  type DeviceToolUpdateProgress,
} from './device-tool-providers.ts'
export { builtinBrandIconUrl } from './icons/brand-icons.ts'
export { capabilityToolEntries } from './labels/capability-tools.ts'
export type { ToolCatalogLabel, ToolIconKind, ToolTone } from './labels/label-types.ts'
export {
  describeStreamEvent,
  describeToolCall,
  describeToolName,
  hasCatalogedTool,
  resolveToolCatalogLabel,
  type ToolCatalogDescriptor,
} from './labels/tool-labels.ts'
export { normalizeCatalogToolKey, parseNamespacedToolName, readableToolName } from './labels/tool-names.ts'
export { builtinPluginDefinitions } from './plug-ins/builtin-plugins.ts'
export { groupComposerRuntimeSkills, type ComposerSkillGroups } from './plug-ins/composer-skills.ts'
export type { PluginConnection, PluginDefinition } from './plug-ins/plugin-definition.ts'
export { findPluginMcpTool, toolsOfPlugin } from './plug-ins/plugin-tools.ts'

/** The pictures of the market are many, so they come when it opens. */
export const loadExtensionIcons = () => import('./icons/extension-icon.ts')
